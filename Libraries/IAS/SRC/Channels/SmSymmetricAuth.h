// The channel that a terminal and a card open with keys that both know: symmetric device
// authentication.
#pragma once

#include "IAS/SRC/Commands/IasSecureMessaging.h"
#include "Platform/refused_keys.h"

#include <memory>
#include <optional>

namespace IAS {

// Before establish the owner sets flags, version, serial numbers, digest and device keys. AES keys
// of 32 bytes make session keys of that length only when the card object asks for them.
//
// establish also works within another channel, which this one replaces. Each refusal by the card
// may cost it a try of the key, so nothing is repeated here. After a status of 63xx or 6980 to 698F
// this object never tries again, but throws "Access conditions not met."; the card's commands go
// out unprotected then. An answer that isn't the card's, or not one to this terminal's challenge,
// throws "Message integrity check failed.".
class CSmSymmetricAuth : public CIasSecureMessaging {
public:
    enum DiversifyMethod : int { DiversifyTripleDes = 0, DiversifyAes = 1 };

    CSmSymmetricAuth();

    // The keys that the card knows by that reference. For TripleDes the first has 16 bytes. A
    // failure leaves the keys of before.
    void setSymmetricKey(unsigned char keyRef, const VC::ByteVector& macKey,
                         const VC::ByteVector& encKey, SymmetricAlgorithm algorithm);
    // The same for what was made of a key that all programs of the machine have. Once the card has
    // found it to be wrong for one of them, it counts as refused here, too.
    void setInstalledKey(unsigned char keyRef, const VC::ByteVector& macKey,
                         const VC::ByteVector& encKey, SymmetricAlgorithm algorithm);
    // One card's keys, from its serial number and the key of all cards: 8 bytes exactly and 16 for
    // triple DES, 8 or more and 16, 24 or 32 for AES. Others throw "Illegal parameter in function
    // call.".
    static void diverifyKeys(DiversifyMethod method, const VC::ByteVector& master,
                             const VC::ByteVector& data, VC::ByteVector& macKey,
                             VC::ByteVector& encKey);

    bool active() const override { return m_isActive; }
    void setActive(bool active) override { m_isActive = active; }
    void reset() override { m_isActive = false; }
    void establish(CCard& card) override;

private:
    struct Terms;

    Terms SetEnvironment(CCard& card, int flags);
    void SetEnvironment0(CCard& card, int flags) const;
    void SetEnvironment1(CCard& card, Terms& terms) const;
    void SetEnvironment2(CCard& card, Terms& terms);
    unsigned char KeyAlgorithm(CCard& card) const;
    void Authenticate(CCard& card, const Terms& terms);
    VC::ByteVector Exchange(CCard& card, const Terms& terms, const VC::ByteVector& message) const;
    VC::ByteVector Send(CCard& card, unsigned char p1, const VC::ByteVector& command) const;
    VC::ByteVector Mac(const VC::ByteVector& icv, const VC::ByteVector& data) const;

    SymmetricAlgorithm m_deviceAlgorithm = NoAlgorithm;
    unsigned char m_keyReference = 0;
    std::optional<VC::CardKeyId> m_installedKey;
    std::unique_ptr<IASSCU::CSymmetricKey> m_encryptionKey;
    std::unique_ptr<IASSCU::CSymmetricKey> m_macKey; // with Aes
    std::unique_ptr<IASSCU::CMac9797> m_retailMac;   // with TripleDes
    bool m_isActive = false;
    bool m_isBlocked = false;
};

} // namespace IAS
