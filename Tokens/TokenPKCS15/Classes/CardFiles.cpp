#include "TokenPKCS15/Classes/CardFiles.h"

#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

namespace {

using SCU::ResponseApdu;
using VC::ByteVector;
using VC::ByteVectorBase;

constexpr unsigned short kNeedsPin = 0x6982;
constexpr int kPrefixLength = 2;

ByteVector MasterFile() {
    return ByteVector("3F00");
}

// Protects commands with a MAC, or also by encryption, until its end.
class Protected {
public:
    Protected(CTokInterface::CardObject& card, SCU::SecurityLevel level)
        : m_card(card), m_before(card.GetSecurityLevel()) {
        m_card.SetSecurityLevel(level);
        if (!m_card.IsAuthenticate())
            m_card.Authenticate();
    }
    ~Protected() { m_card.SetSecurityLevel(m_before); }
    Protected(const Protected&) = delete;
    Protected& operator=(const Protected&) = delete;

private:
    CTokInterface::CardObject& m_card;
    const SCU::SecurityLevel m_before;
};

} // namespace

CEFInfo::CEFInfo(const ByteVectorBase& path) {
    const bool isAbsolute =
        path.size() >= kPrefixLength && ByteVectorBase(path.begin(), kPrefixLength) == MasterFile();
    if (!isAbsolute)
        m_path += MasterFile();
    m_path += path;
}

ByteVector CEFInfo::getShortPath() const {
    return m_path.substr(kPrefixLength, m_path.size());
}

// The size stands near the start; the conditions for changing and for reading are the last bytes.
bool CEFInfo::TakeControlInformation(const ByteVectorBase& information) {
    constexpr int kShortest = 6;
    constexpr unsigned char kNever = 0xFF;
    constexpr unsigned char kPin = 0x10; // what is above names a PIN
    if (information.size() < kShortest)
        return false;
    const unsigned char toRead = information[information.size() - 1];
    const unsigned char toChange = information[information.size() - 2];
    const int reader = toRead & 0x1F;
    const int writer = toChange & 0x1F;
    m_fileSize = information[4] << 8 | information[5];
    m_isPrivate = reader > kPin;
    m_isWriteProtected = toChange == kNever || (writer > kPin && writer != reader);
    return true;
}

CK_RV CardFiles::ReadFullEF(CEFInfo& file, ByteVector& content) {
    const std::shared_ptr<CTokInterface::CardObject> card = m_token.getSCU();
    if (card == nullptr)
        return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
    ResponseApdu response;
    card->SelectFileByPathFromRootReplyFCI(file.getShortPath(), response);
    if (!response.IsSuccess())
        return TOK_RESULT(CKR_DEVICE_ERROR);
    if (!file.TakeControlInformation(response.GetData()))
        return TOK_RESULT(CKR_FUNCTION_FAILED);
    const auto length = static_cast<unsigned short>(file.getFileSize());
    card->ReadBinary(0, length, response);
    if (file.getIsPrivate() && response.GetSw() == kNeedsPin) {
        m_presentPin();
        card->ReadBinary(0, length, response);
    }
    if (!response.IsSuccess() || response.GetDataLength() != length)
        return TOK_RESULT(CKR_FUNCTION_FAILED);
    content = response.GetData();
    return CKR_OK;
}

CK_RV CardFiles::UpdateEFPart(const CEFInfo& file, int offset, const ByteVectorBase& data) {
    const std::shared_ptr<CTokInterface::CardObject> card = m_token.getSCU();
    if (card == nullptr)
        return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
    ResponseApdu response;
    const auto write = [&](SCU::SecurityLevel level) {
        const Protected channel(*card, level);
        card->SelectFileByPathFromRoot(file.getShortPath(), response);
        if (response.IsSuccess())
            card->UpdateBinary(static_cast<unsigned short>(offset), ByteVector(data), response);
    };
    write(1);
    if (response.GetSw() == kNeedsPin) {
        m_presentPin();
        write(2);
    }
    return response.IsSuccess() ? CKR_OK : TOK_RESULT(CKR_DEVICE_ERROR);
}
