// Byte strings as text.
#pragma once

#include "CoreLib/ByteVector.h"

#include <string>

namespace IAS {

// Two upper-case digits for every byte: "0AFF".
std::string ByteVectorToHex(const VC::ByteVector& bytes);

} // namespace IAS
