// Authentication with a secret key on the card: of others to the card, and of the card to others.
#pragma once

#include "IAS/SRC/Card/VlmCard.h"
#include "IAS/SRC/CardInformation/CioDeviceAuth.h"

#include <memory>
#include <string>
#include <vector>

namespace IAS {

// What both have in common. Interface is IAuth or IExtAuth, which tell what the operations do, and
// Kind the type of their records.
template <typename Interface, typename Kind>
class KeyAuth : public Interface {
public:
    KeyAuth(const KeyAuth&) = delete;
    KeyAuth& operator=(const KeyAuth&) = delete;

    ICard& card() const override { return m_card; }
    int cia() const override { return m_handle.cia; }
    bool isInitialized() const override { return true; }
    bool changeAllowed() const override { return true; }
    bool unblockAllowed() const override { return false; }
    std::string label() const override;
    VC::ByteVector authId() const override;
    CCioSecurityCondition verifyProtection() const override;
    CCioSecurityCondition unblockProtection() const override { return {}; }
    std::vector<std::shared_ptr<IAuth>> unblockAuth() const override;
    int remainingTries() const override { return -1; }
    void unblock(const VC::ByteVector& unblockingValue, const VC::ByteVector& newValue) override;
    void unblock(const VC::ByteVector& newValue) override;
    bool isUsed() const override { return m_isUsed; }
    void setUsed(bool isUsed) override { m_isUsed = isUsed; }

protected:
    // Throws for a key that has no number on the card.
    KeyAuth(VlmCard& card, const ObjectHandle& handle, const CCioSecretKey& key);

    // The card object for commands with the key. Its number means another key in other folders.
    CCard& InFolder() const;

    VlmCard& m_card;
    const ObjectHandle m_handle;
    const unsigned char m_keyReference;
    bool m_isVerified = false; // by the last attempt

private:
    const Kind& Record() const;

    bool m_isUsed = false;
};

// The administrator's key.
class VlmExtAuth : public KeyAuth<IExtAuth, CCioExternalAuth> {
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
class VlmIntAuth : public KeyAuth<IAuth, CCioInternalAuth> {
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
