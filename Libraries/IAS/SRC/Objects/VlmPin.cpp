/*
 * Verifies, changes, unblocks and blocks a PIN on the card, and judges which values can be that
 * PIN. An operation first checks the form of what it was given, then prepares the record for the
 * kind of access, and then sends its command. Presenting a PIN marks it as not verified until the
 * card has accepted it. After a change or an unblocking with a new PIN, that PIN is verified
 * before the record is updated; a failure there is logged and doesn't undo the success. Entry at a
 * reader goes through m_pinPad, which is built on the same record.
 */
#include "IAS/SRC/Objects/VlmPin.h"

#include "IAS/SRC/Card/KeyContainers.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/CommandClass.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Commands/SentOnce.h"
#include "IAS/SRC/Scu/Random.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Values/Apdu.h"

#include <algorithm>

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

constexpr int kMostData = 255; // of a command
constexpr int kSpareTries = 3; // one is left of them when a PIN was wrong twice

// What VERIFY does beside comparing a PIN.
enum VerifyMode : unsigned char {
    Compare = 0x00,
    // The next three are the steps of getSessionPin, in this order: hand over a challenge, present
    // the PIN, and fetch the session PIN with the same challenge.
    BeginSessionPin = 0xFB,
    CompareForSessionPin = 0xFC,
    GetSessionPin = 0xFD,
    // Presents a session PIN instead of the PIN itself; see verifySessionPin.
    CompareSessionPin = 0xFE,
};

// Once the card has a new PIN, no failure may tell the user otherwise: he would lose tries with the
// old one.
template <typename Commands>
void TryAfterwards(const Commands& commands) {
    // What the commands did before one of them threw remains, so a result variable of the caller
    // keeps the value it had by then.
    try {
        commands();
    } catch (...) {
        SCU_TRACE(WARNING, "The card has the new PIN, but not all that follows it was done");
    }
}

// What the card says of its rules; none for a card that doesn't.
ByteVector RulesIn(const ByteVector& dataObject) {
    constexpr unsigned long kRules = 0xDF3F;
    // Without that tag the result is empty, which getPinPolicyData treats like rules that are too
    // short: it makes the policy from the record.
    const CBerTlv rules = CBerTlv(dataObject).getSubTlv(kRules);
    return rules.isNull() ? ByteVector() : rules.data();
}

// Places among the rules.
constexpr std::size_t kShortest = 1;
constexpr std::size_t kLongest = 2;
constexpr std::size_t kCharacters = 3; // which a PIN may have
// Any other value in that place lets a PIN have any characters.
constexpr unsigned char kDigits = 0x01;

// What the card's rules make of the record's form. Without a length there the record's counts.
SCU::PinForm FormByRules(SCU::PinForm form, bool isFilledUp, const PinPolicyData& policy) {
    // Neither 0 nor 0xFF counts as a length.
    const auto isLength = [](unsigned char rule) { return rule != 0 && rule != 0xFF; };
    const unsigned char shortest = policy.rules[kShortest];
    const unsigned char longest = policy.rules[kLongest];
    form.type = policy.rules[kCharacters] == kDigits ? CCioPasswordAuth::AsciiNumeric
                                                     : SCU::PinForm::kAnyType;
    if (isLength(shortest))
        form.minLength = shortest;
    // A PIN that is filled up keeps the stored length of the record, whatever the card calls the
    // longest.
    if (isLength(longest) && !isFilledUp)
        form.storedLength = longest;
    // Has to follow the stored length, which limits it. With 8 stored in the record and 12 as the
    // card's longest, a PIN that is filled up gets min(12, 8) = 8; for another the stored length
    // has just become 12, and so has this.
    if (isLength(longest))
        form.maxLength = std::min<int>(longest, form.storedLength);
    return form;
}

