// Makes the objects of all IAS cards.
#pragma once

#include "IAS/SRC/Card/CardObjects.h"

namespace IAS {

// Has no state: any thread may use it, and one is enough for all cards.
class VlmCardObjects : public ICardObjects {
public:
    std::shared_ptr<IAuth> pin(VlmCard& card, const ObjectHandle& handle) override;
    std::shared_ptr<IAuth> bio(VlmCard& card, const ObjectHandle& handle) override;
    // A handle alone isn't enough for the two kinds of authentication with secret keys: they need
    // the key's record too.
    std::shared_ptr<IAuth> extAuth(VlmCard& card, const ObjectHandle& handle,
                                   const CCioSecretKey& key) override;
    std::shared_ptr<IAuth> intAuth(VlmCard& card, const ObjectHandle& handle,
                                   const CCioSecretKey& key) override;
    // The object goes on using `card` for later reads and writes, so the card has to outlive it.
    std::shared_ptr<ICertificate> certificate(VlmCard& card, const ObjectHandle& handle) override;
    std::shared_ptr<IDataObject> dataObject(VlmCard& card, const ObjectHandle& handle) override;
    std::shared_ptr<IPublicKey> publicKey(VlmCard& card, const ObjectHandle& handle) override;
    std::shared_ptr<IPrivateKey> privateKey(VlmCard& card, const ObjectHandle& handle) override;

    // For certificates and data objects, `read` and `update` settle both the conditions of the
    // value's file and the access rules in the record. Deleting gets the same condition as
    // updating.
    std::shared_ptr<ICertificate> newCertificate(VlmCard& card, int cia, ProtectionClass read,
                                                 ProtectionClass update) override;
    std::shared_ptr<IDataObject> newDataObject(VlmCard& card, int cia, ProtectionClass read,
                                               ProtectionClass update) override;
    std::shared_ptr<IPublicKey> newPublicKey(VlmCard& card, int cia, ProtectionClass read,
                                             ProtectionClass update, AsymKeyType type) override;
    // The caller has to state the type at once, as it decides which object is made before there is
    // any record.
    std::shared_ptr<IPrivateKey> newPrivateKey(VlmCard& card, int cia, ProtectionClass read,
                                               ProtectionClass update, AsymKeyType type) override;
};

} // namespace IAS
