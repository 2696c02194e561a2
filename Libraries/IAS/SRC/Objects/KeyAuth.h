// Authentication with a secret key on the card: of others to the card, and of the card to others.
#pragma once

#include "IAS/SRC/Objects/AuthRecord.h"

#include <memory>
#include <string>
#include <vector>

namespace IAS {

// What both have in common. Interface is IAuth or IExtAuth, which tell what the operations do.
template <typename Interface>
class KeyAuth : public AuthObject<Interface> {
public:
    bool isInitialized() const override { return true; }
    bool changeAllowed() const override { return true; }
    bool unblockAllowed() const override { return false; }
    CCioSecurityCondition unblockProtection() const override { return {}; }
    std::vector<std::shared_ptr<IAuth>> unblockAuth() const override;
    int remainingTries() const override { return -1; }
    void unblock(const VC::ByteVector& unblockingValue, const VC::ByteVector& newValue) override;
    void unblock(const VC::ByteVector& newValue) override;

protected:
    // Throws for a key that has no number on the card.
    KeyAuth(VlmCard& card, const ObjectHandle& handle, const CCioSecretKey& key);

    // For commands with the key.
    CCard& InFolder() const;

    const unsigned char m_keyReference;
    bool m_isVerified = false; // by the last attempt
};

// The administrator's key.
class VlmExtAuth : public KeyAuth<IExtAuth> {
public:
    VlmExtAuth(VlmCard& card, const ObjectHandle& handle, const CCioSecretKey& key);

    int type() const override { return ExternalAuth; }

    using KeyAuth::verify;
    void verify(const VC::ByteVector& cryptogram) override;
    // Takes the answer to a challenge, enciphered with the old key, and the new key: 8, 16 or 24
    // bytes.
    void change(const VC::ByteVector& cryptogram, const VC::ByteVector& newKey) override;
    bool isVerified() override;
    bool logout() override;
    void invalidate() override;

    std::string algOID() const override;
    VC::ByteVector iv() const override;
    // The card may forget it at the next command that isn't its answer.
    VC::ByteVector getChallenge() override;

private:
    void CheckNewKey(const VC::ByteVector& key);

    const CCioSecurityCondition m_toUpdate;
    const CCioSecurityCondition m_toUse;
};

// The card answers a challenge; that it does is all that is asked for.
class VlmIntAuth : public KeyAuth<IAuth> {
public:
    VlmIntAuth(VlmCard& card, const ObjectHandle& handle, const CCioSecretKey& key)
        : KeyAuth(card, handle, key) {}

    int type() const override { return InternalAuth; }

    using KeyAuth::verify;
    void verify(const VC::ByteVector& challenge) override;
    void change(const VC::ByteVector& oldValue, const VC::ByteVector& newValue) override;
    bool isVerified() override { return m_isVerified; }
    bool logout() override;
    void invalidate() override;
};

} // namespace IAS
