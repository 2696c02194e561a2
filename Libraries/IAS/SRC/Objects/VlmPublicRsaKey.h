// A public RSA key on an IAS card.
#pragma once

#include "IAS/SRC/Objects/VlmPublicKey.h"

namespace IAS {

// See VlmPublicKey. Made by its create and createNew.
class VlmPublicRsaKey : public VlmPublicKey, public IPublicRsaKey {
public:
    VlmPublicRsaKey(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update)
        : VlmPublicKey(card, cia, read, update) {}
    VlmPublicRsaKey(VlmCard& card, const ObjectHandle& handle);

    void destroy() override { Remove<CCioPublicRSAKey>(); }

    int keySizeBits() const override { return Record().modulusLength(); }
    void value(const RsaPublicKeyBlob& key) override;
    void value(int bits) override;
    RsaPublicKeyBlob value() const override;

private:
    const CCioPublicRSAKey& Record() const override;
    std::unique_ptr<CCioPublicKey> EmptyRecord() const override;
};

} // namespace IAS
