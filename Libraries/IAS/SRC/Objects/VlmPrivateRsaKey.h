// A private RSA key on an IAS card.
#pragma once

#include "IAS/SRC/Objects/VlmPrivateKey.h"

namespace IAS {

// Joins the RSA interface with the logic that private keys share. The public methods serve the
// key's users, while the private overrides answer what VlmPrivateKey needs to know about the type,
// the size and the public numbers.
class VlmPrivateRsaKey : public IPrivateRsaKey, public VlmPrivateKey {
public:
    VlmPrivateRsaKey(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update);
    VlmPrivateRsaKey(VlmCard& card, const ObjectHandle& handle);

    int keySizeBits() const override;
    void generateKeyPair(int bits, const VC::ByteVector& publicExponent) override;
    void value(const RsaPrivateKeyBlob& key) override;
    RsaPrivateKeyBlob value() const override;

private:
    const CCioPrivateRSAKey& Record() const override;
    AsymKeyType Type() const override { return RsaKeyType; }
    // An RSA signature is as long as the modulus: a 2048-bit key gives 2048 bits, or 256 bytes.
    int SignatureBits() const override { return keySizeBits(); }
    std::unique_ptr<CCioPrivateKey> EmptyRecord() const override;
    VC::ByteVector PublicNumbers(const CCioPrivateKey& record) const override;
    bool HasSigned(const CCioPrivateKey& record, CryptoOperation operation,
                   const VC::ByteVector& hash, const VC::ByteVector& signature) const override;
};

} // namespace IAS
