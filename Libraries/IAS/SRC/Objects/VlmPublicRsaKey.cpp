/*
 * Gives public keys their RSA side, where the size is the length of the modulus in bits. A full
 * value is tied to a place on the card at once; a bare size is only noted in the staged record of
 * a new key.
 */
#include "IAS/SRC/Objects/VlmPublicRsaKey.h"

#include "IAS/SRC/Objects/KeyPlaces.h"

namespace IAS {

VlmPublicRsaKey::VlmPublicRsaKey(VlmCard& card, const ObjectHandle& handle)
    : VlmPublicKey(card, handle) {
    LearnClasses();
}

void VlmPublicRsaKey::value(const RsaPublicKeyBlob& key) {
    auto& record = StagedAs<CCioPublicRSAKey>();
    // Counts whole bytes: 256 bytes make 2048 bits, and a leading zero byte would add 8.
    const int bits = key.modulus.size() * 8;
    const bool canBeValue = !m_record.IsOnCard() || bits == record.modulusLength();
    VC::Require(key.publicKeySet() && canBeValue, VC::ExcIllegalParameter);
    // The two pairs are tested separately, so a key that verifies and encrypts needs a free place
    // that can both sign and decrypt.
    PutIntoPlace<CCioPrivateRSAKey>(
        key, bits,
        {{CCioKey::Sign | CCioKey::SignRecover | CCioKey::NonRepudiation,
          CCioKey::Verify | CCioKey::VerifyRecover},
         {CCioKey::Decrypt | CCioKey::Unwrap, CCioKey::Encrypt | CCioKey::Wrap}});
    SetSize(record, bits);
}

void VlmPublicRsaKey::value(int bits) {
    RequireNew();
    SetSize(StagedAs<CCioPublicRSAKey>(), bits);
}

RsaPublicKeyBlob VlmPublicRsaKey::value() const {
    RsaPublicKeyBlob key;
    const CCioPublicRSAKey record = Record(); // reading may ask the user
    m_record.card().getRsaPublicKey(cia(), record, key);
    return key;
}

const CCioPublicRSAKey& VlmPublicRsaKey::Record() const {
    return m_record.CurrentAs<CCioPublicRSAKey>();
}

std::unique_ptr<CCioPublicKey> VlmPublicRsaKey::EmptyRecord() const {
    return std::make_unique<CCioPublicRSAKey>();
}

} // namespace IAS