// Puts the record's values in the places where the card's own rules have them, so that readers of
// the policy needn't tell the two apart. The source says which it is, and CheckNewPin relies on
// that.
PinPolicyData PolicyFromRecord(const IPin& pin) {
    constexpr unsigned char kYes = 0x55;
    constexpr unsigned char kNo = 0xAA;
    constexpr unsigned char kAnyCharacters = 0x1F;
    // Keeps the low eight bits only: 300 would become 44, and -1 would become 0xFF.
    const auto byte = [](int number) { return static_cast<unsigned char>(number); };
    const auto answer = [](bool isYes) { return isYes ? kYes : kNo; };
    const bool hasDigits = pin.format() == CCioPasswordAuth::AsciiNumeric;
    return {PinPolicyData::FromRecord,
            0,
            {byte(pin.remainingTries()),
             byte(pin.minPinLength()),
             byte(pin.maxPinLength()),
             byte(hasDigits ? kDigits : kAnyCharacters),
             0xAA,
             0x00,
             0xFF,
             0xFF,
             0x55,
             0x00,
             answer(pin.unblockAllowed()),
             0xFF,
             0xFF,
             0xAA,
             0xFF,
             answer(pin.changeAllowed()),
             answer(!pin.isInitialized()),
             0x00,
             0x00,
             0x00}};
}

} // namespace

VlmPin::VlmPin(VlmCard& card, const ObjectHandle& handle)
    : UserSecretObject(card, handle), m_pinPad(m_record) {}

// The flag is a negative one: a record without it allows the change. The operation itself also
// demands ExchangeRefData.
bool VlmPin::changeAllowed() const {
    return !m_record.Has(CCioAuthentication::ChangeDisabled);
}

int VlmPin::pwdReference() const {
    return CardReference(m_record.Record().pwdReference());
}

// ---- Verification ----

void VlmPin::verify(const ByteVector& pin) {
    Require(!pin.empty(), VC::ExcIllegalParameter);
    RequirePossible(*this, pin);
    Try(pin);
}

// Verifies without looking at the PIN's form, for callers that have done so or that want to
// present a value whatever it looks like. The last line is reached only when nothing before it
// threw.
void VlmPin::Try(const ByteVector& pin) {
    m_record.Prepare(CCioAccessControlRule::Execute);
    Verifying([&] { Present(Compare, pin); });
    m_record.SetVerified(true);
}

void VlmPin::verify(const ByteVector& pin, bool proprietaryClass) {
    // Spans the whole verification, and is gone again when that ends or throws.
    const CommandClass scope(m_record.card().ciaCard(), proprietaryClass);
    verify(pin);
}

void VlmPin::Present(unsigned char mode, const ByteVector& pin) {
    // Comes first because it may throw: the record then still tells what it told before, as
    // nothing was sent.
    const ByteVector data = PaddedPin(*this, pin);
    // Before the command, so that a wrong PIN or a lost answer leaves the PIN as not verified.
    // Marking it as verified is up to the caller.
    m_record.SetVerified(false);
    m_record.card().ciaCard().verify(mode, m_record.Reference(), data, false);
}

bool VlmPin::sessionPinSupported() const {
    return m_record.card().sessionPinSupported(m_record.Reference());
}

// Leaves the PIN marked as not verified: Present says so, and nothing here takes it back, even
// though the card has compared the PIN.
ByteVector VlmPin::getSessionPin(const ByteVector& pin) {
    constexpr int kChallengeSize = 8;
    constexpr unsigned char kVerify = 0x20;
    Require(!pin.empty(), VC::ExcIllegalParameter);
    RequirePossible(*this, pin);
    m_record.Prepare(CCioAccessControlRule::Execute);
    CCard& commands = m_record.card().ciaCard();
    const unsigned char reference = m_record.Reference();
    // One challenge serves the first and the last command, so it is made once, before either of
    // them.
    const ByteVector challenge = IASSCU::GenerateRandom(kChallengeSize);
    return Verifying([&] {
        commands.verify(BeginSessionPin, reference, challenge, false);
        Present(CompareForSessionPin, pin);
        // This command is put together by hand, so its class byte has to carry the logical
        // channel.
        const auto channel = static_cast<unsigned char>(commands.logicalChannel());
        return commands.sendReceive({channel, kVerify, GetSessionPin, reference, challenge}).data;
    });
}

