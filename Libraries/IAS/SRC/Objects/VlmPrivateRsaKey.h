// A private RSA key on an IAS card.
#pragma once

#include "IAS/SRC/Objects/VlmPrivateKey.h"

namespace IAS {

class VlmPrivateRsaKey : public IPrivateRsaKey, public VlmPrivateKey {
public:
    VlmPrivateRsaKey(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update);
    VlmPrivateRsaKey(VlmCard& card, const ObjectHandle& handle);

    int keySizeBits() const override;
    void generateKeyPair(int bits, const VC::ByteVector& publicExponent) override;
    void value(const RsaPrivateKeyBlob& key) override;
    RsaPrivateKeyBlob value() const override;

    bool checkCryptoParams(CryptoOperation operation,
                           const CryptoParameters* parameters) const override;
    VC::ByteVector signature(CryptoOperation operation, const CryptoParameters* parameters,
                             const VC::ByteVector& data) override;
    VC::ByteVector signature(CryptoOperation operation, const CryptoParameters* parameters,
                             const VC::CDigest& digest) override;
    VC::ByteVector decryption(CryptoOperation operation, const CryptoParameters* parameters,
                              const VC::ByteVector& data) override;

private:
    const CCioPrivateRSAKey& Record() const override;
    std::unique_ptr<CCioPrivateKey> EmptyRecord() const override;
};

} // namespace IAS
