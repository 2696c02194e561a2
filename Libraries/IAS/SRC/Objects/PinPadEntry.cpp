/*
 * Has PINs entered on the reader's own keypad: the host builds a command with padding where the
 * PIN belongs, and the reader puts the digits in. An entry opens a transaction, checks the PIN's
 * record and the reader, loads the display texts, prepares the PIN's access condition and hands
 * over the command. Finish then turns the outcome into a normal return or an exception. The
 * reader's handle, its limits and the mark for loaded texts belong to one card connection, and
 * Attach renews them when that changes. The last two methods serve a pad on the screen instead.
 */
#include "IAS/SRC/Objects/PinPadEntry.h"

#include "CoreLib/numeric_cast.h"
#include "DialogBridge/PinPad/Spe.h"
#include "IAS/SRC/Card/Switches.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/CommandClass.h"
#include "IAS/SRC/Commands/FileControlParameters.h"
#include "IAS/SRC/Commands/IasTerminal.h"
#include "IAS/SRC/Commands/SecureMessaging.h"
#include "IAS/SRC/Commands/Transaction.h"
#include "IAS/SRC/Scu/Random.h"
#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/Readers/ApduTrace.h"
#include "SmartCardUtility/SRC/Readers/PinPadDriver.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>

namespace IAS {

namespace {

using VC::ByteVector;

constexpr int kMostData = 250; // of a command that the reader completes

// The texts for the reader's display from the fourth on.
constexpr const char* kOutcomes[] = {
    "PIN OK",      "Incorrect PIN", "Time Out",    "* retries left",
    "Insert Card", "Card Error",    "Locked card",
};

// And the first three, one for each PIN that the user enters.
struct Questions {
    const char* enter;
    const char* enterNew;
    const char* confirm;
};
constexpr Questions kOfUser = {"Enter User PIN", "New User PIN", "Confirm User PIN"};
constexpr Questions kOfAdministrator = {"Enter SO PIN", "New SO PIN", "Confirm SO PIN"};
constexpr Questions kOfSignature = {"Enter Signature PIN", "New Signature PIN",
                                    "Confirm Signature PIN"};

// The card object says which of its PINs is in use, the signature PIN or the user's, so the texts
// can change between two entries.
const Questions& UsersQuestions(const ICard& card) {
    return card.isUsingSignPin() ? kOfSignature : kOfUser;
}

bool IsAdministrators(int flags) {
    return (flags & CCioAuthentication::ForAdministration) != 0;
}

const Questions& QuestionsFor(const StoredPin& pin) {
    return IsAdministrators(pin.Flags()) ? kOfAdministrator : UsersQuestions(pin.card());
}

void Allow(bool isAllowed) {
    VC::Require(isAllowed, VC::ExcFunctionNotAllowed);
}

// Wiped at its end: it may hold a PIN.
template <typename Template>
struct Command : Template {
    // Lays out class, instruction, P1, P2, one byte of length and the data. A PIN stored in 8
    // bytes gives a command of 13 bytes. With the most data allowed, 250 bytes, it is 255 bytes
    // long, and apdu must have room for that.
    Command(const unsigned char (&header)[4], const ByteVector& data) : Template() {
        unsigned char* const length = std::copy(std::begin(header), std::end(header), this->apdu);
        *length = numeric_cast<unsigned char>(data.size());
        std::copy(data.begin(), data.end(), length + 1);
    }
    // A plain memset just before the object ends could be optimised away; explicit_bzero is not.
    ~Command() { explicit_bzero(this->apdu, sizeof this->apdu); }
    Command(const Command&) = delete;
    Command& operator=(const Command&) = delete;
};

} // namespace

// How a PIN lies in a command: its format, its lengths and its padding. It is filled from a PIN's
// record or from an IPin, and keeps copies of the values.
struct PinPadEntry::Place {
    int flags;
    int format;
    int min;
    int stored;
    int max;
    unsigned char padding;

