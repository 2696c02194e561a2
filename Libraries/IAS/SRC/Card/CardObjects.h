// Makes the objects on a card. Their classes lie above the card object, which gets them here.
#pragma once

#include "IAS/SRC/Card/Authentications.h"
#include "IAS/SRC/Card/StoredObjects.h"
#include "IAS/SRC/CardInformation/CioSecretKey.h"

#include <memory>

namespace IAS {

class VlmCard;

// Outlives all cards. The card outlives its objects. What a factory throws for a record that it
// can't make an object of leaves that one out of the card's lists.
class ICardObjects {
public:
    virtual ~ICardObjects() = default;

    // For a record on the card.
    virtual std::shared_ptr<IAuth> pin(VlmCard& card, const ObjectHandle& handle) = 0;
    virtual std::shared_ptr<IAuth> bio(VlmCard& card, const ObjectHandle& handle) = 0;
    virtual std::shared_ptr<IAuth> extAuth(VlmCard& card, const ObjectHandle& handle,
                                           const CCioSecretKey& key) = 0;
    virtual std::shared_ptr<IAuth> intAuth(VlmCard& card, const ObjectHandle& handle,
                                           const CCioSecretKey& key) = 0;
    virtual std::shared_ptr<ICertificate> certificate(VlmCard& card,
                                                      const ObjectHandle& handle) = 0;
    virtual std::shared_ptr<IDataObject> dataObject(VlmCard& card, const ObjectHandle& handle) = 0;
    virtual std::shared_ptr<IPublicKey> publicKey(VlmCard& card, const ObjectHandle& handle) = 0;
    virtual std::shared_ptr<IPrivateKey> privateKey(VlmCard& card, const ObjectHandle& handle) = 0;

    // Not on the card yet. Classes that can't be had throw "Illegal parameter in function call.".
    virtual std::shared_ptr<ICertificate>
    newCertificate(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update) = 0;
    virtual std::shared_ptr<IDataObject> newDataObject(VlmCard& card, int cia, ProtectionClass read,
                                                       ProtectionClass update) = 0;
    virtual std::shared_ptr<IPublicKey> newPublicKey(VlmCard& card, int cia, ProtectionClass read,
                                                     ProtectionClass update, AsymKeyType type) = 0;
    virtual std::shared_ptr<IPrivateKey> newPrivateKey(VlmCard& card, int cia, ProtectionClass read,
                                                       ProtectionClass update,
                                                       AsymKeyType type) = 0;
};

} // namespace IAS
