#include "IAS/SRC/CardInformation/CioPrivateKey.h"

namespace IAS {

using VC::ByteVector;

template <>
std::initializer_list<CCioObjectFactory<CCioPrivateKey>>
CCioObjectFactory<CCioPrivateKey>::objFactories() {
    static constexpr std::initializer_list<CCioObjectFactory<CCioPrivateKey>> kTypes = {
        CActualCioObjectFactory<CCioPrivateRSAKey, CCioPrivateKey>,
        CActualCioObjectFactory<CCioPrivateECKey, CCioPrivateKey>,
    };
    return kTypes;
}

CCioPrivateKey::CCioPrivateKey(const ByteVector& record) : CCioKind(record) {
    ReadGroup(m_private, CCioObject::subClassAttributes(record));
}

ByteVector CCioPrivateKey::subClassAttributes() const {
    return IASSCU::WriteMembers(m_private).Octet();
}

} // namespace IAS
