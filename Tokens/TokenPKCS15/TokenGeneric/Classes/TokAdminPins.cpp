// Users and their PINs.
#include "DialogBridge/Protocol/BioProtocol.h"
#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenPKCS15/TokenGeneric/Classes/AfterChange.h"
#include "TokenPKCS15/TokenGeneric/Classes/BioIdentification.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokAdmin.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/ModuleSettings.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <optional>

namespace {

bool IsRefusal(CK_RV rv) {
    return rv == CKR_PIN_INCORRECT || rv == CKR_PIN_LOCKED;
}

// Whether the card may have seen the PIN.
bool WasSent(CK_RV rv) {
    return rv != CKR_FUNCTION_CANCELED && rv != CKR_PIN_INVALID && rv != CKR_PIN_LEN_RANGE;
}

// A card is emptied in the user's name. He isn't logged in before or after.
class UserForOneStep {
public:
    explicit UserForOneStep(CTokInterface& token) : m_token(token) {
        m_token.setIsLoggedElement(CKU_USER, true);
    }
    ~UserForOneStep() {
        m_token.ClearLocalCache();
        m_token.Logout();
    }
    UserForOneStep(const UserForOneStep&) = delete;
    UserForOneStep& operator=(const UserForOneStep&) = delete;

private:
    CTokInterface& m_token;
};

// Whether what is remembered is a finger's reference with a sample behind it. References aren't
// characters, which PINs have.
bool IsFinger(CTokInterface& token, const VC::ByteVector& pin) {
    for (int finger = 0; pin.size() >= 2 && finger < static_cast<int>(kFingers); ++finger) {
        if (token.GetBioFingerReference(finger) == pin[0])
            return true;
    }
    return false;
}

// An empty one is entered on the reader.
bool CanBeRight(CTokInterface& token, unsigned char pinRef, const VC::ByteVectorBase& pin) {
    SPin user;
    SPin so;
    token.GetPINsInfo(user, so);
    return pin.empty() || (pinRef == token.GetPinID(CKU_USER) ? user : so).CanBe(pin);
}

bool IsAtLastTry(CTokInterface& token, unsigned char pinRef) {
    CK_ULONG tries = kUnknownTries;
    return token.GetPinTryLeft(pinRef, tries) == CKR_OK && tries <= 1;
}

// Digits as many as the shortest PIN has; empty when the settings don't have them.
VC::ByteVector DefaultPin(CTokInterface& token) {
    const VC::ConfigHandle settings(SYS_ConfigOpen(kModuleSettings));
    const std::string digits = VC::ConfigText(settings.get(), "DefaultUserPin");
    CK_ULONG min = 0;
    CK_ULONG max = 0;
    token.getPinRange(min, max);
    const bool areDigits = std::all_of(digits.begin(), digits.end(),
                                       [](char digit) { return digit >= '0' && digit <= '9'; });
    if (!areDigits || digits.size() < min)
        return VC::ByteVector();
    return VC::ByteVector(reinterpret_cast<const unsigned char*>(digits.data()),
                          static_cast<long>(min), 0);
}

// With the card for itself, and its session as it should be.
template <typename Work>
CK_RV WithCard(CTokInterface& token, CK_RV checked, Work work) {
    if (checked != CKR_OK)
        return checked;
    const CTokTransaction transaction(token);
    if (!transaction)
        return CKR_TOKEN_NOT_PRESENT;
    const CK_RV rv = RepairSession(token);
    return rv == CKR_OK ? work() : rv;
}

} // namespace

// ---- What is remembered ----

CK_RV CTokAdmin::GetPinTryLeft(CTokInterface& token, unsigned char pinRef, CK_ULONG& tries) {
    const CTokTransaction transaction(token);
    tries = kUnknownTries;
    if (!transaction)
        return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
    const PinState known = m_pinCache.Get(token.identity(), pinRef).value_or(PinState());
    tries = known.triesLeft;
    // Another user's program may have unblocked it.
    if (tries != kUnknownTries && tries != 0)
        return TOK_RESULT(CKR_OK);
    const CK_RV rv = token.GetPinTryLeft(pinRef, tries);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    m_pinCache.StoreTries(token.identity(), pinRef, known.lastVerifyOk, tries);
    return TOK_RESULT(CKR_OK);
}

