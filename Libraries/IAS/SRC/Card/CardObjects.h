// What the card object needs of the objects on the card: PINs, keys, certificates and data. Their
// classes lie above the card object, which makes them through the factory here.
#pragma once

#include "IAS/SRC/Card/CardTypes.h"
#include "IAS/SRC/CardInformation/CioSecretKey.h"
#include "IAS/SRC/SharedState/ObjectTable.h"

#include <memory>

namespace IAS {

class VlmCard;

// A way to authenticate. Used within card transactions, like everything here.
class IAuth {
public:
    enum Type : int { Pin = 0, Bio = 1, ExternalAuth = 2, InternalAuth = 3 };

    virtual ~IAuth() = default;
    virtual int type() const = 0;
    // What must hold before it can be verified.
    virtual CCioSecurityCondition verifyProtection() const = 0;
    // False when the card would have to be reset for it.
    virtual bool logout() = 0;
};

class IBio : public IAuth {
public:
    enum BioType : int { OneFinger = 0, Iris = 1, Fingers = 2, OtherBio = 3 };
    virtual int bioType() const = 0;
};

// What certificates, data containers and keys have in common.
class ICardObject {
public:
    virtual ~ICardObject() = default;
    virtual ObjectHandle objHandle() const = 0; // empty before it is on the card
    // Removes it from the card and from the card object's lists.
    virtual void destroy() = 0;
};

class ICertificate : public ICardObject {};
class IDataObject : public ICardObject {};
class IPublicKey : public ICardObject {};
class IPrivateKey : public ICardObject {};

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
    virtual std::shared_ptr<IPrivateKey> newPrivateKey(VlmCard& card, int cia, ProtectionClass use,
                                                       ProtectionClass update,
                                                       AsymKeyType type) = 0;
};

} // namespace IAS
