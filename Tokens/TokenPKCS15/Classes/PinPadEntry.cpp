#include "TokenPKCS15/Classes/PinPadEntry.h"

#include "CoreLib/CardFrameworkException.h"
#include "Platform/config_file.h"
#include "Platform/dyn.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <winscard.h>

#include <algorithm>
#include <array>
#include <cctype>
#include <chrono>
#include <cstring>
#include <thread>

namespace {

using SCU::ResponseApdu;
using VC::ByteVector;
using VC::ByteVectorBase;

constexpr unsigned char kFormat = 0x82; // ASCII from the left, with offsets in bytes
constexpr unsigned char kOnValidationKey = 0x02;
constexpr unsigned char kOnLongestPin = 0x01;
constexpr unsigned char kShortPin = 8;
constexpr int kLongestBlock = 16; // that readers know
constexpr std::size_t kLongestStructure = 512;

unsigned char Byte(int value) {
    return static_cast<unsigned char>(value);
}

unsigned char BlockLength(int maxLength) {
    return maxLength < kLongestBlock ? Byte(maxLength) : kShortPin;
}

// The command of an exchange with its length in front, the lowest byte first.
ByteVector WithLength(const ByteVector& command) {
    ByteVector bytes(0);
    for (int i = 0; i < 4; ++i)
        bytes.Append(Byte(command.size() >> 8 * i));
    return bytes += command;
}

ByteVector Command(unsigned char instruction, const SPin& pin, const ByteVector& data) {
    ByteVector command(0);
    for (const int byte : {0, int{instruction}, 0, int{pin.reference}, data.size()})
        command.Append(Byte(byte));
    return command += data;
}

ByteVector Padding(const SPin& pin) {
    return PinBlock({}, pin);
}

// What the program gives lies over the start.
ByteVector Blocks(const ByteVectorBase& given, const SPin& first, const SPin& second) {
    ByteVector blocks = given.empty() ? Padding(first) : PinBlock(given, first);
    return blocks += Padding(second);
}

bool IsCancel(int status) {
    return status == 0xFFFF || status == 0x6400 || status == 0x6401;
}

// ---- The settings' module that knows the lengths of the PINs ----

struct PinLengths {
    int min;
    int max;
};

class LengthModule {
public:
    LengthModule() {
        void* entry = nullptr;
        if (SYS_dyn_LoadLibrary(&m_library, "VexPPM.dll") == 0 &&
            SYS_dyn_GetAddress(&m_library, &entry, "PPCRead2") == 0)
            m_read = reinterpret_cast<Read>(entry);
    }
    ~LengthModule() {
        if (m_library != nullptr)
            SYS_dyn_CloseLibrary(&m_library);
    }
    LengthModule(const LengthModule&) = delete;
    LengthModule& operator=(const LengthModule&) = delete;

    // Raises them to what the module says. False when it doesn't answer.
    bool Raise(const char* first, const char* second, PinLengths& lengths) const {
        constexpr std::size_t kValues = 260;
        std::array<unsigned char, 288> buffer{};
        if (m_read == nullptr)
            return false;
        const unsigned short code = m_read(buffer.data(), nullptr, first, second);
        if (code != 0 && code != 2)
            return false;
        std::array<std::uint16_t, 3> values{}; // whether the others count, and both lengths
        std::memcpy(values.data(), buffer.data() + kValues, sizeof values);
        if (values[0] != 0) {
            lengths.min = std::max<int>(lengths.min, values[1]);
            lengths.max = std::max<int>(lengths.max, values[2]);
        }
        return true;
    }

private:
    using Read = unsigned short (*)(void*, void*, const char*, const char*);
    void* m_library = nullptr;
    Read m_read = nullptr;
};

} // namespace

ByteVector PinBlock(const ByteVectorBase& pin, const SPin& description) {
    ByteVector block(description.padChar, description.storedLength);
    block.ReplaceAtByteBuffer(0, pin.begin(), std::min<int>(pin.size(), block.size()));
    return block;
}

// ---- The exchange ----

