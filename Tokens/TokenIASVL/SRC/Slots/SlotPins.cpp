// PINs are set, changed and unblocked, and a whole token is made new.
#include "IAS/SRC/Commands/CardException.h"
#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenIASVL/SRC/Slots/SlotPrivate.h"

#include <exception>
#include <functional>
#include <string>

namespace TokenIAS {

namespace {

using IAS::IPin;
using VC::ByteVector;

// Whether a PIN that the program knows is used although the new one is entered at the reader.
bool AllowsKnownPinAtReader() {
    static const bool isAllowed = [] {
        const std::string file = VC::SystemConfigPath("p11mux/PKCS11_v2.40_-_IAS_V4_Module");
        const VC::ConfigHandle settings(SYS_ConfigOpen(file.c_str()));
        return VC::ConfigInt(settings.get(), "P11PinPadCustom") != 0;
    }();
    return isAllowed;
}

ByteVector KnownAtReader(const ByteVector& pin) {
    return AllowsKnownPinAtReader() ? pin : ByteVector();
}

void CheckNewPin(const IPin& pin, const ByteVector& oldPin, const ByteVector& newPin) {
    const int length = newPin.size();
    const bool isTooLong = pin.maxPinLength() > 0 && length > pin.maxPinLength();
    Check(!isTooLong && length >= pin.minPinLength() && length <= pin.storedPinLength(),
          CKR_PIN_LEN_RANGE);
    if (pin.getPinPolicyData().source == IAS::PinPolicyData::FromCard)
        return; // which sees to its rules itself
    Check(pin.checkPin(oldPin, newPin), CKR_PIN_INVALID);
}

} // namespace

// ---- The user's PIN, with the administrator's ----

ByteVector CSlot::Private::KnownPin(const IPin* pin) const {
    return pin != nullptr
               ? SecurityHandler().restore(cia, pin->authId(), CSecurityHandler::PresentedData)
               : ByteVector();
}

// While the user typed, another program may have logged in with the old one.
void CSlot::Private::ForgetAfterEntry(const IPin& pin) const {
    RunAfterAcceptance([&] { SecurityHandler().purge(pin); });
}

bool CSlot::Private::IsEnteredAtReader(const IPin& pin, IAS::AuthRole role) const {
    if (pin.speSupported())
        return true;
    Check(protectedAuthPath(role), pin.speRequired() ? CKR_PIN_INVALID : CKR_ARGUMENTS_BAD);
    return false;
}

// After a refusal, or when the user gives up, other programs go on with what they remember of the
// PIN, unless that is what was refused. `oldPin` is empty when nobody here knows it.
void CSlot::Private::WhileForgotten(const IPin& pin, const ByteVector& oldPin,
                                    const std::function<void()>& change) const {
    const bool mayBeWrong = !oldPin.empty() && SecurityHandler().IsRemembered(pin, oldPin);
    const std::function<void()> giveBack = SecurityHandler().PutAside(pin);
    try {
        change();
    } catch (const SCU::SCardCommException&) {
        throw; // nobody knows which one holds
    } catch (const SCU::IsoException&) {
        if (!mayBeWrong)
            RunAfterAcceptance(giveBack);
        throw;
    } catch (const VC::CardFrameworkException&) {
        RunAfterAcceptance(giveBack);
        throw;
    }
}

void CSlot::Private::Change(IPin& pin, const ByteVector& oldPin, const ByteVector& newPin) const {
    if (!pin.canBe(oldPin)) // other programs keep what they remember
        throw IAS::ImpossiblePin();
    WhileForgotten(pin, oldPin, [&] { pin.change(oldPin, newPin); });
    Remember(pin, newPin);
}

// Others may have changed the administrator's PIN: what is remembered of it is tried once.
void CSlot::Private::Unblock(IPin& pin, const IPin& administrator, const ByteVector& newPin) const {
    try {
        pin.unblock(KnownPin(&administrator), newPin);
    } catch (const SCU::IsoException&) {
        SecurityHandler().purge(administrator);
        throw;
    }
}

void CSlot::initPIN(const ByteVector& newPin) {
    Private::Run(*this, [&] {
        const Private& self = *m_private;
        const IAS::AuthRole role = self.UserRole();
        const std::shared_ptr<IPin> pin = self.RolePin(role);
        Check(pin != nullptr, CKR_FUNCTION_FAILED);
        const std::shared_ptr<IPin> administrator = self.RolePin(IAS::kAdministratorRole);
        const ByteVector known = self.KnownPin(administrator.get());
        if (!newPin.empty()) {
            Check(!pin->speRequired(), CKR_PIN_INVALID);
            CheckNewPin(*pin, ByteVector(), newPin);
            Check(!known.empty(), CKR_FUNCTION_FAILED);
            return self.WhileForgotten(*pin, ByteVector(),
                                       [&] { self.Unblock(*pin, *administrator, newPin); });
        }
        const bool isAtReader = self.IsEnteredAtReader(*pin, role);
        self.WhileForgotten(*pin, ByteVector(), [&] {
            if (isAtReader)
                CSecurityHandler::unblockPinSpe(pin, KnownAtReader(known),
                                                self.Card().label(ciaId()), reader());
            else
                self.SecurityHandler().unblockPinSoftSpe(pin, administrator, KnownAtReader(known));
        });
        self.ForgetAfterEntry(*pin);
    });
}

// ---- A PIN, with the old one ----

IAS::AuthRole CSlot::Private::RoleOf(CK_USER_TYPE user) const {
    switch (user) {
    case CKU_SO:
        return IAS::kAdministratorRole;
    case CKU_USER:
        return UserRole();
    case CKU_CONTEXT_SPECIFIC:
        Check(Card().hasAux0Pin(cia), CKR_USER_TYPE_INVALID);
        return IAS::kSignatureRole;
    default:
        throw CkException(CKR_USER_TYPE_INVALID);
    }
}

void CSlot::setPIN(CK_USER_TYPE user, const ByteVector& oldPin, const ByteVector& newPin) {
    Private::Run(*this, [&] {
        Private& self = *m_private;
        const IAS::AuthRole role = self.RoleOf(user);
        const std::shared_ptr<IPin> pin = self.RolePin(role);
        Check(pin != nullptr, CKR_USER_TYPE_INVALID);
        self.Card().updateMarker(IAS::TriesMarker);
        Check(pin->remainingTries() != 0, CKR_PIN_LOCKED);
        if (!newPin.empty()) {
            Check(!pin->speRequired(), CKR_PIN_INVALID);
            Check(!oldPin.empty(), CKR_ARGUMENTS_BAD);
            CheckNewPin(*pin, oldPin, newPin);
            self.Change(*pin, oldPin, newPin);
        } else {
            const auto pathRole = role == IAS::kSignatureRole ? role : IAS::kUserRole;
            const bool isAtReader = self.IsEnteredAtReader(*pin, pathRole);
            self.WhileForgotten(*pin, KnownAtReader(oldPin), [&] {
                if (isAtReader)
                    CSecurityHandler::changePinSpe(pin, KnownAtReader(oldPin),
                                                   self.Card().label(ciaId()), reader());
                else
                    self.SecurityHandler().changePinSoftSpe(pin, KnownAtReader(oldPin));
            });
            self.ForgetAfterEntry(*pin);
        }
        Private::RunAfterAcceptance([&] { self.NoticeChangedPin(); });
    });
}

// Another program may have changed it, too.
void CSlot::Private::NoticeChangedPin() {
    if (loginState != UserMustChangePin)
        return;
    const std::shared_ptr<IPin> pin = RolePin(IAS::kUserRole);
    if (pin != nullptr && !CSecurityHandler::isExpired(*pin))
        loginState = UserLoggedIn;
}

// ---- The whole token ----

void CSlot::initToken(const ByteVector& administratorPin, const CK_UTF8CHAR* label) {
    constexpr int kLabelSize = 32;
    Check(label != nullptr, CKR_ARGUMENTS_BAD);
    Private::Run(*this, [&] {
        Private& self = *m_private;
        Check(!self.Card().isReadOnly(ciaId()), CKR_TOKEN_WRITE_PROTECTED);
        self.clearObjects();
        self.Card().setUseSignPin(false);
        try {
            LogInAdministrator(administratorPin);
            MakeNew(administratorPin, {reinterpret_cast<const char*>(label), kLabelSize});
        } catch (...) {
            LogOutAnyway();
            throw;
        }
        LogOutAnyway();
        self.refreshMarker = 0;
    });
}

void CSlot::MakeNew(const ByteVector& administratorPin, const std::string& label) {
    const std::shared_ptr<IPin> pin = m_private->RolePin(IAS::kUserRole);
    if (pin != nullptr)
        m_private->LogInWithRandomPin(*pin, administratorPin);
    std::exception_ptr failure;
    try {
        m_private->Card().initCard(ciaId());
        m_private->Card().label(ciaId(), label);
    } catch (const VC::CardFrameworkException&) {
        failure = std::current_exception();
    }
    // Nobody knows the user's PIN, whatever has failed.
    if (pin != nullptr)
        InvalidatePin(administratorPin);
    if (failure)
        std::rethrow_exception(failure);
}

// Objects are deleted with the user's PIN.
void CSlot::Private::LogInWithRandomPin(IPin& pin, const ByteVector& administratorPin) const {
    const ByteVector random = pin.genRandomPin();
    SecurityHandler().purge(pin);
    if (administratorPin.empty()) // he entered it at the reader
        pin.unblock(random);
    else
        pin.unblock(administratorPin, random);
    pin.verify(random);
}

void CSlot::LogInAdministrator(const ByteVector& pin) {
    try {
        login(CKU_SO, pin);
    } catch (const CkException& failure) {
        Check(failure.rv() != CKR_USER_TYPE_INVALID, CKR_FUNCTION_NOT_SUPPORTED);
        throw;
    }
}

// The user gets a new PIN from the administrator before he can log in again.
void CSlot::InvalidatePin(const ByteVector& administratorPin) {
    const auto invalidate = [&] {
        const std::shared_ptr<IPin> pin = m_private->RolePin(IAS::kUserRole);
        Check(pin != nullptr, CKR_FUNCTION_FAILED);
        pin->invalidate();
        m_private->SecurityHandler().purge(*pin);
    };
    try {
        invalidate();
    } catch (const VC::CardFrameworkException&) {
        LogOutAnyway();
        LogInAdministrator(administratorPin);
        invalidate();
    }
}

void CSlot::LogOutAnyway() noexcept {
    try {
        logout();
    } catch (const VC::CardFrameworkException&) {
        // The failure before tells more.
    }
}

} // namespace TokenIAS
