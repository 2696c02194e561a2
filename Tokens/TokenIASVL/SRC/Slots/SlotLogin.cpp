// Who is logged in to a slot.
#include "IAS/SRC/Card/SignaturePinUse.h"
#include "TokenIASVL/SRC/Slots/Sensors.h"
#include "TokenIASVL/SRC/Slots/SlotPrivate.h"

namespace TokenIAS {

using VC::ByteVector;

// Takes the first PIN among the role's means of proof and passes over those of other types. Null
// when there is none, which callers must check.
std::shared_ptr<IAS::IPin> CSlot::Private::RolePin(IAS::AuthRole role) const {
    for (const auto& auth : Card().getRoleAuth(cia, role))
        if (auto pin = std::dynamic_pointer_cast<IAS::IPin>(auth))
            return pin;
    return nullptr;
}

bool CSlot::Private::IsEnteredSecurely(const IAS::IPin& pin) {
    return pin.speRequired() || pin.speSupported() || pin.SoftSpeSupported();
}

bool CSlot::Private::protectedAuthPath(IAS::AuthRole role) const {
    const int kinds = Card().authTypesOfSC(cia, Card().getRoleSC(cia, role));
    if (HasSensorFor(kinds))
        return true;
    const std::shared_ptr<IAS::IPin> pin = RolePin(role);
    // No sensor was found here. A role without a PIN that wants a finger counts all the same, so
    // login goes on to Ask instead of ending with CKR_ARGUMENTS_BAD.
    if (pin == nullptr)
        return (kinds & IAS::ICard::NeedsFinger) != 0;
    return IsEnteredSecurely(*pin);
}

// ---- Login ----

// What a login is for.
struct CSlot::Private::Login {
    IAS::AuthRole role;
    bool isForOneOperation; // of a key that wants its PIN each time

