/*
 * Turns a security condition into entries by the user, and throws when it can't be met.
 * `authenticate` looks for a finger sensor, ends earlier logins if there is one, and lets Satisfy
 * walk the condition; where that names ways to authenticate, Verify picks one and hands it to the
 * PIN or finger entry. They share the UserContext in Private, which holds the cancellation, the
 * session PIN, the switches for texts and windows, and the callbacks to the owner's virtual
 * methods. Changing and unblocking a PIN bypass the conditions and go straight to the reader or
 * the pad.
 */
#include "IAS/SRC/UserAuthentication/UserAuthentication.h"

#include "CoreLib/CardFrameworkException.h"
#include "DialogBridge/Biometry/BioDialog.h"
#include "IAS/SRC/Card/ICard.h"
#include "IAS/SRC/UserAuthentication/BioUnits.h"
#include "IAS/SRC/UserAuthentication/FingerEntry.h"
#include "IAS/SRC/UserAuthentication/PinEntry.h"
#include "IAS/SRC/UserAuthentication/PinTexts.h"
#include "IAS/SRC/UserAuthentication/ReaderEntry.h"
#include "IAS/SRC/UserAuthentication/ScreenPad.h"

#include <algorithm>
#include <set>
#include <stdexcept>

namespace IAS {

using Condition = CCioSecurityCondition;

namespace {

using Ways = std::vector<std::shared_ptr<IAuth>>;

// For one call of `authenticate`.
struct Request {
    bool report;
    std::shared_ptr<BioUnit> sensor; // null when the user can't use a finger
};

// Of several ways that would do, the last one of the highest rank is taken. 0 is for none.
int RankOf(const IAuth& auth, const Request& request) {
    // 4 is a finger that can be used now, 3 a user's PIN, 2 an administrator's, and 1 a finger
    // that can't be used, which is kept so that Verify can tell the user why.
    if (const auto* const pin = dynamic_cast<const IPin*>(&auth))
        return IsForAdministration(*pin) ? 2 : 3;
    const auto* const bio = dynamic_cast<const IBio*>(&auth);
    if (bio == nullptr)
        return 0;
    return request.sensor != nullptr && IsUsableFinger(*bio) ? 4 : 1;
}

std::shared_ptr<IAuth> BestOf(const Ways& ways, const Request& request) {
    std::shared_ptr<IAuth> best;
    // Starting at 1 drops rank 0. Equals pass the test below, so the later one wins: ranks 2, 3,
    // 3, 1 give the third way. The result is null if nothing has a rank.
    int highest = 1;
    for (const auto& way : ways) {
        const int rank = RankOf(*way, request);
        if (rank < highest)
            continue;
        best = way;
        highest = rank;
    }
    return best;
}

bool IsFinger(const IAuth& auth) {
    return auth.type() == IAuth::Bio;
}

// Who expects to use a finger learns why he can't use the PIN instead.
void WarnOfUnusable(const IPin& pin) {
    // This only tells the user; VerifyPin then throws for the same two states.
    if (!pin.isInitialized())
        BioModelessMsg(VC::BioPinNotInitialized);
    else if (pin.remainingTries() == 0)
        BioModelessMsg(VC::BioPinBlocked);
}

} // namespace

class CUserAuthentication::Private {
public:
    // The owner is still under construction here, so only a reference to it is kept; the callbacks
    // run later and reach the overrides of derived classes. It owns this object and so outlives
    // it.
    Private(CUserAuthentication& owner, ICard& authenticatedCard) : card(authenticatedCard) {
        context.report = [&owner](const IAuth& auth, AuthDataType type,
                                  const VC::ByteVector& data) {
            try {
                owner.onAuthentication(auth.cia(), auth.authId(), type, data);
            } catch (...) { // the card has accepted it all the same
            }
        };
        context.isMet = [&owner](int cia, const CCioAuthReference& reference) {
            return owner.onAuthReference(cia, reference);
        };
    }

    std::shared_ptr<BioUnit> SensorFor(int cia, const Condition& condition) const;
    // The fingers and the user's PINs that it names, and what protects them. Objects on a card may
    // protect each other, so each is looked at once.
    void LogOut(int cia, const Condition& condition, std::set<VC::ByteVector>& known) const;
    void Satisfy(int cia, const Condition& condition, const Request& request);

