/*
 * Reads and writes the records of data objects: the base class handles the class attributes, and
 * the opaque type handles a value that makes up the whole of the type attributes, with no
 * structure around it.
 */
#include "IAS/SRC/CardInformation/CioDataContainer.h"

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;

template <>
std::initializer_list<CCioObjectFactory<CCioDataContainer>>
CCioObjectFactory<CCioDataContainer>::objFactories() {
    static constexpr std::initializer_list<CCioObjectFactory<CCioDataContainer>> kTypes = {
        CActualCioObjectFactory<CCioOpaqueDO, CCioDataContainer>,
    };
    return kTypes;
}

CCioDataContainer::CCioDataContainer(const ByteVector& record) : CCioKind(record) {
    ReadGroup(m_container, CCioObject::classAttributes(record));
}

ByteVector CCioDataContainer::classAttributes() const {
    return IASSCU::WriteMembers(m_container).Octet();
}

CCioOpaqueDO::CCioOpaqueDO(const ByteVector& record) : CCioType(record) {
    m_value.Read(CDerOctet(CCioObject::typeAttributes(record)));
}

ByteVector CCioOpaqueDO::typeAttributes() const {
    const CDerOctet value = m_value.Write();
    // With no value there is no element to encode, so the caller gets empty bytes.
    return value == CDerOctet::null ? ByteVector() : value.Octet();
}

} // namespace IAS