VC::ByteVector CTokAdmin::RememberedPin(CTokInterface& token, unsigned char pinRef) {
    return pinRef == token.GetPinID(CKU_SO) ? SoPin(token, pinRef)
                                            : m_pinCache.GetPin(token.identity(), pinRef);
}

// Other programs go on with the PIN that is remembered, unless it is the refused one. One that was
// entered on the reader may be any. An answer that nobody understands may be a refusal: some cards
// don't tell the tries.
void CTokAdmin::NoteFailure(CTokInterface& token, const VC::ByteVectorBase& pin,
                            unsigned char pinRef, CK_RV rv, CK_ULONG tries) {
    if (!WasSent(rv))
        return;
    const bool mayBeRefused = IsRefusal(rv) || rv == CKR_DEVICE_ERROR;
    if (mayBeRefused && !pin.empty() && RememberedPin(token, pinRef) == pin) {
        m_pinCache.DeletePin(token.identity(), pinRef);
        m_pinCache.IncrementFreshness(token.identity(), pinRef); // for who remembers it himself
    }
    m_pinCache.StoreTries(token.identity(), pinRef, false, tries);
}

// ---- Login ----

CK_RV CTokAdmin::Login(CTokInterface& token, CK_USER_TYPE user, const VC::ByteVectorBase& pin) {
    const CK_RV rv =
        WithCard(token, CheckPresence(token), [&] { return Verify(token, user, pin); });
    if (rv == CKR_OK && user == CKU_USER)
        token.setIsInternalLogin(false);
    return TOK_RESULT(rv);
}

CK_RV CTokAdmin::Verify(CTokInterface& token, CK_USER_TYPE user, const VC::ByteVectorBase& pin) {
    CK_RV rv = user == CKU_USER ? CheckFirstPin(token) : CKR_OK;
    if (rv != CKR_OK)
        return rv;
    const unsigned char pinRef = token.GetPinID(user);
    if (!IsPinReference(pinRef))
        return CKR_GENERAL_ERROR;
    CK_ULONG tries = kUnknownTries;
    rv = GetPinTryLeft(token, pinRef, tries);
    if (rv != CKR_OK || tries == 0)
        return rv != CKR_OK ? rv : CKR_PIN_LOCKED;
    if (pin.empty() && user == CKU_USER && token.UseBiometric())
        return BioIdentify(token, pinRef);

    rv = VerifyAndNote(token, pin, pinRef);
    if (rv != CKR_OK)
        return rv;
    token.setIsLoggedElement(user == CKU_SO ? CKU_SO : CKU_USER, true);
    Remember(token, user, pin, pinRef);
    if (user != CKU_SO)
        SetMissingMark(token, pinRef);
    return CKR_OK;
}

// The card couldn't be told when the user changed his first PIN.
void CTokAdmin::SetMissingMark(CTokInterface& token, unsigned char pinRef) {
    const auto known = m_pinCache.Get(token.identity(), pinRef);
    if (known && known->isMarkMissing)
        AfterChange([&] { token.SetFirstPinFlag(1); });
}

// The first login of a user whose PIN was set by the security officer.
CK_RV CTokAdmin::CheckFirstPin(CTokInterface& token) {
    if (token.remembered().isFirstPinChecked)
        return CKR_OK;
    unsigned char mustBeChanged = 0;
    const CK_RV rv = token.GetFirstPinFlag(mustBeChanged);
    if (rv != CKR_OK || mustBeChanged != 0)
        return rv != CKR_OK ? rv : CKR_USER_PIN_NOT_INITIALIZED;
    token.remembered().isFirstPinChecked = true;
    return CKR_OK;
}

