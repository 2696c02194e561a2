#include "TokenIASVL/SRC/UserAccess/SecurityHandler.h"

#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Scu/SecureContainer.h"
#include "Platform/config_file.h"
#include "TokenIASVL/SRC/Errors/CkException.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace TokenIAS {

namespace {

using IAS::CAuthCache;
using IAS::IAuth;
using VC::ByteVector;
using Condition = CSecurityHandler::Condition;

std::shared_ptr<IAuth> FindAuth(const IAS::ICard& card, int cia, const Condition& condition) {
    std::shared_ptr<IAuth> auth = card.getAuth(cia, condition.authId());
    Check(auth != nullptr, CKR_FUNCTION_FAILED);
    return auth;
}

// Nothing of an entry that can't be one.
void CheckEntry(int cia, const ByteVector& authId) {
    Check(cia >= 0 && !authId.empty(), CKR_FUNCTION_FAILED);
}

ByteVector& PartOf(CAuthCache::AuthData& data, CSecurityHandler::AuthDataType type) {
    Check(type == CSecurityHandler::PresentedData || type == CSecurityHandler::SessionPinData,
          CKR_FUNCTION_FAILED);
    return type == CSecurityHandler::PresentedData ? data.pin : data.sessionPin;
}

// Whether PINs that the user never changed count as expired.
bool EnforcesPinExpiration() {
    static const bool isEnforced = [] {
        const VC::ConfigHandle section(SYS_ConfigOpen("SCU/SCUIasVellumV4"));
        return VC::ConfigInt(section.get(), "EnforcePinExpiration", 1) != 0;
    }();
    return isEnforced;
}

template <typename Holds>
bool All(const std::vector<Condition>& conditions, Holds holds) {
    return std::all_of(conditions.begin(), conditions.end(), holds);
}
template <typename Holds>
bool Any(const std::vector<Condition>& conditions, Holds holds) {
    return std::any_of(conditions.begin(), conditions.end(), holds);
}

// `isVerified` tells of each way to authenticate that the condition names.
bool IsMet(IAS::ICard& card, int cia, const Condition& condition,
           const std::function<bool(IAuth&)>& isVerified) {
    const auto isMet = [&](const Condition& part) { return IsMet(card, cia, part, isVerified); };
    switch (condition.type()) {
    case Condition::Always:
        return true;
    case Condition::AuthId:
        return isVerified(*FindAuth(card, cia, condition));
    case Condition::AuthReference:
        return card.establishAuthRef(cia, condition.authReference());
    case Condition::And:
        return All(condition.andSc(), isMet);
    case Condition::Or:
        return Any(condition.orSc(), isMet);
    default:
        return false;
    }
}

bool IsEstablished(IAS::ICard& card, int cia, const Condition& condition) {
    return IsMet(card, cia, condition, [](IAuth& auth) { return auth.isVerified(); });
}

// Lets the card look at a remembered secret; false when it refuses that.
template <typename Verify>
bool IsAccepted(Verify verify) {
    try {
        verify();
        return true;
    } catch (const SCU::IsoException&) {
        return false;
    }
}

} // namespace

CSecurityHandler::CSecurityHandler(IAS::ICard& card)
    : CUserAuthentication(card), m_card(card), m_cache(card) {}

CSecurityHandler::~CSecurityHandler() = default;

// ---- Conditions ----

bool CSecurityHandler::EstablishSilently(IAS::ICard& card, int cia, const Condition& condition) {
    return IsMet(card, cia, condition, [this](IAuth& auth) { return VerifyRemembered(auth); });
}

bool CSecurityHandler::VerifyRemembered(IAuth& auth) {
    if (auth.isVerified())
        return true;
    const CAuthCache::AuthData data = m_cache.restore(auth.cia(), auth.authId());
    auto* const pin = dynamic_cast<IAS::IPin*>(&auth);
    bool isAccepted = false;
    if (!data.pin.empty()) {
        // Others may have changed the PIN, and taken tries: the last one is the user's own.
        m_card.updateMarker(IAS::TriesMarker);
        const int tries = auth.remainingTries();
        if (tries == 1)
            return false;
        isAccepted = tries != 0 && IsAccepted([&] { auth.verify(data.pin); });
    } else if (pin != nullptr && !data.sessionPin.empty() && pin->sessionPinSupported()) {
        isAccepted = IsAccepted([&] { pin->verifySessionPin(data.sessionPin); });
    } else {
        return false;
    }
    if (!isAccepted && pin != nullptr)
        purge(*pin);
    else if (!isAccepted)
        m_cache.purge(auth.cia(), auth.authId());
    return isAccepted;
}

