// A private key for elliptic curves on an IAS card.
#pragma once

#include "IAS/SRC/Objects/VlmPrivateKey.h"

#include <string>

namespace IAS {

// The private overrides are called by VlmPrivateKey, which has the course of signing, creating and
// removing.
class VlmPrivateEcKey : public IPrivateEcKey, public VlmPrivateKey {
public:
    VlmPrivateEcKey(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update);
    VlmPrivateEcKey(VlmCard& card, const ObjectHandle& handle);

    std::string curve() const override;
    void generateKeyPair(const std::string& curve) override;
    void value(const EcPrivateKeyBlob& key) override;
    EcPrivateKeyBlob value() const override;

private:
    const CCioPrivateECKey& Record() const override;
    AsymKeyType Type() const override { return EcKeyType; }
    // In bits of the curve's order, not in bytes.
    int SignatureBits() const override;
    std::unique_ptr<CCioPrivateKey> EmptyRecord() const override;
    // Both coordinates in one vector, x first, so that two keys can be compared as a whole.
    VC::ByteVector PublicNumbers(const CCioPrivateKey& record) const override;
    // Ignores the operation, because the hash alone is enough to check the signature.
    bool HasSigned(const CCioPrivateKey& record, CryptoOperation operation,
                   const VC::ByteVector& hash, const VC::ByteVector& signature) const override;
};

} // namespace IAS
