// A digest with the name of its algorithm, as PKCS #1 v1.5 signs it.
#pragma once

#include "CoreLib/ByteVector.h"
#include "CoreLib/Digest.h"

namespace IASSCU {

// Knows MD2, MD5, SHA-1 and SHA-256. Throws VC::CardFrameworkException "Illegal parameter in
// function call." for others, and for a digest of another length.
VC::ByteVector EncodeDigestInfo(VC::CDigest::Algorithm algorithm, const VC::ByteVector& digest);

} // namespace IASSCU
