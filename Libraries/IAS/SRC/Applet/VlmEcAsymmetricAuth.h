// Elliptic-curve device authentication for an installation that knows which cards to trust.
#pragma once

#include "IAS/SRC/Channels/SmEcAsymmetricAuth.h"
#include "IAS/SRC/Values/KeyBlobs.h"

#include <memory>
#include <utility>

namespace IAS {

// Set up as its base, but with the terminal's key itself, and the public keys of trusted cards
// instead of one card's.
class VlmEcAsymmetricAuth : public CSmEcAsymmetricAuth {
public:
    using PublicKey = std::pair<std::string, VC::ByteVector>; // curve and uncompressed point

    VlmEcAsymmetricAuth();
    ~VlmEcAsymmetricAuth() override;

    void setIfdParameters(unsigned char keyRef, VC::CDigest::Algorithm digest,
                          const std::vector<VC::ByteVector>& certificates,
                          const EcPrivateKeyBlob& key);
    void setIccParameters(unsigned char keyRef, const std::vector<PublicKey>& trustedKeys);

    // Asks the card once. Throws "The attempted function is not allowed." when it doesn't tell, or
    // has a key that isn't trusted.
    void getIccEcPublicKey(CCard& card, std::string& curve, VC::ByteVector& x,
                           VC::ByteVector& y) override;

private:
    PublicKey ReadTrustedKey(CCard& card) const;

    unsigned char m_cardKeyRef = 0;
    std::vector<PublicKey> m_trustedKeys;
    PublicKey m_cardKey{std::string(), VC::ByteVector()};
    std::unique_ptr<VC::CEcCrypto> m_key;
};

} // namespace IAS
