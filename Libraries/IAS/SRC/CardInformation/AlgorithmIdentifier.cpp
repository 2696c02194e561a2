#include "IAS/SRC/CardInformation/AlgorithmIdentifier.h"

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;

CAlgId::CAlgId(const std::string& algorithm, const ByteVector& parameters) {
    setAlgorithm(algorithm);
    setParameters(parameters);
}

CAlgId::CAlgId(const ByteVector& der) {
    IASSCU::ReadMembers(m_fields, CDerOctet(der));
}

ByteVector CAlgId::encode() const {
    return IASSCU::WriteMembers(m_fields).Octet();
}

DigestInfo::DigestInfo(const ByteVector& der) {
    IASSCU::ReadMembers(m_fields, CDerOctet(der));
}

ByteVector DigestInfo::encode() const {
    return IASSCU::WriteMembers(m_fields).Octet();
}

} // namespace IAS
