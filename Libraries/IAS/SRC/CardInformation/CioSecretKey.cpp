#include "IAS/SRC/CardInformation/CioSecretKey.h"

namespace IAS {

using VC::ByteVector;

template <>
std::initializer_list<CCioObjectFactory<CCioSecretKey>>
CCioObjectFactory<CCioSecretKey>::objFactories() {
    static constexpr std::initializer_list<CCioObjectFactory<CCioSecretKey>> kTypes = {
        CActualCioObjectFactory<CCioAlgIndependentKey, CCioSecretKey>,
    };
    return kTypes;
}

CCioSecretKey::CCioSecretKey(const ByteVector& record) : CCioKind(record) {
    ReadGroup(m_secret, CCioObject::subClassAttributes(record));
}

ByteVector CCioSecretKey::subClassAttributes() const {
    return IASSCU::WriteMembers(m_secret).Octet();
}

CCioAlgIndependentKey::CCioAlgIndependentKey(const ByteVector& record) : CCioType(record) {
    IASSCU::ReadMembers(m_type, VC::CDerOctet(CCioObject::typeAttributes(record)));
}

ByteVector CCioAlgIndependentKey::typeAttributes() const {
    return IASSCU::WriteMembers(m_type).Octet();
}

} // namespace IAS