    ICard& card;
    UserContext context;

private:
    std::shared_ptr<IAuth> Find(int cia, const Condition& condition) const;
    void SatisfyOne(int cia, const std::vector<Condition>& alternatives, const Request& request);
    void Verify(const Ways& ways, const Request& request);
};

std::shared_ptr<IAuth> CUserAuthentication::Private::Find(int cia,
                                                          const Condition& condition) const {
    auto auth = card.getAuth(cia, condition.authId());
    VC::Require(auth != nullptr);
    return auth;
}

// Null also when the condition doesn't take a finger.
std::shared_ptr<BioUnit> CUserAuthentication::Private::SensorFor(int cia,
                                                                 const Condition& condition) const {
    constexpr int kFingers = ICard::NeedsFinger | ICard::NeedsOtherBio;
    // Null for a condition without fingers also keeps `authenticate` from ending logins and from
    // insisting on dialogs.
    if ((card.authTypesOfSC(cia, condition) & kFingers) == 0)
        return nullptr;
    try {
        return FingerSensorAmong(BioUnits(true));
    } catch (const std::runtime_error&) { // a broken one must not keep him from his PIN
        return nullptr;
    }
}

void CUserAuthentication::Private::LogOut(int cia, const Condition& condition,
                                          std::set<VC::ByteVector>& known) const {
    if (condition.type() == Condition::And || condition.type() == Condition::Or) {
        for (const Condition& part :
             condition.type() == Condition::And ? condition.andSc() : condition.orSc())
            LogOut(cia, part, known);
    }
    // Say PIN A is protected by B, and B by A: A goes into `known`, then B, and the second visit
    // to A ends the recursion here.
    if (condition.type() != Condition::AuthId || !known.insert(condition.authId()).second)
        return;
    const auto auth = Find(cia, condition);
    LogOut(cia, auth->verifyProtection(), known);
    const auto* const pin = dynamic_cast<const IPin*>(auth.get());
    // An administrator's PIN stays logged in, but the walk has still passed through it to what
    // protects it.
    if (IsFinger(*auth) || (pin != nullptr && !IsForAdministration(*pin)))
        auth->logout();
}

void CUserAuthentication::Private::Verify(const Ways& ways, const Request& request) {
    const bool hasSensor = request.sensor != nullptr;
    // LogOut has ended earlier logins, so a finger that is verified here was used for an earlier
    // part of the same condition and needn't be given again. Without a sensor nothing was logged
    // out, and this shortcut isn't taken.
    if (hasSensor && std::any_of(ways.begin(), ways.end(), [](const auto& way) {
            return IsFinger(*way) && way->isVerified();
        }))
        return;
    const auto way = BestOf(ways, request);
    // Fails when no way is left, as for an Or that holds nothing but references that aren't met.
    VC::Require(way != nullptr);
    if (const auto pin = std::dynamic_pointer_cast<IPin>(way)) {
        // A PIN was picked despite the sensor, so no finger among the ways can be used: it would
        // have ranked 4 against 3.
        if (hasSensor)
            WarnOfUnusable(*pin);
        return VerifyPin(context, *pin, request.report);
    }
    // Not null: RankOf gives 1 or more only to an IPin or an IBio.
    const auto bio = std::dynamic_pointer_cast<IBio>(way);
    if (hasSensor && IsUsableFinger(*bio))
        return VerifyFinger(context, request.sensor, *bio, request.report);
    // Only a finger of rank 1 gets here, so there was no PIN among the ways to fall back on.
    BioModelessMsg(hasSensor ? VC::BioFingerBlocked : VC::BioNoSensor);
    throw VC::CardFrameworkException(hasSensor ? VC::ExcAuthMechBlocked : VC::ExcFail);
}

void CUserAuthentication::Private::Satisfy(int cia, const Condition& condition,
                                           const Request& request) {
    switch (condition.type()) {
    case Condition::Always:
        return;
    case Condition::AuthId:
        return Verify({Find(cia, condition)}, request);
    case Condition::AuthReference:
        return VC::Require(context.isMet(cia, condition.authReference()),
                           VC::ExcFunctionNotAllowed);
    case Condition::And:
        // The first part that throws ends the walk; nothing here logs out the parts that were
        // verified before it.
        for (const Condition& part : condition.andSc())
            Satisfy(cia, part, request);
        return;
    case Condition::Or:
        return SatisfyOne(cia, condition.orSc(), request);
    default:
        throw VC::CardFrameworkException(VC::ExcFunctionNotAllowed);
    }
}

void CUserAuthentication::Private::SatisfyOne(int cia, const std::vector<Condition>& alternatives,
                                              const Request& request) {
    // Nothing is asked until the whole list is read, so that a later alternative can spare the
    // user: Or(PIN, Always) returns without a window.
    Ways ways;
    for (const Condition& alternative : alternatives) {
        switch (alternative.type()) {
        case Condition::Always:
            return;
        case Condition::AuthReference:
            if (context.isMet(cia, alternative.authReference()))
                return;
            break;
        case Condition::AuthId:
            ways.push_back(Find(cia, alternative));
            break;
        case Condition::And:
        case Condition::Or:
            throw VC::CardFrameworkException(VC::ExcFunctionNotAllowed);
        default:
            // Any other type just drops out of the choice, whereas Satisfy refuses it when it
            // stands alone.
            break;
        }
    }
    Verify(ways, request);
}

CUserAuthentication::CUserAuthentication(ICard& card)
    : m_private(std::make_unique<Private>(*this, card)) {}

CUserAuthentication::~CUserAuthentication() = default;

void CUserAuthentication::authenticate(int cia, const Condition& condition, bool report) {
    const Cancellation& cancellation = m_private->context.cancellation;
    cancellation.Check();
    m_private->card.updateMarker(TriesMarker);
    try {
        const Request request{report, m_private->SensorFor(cia, condition)};
        if (request.sensor != nullptr) {
            // Checked before LogOut, so that a refusal leaves the logins as they were. It applies
            // even if the user would end up entering a PIN.
            VC::Require(displayDialog(), VC::ExcFunctionNotAllowed);
            std::set<VC::ByteVector> known;
            m_private->LogOut(cia, condition, known);
        }
        m_private->Satisfy(cia, condition, request);
    } catch (...) {
        cancellation.Check(); // it tells better why
        throw;
    }
    // A cancel that comes after the last entry still makes the call fail, though the card may have
    // accepted what was entered.
    cancellation.Check();
}

void CUserAuthentication::cancel(CancelReason reason) {
    // Touches the cancellation alone, since `authenticate` may be using the rest of the context on
    // its own thread.
    m_private->context.cancellation.Cancel(reason);
}

VC::ByteVector CUserAuthentication::getSessionPin() const {
    // VerifyOnReader stores it; a session PIN from the pad in a window goes only to the report.
    return m_private->context.sessionPin;
}

std::vector<std::shared_ptr<BioUnit>> CUserAuthentication::bioUnits(bool refresh) const {
    return BioUnits(refresh);
}

void CUserAuthentication::setDisplayDialog(bool on) {
    // When off, VerifyOnReader shows no guiding window, and `authenticate` refuses once it has
    // found a sensor. Windows in which a PIN is entered still open.
    m_private->context.showsDialogs = on;
}

bool CUserAuthentication::displayDialog() const {
    return m_private->context.showsDialogs;
}

void CUserAuthentication::setUseSignPin(bool on) {
    // VerifyFromWindow takes its title and general name from this; the pad and the reader's window
    // go by the PIN's own isUsingSignPin.
    m_private->context.usesSignPin = on;
}

bool CUserAuthentication::isUsingSignPin() const {
    return m_private->context.usesSignPin;
}

void CUserAuthentication::changePinSpe(const std::shared_ptr<IPin>& pin,
                                       const VC::ByteVector& oldPin, const std::string& tokenLabel,
                                       const std::string& reader) {
    // Static, so there is no context whose cancellation `cancel` could reach; the entry ends by
    // the reader itself.
    ChangeOnReader(*pin, oldPin, {tokenLabel, reader});
}

void CUserAuthentication::unblockPinSpe(const std::shared_ptr<IPin>& pin,
                                        const VC::ByteVector& unblockingPin,
                                        const std::string& tokenLabel, const std::string& reader) {
    UnblockOnReader(*pin, unblockingPin, {tokenLabel, reader});
}

void CUserAuthentication::changePinSoftSpe(const std::shared_ptr<IPin>& pin,
                                           const VC::ByteVector& oldPin) {
    // Unlike the calls for the reader, this one ends when `cancel` is called, because each pad
    // waits on the context's cancellation.
    ChangeOnScreen(m_private->context.cancellation, *pin, oldPin);
}

void CUserAuthentication::unblockPinSoftSpe(const std::shared_ptr<IPin>& pin,
                                            const std::shared_ptr<IPin>& unblockingPin,
                                            const VC::ByteVector& unblockingValue) {
    UnblockOnScreen(m_private->context.cancellation, *pin, unblockingPin.get(), unblockingValue);
}

long CUserAuthentication::getSlotColor(const std::string& tokenLabel) {
    return ColourOf(tokenLabel);
}

} // namespace IAS