// The card has taken the PIN, whether it can be remembered or not.
void CTokAdmin::Remember(CTokInterface& token, CK_USER_TYPE user, const VC::ByteVectorBase& pin,
                         unsigned char pinRef) {
    if (user != CKU_SO) {
        TOK_RESULT(m_pinCache.StorePin(token.identity(), pinRef, pin));
        return;
    }
    CTokInterface::Remembered& remembered = token.remembered();
    remembered.soPin = pin.empty() ? VC::ByteVector() : m_pinCache.Seal(pin);
    remembered.soPinFreshness =
        m_pinCache.Get(token.identity(), pinRef).value_or(PinState()).freshness;
}

// Empty also when another process has changed it since: the old one would cost a try.
VC::ByteVector CTokAdmin::SoPin(CTokInterface& token, unsigned char pinRef) {
    CTokInterface::Remembered& remembered = token.remembered();
    const PinState known = m_pinCache.Get(token.identity(), pinRef).value_or(PinState());
    if (known.freshness != remembered.soPinFreshness)
        remembered.soPin.clear();
    return m_pinCache.Open(remembered.soPin);
}

CK_RV CTokAdmin::Logout(CTokInterface& token) {
    CK_RV rv = CheckPresence(token);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    // Who can't have the card is logged out all the same.
    std::optional<CTokTransaction> transaction;
    if (!token.isCardBusy())
        transaction.emplace(token);
    if (!token.IsSessionOpen())
        return TOK_RESULT(CKR_SESSION_HANDLE_INVALID);
    rv = RepairSession(token);
    token.Logout();
    token.remembered().soPin.clear();
    return TOK_RESULT(rv);
}

CK_RV CTokAdmin::relog(CTokInterface& token) {
    const CTokTransaction transaction(token);
    if (!transaction)
        return TOK_RESULT(CKR_FUNCTION_FAILED);
    const unsigned char pinRef = token.GetPinID(CKU_USER);
    if (!IsPinReference(pinRef)) {
        token.setIsLoggedElement(CKU_USER, true);
        return TOK_RESULT(CKR_OK);
    }
    SPin user;
    SPin so;
    token.GetPINsInfo(user, so);
    VC::ByteVector pin = m_pinCache.GetPin(token.identity(), pinRef);
    const bool isFinger = IsFinger(token, pin);
    // Another user's program may have changed it since: the last try is for who knows the PIN.
    if (!pin.empty() && !isFinger && (!user.CanBe(pin) || IsAtLastTry(token, pinRef)))
        pin.clear();
    if (pin.empty() && !token.IsAuthPathProtected(user.storedLength, true)) {
        token.setIsLoggedElement(CKU_USER, false);
        return TOK_RESULT(CKR_FUNCTION_FAILED);
    }

    CK_ULONG tries = kUnknownTries;
    const CK_RV rv = isFinger ? token.VerifyBioLib(VC::ByteVectorBase(1, pin), pin[0], tries)
                              : token.VerifyPin(pin, pinRef, tries);
    if (isFinger) // which has tries of its own
        tries = kUnknownTries;
    if (rv == CKR_OK)
        m_pinCache.StoreTries(token.identity(), pinRef, true, tries);
    else
        NoteFailure(token, pin, pinRef, rv, tries);
    token.setIsLoggedElement(CKU_USER, rv == CKR_OK);
    token.setIsInternalLogin(true);
    return TOK_RESULT(rv);
}

CK_RV CTokAdmin::BioIdentify(CTokInterface& token, unsigned char pinRef) {
    VC::ByteVector finger;
    const CK_RV rv = IdentifyByFinger(token, finger);
    if (rv == CKR_OK || IsRefusal(rv))
        token.remembered().areFingersBlocked = rv == CKR_PIN_LOCKED;
    if (rv != CKR_OK) {
        if (IsRefusal(rv))
            NoteFailure(token, finger, pinRef, rv, kUnknownTries);
        return rv;
    }
    token.setIsLoggedElement(CKU_USER, true);
    // Others may have used the PIN while the dialog was open.
    m_pinCache.StoreTries(token.identity(), pinRef, true, kUnknownTries);
    Remember(token, CKU_USER, finger, pinRef);
    return CKR_OK;
}

// ---- New PINs ----

