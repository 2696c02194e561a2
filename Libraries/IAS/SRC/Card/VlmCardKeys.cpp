/*
 * Passes questions about keys and work on them to the parts of the private object that do it. The
 * key containers say which keys and places there are, keys stores, generates and reads key pairs,
 * and the Cia maps operations to the numbers that the card uses. What is done here is to pick the
 * application for the cia and to keep the few steps that must come in order.
 */
#include "IAS/SRC/Card/VlmCardPrivate.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

std::vector<KeyPairInfo> VlmCard::enumKeyPairSDO(int cia) const {
    return m_private->keyContainers.Describe(m_private->SetUp(cia));
}

std::pair<int, int> VlmCard::supportedKeyLengths(int cia, CryptoOperation operation) const {
    return m_private->keyContainers.KeyLengths(m_private->SetUp(cia), operation);
}

std::vector<CCioPrivateKey*> VlmCard::getKeyContainers(int cia, bool free, bool used) const {
    return m_private->keyContainers.Find(m_private->SetUp(cia), free, used);
}

CCioPrivateKey* VlmCard::getKeyContainer(int cia, int keyReference) const {
    return m_private->keyContainers.Find(m_private->SetUp(cia), keyReference);
}

bool VlmCard::isEfKeyContReadOnly(int cia) {
    return m_private->keyContainers.IsReadOnly(m_private->SetUp(cia));
}

bool VlmCard::keyReferenceExists(int cia, int keyReference) const {
    Cia& application = m_private->SetUp(cia);
    // Must come first: IsUsed gets nothing but the application, so it can judge only by the lists
    // found there, and a key added by another program could be missed.
    m_private->RefreshKeyLists(application);
    return KeyContainers::IsUsed(application, keyReference);
}

void VlmCard::storeRsaKeyPair(int cia, const RsaPrivateKeyBlob& key, int keyReference) {
    // The type of the key picks the overload of Store, here and for EC keys below.
    m_private->keys.Store(m_private->At(cia), key, keyReference);
}

void VlmCard::storeEcKeyPair(int cia, const EcPrivateKeyBlob& key, int keyReference) {
    m_private->keys.Store(m_private->At(cia), key, keyReference);
}

void VlmCard::generateRsaKeyPair(int cia, const VC::ByteVector& publicExponent, int keyReference) {
    m_private->keys.GenerateRsa(m_private->At(cia), publicExponent, keyReference);
}

void VlmCard::generateEcKeyPair(int cia, int keyReference) {
    m_private->keys.GenerateEc(m_private->At(cia), keyReference);
}

bool VlmCard::getRsaPublicKey(int cia, const CCioKey& key, RsaPublicKeyBlob& publicKey) {
    return m_private->keys.GetPublicKey(m_private->At(cia), key, publicKey);
}

bool VlmCard::getEcPublicKey(int cia, const CCioKey& key, EcPublicKeyBlob& publicKey) {
    return m_private->keys.GetPublicKey(m_private->At(cia), key, publicKey);
}

void VlmCard::forgetPublicKeys() {
    m_private->keys.ForgetAll();
}

void VlmCard::forgetObjects() {
    // Contents and the object table go together, or objects made from the old contents would
    // remain. Public keys are kept; forgetPublicKeys drops those.
    m_private->session.ForgetContents();
    m_private->session.objectTable().clear();
}

CryptoOperation VlmCard::cryptoOperation(int cia, int reference) const {
    return m_private->WithInfo(cia).cryptoOperation(reference);
}

int VlmCard::algReference(int cia, CryptoOperation operation) const {
    return m_private->WithInfo(cia).algReference(operation);
}

unsigned char VlmCard::cardAlgID(int cia, CryptoOperation operation) const {
    const int identifier = m_private->WithInfo(cia).cardAlgID(operation);
    // Unlike algReference, which hands a negative number on to its caller, this throws. The cast
    // would otherwise turn -1 into 255, which looks like a real identifier.
    VC::Require(identifier >= 0);
    return static_cast<unsigned char>(identifier);
}

} // namespace IAS
