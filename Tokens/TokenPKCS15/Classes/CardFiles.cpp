/*
 * Reads and writes elementary files of the card, addressed by their path from the master file. A
 * read begins with Select, which fills the CEFInfo with size and access conditions; Read then
 * relies on these and on the file still being the selected one, whereas UpdateEFPart selects for
 * itself. If the card wants the PIN, the callback presents it and the command is sent once more.
 * ChangeEntries joins both directions: it reads the elements into an EntryFile and gives that a
 * way to write its changes back through UpdateEFPart.
 */
#include "TokenPKCS15/Classes/CardFiles.h"

#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/Readers/ApduTrace.h"
#include "SmartCardUtility/SRC/Values/FCI.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <utility>

namespace {

using SCU::ResponseApdu;
using VC::ByteVector;
using VC::ByteVectorBase;

constexpr int kPrefixLength = 2;

ByteVector MasterFile() {
    return ByteVector("3F00");
}

// Whether padding follows the last element.
bool HasAllElements(const ByteVector& content) {
    for (int end = 0; end < content.size();) {
        if (IsPadding(content[end]))
            return true;
        const int size = SizeOfElement(ByteVectorBase(end, content));
        if (size == 0)
            return false;
        end += size;
    }
    // Content that ends exactly with an element doesn't count either: the next block may begin
    // with one more.
    return false;
}

} // namespace

CEFInfo::CEFInfo(const ByteVectorBase& path) {
    const bool isAbsolute =
        path.size() >= kPrefixLength && ByteVectorBase(path.begin(), kPrefixLength) == MasterFile();
    // 5015 becomes 3F005015, while 3F005015 stays as it is. getShortPath can therefore cut off two
    // bytes without looking.
    if (!isAbsolute)
        m_path += MasterFile();
    m_path += path;
}

ByteVector CEFInfo::getShortPath() const {
    return m_path.substr(kPrefixLength, m_path.size());
}

bool CEFInfo::TakeControlInformation(const ByteVectorBase& information) {
    // The size stands in bytes 4 and 5, high byte first: 01 2C gives 300. A shorter answer changes
    // nothing in the object.
    constexpr int kShortest = 6;
    if (information.size() < kShortest)
        return false;
    const SCU::FCI answer(information);
    const int reader = SCU::PinOf(answer.ConditionToRead());
    const int writer = SCU::PinOf(answer.ConditionToChange());
    m_fileSize = information[4] << 8 | information[5];
    m_isPrivate = reader != 0;
    // Reader 1 and writer 2 make it protected, as does a file that can't be changed at all; the
    // same PIN for both, or none for writing, doesn't.
    m_isWriteProtected =
        answer.ConditionToChange() == SCU::FCI::kNever || (writer != 0 && writer != reader);
    return true;
}

// ---- The card and its user ----

OtherApplet::~OtherApplet() {
    // An exception must not leave a destructor, so a failure of the card is just logged. m_plain
    // is destroyed after this body, so these calls still run under it.
    try {
        m_card.SetState(m_state);
        m_card.SetAID(m_aid);
        m_card.RestoreContext(true, false);
    } catch (const VC::CardFrameworkException& e) {
        TOK_ERROR(e.GetDebugMessage(), 0);
    }
}

CardObject& CardFiles::Card() const {
    VC::Require(m_token.getSCU() != nullptr, VC::ExcCardRemoved);
    return *m_token.getSCU();
}

bool CardFiles::NeedsLogin() const {
    return IsPinReference(m_token.GetPinID(CKU_USER)) && !m_token.getIsLoggedElement(CKU_USER);
}

CK_RV CardFiles::RefusalOf(const ResponseApdu& response) const {
    return response.GetSw() == kNeedsPin && NeedsLogin() ? CKR_USER_NOT_LOGGED_IN
                                                         : CKR_DEVICE_ERROR;
}

// ---- Reading ----

CK_RV CardFiles::Select(CEFInfo& file) {
    constexpr unsigned short kNotFound = 0x6A82;
    ResponseApdu response;
    const auto select = [&] {
        Card().SelectFileByPathFromRootReplyFCI(file.getShortPath(), response);
    };
    select();
    if (!response.IsSuccess()) { // as in another applet, which another program has selected
        Card().LeaveOtherApplet();
        select();
    }
    // Taken from the last answer, so a file that was merely not found in the other applet isn't
    // reported missing.
    file.setIsMissing(response.GetSw() == kNotFound);
    if (!response.IsSuccess() || !file.TakeControlInformation(response.GetData()))
        return TOK_RESULT(CKR_DEVICE_ERROR);
    return file.getIsPrivate() && NeedsLogin() ? CKR_USER_NOT_LOGGED_IN : CKR_OK;
}