CK_RV CTokAdmin::InitToken(CTokInterface& token, const VC::ByteVectorBase& soPin,
                           const unsigned char (&label)[32]) {
    const CK_RV rv = CheckCard(token);
    return TOK_RESULT(WithCard(token, rv == CKR_OK && soPin.empty() ? CKR_PIN_INVALID : rv,
                               [&] { return Empty(token, soPin, label); }));
}

CK_RV CTokAdmin::Empty(CTokInterface& token, const VC::ByteVectorBase& soPin,
                       const unsigned char (&label)[32]) {
    if (!token.IsSessionOpen())
        return CKR_SESSION_HANDLE_INVALID;
    if (token.getIsWriteProtected())
        return CKR_TOKEN_WRITE_PROTECTED;
    const unsigned char soRef = token.GetPinID(CKU_SO);
    const unsigned char userRef = token.GetPinID(CKU_USER);
    const VC::ByteVector userPin = DefaultPin(token);
    if (!IsPinReference(soRef) || !IsPinReference(userRef) || userPin.empty()) {
        TOK_ERROR("The card has no such PINs, or the settings have no PIN for the user.", 0);
        return CKR_FUNCTION_FAILED;
    }
    CK_RV rv = VerifyAndNote(token, soPin, soRef);
    if (rv == CKR_OK)
        rv = token.UpdateLabel(label);
    if (rv == CKR_OK)
        rv = GiveUserPin(token, soPin, userPin, userRef);
    if (rv != CKR_OK)
        return rv;
    token.remembered().isFirstPinChecked = false;
    token.remembered().soPin.clear();
    const UserForOneStep user(token);
    m_pinCache.StoreInitialized(token.identity(), userRef, false);
    CK_RV marked = CKR_FUNCTION_FAILED;
    AfterChange([&] { marked = token.SetFirstPinFlag(0); });
    rv = token.DestroyAllObjects();
    return rv == CKR_OK ? marked : rv; // everybody may know the new PIN
}

CK_RV CTokAdmin::VerifyAndNote(CTokInterface& token, const VC::ByteVectorBase& pin,
                               unsigned char pinRef) {
    if (!CanBeRight(token, pinRef, pin))
        return CKR_PIN_INCORRECT;
    CK_ULONG tries = kUnknownTries;
    const CK_RV rv = token.VerifyPin(pin, pinRef, tries);
    if (rv != CKR_OK)
        NoteFailure(token, pin, pinRef, rv, tries);
    else
        m_pinCache.StoreTries(token.identity(), pinRef, true, tries);
    return rv;
}

CK_RV CTokAdmin::GiveUserPin(CTokInterface& token, const VC::ByteVectorBase& soPin,
                             const VC::ByteVectorBase& userPin, unsigned char userRef) {
    m_pinCache.DeletePin(token.identity(), userRef);
    CK_ULONG tries = kUnknownTries;
    if (token.UnblockPin(soPin, userPin, userRef, tries) != CKR_OK) {
        TOK_ERROR("Unable to unblock the user PIN.", CKR_FUNCTION_FAILED);
        return CKR_FUNCTION_FAILED;
    }
    m_pinCache.IncrementFreshness(token.identity(), userRef);
    const CK_RV rv = VerifyAndNote(token, userPin, userRef);
    if (rv != CKR_OK)
        return rv;
    Remember(token, CKU_USER, userPin, userRef);
    return CKR_OK;
}

CK_RV CTokAdmin::InitPIN(CTokInterface& token, const VC::ByteVectorBase& pin) {
    return TOK_RESULT(WithCard(token, CheckCard(token), [&] { return Unblock(token, pin); }));
}