void VlmPin::verifySessionPin(const ByteVector& sessionPin) {
    Require(!sessionPin.empty(), VC::ExcIllegalParameter);
    m_record.PrepareWithoutTry(CCioAccessControlRule::Execute);
    m_record.SetVerified(false);
    try {
        m_record.card().ciaCard().verify(CompareSessionPin, m_record.Reference(), sessionPin, true);
    } catch (const SCU::IsoException& refusal) {
        // Asked before the status word is looked at: without tries left the session PIN counts as
        // not usable, whatever the card answered. With 2 tries left, SecurityNotSatisfied and
        // WrongLength become WrongSecret, and other refusals go on unchanged.
        if (remainingTries() == 0)
            throw SCU::IsoException(StatusWord::SecretNotUsable, "IsoException");
        if (refusal.sw12() == StatusWord::SecurityNotSatisfied ||
            refusal.sw12() == StatusWord::WrongLength)
            throw SCU::IsoException(StatusWord::WrongSecret, "IsoException");
        throw;
    }
    m_record.SetVerified(true);
}

void VlmPin::changeSpe(const ByteVector& oldPin) {
    // An empty old PIN is passed on without a check; one that is given has to be possible before
    // the reader is involved.
    if (!oldPin.empty())
        RequirePossible(*this, oldPin);
    m_pinPad.changeSpe(oldPin);
}

bool VlmPin::isVerified() {
    speSupported(); // attaches the reader's keys
    return m_record.AskVerified(m_pinPad.IsAttached());
}

bool VlmPin::logout() {
    // Other than in isVerified, a failure of the reader doesn't end the operation.
    try {
        speSupported();
    } catch (...) { // the card is asked all the same
    }
    return m_record.Logout(m_pinPad.IsAttached());
}

void VlmPin::invalidate() {
    // The record comes first: once the PIN is blocked, it could no longer authorize an update. The
    // time of the last change stays, as the user has no new PIN.
    m_record.updateCio(false, StoredPin::KeepTime);
    // Uses Try and not verify, because the values tried here needn't pass as possible PINs.
    StoredPin::Block(minPinLength(), [&](const ByteVector& value) { Try(value); });
}

// ---- New PINs ----

void VlmPin::change(const ByteVector& oldPin, const ByteVector& newPin) {
    // Two flags have to agree: ChangeDisabled must be absent and ExchangeRefData present.
    Require(changeAllowed() && m_record.Has(CCioAuthentication::ExchangeRefData),
            VC::ExcFunctionNotAllowed);
    Require(!oldPin.empty() && !newPin.empty(), VC::ExcIllegalParameter);
    CheckNewPin(newPin);
    // The old PIN goes first and the new one follows at once, with nothing between them to tell
    // the card where one ends.
    ByteVector data = LeadingPin(*this, oldPin);
    data += PaddedPin(*this, newPin);
    SendConfirmed(*this, oldPin, [&] {
        Send(CCioAccessControlRule::Update, &CCard::changeReferenceData, 0x00, data,
             [&] { return IsChanged(oldPin, newPin); });
    });
    // What was verified was the old PIN. The new one is verified next, since updating the record
    // may need it.
    m_record.SetVerified(false);
    TryAfterwards([&] { Try(newPin); });
    m_record.updateCio(true, StoredPin::SetToNow);
}

// A wrong guess costs a try, which the old PIN gives back; if that is wrong, too, there is still
// one left.
bool VlmPin::IsChanged(const ByteVector& oldPin, const ByteVector& newPin) {
    bool isChanged = false;
    TryAfterwards([&] {
        m_record.ReadDataObject();
        // With fewer than 3 tries nothing is guessed, and Send reports the failure. With 3, a
        // wrong new PIN leaves 2; the right old one then restores the count, and a wrong one
        // leaves 1.
        if (m_record.RemainingTries() < kSpareTries)
            return;
        isChanged = Succeeds([&] { Try(newPin); });
        if (!isChanged)
            Try(oldPin);
    });
    return isChanged;
}

