/*
 * Reads and writes the class attributes that all kinds of keys share.
 */
#include "IAS/SRC/CardInformation/CioKey.h"

namespace IAS {

using VC::ByteVector;

CCioKey::CCioKey(const ByteVector& record) : CCioObject(record) {
    ReadGroup(m_key, CCioObject::classAttributes(record));
}

ByteVector CCioKey::classAttributes() const {
    return IASSCU::WriteMembers(m_key).Octet();
}

void CCioKey::setAlgReference(const std::vector<int>& numbers) {
    // Naming the vector's type selects the other overload; passing the numbers themselves would
    // call this one endlessly.
    setAlgReference(std::vector<CCioReference>(numbers.begin(), numbers.end()));
}

} // namespace IAS