CK_RV CardFiles::Read(const CEFInfo& file, int offset, int length, ByteVector& content) {
    const auto read = [&](ResponseApdu& response) {
        Card().ReadBinary(static_cast<unsigned short>(offset), static_cast<unsigned short>(length),
                          response);
    };
    if (length == 0)
        return CKR_OK;
    const SCU::SecretExchange exchange(file.getIsPrivate());
    ResponseApdu response;
    read(response);
    if (file.getIsPrivate() && response.GetSw() == kNeedsPin && m_presentPin()) {
        // A finger is compared by another applet.
        Card().SelectFileByPathFromRoot(file.getShortPath(), response);
        if (response.IsSuccess())
            read(response);
    }
    // An answer of another length counts as a failure, too, so `content` grows by exactly `length`
    // bytes or not at all.
    if (!response.IsSuccess() || response.GetDataLength() != length)
        return TOK_RESULT(file.getIsPrivate() ? RefusalOf(response) : CKR_DEVICE_ERROR);
    content += response.GetData();
    return CKR_OK;
}

CK_RV CardFiles::ReadFullEF(CEFInfo& file, ByteVector& content) {
    return ReadEFPart(file, 0, -1, content);
}

CK_RV CardFiles::ReadEFPart(CEFInfo& file, int offset, int length, ByteVector& content) {
    content.clear();
    const CK_RV rv = Select(file);
    if (rv != CKR_OK)
        return rv;
    if (length < 0)
        length = file.getFileSize() - offset;
    // With -1 for the length, an offset behind the end has made it negative by now. Comparing with
    // the rest of the file avoids a sum that could overflow.
    if (offset < 0 || length < 0 || length > file.getFileSize() - offset)
        return TOK_RESULT(CKR_DEVICE_ERROR);
    return Read(file, offset, length, content);
}

CK_RV CardFiles::ReadEntries(CEFInfo& file, ByteVector& content) {
    content.clear();
    CK_RV rv = Select(file);
    while (rv == CKR_OK && content.size() < file.getFileSize() && !HasAllElements(content)) {
        const int length = std::min(kLongestWrite, file.getFileSize() - content.size());
        rv = Read(file, content.size(), length, content);
    }
    // At full size, positions in `content` are positions in the file, even if reading stopped
    // early at the padding.
    if (rv == CKR_OK)
        content.resize(file.getFileSize(), 0);
    return rv;
}

// ---- Writing ----

CK_RV CardFiles::UpdateEFPart(const CEFInfo& file, int offset, const ByteVectorBase& data) {
    const bool isKnown = file.getFileSize() >= 0; // else nobody has asked whether it is private
    const SCU::SecretExchange exchange(file.getIsPrivate() || !isKnown);
    ResponseApdu response;
    const auto write = [&](SCU::SecurityLevel level) {
        const Protected channel(Card(), level);
        Card().SelectFileByPathFromRoot(file.getShortPath(), response);
        if (response.IsSuccess())
            Card().UpdateBinary(static_cast<unsigned short>(offset), ByteVector(data), response);
    };
    if (!MayWrite())
        return TOK_RESULT(CKR_DEVICE_ERROR);
    write(kWithMac);
    // Presenting the PIN may have taken a question to the user, so MayWrite is asked again after
    // it; the order of the conditions matters.
    if (response.GetSw() == kNeedsPin && m_presentPin() && MayWrite())
        write(kEncrypted);
    if (response.IsSuccess())
        return CKR_OK;
    TOK_ERROR("Card error", response.GetSw());
    return TOK_RESULT(RefusalOf(response));
}

CK_RV CardFiles::ChangeEntries(CEFInfo& file, const std::function<CK_RV(EntryFile&)>& work,
                               const ByteVector& headOfGap) {
    ByteVector content;
    const CK_RV rv = ReadEntries(file, content);
    if (rv != CKR_OK)
        return rv;
    EntryFile entries(
        std::move(content), kLongestWrite,
        [&](int offset, const ByteVectorBase& bytes) { return UpdateEFPart(file, offset, bytes); },
        headOfGap);
    return work(entries);
}