void CSecurityHandler::Ask(int cia, const Condition& condition) {
    ++m_questions;
    authenticate(cia, condition, true);
}

void CSecurityHandler::setUserHasBeenPrompted(int cia, bool isSignPin, bool hasBeen) {
    if (hasBeen)
        m_prompted.emplace(cia, isSignPin);
    else
        m_prompted.erase({cia, isSignPin});
}

bool CSecurityHandler::establish(IAS::ICard& card, int cia, const Condition& condition,
                                 bool force) {
    const bool isSignPin = card.isUsingSignPin();
    setUseSignPin(isSignPin);
    const auto ask = [&] {
        if (!IsEstablished(card, cia, condition))
            Ask(cia, condition);
        return true;
    };
    // What the card has verified may be for one operation of another program.
    const Login login{cia, isSignPin};
    const bool mustAsk = force && m_prompted.erase(login) == 0 &&
                         !(m_lasting.count(login) != 0 && IsEstablished(card, cia, condition));
    if (mustAsk && !IsMet(card, cia, condition, [](const IAuth&) { return false; }))
        Ask(cia, condition);
    if (force)
        m_consent = Consent{login, condition};
    if (IsEstablished(card, cia, condition))
        return true;
    if (condition.type() != Condition::And)
        return EstablishSilently(card, cia, condition) || ask();

    const std::vector<Condition> parts = condition.andSc();
    for (const auto type : {Condition::AuthReference, Condition::AuthId})
        for (const Condition& part : parts)
            if (part.type() == type && !EstablishSilently(card, cia, part))
                return false;
    Any(parts, [&](const Condition& part) {
        return part.type() == Condition::Or && EstablishSilently(card, cia, part);
    });
    return ask();
}

// Cards that forget the PIN with each signature may keep it when they decipher.
void CSecurityHandler::endTransaction(bool isSignature) {
    const std::optional<Consent> consent = std::exchange(m_consent, std::nullopt);
    if (!consent || !isSignature)
        return;
    IAS::Succeeds([&] {
        if (IsEstablished(m_card, consent->login.first, consent->condition))
            m_lasting.insert(consent->login);
        else
            m_lasting.erase(consent->login);
    });
}

// ---- What PINs are like ----

bool CSecurityHandler::isInitialized(const IAS::ICard& card, int cia, const Condition& condition) {
    const auto isPin = [&](const Condition& part) {
        return FindAuth(card, cia, part)->type() == IAuth::Pin;
    };
    const auto isReady = [&](const Condition& part) { return isInitialized(card, cia, part); };
    switch (condition.type()) {
    case Condition::AuthId:
        return FindAuth(card, cia, condition)->isInitialized();
    case Condition::And:
        return All(condition.andSc(),
                   [&](const Condition& part) { return !isPin(part) || isReady(part); });
    case Condition::Or: {
        const std::vector<Condition> parts = condition.orSc();
        return !Any(parts, isPin) ||
               Any(parts, [&](const Condition& part) { return isPin(part) && isReady(part); });
    }
    default:
        return true;
    }
}

bool CSecurityHandler::isExpired(const IAS::ICard& card, int cia, const Condition& condition) {
    const auto isOld = [&](const Condition& part) { return isExpired(card, cia, part); };
    switch (condition.type()) {
    case Condition::AuthId: {
        const auto pin = std::dynamic_pointer_cast<IAS::IPin>(FindAuth(card, cia, condition));
        return pin != nullptr && isExpired(*pin);
    }
    case Condition::And:
        return Any(condition.andSc(), isOld);
    case Condition::Or:
        return All(condition.orSc(), isOld);
    default:
        return false;
    }
}

