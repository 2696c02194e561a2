#include "IAS/SRC/CardInformation/DiscretionaryDO.h"

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;

CCioDiscretionaryDO::CCioDiscretionaryDO(const ByteVector& der) {
    IASSCU::ReadMembers(m_fields, CDerOctet(der));
}

ByteVector CCioDiscretionaryDO::encode() const {
    return IASSCU::WriteMembers(m_fields).Octet();
}

CDerOctet CCioDiscretionaryDO::SecurityFiles::Write(const Value& list) {
    if (list.empty())
        return CDerOctet::null;
    VC::CSequenceOf element;
    for (const SecurityFileOrObject& item : list)
        element.InsertAscending(IASSCU::WriteMembers(item));
    return element;
}

} // namespace IAS
