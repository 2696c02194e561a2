// The blocks of PKCS #1 v1.5 that are signed and enciphered.
#pragma once

#include "CoreLib/ByteVector.h"
#include "CoreLib/Digest.h"

namespace IASSCU {

// All throw VC::CardFrameworkExceptions.

// The data in a block of type 0, 1 or 2, and the type. Throws "Length of data not consistent with
// mechanism." for fewer than 3 bytes and "Encrypted data not valid." for what is no such block.
VC::ByteVector CheckTypePkcsPadding(const VC::ByteVector& block, int& type);

// A block of type 1, as it is signed. Throws "Length of data not consistent with mechanism." when
// the length isn't at least 11 more than the data's.
VC::ByteVector AddType1Pkcs1Padding(int length, const VC::ByteVector& data);

// The digest with the name of its algorithm, as it is padded and signed. Knows MD2, MD5, SHA-1 and
// SHA-256; throws "Illegal parameter in function call." for others, and for a digest of another
// length.
VC::ByteVector EncodeDigestInfo(VC::CDigest::Algorithm algorithm, const VC::ByteVector& digest);

} // namespace IASSCU