// The keys that end an entry are counted; the reader tells them one by one.
void PinPadEntry::AwaitKeys(int entries) {
    constexpr std::chrono::milliseconds kPause(80);
    constexpr unsigned char kNone = 0x00;
    constexpr unsigned char kValidation = 0x0D;
    constexpr unsigned char kLast[] = {0x0E, 0x1B, 0x40}; // cancelled, or its time is over
    for (;;) {
        ResponseApdu key;
        m_token.getSCU()->SendReaderCommand(m_pinPad.GetFeatures().getKeyPressed, {}, key);
        const ByteVector bytes = key.GetBytes();
        if (bytes.size() != 1 ||
            std::find(std::begin(kLast), std::end(kLast), bytes[0]) != std::end(kLast) ||
            (bytes[0] == kValidation && --entries == 0))
            return;
        if (bytes[0] == kNone)
            std::this_thread::sleep_for(kPause);
    }
}

CK_RV PinPadEntry::Exchange(const Codes& codes, const ByteVector& structure, int entries,
                            ResponseApdu& answer) try {
    CTokInterface::CardObject& card = *m_token.getSCU();
    const bool isInSteps = codes.direct == 0 && codes.start != 0 && codes.finish != 0;
    card.LeaveOtherApplet();
    card.SendReaderCommand(isInSteps ? codes.start : codes.direct, SCU::CommandApdu(structure),
                           answer);
    if (isInSteps && m_pinPad.GetFeatures().getKeyPressed != 0) {
        AwaitKeys(entries);
        card.SendReaderCommand(codes.finish, {}, answer);
    }
    return CKR_OK;
} catch (const SCU::SCardCommException& e) {
    constexpr long kCancelled = 0x4D3;
    const bool isCancelled =
        e.GetReturnCode() == SCARD_E_CANCELLED || e.GetReturnCode() == kCancelled;
    TOK_ERROR(e.GetDebugMessage(), 0);
    return isCancelled ? CKR_FUNCTION_CANCELED : CKR_FUNCTION_FAILED;
}

// ---- Verifying ----

CK_RV PinPadEntry::VerifyPin_PinPad(const SPin& pin, ResponseApdu& answer) {
    constexpr unsigned char kVerify = 0x20;
    const PinPad::Features& features = m_pinPad.GetFeatures();
    const bool hasTexts = m_pinPad.setSpeMessage(
        *m_token.getSCU(), pin.isSo ? PinPad::Action::VerifySo : PinPad::Action::VerifyUser);
    const unsigned char fields[] = {
        m_pinPad.Timeouts()[0],
        m_pinPad.Timeouts()[1],
        kFormat,
        HasShortPins() ? kShortPin : BlockLength(pin.maxLength),
        0,
        HasShortPins() ? kShortPin : Byte(pin.maxLength),
        Byte(pin.minLength),
        kOnValidationKey,
        hasTexts, // how many of them
        0x04,     // English
        0x09,
        0, // the first text
        0, // prologue of the protocol T=1
        0,
        0,
    };
    ByteVector structure(fields, sizeof fields);
    structure += WithLength(Command(kVerify, pin, Padding(pin)));
    const CK_RV rv = Exchange({features.verifyDirect, features.verifyStart, features.verifyFinish},
                              structure, 1, answer);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    if (IsCancel(answer.GetSw()) || answer.GetSw() == 0x6402)
        return TOK_RESULT(CKR_FUNCTION_CANCELED);
    return TOK_RESULT(answer.IsSuccess() ? CKR_OK : CKR_FUNCTION_FAILED);
}

CK_RV PinPadEntry::FinishVerification(ResponseApdu& answer) {
    const unsigned long finish = m_pinPad.GetFeatures().verifyFinish;
    return TOK_RESULT(Exchange({finish, 0, 0}, ByteVector(0), 1, answer));
}

// ---- Changing ----

struct PinPadEntry::ModifyFields {
    unsigned char blockLength;
    unsigned char newPinOffset;
    unsigned char maxLength;
    unsigned char minLength;
    unsigned char endsOn = kOnValidationKey;
};

