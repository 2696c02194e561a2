#include "TokenPKCS15/Classes/PinPadEntry.h"

#include "CoreLib/CardFrameworkException.h"
#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/Readers/PinPadDriver.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <winscard.h>

#include <algorithm>
#include <cctype>
#include <chrono>
#include <thread>

namespace {

using SCU::CommandApdu;
using SCU::ResponseApdu;
using VC::ByteVector;
using VC::ByteVectorBase;

constexpr unsigned char kFormat = 0x82; // ASCII from the left, with offsets in bytes
constexpr unsigned char kOnValidationKey = 0x02;
constexpr unsigned char kOnLongestPin = 0x01;
constexpr unsigned char kShortPin = 8;
constexpr int kLongestBlock = 16; // that readers know

unsigned char Byte(int value) {
    return static_cast<unsigned char>(value);
}

unsigned char BlockLength(int maxLength) {
    return maxLength < kLongestBlock ? Byte(maxLength) : kShortPin;
}

CommandApdu Command(unsigned char instruction, const SPin& pin, const ByteVector& data) {
    return {0, instruction, 0, Byte(pin.reference), data};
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

CK_RV PinPadEntry::Exchange(const Codes& codes, ByteVector structure, const CommandApdu& command,
                            int entries, ResponseApdu& answer) try {
    if (command.IsExtendedLength()) // which readers don't take
        return CKR_FUNCTION_FAILED;
    for (int i = 0; i < 4; ++i) // the length, its lowest byte first
        structure.Append(Byte(command.GetLength() >> 8 * i));
    structure += command.GetBytes();

    CTokInterface::CardObject& card = *m_token.getSCU();
    const bool isInSteps = codes.direct == 0 && codes.start != 0 && codes.finish != 0;
    card.LeaveOtherApplet();
    card.SendReaderCommand(isInSteps ? codes.start : codes.direct, CommandApdu(structure), answer);
    if (isInSteps && m_pinPad.GetFeatures().getKeyPressed != 0) {
        answer = {}; // that was the reader's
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
    const CK_RV rv =
        Exchange({features.verifyDirect, features.verifyStart, features.verifyFinish},
                 ByteVector(fields, sizeof fields), Command(kVerify, pin, Padding(pin)), 1, answer);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    if (IsCancel(answer.GetSw()) || answer.GetSw() == 0x6402)
        return TOK_RESULT(CKR_FUNCTION_CANCELED);
    return TOK_RESULT(answer.IsSuccess() ? CKR_OK : CKR_FUNCTION_FAILED);
}

void PinPadEntry::FinishVerification() try {
    ResponseApdu answer;
    m_token.getSCU()->SendReaderCommand(m_pinPad.GetFeatures().verifyFinish, {}, answer);
} catch (const SCU::SCardCommException& e) {
    TOK_ERROR(e.GetDebugMessage(), 0);
}

// ---- Changing ----

struct PinPadEntry::ModifyFields {
    unsigned char blockLength;
    unsigned char newPinOffset;
    unsigned char maxLength;
    unsigned char minLength;
    unsigned char endsOn = kOnValidationKey;
};

CK_RV PinPadEntry::Modify(const ModifyFields& fields, const CommandApdu& command, bool isOldOnPad,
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
    const CK_RV rv = Exchange({features.modifyDirect, features.modifyStart, features.modifyFinish},
                              ByteVector(structure, sizeof structure), command, entries, answer);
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
    const auto ofUser = SCU::PinPadDriverLengths(false);
    const auto ofSo = SCU::PinPadDriverLengths(true).value_or(SCU::PinLengths{0, 0});
    const int userMin = ofUser ? std::max<int>(user.minLength, ofUser->min) : kShortPin;
    const int min = std::min(userMin, std::max<int>(so.minLength, ofSo.min));
    const int max =
        std::max({int{user.maxLength}, int{so.maxLength}, ofUser ? ofUser->max : 0, ofSo.max});
    const ModifyFields fields = {kShortPin, Byte(so.storedLength),
                                 HasShortPins() ? kShortPin : Byte(max), Byte(min)};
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
