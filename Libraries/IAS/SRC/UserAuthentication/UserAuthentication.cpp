#include "IAS/SRC/UserAuthentication/UserAuthentication.h"

#include "CoreLib/CardFrameworkException.h"
#include "DialogBridge/Biometry/BioDialog.h"
#include "IAS/SRC/Card/ICard.h"
#include "IAS/SRC/UserAuthentication/BioUnits.h"
#include "IAS/SRC/UserAuthentication/PinEntry.h"
#include "IAS/SRC/UserAuthentication/PinTexts.h"
#include "IAS/SRC/UserAuthentication/ReaderEntry.h"
#include "IAS/SRC/UserAuthentication/ScreenPad.h"

namespace IAS {

using Condition = CCioSecurityCondition;

namespace {

// Of several ways that would do, the last one of the highest rank is taken. 0 is for none.
int RankOf(const IAuth* auth) {
    if (const auto* const pin = dynamic_cast<const IPin*>(auth))
        return IsForAdministration(*pin) ? 2 : 3;
    return auth != nullptr && auth->type() == IAuth::Bio ? 1 : 0;
}

} // namespace

class CUserAuthentication::Private {
public:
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

    void Satisfy(int cia, const Condition& condition, bool report);

    ICard& card;
    UserContext context;

private:
    std::shared_ptr<IAuth> Find(int cia, const Condition& condition) const;
    void SatisfyOne(int cia, const std::vector<Condition>& alternatives, bool report);
    void Verify(const std::shared_ptr<IAuth>& auth, bool report);
};

std::shared_ptr<IAuth> CUserAuthentication::Private::Find(int cia,
                                                          const Condition& condition) const {
    auto auth = card.getAuth(cia, condition.authId());
    VC::Require(auth != nullptr);
    return auth;
}

void CUserAuthentication::Private::Verify(const std::shared_ptr<IAuth>& auth, bool report) {
    constexpr int kNoSensor = 8059;
    const auto pin = std::dynamic_pointer_cast<IPin>(auth);
    if (auth != nullptr && auth->type() == IAuth::Bio)
        BioModelessMsg(kNoSensor);
    VC::Require(pin != nullptr);
    VerifyPin(context, *pin, report);
}

void CUserAuthentication::Private::Satisfy(int cia, const Condition& condition, bool report) {
    switch (condition.type()) {
    case Condition::Always:
        return;
    case Condition::AuthId:
        return Verify(Find(cia, condition), report);
    case Condition::AuthReference:
        return VC::Require(context.isMet(cia, condition.authReference()),
                           VC::ExcFunctionNotAllowed);
    case Condition::And:
        for (const Condition& part : condition.andSc())
            Satisfy(cia, part, report);
        return;
    case Condition::Or:
        return SatisfyOne(cia, condition.orSc(), report);
    default:
        throw VC::CardFrameworkException(VC::ExcFunctionNotAllowed);
    }
}

void CUserAuthentication::Private::SatisfyOne(int cia, const std::vector<Condition>& alternatives,
                                              bool report) {
    std::shared_ptr<IAuth> chosen;
    for (const Condition& alternative : alternatives) {
        switch (alternative.type()) {
        case Condition::Always:
            return;
        case Condition::AuthReference:
            if (context.isMet(cia, alternative.authReference()))
                return;
            break;
        case Condition::AuthId: {
            const auto auth = Find(cia, alternative);
            const int rank = RankOf(auth.get());
            if (rank != 0 && rank >= RankOf(chosen.get()))
                chosen = auth;
            break;
        }
        case Condition::And:
        case Condition::Or:
            throw VC::CardFrameworkException(VC::ExcFunctionNotAllowed);
        default:
            break;
        }
    }
    Verify(chosen, report);
}

CUserAuthentication::CUserAuthentication(ICard& card)
    : m_private(std::make_unique<Private>(*this, card)) {}

CUserAuthentication::~CUserAuthentication() = default;

void CUserAuthentication::authenticate(int cia, const Condition& condition, bool report) {
    const Cancellation& cancellation = m_private->context.cancellation;
    cancellation.Check();
    m_private->card.updateMarker(TriesMarker);
    try {
        m_private->Satisfy(cia, condition, report);
    } catch (...) {
        cancellation.Check(); // it tells better why
        throw;
    }
    cancellation.Check();
}

void CUserAuthentication::cancel(CancelReason reason) {
    m_private->context.cancellation.Cancel(reason);
}

VC::ByteVector CUserAuthentication::getSessionPin() const {
    return m_private->context.sessionPin;
}

std::vector<std::shared_ptr<BioUnit>> CUserAuthentication::bioUnits(bool refresh) const {
    return BioUnits(refresh);
}

void CUserAuthentication::setDisplayDialog(bool on) {
    m_private->context.showsDialogs = on;
}

bool CUserAuthentication::displayDialog() const {
    return m_private->context.showsDialogs;
}

void CUserAuthentication::setUseSignPin(bool on) {
    m_private->context.usesSignPin = on;
}

bool CUserAuthentication::isUsingSignPin() const {
    return m_private->context.usesSignPin;
}

void CUserAuthentication::changePinSpe(const std::shared_ptr<IPin>& pin,
                                       const VC::ByteVector& oldPin, const std::string& tokenLabel,
                                       const std::string& reader) {
    ChangeOnReader(*pin, oldPin, {tokenLabel, reader});
}

void CUserAuthentication::unblockPinSpe(const std::shared_ptr<IPin>& pin,
                                        const VC::ByteVector& unblockingPin,
                                        const std::string& tokenLabel, const std::string& reader) {
    UnblockOnReader(*pin, unblockingPin, {tokenLabel, reader});
}

void CUserAuthentication::changePinSoftSpe(const std::shared_ptr<IPin>& pin,
                                           const VC::ByteVector& oldPin) {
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
