/*
 * Passes start and length of the bytes to the shared hex writer.
 */
#include "IAS/SRC/Values/Hex.h"

#include "Platform/hex.h"

namespace IAS {

std::string ByteVectorToHex(const VC::ByteVector& bytes) {
    return VC::HexText(bytes.begin(), static_cast<std::size_t>(bytes.size()));
}

} // namespace IAS
