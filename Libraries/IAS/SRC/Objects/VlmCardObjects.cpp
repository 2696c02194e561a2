/*
 * Chooses the class that stands for each kind of card object and returns it behind its interface.
 * Functions that take a handle serve records that are on the card, and those whose names begin
 * with "new" take an application number and protection classes instead. Key pairs go through the
 * factory functions of their own classes, while the other objects are constructed directly.
 * Nothing is cached, so two calls for the same certificate give two objects, each with its own
 * staged changes.
 */
#include "IAS/SRC/Objects/VlmCardObjects.h"

#include "IAS/SRC/Objects/KeyAuth.h"
#include "IAS/SRC/Objects/VlmBio.h"
#include "IAS/SRC/Objects/VlmCertificate.h"
#include "IAS/SRC/Objects/VlmDataObject.h"
#include "IAS/SRC/Objects/VlmPin.h"
#include "IAS/SRC/Objects/VlmPrivateKey.h"
#include "IAS/SRC/Objects/VlmPublicKey.h"

namespace IAS {

std::shared_ptr<IAuth> VlmCardObjects::pin(VlmCard& card, const ObjectHandle& handle) {
    return std::make_shared<VlmPin>(card, handle);
}

std::shared_ptr<IAuth> VlmCardObjects::bio(VlmCard& card, const ObjectHandle& handle) {
    return std::make_shared<VlmBio>(card, handle);
}

// The secret key's record comes along with the handle, here and in intAuth(); the two differ only
// in the class they make.
std::shared_ptr<IAuth> VlmCardObjects::extAuth(VlmCard& card, const ObjectHandle& handle,
                                               const CCioSecretKey& key) {
    return std::make_shared<VlmExtAuth>(card, handle, key);
}

std::shared_ptr<IAuth> VlmCardObjects::intAuth(VlmCard& card, const ObjectHandle& handle,
                                               const CCioSecretKey& key) {
    return std::make_shared<VlmIntAuth>(card, handle, key);
}

std::shared_ptr<ICertificate> VlmCardObjects::certificate(VlmCard& card,
                                                          const ObjectHandle& handle) {
    return std::make_shared<VlmCertificate>(card, handle);
}

// The constructor may select the value's file to learn its conditions, so this call can talk to
// the card and throw.
std::shared_ptr<IDataObject> VlmCardObjects::dataObject(VlmCard& card, const ObjectHandle& handle) {
    return std::make_shared<VlmDataObject>(card, handle);
}

std::shared_ptr<IPublicKey> VlmCardObjects::publicKey(VlmCard& card, const ObjectHandle& handle) {
    return VlmPublicKey::create(card, handle);
}

std::shared_ptr<IPrivateKey> VlmCardObjects::privateKey(VlmCard& card, const ObjectHandle& handle) {
    return VlmPrivateKey::create(card, handle);
}

// No certificate is written yet: that happens in endUpdate(), which insists on a value.
std::shared_ptr<ICertificate> VlmCardObjects::newCertificate(VlmCard& card, int cia,
                                                             ProtectionClass read,
                                                             ProtectionClass update) {
    return std::make_shared<VlmCertificate>(card, cia, read, update);
}

// Unlike a certificate, a data object may be finished without a value; its record then names no
// file.
std::shared_ptr<IDataObject> VlmCardObjects::newDataObject(VlmCard& card, int cia,
                                                           ProtectionClass read,
                                                           ProtectionClass update) {
    return std::make_shared<VlmDataObject>(card, cia, read, update);
}

std::shared_ptr<IPublicKey> VlmCardObjects::newPublicKey(VlmCard& card, int cia,
                                                         ProtectionClass read,
                                                         ProtectionClass update, AsymKeyType type) {
    return VlmPublicKey::createNew(card, cia, read, update, type);
}

// No record exists that could tell the kind of key, so `type` comes from the caller, as in
// newPublicKey().
std::shared_ptr<IPrivateKey> VlmCardObjects::newPrivateKey(VlmCard& card, int cia,
                                                           ProtectionClass read,
                                                           ProtectionClass update,
                                                           AsymKeyType type) {
    return VlmPrivateKey::createNew(card, cia, read, update, type);
}

} // namespace IAS
