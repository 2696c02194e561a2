// Numbers in bytes.
#pragma once

#include "CoreLib/ByteVector.h"
#include "CoreLib/CardFrameworkException.h"

#include <type_traits>

namespace VC {

// The number; 0 without bytes. Throws CardFrameworkException "An unknown error occurred." when it
// is too great for the type.
template <typename Unsigned>
Unsigned BigEndianToInt(const ByteVector& bytes) {
    static_assert(std::is_unsigned_v<Unsigned> && sizeof(Unsigned) > 1);
    Unsigned number = 0;
    for (const unsigned char byte : bytes) {
        Require(number >> (8 * (sizeof(Unsigned) - 1)) == 0);
        number = static_cast<Unsigned>(number << 8 | byte);
    }
    return number;
}

} // namespace VC
