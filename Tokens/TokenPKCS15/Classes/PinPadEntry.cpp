/*
 * Lets a PIN be typed on the reader's keys for verifying, changing and unblocking. Each operation
 * builds a card command whose data field holds padded PIN blocks, describes the entry to the
 * reader in a structure around that command, and hands both to Exchange. Exchange runs either one
 * direct reader command or a start, key polling and finish sequence. Verification calls it
 * directly, while changing and unblocking share Modify. The operations then turn the status word
 * in `answer` into a PKCS#11 result.
 */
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

constexpr unsigned char kShortPin = 8;
constexpr int kLongestBlock = 16; // that readers know

unsigned char Byte(int value) {
    return static_cast<unsigned char>(value);
}

// A maximum of 12 gives 12, but 16 or more gives 8, because the comparison is strict.
unsigned char PlaceLength(int maxLength) {
    return maxLength < kLongestBlock ? Byte(maxLength) : kShortPin;
}

CommandApdu Command(unsigned char instruction, const SPin& pin, const ByteVector& data) {
    return {0, instruction, 0, Byte(pin.reference), data};
}

// An empty PIN leaves a block made of pad characters alone, storedLength bytes long, in which the
// reader puts the digits.
ByteVector Padding(const SPin& pin) {
    return PinBlock({}, pin);
}

// What the program gives lies over the start.
ByteVector Blocks(const ByteVectorBase& given, const SPin& first, const SPin& second) {
    // The first block holds the given PIN or padding, the second is padding for the new PIN. With
    // two stored lengths of 8 the data has 16 bytes and the new PIN starts at 8, the offset that
    // callers must pass to Modify.
    ByteVector blocks = given.empty() ? Padding(first) : PinBlock(given, first);
    return blocks += Padding(second);
}

// 0x6402 is left out on purpose: VerifyPin_PinPad counts it as giving up, while Modify takes it
// for a wrong PIN.
bool IsCancel(int status) {
    return status == 0xFFFF || status == 0x6400 || status == 0x6401;
}

} // namespace

// With a stored length of 8, a PIN of 6 digits is followed by 2 pad characters, and of a PIN of 10
// digits the first 8 remain. The minimum keeps the copy inside the block.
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
    // Ends at the last expected validation key, at a key of kLast, or at an answer that isn't
    // exactly one byte. With 3 entries, the first two validation keys lower the count to 2 and 1,
    // and the third returns.
    for (;;) {
        ResponseApdu key;
        m_token.getSCU()->SendReaderCommand(m_pinPad.GetFeatures().getKeyPressed, {}, key);
        const ByteVector bytes = key.GetBytes();
        // The size is tested first, so that bytes[0] isn't read from an empty answer.
        if (bytes.size() != 1 ||
            std::find(std::begin(kLast), std::end(kLast), bytes[0]) != std::end(kLast) ||
            (bytes[0] == kValidation && --entries == 0))
            return;
        // The pause comes when nothing was pressed. After a digit the reader is asked again at
        // once, as more keys may be waiting.
        if (bytes[0] == kNone)
            std::this_thread::sleep_for(kPause);
    }
}

