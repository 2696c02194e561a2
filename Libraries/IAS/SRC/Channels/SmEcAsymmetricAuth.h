// A channel to an IAS card that terminal and card open by proving their elliptic-curve keys to each
// other.
#pragma once

#include "IAS/SRC/Commands/IasSecureMessaging.h"

#include <string>
#include <vector>

namespace VC {
class CEcCrypto;
}

namespace IAS {

// Set the IAS version, the serial numbers of the terminal and the card (8 bytes each) and all
// parameters, then call establish; every setter ends a channel that is open. The channel uses AES.
// Curves are named as VC::CEcCrypto::SetParameters takes them.
//
// Failures are VC::CardFrameworkExceptions: "Illegal parameter in function call." for parameters
// that are missing or can't be used, certificates among them, and "Message integrity check failed."
// for a card that doesn't prove its key or has another serial number. After a failed establish the
// card object's commands go out unprotected.
class CSmEcAsymmetricAuth : public CIasSecureMessaging {
public:
    CSmEcAsymmetricAuth();

    bool active() const override { return m_isActive; }
    void reset() override { m_isActive = false; }
    void establish(CCard& card) override;
    void setActive(bool active) override { m_isActive = active; }

    // The curve on which both make a key for the channel.
    void setEcParameters(unsigned char keyRef, const std::string& curve);
    // The card verifies the terminal's certificate with the key of that reference and the digest,
    // SHA-224 or longer. With several certificates establish throws "The attempted function is not
    // implemented.". The terminal's private key must outlive the object.
    void setIfdParameters(unsigned char keyRef, VC::CDigest::Algorithm digest,
                          const std::vector<VC::ByteVector>& certificates,
                          const VC::CEcCrypto* key);
    // The card's private key, and its public one unless getIccEcPublicKey gets that elsewhere.
    void setIccParameters(unsigned char keyRef, const std::string& curve, const VC::ByteVector& x,
                          const VC::ByteVector& y);
    void setIccParameters(unsigned char keyRef);

    // The public key that the card has to prove. It is asked for once the card trusts the terminal.
    virtual void getIccEcPublicKey(CCard& card, std::string& curve, VC::ByteVector& x,
                                   VC::ByteVector& y);

private:
    struct Handshake;

    void DeriveKeys(Handshake& handshake);
    VC::ByteVector PresentCertificate(CCard& card) const;
    void ProveTerminal(Handshake& handshake, const VC::ByteVector& algorithm) const;
    void CheckCard(Handshake& handshake);

    bool m_isActive = false;

    unsigned char m_agreementKeyRef = 0;
    std::string m_curve;

    unsigned char m_ifdKeyRef = 0;
    unsigned char m_ifdAlgorithmRef = 0;
    std::vector<VC::ByteVector> m_certificates;
    const VC::CEcCrypto* m_ifdKey = nullptr;

    unsigned char m_iccKeyRef = 0;
    std::string m_iccCurve;
    VC::ByteVector m_iccX;
    VC::ByteVector m_iccY;
};

} // namespace IAS