    explicit Place(const CCioPasswordAuth& pin)
        : flags(pin.pwdFlags()), format(pin.pwdType()), min(pin.minLength()),
          stored(pin.storedLength()), max(pin.maxLength()), padding(pin.padChar()) {}
    explicit Place(const IPin& pin)
        : flags(pin.pwdFlags()), format(pin.format()), min(pin.minPinLength()),
          stored(pin.storedPinLength()), max(pin.maxPinLength()), padding(pin.paddingCharacter()) {}

    bool IsPadded() const { return (flags & CCioAuthentication::NeedsPadding) != 0; }
    // The reader has digits only, puts them in front of the padding, and can't protect them. A
    // change has the PIN twice in its data.
    bool SuitsReader() const {
        constexpr int kProtected =
            CCioAuthentication::IntegrityProtected | CCioAuthentication::ConfidentialityProtected;
        // A PIN without padding must have one fixed length, because nothing could fill the rest.
        // With min 4 and stored 8 a padded PIN suits, an unpadded one doesn't. Half of 250 leaves
        // 125 bytes for each of the two PINs in a change.
        return format == CCioPasswordAuth::AsciiNumeric && (flags & kProtected) == 0 && min > 0 &&
               (IsPadded() ? min <= stored : min == stored) && stored <= kMostData / 2;
    }
    // What the user may enter, which must not leave its place.
    SCU::PinLengths Limits() const {
        // The driver's settings can raise both limits of the record but not lower them, and the
        // stored length caps the upper one. A record with min 4, max 6 and stored 8 gives 4 to 8
        // with a driver's 5 to 12 only after the lower limit is raised, so 5 to 8. A max of 0
        // means none is set, and stored takes its place.
        const auto driver = SCU::PinPadDriverLengths(IsAdministrators(flags));
        const int longest = std::max(max > 0 ? max : stored, driver ? driver->max : 0);
        return {std::max(min, driver ? driver->min : 0), std::min(longest, stored)};
    }
};

// ---- The reader ----

// Asked of the reader again when the connection to the card is another one.
void PinPadEntry::Attach() {
    CIasTerminal& terminal = m_pin.card().terminal();
    // A reader that turned out to have no keypad isn't asked again on the same connection either,
    // as m_connection is set before the attempt.
    if (terminal.pcsc().GetCardHandle() == m_connection)
        return;
    Detach();
    const CTransaction transaction(m_pin.card(), false);
    // The handle is read within the transaction, so that the reader is attached with the one in
    // use now and not with the one compared above.
    m_connection = terminal.pcsc().GetCardHandle();
    SpeCapabilities reader{};
    // If only the second call fails, the limits stay 0. speSupported then says no, since a PIN
    // that suits has a stored length of at least 1.
    if (SpeAttach(m_connection, &m_reader) != 1 || SpeGetCapabilities(m_reader, &reader) != 1)
        return;
    m_shortest = static_cast<int>(reader.minPinLength);
    m_longest = static_cast<int>(reader.maxPinLength);
}

void PinPadEntry::Detach() {
    if (m_reader != 0)
        SpeDetach(m_reader);
    m_reader = m_shortest = m_longest = 0;
    // A reader attached later must get the outcome texts again.
    m_hasTexts = false;
}

bool PinPadEntry::speSupported() {
    const Place pin(m_pin.Record());
    // The record is tested first, so a PIN that no keypad can serve doesn't cause the reader to be
    // attached.
    if (!pin.SuitsReader())
        return false;
    Attach();
    // The reader must allow entries as short as the PIN's minimum and as long as its whole place.
    return m_reader != 0 && m_shortest <= pin.min && pin.stored <= m_longest;
}

// That may renew a connection whose card was reset without a word to the card object: the PIN's
// folder is selected even if it seems to be.
void PinPadEntry::loadPinPadStrings(const char* enter, const char* enterNew, const char* confirm) {
    // The index is the text's number in the reader. Texts 0 to 2 depend on the PIN and are loaded
    // for each entry; 3 to 9 are the same for all PINs and are loaded once per attachment. The
    // order of kOutcomes therefore matters.
    int index = 0;
    for (const char* const text : {enter, enterNew, confirm})
        SpeLoadString(m_reader, index++, text);
    if (!m_hasTexts) {
        for (const char* const text : kOutcomes)
            SpeLoadString(m_reader, index++, text);
    }
    m_hasTexts = true;
    CFileControlParameters parameters;
    m_pin.card().selectDF(m_pin.card().iasPath(m_pin.cia()), &parameters);
}

// Callers carry on as after success when this returns, so every failed entry has to leave it by an
// exception. A command that the reader didn't carry out ends at the first check, before the status
// is looked at.
void PinPadEntry::Finish(bool isDone, int status) const {
    constexpr int kNoStatus = 0xFFFF;
    VC::Require(isDone);
    // The reader's command went past the channel, which some cards end then.
    const CCard& card = m_pin.card().ciaCard();
    // An interruptible channel survives the reader's command and is kept.
    if (card.sm() && !card.secureMessageHandler()->interruptible()) {
        try {
            m_pin.card().secureMessaging(false);
        } catch (const VC::CardFrameworkException& failure) { // what the card said tells more
            SCU_TRACE(WARNING, "channel not ended: " << failure.GetDebugMessage());
        }
    }
    long code = 0;
    // Without a status from the card, the reader's own error code explains more, if there is one.
    // Otherwise the status goes to processPinResult like any other.
    if (status == kNoStatus && SpeGetSCardStatus(m_reader, &code) == 1 && code != 0)
        throw SCU::OsException(static_cast<unsigned long>(code), "OsException");
    m_pin.processPinResult(static_cast<unsigned short>(status));
}

// ---- Entries ----

// The reader's texts come before all commands of an entry.

void PinPadEntry::verifySpe() {
    doVerifySpe(false);
}

ByteVector PinPadEntry::getSessionPinSpe() {
    return doVerifySpe(true);
}

// Both kinds of entry share one course. For a session PIN a challenge is sent before the entry, P1
// of the command is 0xFC instead of 0, and the session PIN is fetched afterwards.
ByteVector PinPadEntry::doVerifySpe(bool wantSessionPin) {
    constexpr unsigned char kForSession = 0xFC;
    constexpr unsigned char kFetchSessionPin = 0xFD;
    const CTransaction transaction(m_pin.card(), false);
    Allow(speSupported());
    const Place pin(m_pin.Record());
    const unsigned char reference = m_pin.Reference();
    // The data is padding over the whole stored length, and the reader writes the digits over its
    // beginning.
    Command<SpeVerifyPinTemplate> command(
        {0x00, 0x20, wantSessionPin ? kForSession : static_cast<unsigned char>(0), reference},
        ByteVector(pin.padding, pin.stored));
    command.minLength = numeric_cast<unsigned char>(pin.min);
    command.maxLength = numeric_cast<unsigned char>(pin.stored);

    const Questions& questions = QuestionsFor(m_pin);
    loadPinPadStrings(questions.enter, questions.enterNew, questions.confirm);
    m_pin.Prepare(CCioAccessControlRule::Execute);
    const ByteVector challenge = wantSessionPin ? BeginSession() : ByteVector();
    // Cleared before the command goes out, so that an entry that fails or is cancelled leaves the
    // PIN marked as not verified.
    m_pin.SetVerified(false);
    int status = 0;
    const bool isDone = SpeDirectVerifyPin(m_reader, &command, &status) == 1;
    Finish(isDone, status);
    // Only a plain entry marks the PIN as verified here.
    if (!wantSessionPin) {
        m_pin.SetVerified(true);
        return ByteVector();
    }
    const CCard& card = m_pin.card().ciaCard();
    const auto channel = static_cast<unsigned char>(card.logicalChannel());
    // Sends the same challenge that BeginSession gave the card before the entry.
    return card.sendReceive({channel, 0x21, kFetchSessionPin, reference, challenge}).data;
}

// The session PIN comes through a channel if there is one that the reader's command doesn't end.
ByteVector PinPadEntry::BeginSession() const {
    constexpr unsigned char kChallenge = 0xFB;
    CCard& card = m_pin.card().ciaCard();
    const auto isInterruptible = [&] { return card.secureMessageHandler()->interruptible(); };
    // A channel is started only if it will outlast the reader's command, for then the session PIN
    // can come back through it.
    if (!card.sm() && card.secureMessageHandler() != nullptr && isInterruptible())
        m_pin.card().secureMessaging(true);
    // A channel that the reader's command would end is given up beforehand, so the commands that
    // follow don't count on it.
    if (card.sm() && !isInterruptible()) {
        card.secureMessageHandler()->reset();
        card.smoff();
    }
    m_pin.SelectFolder();
    const ByteVector challenge = IASSCU::GenerateRandom(8);
    card.verify(kChallenge, m_pin.Reference(), challenge, true);
    return challenge;
}

// With an empty oldPin the reader asks for the old PIN as well; otherwise it asks only for the new
// one. Both lie in places of the same shape, so one Place serves for both.
void PinPadEntry::changeSpe(const ByteVector& oldPin) {
    constexpr unsigned char kChangeReferenceData = 0x24;
    const CTransaction transaction(m_pin.card(), false);
    Allow(speSupported() && !m_pin.Has(CCioAuthentication::ChangeDisabled));
    VC::Require(m_pin.Has(CCioAuthentication::ExchangeRefData));
    const Place pin(m_pin.Record());
    const Questions& questions = QuestionsFor(m_pin);
    loadPinPadStrings(questions.enter, questions.enterNew, questions.confirm);
    Replace(kChangeReferenceData, CCioAccessControlRule::Update, pin, pin, oldPin);
    // Reached only after a change that succeeded, since Replace throws otherwise.
    m_pin.updateCio(true, StoredPin::SetToNow);
}

// Gives the PIN a new value by means of the PIN that its record names as its authentication
// object. An empty unblockingPin lets the reader ask for that one too.
void PinPadEntry::unblockSpe(IAuth::UnblockOptions options, const ByteVector& unblockingPin) {
    constexpr unsigned char kResetRetryCounter = 0x2C;
    Allow(options == IAuth::NoUnblockOptions);
    VlmCard& card = m_pin.card();
    const CTransaction transaction(card, false);
    Allow(speSupported() && !m_pin.Has(CCioAuthentication::UnblockDisabled));
    const ByteVector authId = m_pin.Record().authIdReference();
    Allow(!authId.empty());
    // Something other than a PIN, such as a key, can be the authentication object. The cast then
    // gives null and the entry is refused.
    const auto unblocking = std::dynamic_pointer_cast<IPin>(card.getAuth(m_pin.cia(), authId));
    Allow(unblocking != nullptr);
    if (!unblockingPin.empty())
        RequirePossible(*unblocking, unblockingPin);
    const Place old(*unblocking);
    const Place next(m_pin.Record());
    // Both PINs must fit into one command: a new PIN stored in 8 bytes leaves 242 for the old one.
    // The old one has to suit the reader only if it is entered there.
    Allow(old.stored <= kMostData - next.stored && (!unblockingPin.empty() || old.SuitsReader()));

    const Questions& questions = UsersQuestions(card);
    loadPinPadStrings(kOfAdministrator.enter, questions.enterNew, questions.confirm);
    card.establishSC(m_pin.cia(), unblocking->verifyProtection(), false);
    const auto replace = [&] {
        Replace(kResetRetryCounter, kAttributeAccess, old, next, unblockingPin);
    };
    if (unblockingPin.empty())
        replace();
    else
        SendConfirmed(*unblocking, unblockingPin, replace);
    // The flags are those of the unblocking PIN, not of the PIN that gets a new value.
    const bool isByAdministrator = (old.flags & CCioAuthentication::UnblockingPassword) != 0;
    m_pin.updateCio(true, isByAdministrator ? StoredPin::SetToNow : StoredPin::ClearTime);
}

// Serves changing and unblocking alike. The data is the old PIN's part followed by the new one's,
// and parts that the reader is to fill hold padding.
void PinPadEntry::Replace(unsigned char ins, int accessMode, const Place& old, const Place& next,
                          const ByteVector& oldPin) {
    // Without padding a shorter one would take the first digits of the new one.
    const int shortest = oldPin.empty() || old.IsPadded() ? 0 : old.min;
    VC::Require(oldPin.size() >= shortest && oldPin.size() <= old.stored, VC::ExcPinLength);
    const bool isWhole = !oldPin.empty() && !old.IsPadded();
    // A given PIN without padding takes only its own length: six digits put the new PIN at offset
    // 6 even if 8 bytes are stored. In the other cases the old part has its full stored length.
    const int newOffset = isWhole ? oldPin.size() : old.stored;
    ByteVector data(old.padding, newOffset);
    data += ByteVector(next.padding, next.stored);
    // The reader asks for the old PIN, too, when both places begin with the same byte.
    std::copy(oldPin.begin(), oldPin.end(), data.begin());
    // The first bytes are a signal to the reader, so they are made equal when it is to ask for
    // both PINs and different when it isn't. If an old PIN begins with 0x31 and the new place is
    // padded with 0x31, the new place's first byte becomes 0xCE. The new PIN's first digit
    // overwrites it.
    if (oldPin.empty())
        data[0] = data[newOffset];
    else if (data[0] == data[newOffset])
        data[newOffset] = static_cast<unsigned char>(~data[0]);

    Command<SpeReplacePinTemplate> command({0x00, ins, 0x00, m_pin.Reference()}, data);
    // Counted from the start of the data, not from that of the command.
    command.newPinOffset = static_cast<std::uint32_t>(newOffset);
    const SCU::PinLengths ofOld = old.Limits();
    const SCU::PinLengths ofNew = next.Limits();
    // The command has one pair of limits for both PINs, so it gets the widest: 4 to 8 and 6 to 12
    // become 4 to 12.
    command.minLength = numeric_cast<unsigned char>(std::min(ofOld.min, ofNew.min));
    command.maxLength = numeric_cast<unsigned char>(std::max(ofOld.max, ofNew.max));

    m_pin.Prepare(accessMode);
    int status = 0;
    const bool isDone = SpeDirectReplacePin(m_reader, &command, &status) == 1;
    Finish(isDone, status);
    // The new PIN has to be verified before it counts as such.
    m_pin.SetVerified(false);
}

// ---- A pad on the screen ----

bool PinPadEntry::SoftSpeSupported() const {
    const VC::ConfigHandle section(SYS_ConfigOpen(CardSwitches::kSection));
    return VC::ConfigInt(section.get(), "UseSoftPinEntry") != 0 &&
           m_pin.Record().pwdType() == CCioPasswordAuth::AsciiNumeric;
}

// Gives ten bytes from the card for the order of the digits on the screen. An empty answer means
// that there is no such order, whether the card refused, the connection failed or the length was
// wrong, so callers must be ready for it.
ByteVector PinPadEntry::genPermutations() {
    constexpr int kDigits = 10;
    try {
        CCard& card = m_pin.card().ciaCard();
        // This object and the next are named so that they last until the challenge has been
        // received.
        const CommandClass proprietary(card, true);
        const SCU::SecretExchange exchange; // the order of the keys tells the PIN
        const ByteVector digits = card.getChallenge(0x00, 0x02, kDigits);
        return digits.size() == kDigits ? digits : ByteVector();
    } catch (const VC::CardFrameworkException&) {
        return ByteVector();
    }
}

} // namespace IAS
