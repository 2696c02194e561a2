#include "IAS/SRC/Objects/VlmPrivateRsaKey.h"

namespace IAS {

VlmPrivateRsaKey::VlmPrivateRsaKey(VlmCard& card, int cia, ProtectionClass read,
                                   ProtectionClass update)
    : VlmPrivateKey(card, cia, read, update) {}

VlmPrivateRsaKey::VlmPrivateRsaKey(VlmCard& card, const ObjectHandle& handle)
    : VlmPrivateKey(card, handle) {
    LearnProtection();
}

const CCioPrivateRSAKey& VlmPrivateRsaKey::Record() const {
    return m_record.CurrentAs<CCioPrivateRSAKey>(VC::ExcFail);
}

std::unique_ptr<CCioPrivateKey> VlmPrivateRsaKey::EmptyRecord() const {
    return std::make_unique<CCioPrivateRSAKey>();
}

int VlmPrivateRsaKey::keySizeBits() const {
    return Record().modulusLength();
}

void VlmPrivateRsaKey::generateKeyPair(int bits, const VC::ByteVector& publicExponent) {
    RequireNew();
    m_pair = NewKeyPair::MadeRsa(bits, publicExponent);
}

void VlmPrivateRsaKey::value(const RsaPrivateKeyBlob& key) {
    RequireNew();
    m_pair = NewKeyPair::Given(key);
}

RsaPrivateKeyBlob VlmPrivateRsaKey::value() const {
    RsaPrivateKeyBlob key;
    const CCioPrivateRSAKey record = Record();
    m_record.card().getRsaPublicKey(cia(), record, key);
    return key;
}

} // namespace IAS
