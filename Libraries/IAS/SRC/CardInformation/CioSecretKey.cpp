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
    const ByteVector group = CCioObject::subClassAttributes(record);
    if (!group.empty())
        IASSCU::ReadMembers(m_secret, VC::CDerOctet(group));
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
