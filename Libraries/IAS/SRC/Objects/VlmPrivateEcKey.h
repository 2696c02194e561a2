// A private key for elliptic curves on an IAS card.
#pragma once

#include "IAS/SRC/Objects/VlmPrivateKey.h"

#include <string>

namespace IAS {

class VlmPrivateEcKey : public IPrivateEcKey, public VlmPrivateKey {
public:
    VlmPrivateEcKey(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update);
    VlmPrivateEcKey(VlmCard& card, const ObjectHandle& handle);

    std::string curve() const override;
    void generateKeyPair(const std::string& curve) override;
    void value(const EcPrivateKeyBlob& key) override;
    EcPrivateKeyBlob value() const override;

    bool checkCryptoParams(CryptoOperation operation,
                           const CryptoParameters* parameters) const override;
    VC::ByteVector signature(CryptoOperation operation, const CryptoParameters* parameters,
                             const VC::ByteVector& data) override;
    VC::ByteVector signature(CryptoOperation operation, const CryptoParameters* parameters,
                             const VC::CDigest& digest) override;
    VC::ByteVector decryption(CryptoOperation operation, const CryptoParameters* parameters,
                              const VC::ByteVector& data) override;

private:
    const CCioPrivateECKey& Record() const override;
    std::unique_ptr<CCioPrivateKey> EmptyRecord() const override;
};

} // namespace IAS
