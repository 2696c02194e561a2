#include "IAS/SRC/CardInformation/CioKey.h"

namespace IAS {

using VC::ByteVector;

CCioKey::CCioKey(const ByteVector& record) : CCioObject(record) {
    const ByteVector group = CCioObject::classAttributes(record);
    if (!group.empty())
        IASSCU::ReadMembers(m_key, VC::CDerOctet(group));
}

ByteVector CCioKey::classAttributes() const {
    return IASSCU::WriteMembers(m_key).Octet();
}

void CCioKey::setAlgReference(const std::vector<int>& numbers) {
    setAlgReference(std::vector<CCioReference>(numbers.begin(), numbers.end()));
}

} // namespace IAS
