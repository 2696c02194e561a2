// A public EC key on an IAS card.
#pragma once

#include "IAS/SRC/Objects/VlmPublicKey.h"

namespace IAS {

// See VlmPublicKey. Made by its create and createNew.
class VlmPublicEcKey : public VlmPublicKey, public IPublicEcKey {
public:
    VlmPublicEcKey(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update)
        : VlmPublicKey(card, cia, read, update) {}
    VlmPublicEcKey(VlmCard& card, const ObjectHandle& handle);

    void destroy() override { Remove<CCioPublicECKey>(); }

    std::string curve() const override;
    void value(const EcPublicKeyBlob& key) override;
    void value(const std::string& curve) override;
    EcPublicKeyBlob value() const override;

private:
    const CCioPublicECKey& Record() const override;
    std::unique_ptr<CCioPublicKey> EmptyRecord() const override;
};

} // namespace IAS