CK_RV PinPadEntry::Modify(const ModifyFields& fields, const ByteVector& command, bool isOldOnPad,
                          PinPad::Action action, ResponseApdu& answer) {
    constexpr unsigned char kConfirmNew = 1;
    constexpr unsigned char kEnterOld = 2;
    const PinPad::Features& features = m_pinPad.GetFeatures();
    const int entries = isOldOnPad ? 3 : 2;
    const bool hasTexts = m_pinPad.setSpeMessage(*m_token.getSCU(), action);
    const unsigned char structure[] = {
        m_pinPad.Timeouts()[0],
        m_pinPad.Timeouts()[1],
        kFormat,
        fields.blockLength,
        0,
        0, // offset of the old PIN
        fields.newPinOffset,
        fields.maxLength,
        fields.minLength,
        Byte(kConfirmNew | (isOldOnPad ? kEnterOld : 0)),
        fields.endsOn,
        Byte(hasTexts ? entries : 0),
        0x04, // English
        0x09,
        0, // the texts
        0,
        0,
        0, // prologue of the protocol T=1
        0,
        0,
    };
    ByteVector bytes(structure, sizeof structure);
    bytes += WithLength(command);
    if (static_cast<std::size_t>(bytes.size()) > kLongestStructure)
        return TOK_RESULT(CKR_FUNCTION_FAILED);
    const CK_RV rv = Exchange({features.modifyDirect, features.modifyStart, features.modifyFinish},
                              bytes, entries, answer);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    if (IsCancel(answer.GetSw()))
        return TOK_RESULT(CKR_FUNCTION_CANCELED);
    const bool isWrong = (answer.GetSw() & 0xFFF0) == 0x63C0 || answer.GetSw() == 0x6402;
    return TOK_RESULT(answer.IsSuccess() ? CKR_OK
                      : isWrong          ? CKR_PIN_INCORRECT
                                         : CKR_FUNCTION_FAILED);
}

CK_RV PinPadEntry::ModifyPin_PinPad(const SPin& pin, const ByteVectorBase& oldPin,
                                    ResponseApdu& answer) {
    constexpr unsigned char kChangeReferenceData = 0x24;
    ModifyFields fields = {HasShortPins() ? kShortPin : BlockLength(pin.maxLength),
                           Byte(pin.storedLength), HasShortPins() ? kShortPin : Byte(pin.maxLength),
                           Byte(pin.minLength)};
    RetrievePinpadParameters(pin.isSo, fields);
    return Modify(fields, Command(kChangeReferenceData, pin, Blocks(oldPin, pin, pin)),
                  oldPin.empty(), pin.isSo ? PinPad::Action::ChangeSo : PinPad::Action::ChangeUser,
                  answer);
}

CK_RV PinPadEntry::UnblockPin_PinPad(const SPin& user, const SPin& so,
                                     const ByteVectorBase& unblockingPin, ResponseApdu& answer) {
    constexpr unsigned char kResetRetryCounter = 0x2C;
    PinLengths ofUser = {user.minLength, user.maxLength};
    PinLengths ofSo = {so.minLength, so.maxLength};
    {
        const LengthModule module;
        if (!module.Raise("1", "8", ofUser))
            ofUser.min = kShortPin;
        module.Raise(so.isSo ? "0" : "1", "9", ofSo);
    }
    const ModifyFields fields = {kShortPin, Byte(so.storedLength),
                                 HasShortPins() ? kShortPin : Byte(std::max(ofUser.max, ofSo.max)),
                                 Byte(std::min(ofUser.min, ofSo.min))};
    return Modify(fields, Command(kResetRetryCounter, user, Blocks(unblockingPin, so, user)),
                  unblockingPin.empty(), PinPad::Action::UnblockUser, answer);
}

// The more a section says of the card, the later it comes.
void PinPadEntry::RetrievePinpadParameters(bool isSo, ModifyFields& fields) {
    std::string label = m_token.getLabel();
    label.erase(std::remove_if(label.begin(), label.end(),
                               [](unsigned char c) { return std::isspace(c) != 0; }),
                label.end());
    const std::string unit = "SCU/SCUKestrelV2";
    const std::string card = unit + "/SupportedSmartCards/" + m_token.getSCU()->GetSmartCardName();
    std::vector<std::string> sections = {unit, card};
    // The card's text must not lead elsewhere.
    if (!label.empty() && label.front() != '.' && label.find('/') == std::string::npos)
        sections.push_back(card + "/" + label);
    const std::string user = isSo ? "PinpadAdmin" : "PinpadUser";
    for (const std::string& section : sections) {
        const VC::ConfigHandle settings(SYS_ConfigOpen(section.c_str()));
        std::int32_t value = 0;
        if (settings == nullptr)
            continue;
        if (SYS_ConfigSearchInt(settings.get(), (user + "EntryValidationCondition").c_str(),
                                &value) == 0)
            fields.endsOn = Byte(value);
        if (SYS_ConfigSearchInt(settings.get(), (user + "ExtraDigit").c_str(), &value) == 0) {
            fields.maxLength = Byte(value);
            fields.minLength = Byte(value >> 8);
        }
    }
    if ((fields.endsOn & kOnLongestPin) != 0)
        fields.blockLength = fields.maxLength;
}
