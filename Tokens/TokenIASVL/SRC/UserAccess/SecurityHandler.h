// Sees to it that the user has authenticated when a card operation needs it, and asks him only when
// what he entered before doesn't do.
#pragma once

#include "IAS/SRC/Card/ICard.h"
#include "IAS/SRC/UserAuthentication/AuthCache.h"
#include "IAS/SRC/UserAuthentication/UserAuthentication.h"

#include <functional>
#include <optional>
#include <set>
#include <utility>

namespace TokenIAS {

// One for each card that is inserted. The card object must outlive it, and must not call it any
// more when it ends. Used within card transactions by one thread at a time, but for
// CUserAuthentication::cancel.
class CSecurityHandler : public IAS::ISecurityHandler, public IAS::CUserAuthentication {
public:
    using Condition = IAS::CCioSecurityCondition;

    explicit CSecurityHandler(IAS::ICard& card);
    ~CSecurityHandler() override;

    // False when the condition can't be met without the user and he can't be asked for it. What
    // keeps him from authenticating is thrown. With `force` neither a remembered PIN does nor one
    // that the card has verified, unless a login has asked him for it since the last time, or the
    // card still knew it after the last signature.
    bool establish(IAS::ICard& card, int cia, const Condition& condition, bool force) override;
    // To be called at the end of each transaction, while others can't use the card yet.
    void endTransaction(bool isSignature);
    // Asks the user for what the condition needs. Use this, not authenticate: it counts.
    void Ask(int cia, const Condition& condition);
    // Another number than before: the user was asked, and other programs had the card meanwhile.
    unsigned questions() const { return m_questions; }
    // A login to the application tells that it has asked for the user's PIN, or for the signature
    // PIN, or that it failed.
    void setUserHasBeenPrompted(int cia, bool isSignPin, bool hasBeen);

    // Whether all PINs that a condition takes have been set, and whether they must be changed
    // before anything else, because the user got them from somebody else. Asked of the card alone.
    static bool isInitialized(const IAS::ICard& card, int cia, const Condition& condition);
    static bool isExpired(const IAS::ICard& card, int cia, const Condition& condition);
    // The same of one PIN. A card that can't note the change doesn't demand it.
    static bool isExpired(const IAS::IPin& pin);

    // What is remembered of a way to authenticate, for all programs of the user. A negative
    // application, an empty authId and an empty value to save throw CKR_FUNCTION_FAILED.
    void save(int cia, const VC::ByteVector& authId, AuthDataType type,
              const VC::ByteVector& value);
    VC::ByteVector restore(int cia, const VC::ByteVector& authId, AuthDataType type) const;
    void purge(const IAS::IPin& pin); // in all applications that have it
    // The same while a PIN may change: should this process die then, nobody uses the old one. The
    // answer, called while this object is there, gives it back to the programs that knew it. One
    // that was entered meanwhile stays.
    std::function<void()> PutAside(const IAS::IPin& pin);
    // Whether any program of the user has entered that value.
    bool IsRemembered(const IAS::IPin& pin, const VC::ByteVector& value) const;
    // Only this process forgets, and all of the application, also that the user was asked.
    void purgeLocal(int cia);

protected:
    void onAuthentication(int cia, const VC::ByteVector& authId, AuthDataType type,
                          const VC::ByteVector& value) override;
    bool onAuthReference(int cia, const IAS::CCioAuthReference& reference) override;

private:
    void ForEachEntry(const IAS::IPin& pin,
                      const std::function<void(int cia, const VC::ByteVector& authId)>& work) const;
    IAS::CAuthCache::AuthData ReadShared(int cia, const VC::ByteVector& authId) const;
    bool EstablishSilently(IAS::ICard& card, int cia, const Condition& condition);
    bool VerifyRemembered(IAS::IAuth& auth);

    IAS::ICard& m_card;
    IAS::CAuthCache m_cache;
    unsigned m_questions = 0;
    // The applications whose logins have asked him for the next operation that wants that, and
    // whether for the signature PIN.
    using Login = std::pair<int, bool>;
    std::set<Login> m_prompted;
    std::set<Login> m_lasting; // whose PIN the card has still known after a signature
    struct Consent {
        Login login;
        Condition condition;
    };
    std::optional<Consent> m_consent; // that this transaction has taken
};

} // namespace TokenIAS
