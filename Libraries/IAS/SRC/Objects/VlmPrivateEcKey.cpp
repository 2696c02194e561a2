#include "IAS/SRC/Objects/VlmPrivateEcKey.h"

#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Objects/KeyPlaces.h"

namespace IAS {

VlmPrivateEcKey::VlmPrivateEcKey(VlmCard& card, int cia, ProtectionClass read,
                                 ProtectionClass update)
    : VlmPrivateKey(card, cia, read, update) {}

VlmPrivateEcKey::VlmPrivateEcKey(VlmCard& card, const ObjectHandle& handle)
    : VlmPrivateKey(card, handle) {
    LearnProtection();
}

const CCioPrivateECKey& VlmPrivateEcKey::Record() const {
    return m_record.CurrentAs<CCioPrivateECKey>(VC::ExcFail);
}

std::unique_ptr<CCioPrivateKey> VlmPrivateEcKey::EmptyRecord() const {
    return std::make_unique<CCioPrivateECKey>();
}

int VlmPrivateEcKey::SignatureBits() const {
    const CCioPrivateECKey& record = Record();
    int bits = 0;
    Succeeds([&] { bits = OrderSize(CurveOf(record)); });
    return bits;
}

std::string VlmPrivateEcKey::curve() const {
    return CurveOf(Record());
}

void VlmPrivateEcKey::generateKeyPair(const std::string& curve) {
    RequireNew();
    m_pair = NewKeyPair::MadeEc(curve);
}

void VlmPrivateEcKey::value(const EcPrivateKeyBlob& key) {
    RequireNew();
    m_pair = NewKeyPair::Given(key);
}

EcPrivateKeyBlob VlmPrivateEcKey::value() const {
    EcPrivateKeyBlob key;
    const CCioPrivateECKey record = Record();
    m_record.card().getEcPublicKey(cia(), record, key);
    return key;
}

} // namespace IAS
