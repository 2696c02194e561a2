/*
 * Adds what is special to elliptic curves, where the curve's field size takes the part of the
 * key's size. A value with its point is tied to a place on the card at once, while a bare curve is
 * only noted in the staged record of a new key.
 */
#include "IAS/SRC/Objects/VlmPublicEcKey.h"

#include "CoreLib/ByteVectorUtils.h"
#include "IAS/SRC/Objects/KeyPlaces.h"

namespace IAS {

VlmPublicEcKey::VlmPublicEcKey(VlmCard& card, const ObjectHandle& handle)
    : VlmPublicKey(card, handle) {
    LearnClasses();
}

std::string VlmPublicEcKey::curve() const {
    return CurveOf(Record());
}

void VlmPublicEcKey::value(const EcPublicKeyBlob& key) {
    auto& record = StagedAs<CCioPublicECKey>();
    const std::string curve = VC::AsString(key.curve);
    const bool canBeValue = !m_record.IsOnCard() || curve == CurveOf(record);
    // Checked before PutIntoPlace, which may write to the card. A key that is on the card already
    // must stay on its curve.
    VC::Require(key.publicKeySet() && canBeValue, VC::ExcIllegalParameter);
    // A key that can verify needs a free place that can sign, and one that can't verify needs a
    // place that can't sign.
    PutIntoPlace<CCioPrivateECKey>(key, FieldSize(curve),
                                   {{CCioKey::Sign | CCioKey::NonRepudiation, CCioKey::Verify}});
    SetCurve(record, curve);
}

void VlmPublicEcKey::value(const std::string& curve) {
    RequireNew();
    auto& record = StagedAs<CCioPublicECKey>();
    VC::Require(FieldSize(curve) > 0, VC::ExcIllegalParameter);
    SetCurve(record, curve);
}

EcPublicKeyBlob VlmPublicEcKey::value() const {
    EcPublicKeyBlob key;
    const CCioPublicECKey record = Record(); // reading may ask the user
    m_record.card().getEcPublicKey(cia(), record, key);
    return key;
}

const CCioPublicECKey& VlmPublicEcKey::Record() const {
    return m_record.CurrentAs<CCioPublicECKey>();
}

std::unique_ptr<CCioPublicKey> VlmPublicEcKey::EmptyRecord() const {
    return std::make_unique<CCioPublicECKey>();
}

} // namespace IAS