void VlmPin::unblock(const ByteVector& unblockingValue, const ByteVector& newPin) {
    Require(unblockAllowed(), VC::ExcFunctionNotAllowed);
    Require(!unblockingValue.empty(), VC::ExcIllegalParameter);
    CheckNewPin(newPin);
    // Names the object whose holder may unblock this PIN. Without it there is nobody to check the
    // unblocking value against.
    const ByteVector authId = m_record.Current().authIdReference();
    Require(!authId.empty(), VC::ExcFunctionNotAllowed);
    const std::shared_ptr<IAuth> permission = m_record.card().getAuth(cia(), authId);
    // Null when something other than a PIN gives the permission. The unblocking value is then an
    // answer that can't be sent again, so neither a repetition nor a later verification is tried.
    const auto pin = std::dynamic_pointer_cast<IPin>(permission);
    // Whether the new PIN is the user's own, and not one that he has to change.
    const bool isUsers =
        pin == nullptr || (pin->pwdFlags() & CCioAuthentication::UnblockingPassword) != 0;
    ByteVector data = UnblockingData(permission.get(), unblockingValue);
    if (!newPin.empty())
        data += PaddedPin(*this, newPin);
    // Has to match the data: without a new PIN only the unblocking part is sent, and the PIN keeps
    // its value.
    const unsigned char mode = newPin.empty() ? WithValue : WithValueAndNewPin;
    const auto send = [&] {
        const SentOnce once(m_record.card().ciaCard(), pin == nullptr);
        Send(kAttributeAccess, &CCard::resetRetryCounter, mode, data,
             [&] { return pin != nullptr && IsUnblockedNow(*pin, mode, data); });
    };
    if (pin == nullptr || newPin.empty())
        send();
    else
        SendConfirmed(*pin, unblockingValue, send);

    // The answer of a key counts only once.
    if (pin != nullptr)
        TryAfterwards([&] { pin->verify(unblockingValue); });
    DescribeNewPin(newPin, isUsers ? StoredPin::SetToNow : StoredPin::ClearTime);
}

// Twice does no harm, unless the unblocking PIN is wrong.
bool VlmPin::IsUnblockedNow(const IPin& unblocking, unsigned char mode, const ByteVector& data) {
    bool isUnblocked = false;
    TryAfterwards([&] {
        if (unblocking.remainingTries() < kSpareTries)
            return;
        // Sent without isDone, so a second failure throws, ends in TryAfterwards and leaves the
        // result false. The limit of 3 tries is there because an unblocking PIN that is wrong
        // loses one each time.
        Send(kAttributeAccess, &CCard::resetRetryCounter, mode, data);
        isUnblocked = true;
    });
    return isUnblocked;
}

void VlmPin::unblock(const ByteVector& newPin) {
    Require(unblockAllowed(), VC::ExcFunctionNotAllowed);
    CheckNewPin(newPin);
    // An empty PIN stays empty here, to go with the mode WithNothing, which only resets the
    // counter.
    const ByteVector data = newPin.empty() ? newPin : PaddedPin(*this, newPin);
    Send(kAttributeAccess, &CCard::resetRetryCounter, newPin.empty() ? WithNothing : WithNewPin,
         data);
    DescribeNewPin(newPin, StoredPin::SetToNow);
}

// Changing the record may take the PIN itself. Nobody is asked for it then: who unblocks it may be
// another than its user, who isn't left authenticated either.
void VlmPin::DescribeNewPin(const ByteVector& newPin, StoredPin::SetTimeOfLastChangeOption time) {
    // Order matters: verify, update the record, log out. Without a new PIN neither the first nor
    // the last is done, and who was authenticated before stays so.
    if (!newPin.empty())
        TryAfterwards([&] { Try(newPin); });
    m_record.updateCio(true, time);
    if (!newPin.empty())
        logout();
}

// A command that gives the PIN a new value. `isDone` tells whether it did when the card's answer
// was lost or forged, or leaves that open.
void VlmPin::Send(int accessMode, Command command, unsigned char p1, const ByteVector& data,
                  const std::function<bool()>& isDone) {
    // Outside the try block: when this fails, the new value hasn't been sent, and there is no need
    // to ask whether it arrived.
    m_record.Prepare(accessMode);
    try {
        (m_record.card().ciaCard().*command)(p1, m_record.Reference(), data, false);
    } catch (const SCU::IsoException& refusal) {
        // A refusal is dropped only if its status word leaves the outcome open and isDone confirms
        // the change; Send then returns as after a success.
        if (!SCU::MayBeDone(refusal.sw12()) || isDone == nullptr || !isDone())
            m_record.processPinResult(refusal.sw12());
    } catch (const VC::CardFrameworkException&) {
        // There is no status word to judge by here, so isDone alone decides.
        if (isDone == nullptr || !isDone())
            throw;
    }
}

