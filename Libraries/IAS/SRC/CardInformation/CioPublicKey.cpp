#include "IAS/SRC/CardInformation/CioPublicKey.h"

namespace IAS {

using VC::ByteVector;

template <>
std::initializer_list<CCioObjectFactory<CCioPublicKey>>
CCioObjectFactory<CCioPublicKey>::objFactories() {
    static constexpr std::initializer_list<CCioObjectFactory<CCioPublicKey>> kTypes = {
        CActualCioObjectFactory<CCioPublicRSAKey, CCioPublicKey>,
        CActualCioObjectFactory<CCioPublicECKey, CCioPublicKey>,
    };
    return kTypes;
}

CCioPublicKey::CCioPublicKey(const ByteVector& record) : CCioKind(record) {
    ReadGroup(m_public, CCioObject::subClassAttributes(record));
}

ByteVector CCioPublicKey::subClassAttributes() const {
    return IASSCU::WriteMembers(m_public).Octet();
}

CCioRSAPublicKey::CCioRSAPublicKey(const ByteVector& der) {
    IASSCU::ReadMembers(m_fields, VC::CDerOctet(der));
}

ByteVector CCioRSAPublicKey::encode() const {
    return IASSCU::WriteMembers(m_fields).Octet();
}

} // namespace IAS
