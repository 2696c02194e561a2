// A channel to an IAS card that terminal and card open by proving their RSA keys to each other.
#pragma once

#include "IAS/SRC/Commands/IasSecureMessaging.h"

#include <utility>
#include <vector>

namespace IAS {

class CSignature9796_2;

// Set the IAS version, the terminal's serial number (8 bytes) and all parameters, then call
// establish; every setter ends a channel that is open. The session keys are those of the version,
// which for Version2 depend on the length of the prime.
//
// Failures are VC::CardFrameworkExceptions: "Illegal parameter in function call." for parameters
// that are missing or can't be used, certificates among them, and "Message integrity check failed."
// for a card that doesn't prove its key. After a failed establish the card object's commands go out
// unprotected.
class CSmAsymmetricAuth : public CIasSecureMessaging {
public:
    // What a certificate says about its holder, as an object with the children 5F20 and 06, and the
    // certificate as the card takes it.
    using Certificate = std::pair<VC::ByteVector, VC::ByteVector>;

    CSmAsymmetricAuth();

    bool active() const override { return m_isActive; }
    void reset() override { m_isActive = false; }
    void establish(CCard& card) override;
    void setActive(bool active) override { m_isActive = active; }

    // The card's Diffie-Hellman group; q is only signed.
    void setDhParameters(unsigned char keyRef, const VC::ByteVector& p, const VC::ByteVector& g,
                         const VC::ByteVector& q);
    // The card verifies the first certificate with the key of that reference, and each further one
    // with the key in the one before. The last is the terminal's; its key is the signer's, which
    // must outlive the object. The digest, SHA-1 or SHA-256, is that of the first signature.
    void setIfdParameters(unsigned char keyRef, VC::CDigest::Algorithm digest,
                          const std::vector<Certificate>& certificates, CSignature9796_2* signer);
    // The card's private key, and its public one unless getIccRsaPublicKey gets that elsewhere.
    void setIccParameters(unsigned char keyRef, const VC::ByteVector& modulus,
                          const VC::ByteVector& exponent);
    void setIccParameters(unsigned char keyRef);

    // The public key that the card has to prove. It is asked for once the card trusts the terminal.
    virtual void getIccRsaPublicKey(CCard& card, VC::ByteVector& modulus, VC::ByteVector& exponent);

private:
    struct Dialect;
    struct Handshake;

    static const Dialect kVersion2TripleDes;
    static const Dialect kVersion2Aes;
    static const Dialect kOtherVersions;

    const Dialect& ChosenDialect() const;
    void DeriveKeys(Handshake& handshake);
    VC::ByteVector AgreeOnSecret(Handshake& handshake) const;
    void ExchangeKeys(Handshake& handshake) const;
    void PresentCertificates(Handshake& handshake) const;
    void ProveTerminal(Handshake& handshake) const;
    void CheckCard(Handshake& handshake, int flags);
    VC::ByteVector DhGroup() const;

    bool m_isActive = false;

    unsigned char m_dhKeyRef = 0;
    VC::ByteVector m_p;
    VC::ByteVector m_g;
    VC::ByteVector m_q;

    unsigned char m_ifdKeyRef = 0;
    unsigned char m_ifdAlgorithmRef = 0;
    std::vector<Certificate> m_certificates;
    CSignature9796_2* m_signer = nullptr;

    unsigned char m_iccKeyRef = 0;
    VC::ByteVector m_iccModulus;
    VC::ByteVector m_iccExponent;
};

} // namespace IAS
