// The MAC of NIST SP 800-38B, and the comparison of MACs.
#pragma once

#include "IAS/SRC/Scu/SymmetricCrypto.h"

namespace IASSCU {

// One block of the key's cipher. Throws VC::CardFrameworkException "Illegal parameter in function
// call." for no data.
VC::ByteVector CMac(const CSymmetricKey& key, const VC::ByteVector& data);

// Takes the same time wherever they differ, so that nobody can find a MAC byte by byte.
bool IsSameMac(const VC::ByteVectorBase& a, const VC::ByteVectorBase& b);

} // namespace IASSCU