// Cards with rules of their own check it themselves.
void VlmPin::CheckNewPin(const ByteVector& newPin) const {
    // An empty PIN gets past this only when the rules are the card's: for the others checkPin
    // throws or returns false.
    if (getPinPolicyData().source != PinPolicyData::FromCard)
        Require(checkPin(ByteVector(), newPin), VC::ExcIllegalParameter);
}

SCU::PinForm VlmPin::Form() const {
    const CCioPasswordAuth& record = m_record.Record();
    return {record.pwdType(), record.minLength(), record.storedLength(), record.maxLength(),
            record.padChar()};
}

// A card with rules of its own may have taken what the record excludes.
bool VlmPin::IsAllowed(const ByteVector& pin) const {
    // The record is asked first, which spares reading the card's rules when it already allows the
    // PIN.
    if (Form().CanBe(pin, isChosen()))
        return true;
    const PinPolicyData policy = getPinPolicyData();
    return policy.source == PinPolicyData::FromCard &&
           FormByRules(Form(), needsPadding(), policy).CanBe(pin, isChosen());
}

// Others may have given the card another PIN with another record, and told nobody.
bool VlmPin::canBe(const ByteVector& pin) const {
    if (IsAllowed(pin))
        return true;
    // The second look is then at what the card has now, and not at what was remembered.
    m_record.card().forgetAuthentications();
    return IsAllowed(pin);
}

// Ignores the old PIN. Bad characters and lengths throw; false is left for an empty PIN where the
// least length is 0.
bool VlmPin::checkPin(const ByteVector&, const ByteVector& newPin) const {
    const CCioPasswordAuth& record = m_record.Record();
    const bool isEncoded = record.pwdType() != CCioPasswordAuth::AsciiNumeric &&
                           record.pwdType() != CCioPasswordAuth::Utf8;
    Require(!isEncoded && Form().TakesCharactersOf(newPin), VC::ExcPinInvalid);
    // A greatest length of 0 or less sets no limit of its own. With 4 at least, 8 stored and no
    // greatest length, 8 bytes pass and 9 don't; with 6 as the greatest, 7 are too many.
    const bool fits = newPin.size() >= record.minLength() &&
                      newPin.size() <= record.storedLength() &&
                      (record.maxLength() <= 0 || newPin.size() <= record.maxLength());
    Require(fits, VC::ExcPinLength);
    return !newPin.empty();
}

PinPolicyData VlmPin::getPinPolicyData() const {
    PinPolicyData policy;
    // A failure is swallowed and leaves the policy as it was constructed, so callers have to look
    // at its source.
    Succeeds([&] {
        const ByteVector rules = RulesIn(m_record.ReadDataObject());
        const int size = static_cast<int>(policy.rules.size());
        if (rules.size() < size) {
            policy = PolicyFromRecord(*this);
            return;
        }
        // Takes as many bytes as the table holds and drops those after them.
        std::copy(rules.begin(), rules.begin() + size, policy.rules.begin());
        policy.source = PinPolicyData::FromCard;
    });
    return policy;
}

ByteVector VlmPin::genRandomPin() const {
    const CCioPasswordAuth& record = m_record.Record();
    const int stored = record.storedLength();
    const int most = record.maxLength();
    // The smaller of both lengths, if there is a greatest one: 8 stored and 6 at most give 6,
    // while 8 stored and 0 give 8.
    const int length = most > 0 && most < stored ? most : stored;
    Require(length > 0 && length <= kMostData, VC::ExcFormatNotSupported);
    return record.pwdType() == CCioPasswordAuth::AsciiNumeric
               ? IASSCU::GenerateAsciiNumericRandom(length)
               : IASSCU::GenerateRandom(length);
}

Date VlmPin::timeOfLastChange() const {
    return Date().fromBER(m_record.Record().lastPasswordChange());
}

bool VlmPin::clearTimeOfLastChange() {
    return m_record.updateCio(false, StoredPin::ClearTime);
}

} // namespace IAS