bool CSecurityHandler::isExpired(const IAS::IPin& pin) {
    return EnforcesPinExpiration() && !pin.timeOfLastChange().isSet() &&
           !pin.card().isReadOnly(pin.cia());
}

// ---- What is remembered ----

void CSecurityHandler::save(int cia, const ByteVector& authId, AuthDataType type,
                            const ByteVector& value) {
    CheckEntry(cia, authId);
    Check(!value.empty(), CKR_FUNCTION_FAILED);
    CAuthCache::AuthData data = m_cache.restore(cia, authId);
    data.shareOption = CAuthCache::Shared;
    PartOf(data, type) = value;
    m_cache.save(cia, authId, data);
}

ByteVector CSecurityHandler::restore(int cia, const ByteVector& authId, AuthDataType type) const {
    CheckEntry(cia, authId);
    CAuthCache::AuthData data = m_cache.restore(cia, authId);
    return PartOf(data, type);
}

// Each application's is remembered on its own.
void CSecurityHandler::ForEachEntry(
    const IAS::IPin& pin,
    const std::function<void(int cia, const ByteVector& authId)>& work) const {
    for (int cia = 0; cia < m_card.numCia(); ++cia)
        for (const auto& auth : m_card.enumAuth(cia)) {
            const auto* const other = dynamic_cast<const IAS::IPin*>(auth.get());
            if (other != nullptr && other->pwdReference() == pin.pwdReference())
                work(cia, other->authId());
        }
}

// No program may lose a try with a PIN that holds no longer.
void CSecurityHandler::purge(const IAS::IPin& pin) {
    ForEachEntry(pin, [this](int cia, const ByteVector& authId) { m_cache.purge(cia, authId); });
}

// Of any program. What nobody can decipher any more is as good as forgotten.
CAuthCache::AuthData CSecurityHandler::ReadShared(int cia, const ByteVector& authId) const {
    CAuthCache::AuthData data;
    IAS::Succeeds([&] { data = m_cache.readShared(cia, authId); });
    return data;
}

std::function<void()> CSecurityHandler::PutAside(const IAS::IPin& pin) {
    struct Entry {
        int cia;
        ByteVector authId;
        bool isOwn; // else this process has no part in it
        IASSCU::CSecureContainer pin;
        IASSCU::CSecureContainer sessionPin;
    };
    std::vector<Entry> entries;
    ForEachEntry(pin, [&](int cia, const ByteVector& authId) {
        const CAuthCache::AuthData data = ReadShared(cia, authId);
        if (data.shareOption == CAuthCache::NotCached)
            return;
        const bool isOwn = m_cache.restore(cia, authId).shareOption != CAuthCache::NotCached;
        Entry& entry = entries.emplace_back(Entry{cia, authId, isOwn, {}, {}});
        entry.pin.put(data.pin);
        entry.sessionPin.put(data.sessionPin);
    });
    purge(pin);
    return [this, entries] {
        for (const Entry& entry : entries) {
            if (ReadShared(entry.cia, entry.authId).shareOption != CAuthCache::NotCached)
                continue;
            m_cache.save(entry.cia, entry.authId,
                         {CAuthCache::Shared, {}, entry.pin.get(), entry.sessionPin.get()});
            if (!entry.isOwn)
                m_cache.purgeLocal(entry.cia, entry.authId);
        }
    };
}

bool CSecurityHandler::IsRemembered(const IAS::IPin& pin, const ByteVector& value) const {
    return ReadShared(pin.cia(), pin.authId()).pin == value;
}

void CSecurityHandler::purgeLocal(int cia) {
    Check(cia >= 0, CKR_FUNCTION_FAILED);
    m_cache.purgeLocal(cia);
    for (const bool isSignPin : {false, true}) {
        m_prompted.erase({cia, isSignPin});
        m_lasting.erase({cia, isSignPin});
    }
}

void CSecurityHandler::onAuthentication(int cia, const ByteVector& authId, AuthDataType type,
                                        const ByteVector& value) {
    save(cia, authId, type, value);
}

bool CSecurityHandler::onAuthReference(int cia, const IAS::CCioAuthReference& reference) {
    return m_card.establishAuthRef(cia, reference);
}

} // namespace TokenIAS
