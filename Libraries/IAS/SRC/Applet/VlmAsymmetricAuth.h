// RSA device authentication for an installation that knows which cards to trust.
#pragma once

#include "IAS/SRC/Channels/SmAsymmetricAuth.h"
#include "IAS/SRC/Values/KeyBlobs.h"

#include <memory>

namespace IAS {

// Set up as its base, but with the terminal's key itself, and the public keys of trusted cards
// instead of one card's.
class VlmAsymmetricAuth : public CSmAsymmetricAuth {
public:
    using PublicKey = std::pair<VC::ByteVector, VC::ByteVector>; // modulus and exponent

    VlmAsymmetricAuth();
    ~VlmAsymmetricAuth() override;

    void setIfdParameters(unsigned char keyRef, VC::CDigest::Algorithm digest,
                          const std::vector<Certificate>& certificates,
                          const RsaPrivateKeyBlob& key);
    void setIccParameters(unsigned char keyRef, const std::vector<PublicKey>& trustedKeys);

    // Asks the card once. Throws "The attempted function is not allowed." when it doesn't tell, or
    // has a key that isn't trusted.
    void getIccRsaPublicKey(CCard& card, VC::ByteVector& modulus,
                            VC::ByteVector& exponent) override;

private:
    RsaPublicKeyBlob ReadTrustedKey(CCard& card) const;

    unsigned char m_cardKeyRef = 0;
    std::vector<PublicKey> m_trustedKeys;
    RsaPublicKeyBlob m_cardKey;
    std::unique_ptr<CSignature9796_2> m_signer;
};

} // namespace IAS