// CKR_OK says that the exchange took place, not that the card agreed: callers must still look at
// the status word in `answer`. Communication errors are caught here and become return codes.
CK_RV PinPadEntry::Exchange(const Codes& codes, const CommandApdu& command,
                            const ByteVector& structure, int entries, ResponseApdu& answer) try {
    if (command.IsExtendedLength()) // which readers don't take
        return CKR_FUNCTION_FAILED;
    CardObject& card = *m_token.getSCU();
    // A code of 0 counts as absent. The direct command is preferred, and the steps need both a
    // start and a finish code.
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

// If no message could be set for this action, the reader is told to show its own texts.
SCU::PinTexts PinPadEntry::GiveTexts(PinPad::Action action) const {
    return m_pinPad.setSpeMessage(*m_token.getSCU(), action) ? SCU::PinTexts::First
                                                             : SCU::PinTexts::OfReader;
}

// A reader of the ShortPins version gets 8 for both the longest PIN and the place, whatever the
// description says. For others a maximum of 12 gives 12 and 12, and a maximum of 16 gives 16 with
// a place of 8.
SCU::PinEntry PinPadEntry::Entry(const CommandApdu& command, int minLength, int maxLength,
                                 SCU::PinTexts texts) const {
    constexpr unsigned short kEnglish = 0x0409;
    const bool hasShortPins = m_pinPad.GetVersion() == PinPad::Version::ShortPins;
    return {command.GetBytes(),
            Byte(minLength),
            hasShortPins ? kShortPin : Byte(maxLength),
            kEnglish,
            m_pinPad.Timeouts(),
            texts,
            hasShortPins ? kShortPin : PlaceLength(maxLength)};
}

// ---- Verifying ----

CK_RV PinPadEntry::VerifyPin_PinPad(const SPin& pin, ResponseApdu& answer) {
    constexpr unsigned char kVerify = 0x20;
    const PinPad::Features& features = m_pinPad.GetFeatures();
    const CommandApdu command = Command(kVerify, pin, Padding(pin));
    const SCU::PinTexts texts =
        GiveTexts(pin.isSo ? PinPad::Action::VerifySo : PinPad::Action::VerifyUser);
    const SCU::PinEntry entry = Entry(command, pin.minLength, pin.maxLength, texts);
    const CK_RV rv = Exchange({features.verifyDirect, features.verifyStart, features.verifyFinish},
                              command, SCU::PinVerifyStructure(entry, 0), 1, answer);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    // A verification has no second entry that could differ, so 0x6402 counts here as giving up.
    if (IsCancel(answer.GetSw()) || answer.GetSw() == 0x6402)
        return TOK_RESULT(CKR_FUNCTION_CANCELED);
    // A refused PIN, such as 0x63C2, also ends in CKR_FUNCTION_FAILED. Callers that must tell it
    // from other failures read the status word in `answer`.
    return TOK_RESULT(answer.IsSuccess() ? CKR_OK : CKR_FUNCTION_FAILED);
}

// The reader's reply is dropped and a communication error is just logged, so the result of the
// verification before it stays as it was.
void PinPadEntry::FinishVerification() try {
    ResponseApdu answer;
    m_token.getSCU()->SendReaderCommand(m_pinPad.GetFeatures().verifyFinish, {}, answer);
} catch (const SCU::SCardCommException& e) {
    TOK_ERROR(e.GetDebugMessage(), 0);
}

// ---- Changing ----

CK_RV PinPadEntry::Modify(const CommandApdu& command, const SCU::PinEntry& entry, int newPinOffset,
                          bool isOldOnPad, ResponseApdu& answer) {
    const PinPad::Features& features = m_pinPad.GetFeatures();
    // With the old PIN on the pad the user ends three entries: old, new and new again. Otherwise
    // the old one is already in the command and two remain.
    const CK_RV rv =
        Exchange({features.modifyDirect, features.modifyStart, features.modifyFinish}, command,
                 SCU::PinModifyStructure(entry, 0, Byte(newPinOffset),
                                         isOldOnPad ? SCU::PinQuestions::OldAndNewPin
                                                    : SCU::PinQuestions::NewPin),
                 isOldOnPad ? 3 : 2, answer);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    if (IsCancel(answer.GetSw()))
        return TOK_RESULT(CKR_FUNCTION_CANCELED);
    // The mask drops the digit with the tries left: 0x63C2 and 0x63C0 both compare as 0x63C0.
    const bool isWrong = (answer.GetSw() & 0xFFF0) == 0x63C0 || answer.GetSw() == 0x6402;
    return TOK_RESULT(answer.IsSuccess() ? CKR_OK
                      : isWrong          ? CKR_PIN_INCORRECT
                                         : CKR_FUNCTION_FAILED);
}

CK_RV PinPadEntry::ModifyPin_PinPad(const SPin& pin, const ByteVectorBase& oldPin,
                                    ResponseApdu& answer) {
    constexpr unsigned char kChangeReferenceData = 0x24;
    const CommandApdu command = Command(kChangeReferenceData, pin, Blocks(oldPin, pin, pin));
    const SCU::PinTexts texts =
        GiveTexts(pin.isSo ? PinPad::Action::ChangeSo : PinPad::Action::ChangeUser);
    SCU::PinEntry entry = Entry(command, pin.minLength, pin.maxLength, texts);
    // Must follow Entry, since configured values replace what was derived there.
    RetrievePinpadParameters(pin.isSo, entry);
    // An empty old PIN makes Blocks leave padding and makes the reader ask for it. Both choices
    // must rest on the same test, or padding would be sent as the old PIN.
    return Modify(command, entry, pin.storedLength, oldPin.empty(), answer);
}

CK_RV PinPadEntry::UnblockPin_PinPad(const SPin& user, const SPin& so,
                                     const ByteVectorBase& unblockingPin, ResponseApdu& answer) {
    constexpr unsigned char kResetRetryCounter = 0x2C;
    const auto ofUser = SCU::PinPadDriverLengths(false);
    const auto ofSo = SCU::PinPadDriverLengths(true).value_or(SCU::PinLengths{0, 0});
    // The driver's minimum can raise the user's: 4 and 6 give 6. Without driver lengths for users,
    // 8 is taken.
    const int userMin = ofUser ? std::max<int>(user.minLength, ofUser->min) : kShortPin;
    // One entry description serves both the unblocking code and the new PIN, so it takes the lower
    // minimum and the highest maximum. A user's PIN of 6 to 8 and a code of 8 to 12 give 6 to 12,
    // if the driver says nothing wider.
    const int min = std::min(userMin, std::max<int>(so.minLength, ofSo.min));
    const int max =
        std::max({int{user.maxLength}, int{so.maxLength}, ofUser ? ofUser->max : 0, ofSo.max});
    const CommandApdu command = Command(kResetRetryCounter, user, Blocks(unblockingPin, so, user));
    SCU::PinEntry entry = Entry(command, min, max, GiveTexts(PinPad::Action::UnblockUser));
    // Replaces the place that Entry derived from the maximum: 12 would have given 12.
    entry.placeLength = kShortPin;
    // The unblocking code comes first in the data, so its stored length, not the user's, is the
    // offset of the new PIN.
    return Modify(command, entry, so.storedLength, unblockingPin.empty(), answer);
}

// The more a section says of the card, the later it comes.
void PinPadEntry::RetrievePinpadParameters(bool isSo, SCU::PinEntry& entry) {
    std::string label = m_token.getLabel();
    // Section names hold no white space, so "My Card" is looked up as "MyCard". The unsigned
    // parameter matters: std::isspace is undefined for negative characters.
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
    // A value found in a later section replaces the earlier one. A missing section or value leaves
    // the entry as it is.
    for (const std::string& section : sections) {
        const VC::ConfigHandle settings(SYS_ConfigOpen(section.c_str()));
        std::int32_t value = 0;
        if (settings == nullptr)
            continue;
        if (SYS_ConfigSearchInt(settings.get(), (user + "EntryValidationCondition").c_str(),
                                &value) == 0)
            entry.endsWith = Byte(value);
        // One number holds both lengths, the maximum in the low byte and the minimum in the next:
        // 0x0408 means 4 to 8 digits.
        if (SYS_ConfigSearchInt(settings.get(), (user + "ExtraDigit").c_str(), &value) == 0) {
            entry.maxLength = Byte(value);
            entry.minLength = Byte(value >> 8);
        }
    }
    // Done after the loop, as the condition and the maximum may come from different sections.
    if ((entry.endsWith & SCU::kEndsWithLongestPin) != 0)
        entry.placeLength = entry.maxLength;
}