    // Whoever is logged in stays so.
    bool IsAside() const { return isForOneOperation || role == IAS::kSignatureRole; }
    // Its failure says nothing about who is logged in.
    bool KeepsUser(CK_RV failure) const {
        // A wrong user PIN for one operation keeps the login, but CKR_PIN_LOCKED ends it. With the
        // signature PIN any failure keeps it; a plain login with the user's role loses it by any.
        return IsAside() && (role != IAS::kUserRole || failure == CKR_PIN_INCORRECT);
    }
};

CSlot::Private::Login CSlot::Private::LoginFor(CK_USER_TYPE user) const {
    switch (user) {
    case CKU_SO:
        return {IAS::kAdministratorRole, false};
    case CKU_USER:
        // If this is the signature role, IsAside holds, and the login leaves loginState as it is.
        return {UserRole(), false};
    case CKU_CONTEXT_SPECIFIC: {
        // cryptoInit must have come first, with a key that wants its PIN each time.
        Check(cryptoOperation != nullptr, CKR_OPERATION_NOT_INITIALIZED);
        const CPrivateKey& key = cryptoOperation->privateKey();
        Check(key.alwaysAuthenticate(), CKR_OPERATION_NOT_INITIALIZED);
        return {key.usageProtection(), true};
    }
    default:
        throw CkException(CKR_USER_TYPE_INVALID);
    }
}

void CSlot::Private::VerifyPin(IAS::AuthRole role, IAS::IPin* pin, const ByteVector& value) const {
    const bool isUsers = role == IAS::kUserRole || role == IAS::kSignatureRole;
    Check(pin != nullptr, CKR_USER_TYPE_INVALID);
    Check(pin->isInitialized(), isUsers ? CKR_USER_PIN_NOT_INITIALIZED : CKR_FUNCTION_FAILED);
    // Where there were any left the card itself refuses a PIN that has none now.
    if (pin->shownTries() == 0) {
        // The number shown may be old, so the card is asked anew before the PIN is refused: it may
        // have been unblocked since.
        Card().updateMarker(IAS::TriesMarker);
        Check(pin->remainingTries() != 0, CKR_PIN_LOCKED);
    }
    // Must come before Remember: a value that makes this throw isn't kept.
    pin->verify(value);
    Remember(*pin, value);
}

void CSlot::Private::Remember(const IAS::IPin& pin, const ByteVector& value) const {
    RunAfterAcceptance(
        [&] { SecurityHandler().save(cia, pin.authId(), CSecurityHandler::PresentedData, value); });
}

// Programs that gave the PIN themselves may have nobody to ask: they must be able to log in again.
bool CSlot::Private::IsLoginLost() const {
    try {
        const std::shared_ptr<IAS::IPin> pin = RolePin(IAS::kUserRole);
        if (loginState != UserLoggedIn || pin == nullptr)
            return false;
        // What is remembered doesn't get the last try.
        const bool isUsable = KnownPin(pin.get()).empty() ? protectedAuthPath(IAS::kUserRole)
                                                          : pin->remainingTries() != 1;
        // With a remembered PIN, 1 try left and no verification on the card the login is lost;
        // with 3 left it isn't, as the PIN can be presented again. isVerified is asked only when
        // no such way is left.
        return !isUsable && !pin->isVerified();
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
}

void CSlot::login(CK_USER_TYPE user, const ByteVector& pin) {
    Private::Run(*this, [&] {
        Private& self = *m_private;
        const Private::Login login = self.LoginFor(user);
        const auto condition = self.Card().getRoleSC(ciaId(), login.role);
        // Still outside the try, as LoginFor is: a login that can't even begin logs nobody out.
        Check(condition.type() != CSecurityHandler::Condition::None, CKR_USER_TYPE_INVALID);
        // Stays null when the user is asked, so the handler below marks no PIN as used.
        std::shared_ptr<IAS::IPin> object;
        try {
            if (pin.empty()) {
                self.Card().updateMarker(IAS::TriesMarker);
                Check(self.protectedAuthPath(login.role), CKR_ARGUMENTS_BAD);
                const bool isSignature = login.role == IAS::kSignatureRole;
                const IAS::SignaturePinUse pinUse(self.Card(), isSignature);
                self.SecurityHandler().setUseSignPin(isSignature);
                self.SecurityHandler().Ask(ciaId(), condition);
            } else {
                object = self.RolePin(login.role);
                self.VerifyPin(login.role, object.get(), pin);
            }
            // Inside the try: if loading the private objects throws, the login has failed and
            // loginState goes back to LoggedOut.
            self.FinishLogin(*this, login, object.get());
        } catch (const VC::CardFrameworkException& failure) {
            const bool wasSent = dynamic_cast<const IAS::ImpossiblePin*>(&failure) == nullptr;
            if (object != nullptr && wasSent)
                object->setUsed(true);
            if (login.IsAside())
                self.NoteQuestion(login, false);
            if (!login.KeepsUser(asCkError(failure))) {
                self.loginState = LoggedOut;
                self.SecurityHandler().purgeLocal(ciaId());
            }
            throw;
        }
    });
}

// The signature PIN says nothing of the user's own, which other keys want each time.
void CSlot::Private::NoteQuestion(const Login& login, bool wasAnswered) const {
    SecurityHandler().setUserHasBeenPrompted(cia, login.role == IAS::kSignatureRole, wasAnswered);
}

void CSlot::Private::FinishLogin(CSlot& slot, const Login& login, const IAS::IPin* pin) {
    if (login.role != IAS::kAdministratorRole)
        NoteQuestion(login, true);
    if (!login.IsAside() && login.role != IAS::kUserRole) {
        loginState = AdministratorLoggedIn;
    } else if (!login.IsAside()) {
        // Without a PIN object, as when the user was asked, expiry isn't looked at here.
        const bool isExpired = pin != nullptr && CSecurityHandler::isExpired(*pin);
        loginState = isExpired ? UserMustChangePin : UserLoggedIn;
        // loadObjects looks at loginState, so that must be set first; with UserMustChangePin it
        // loads no private objects.
        loadObjects(slot, true);
    }
    // What was refused before the login says nothing of the user any more.
    lastCkError = CKR_OK;
}

void CSlot::logout() {
    Private::Run(*this, [&] {
        // The slot's own state goes first: if the card's logout throws, the slot is logged out
        // already. Nothing here unloads the private objects; getObject and findObject hide them by
        // loginState.
        m_private->loginState = LoggedOut;
        m_private->cryptoOperation.reset();
        m_private->SecurityHandler().purgeLocal(ciaId());
        m_private->Card().logout();
    });
}

} // namespace TokenIAS