CK_RV CTokAdmin::Unblock(CTokInterface& token, const VC::ByteVectorBase& pin) {
    const unsigned char soRef = token.GetPinID(CKU_SO);
    const unsigned char userRef = token.GetPinID(CKU_USER);
    if (!IsPinReference(soRef) || !IsPinReference(userRef))
        return CKR_GENERAL_ERROR;
    const VC::ByteVector soPin = SoPin(token, soRef);
    // He may have entered it on the reader, and can do so again, together with the new one.
    const bool canEnter =
        pin.empty() && token.getIsLoggedElement(CKU_SO) && token.IsAuthPathProtected(0, false);
    if (soPin.empty() && !canEnter)
        return CKR_USER_NOT_LOGGED_IN;

    const VC::ByteVector known = TakePin(token, CKU_USER, userRef);
    CK_ULONG tries = kUnknownTries;
    const CK_RV rv = token.UnblockPin(soPin, pin, userRef, tries);
    if (rv != CKR_OK) {
        if (!WasSent(rv) || IsRefusal(rv)) // else the card may have the new one
            Remember(token, CKU_USER, known, userRef);
        NoteFailure(token, soPin, soRef, rv, tries);
        return rv;
    }
    token.remembered().isFirstPinChecked = true;
    m_pinCache.StoreTries(token.identity(), soRef, true, kUnknownTries); // it has all of them again
    m_pinCache.IncrementFreshness(token.identity(), userRef);
    Remember(token, CKU_USER, pin, userRef);
    tries = kUnknownTries;
    AfterChange([&] { token.GetPinTryLeft(userRef, tries); });
    m_pinCache.StoreTries(token.identity(), userRef, true, tries);
    return CKR_OK;
}

CK_RV CTokAdmin::SetPIN(CTokInterface& token, CK_USER_TYPE user, const VC::ByteVectorBase& oldPin,
                        const VC::ByteVectorBase& newPin) {
    const CK_RV rv = CheckCard(token);
    const bool isHalf = oldPin.empty() && !newPin.empty(); // a reader asks for both
    return TOK_RESULT(WithCard(token, rv == CKR_OK && isHalf ? CKR_ARGUMENTS_BAD : rv,
                               [&] { return Change(token, user, oldPin, newPin); }));
}

CK_RV CTokAdmin::Change(CTokInterface& token, CK_USER_TYPE user, const VC::ByteVectorBase& oldPin,
                        const VC::ByteVectorBase& newPin) {
    const unsigned char pinRef = token.GetPinID(user);
    if (!IsPinReference(pinRef)) {
        TOK_ERROR("Unable to retrieve the PinID", 0);
        return CKR_FUNCTION_FAILED;
    }
    if (!CanBeRight(token, pinRef, oldPin))
        return CKR_PIN_INCORRECT;
    const VC::ByteVector known = TakePin(token, user, pinRef);
    CK_ULONG tries = kUnknownTries;
    CK_RV rv = CKR_GENERAL_ERROR;
    try {
        rv = token.ChangePin(oldPin, newPin, pinRef, tries);
    } catch (const SCU::SCardCommException&) { // nobody knows which one holds
        m_pinCache.IncrementFreshness(token.identity(), pinRef);
        throw;
    }
    // A refusal of the old PIN says nothing about the one that was remembered, unless they are the
    // same. After another failure the card may have the new one.
    const bool isKnownGood = !WasSent(rv) || (IsRefusal(rv) && (oldPin.empty() || known != oldPin));
    if (!isKnownGood)
        m_pinCache.IncrementFreshness(token.identity(), pinRef);
    if (rv != CKR_OK)
        TOK_ERROR("Unable to change the PIN.", rv);
    // The security officer's is remembered only for who has logged in with it.
    if (rv == CKR_OK && (user != CKU_SO || !known.empty()))
        Remember(token, user, newPin, pinRef);
    else if (isKnownGood)
        Remember(token, user, known, pinRef);
    if (WasSent(rv))
        m_pinCache.StoreTries(token.identity(), pinRef, rv == CKR_OK, tries);
    return rv;
}

// Whoever dies in the midst of a change must not leave one that the card has no more.
VC::ByteVector CTokAdmin::TakePin(CTokInterface& token, CK_USER_TYPE user, unsigned char pinRef) {
    VC::ByteVector pin = RememberedPin(token, pinRef);
    if (!pin.empty())
        Remember(token, user, {}, pinRef);
    return pin;
}
