// Calls that are full of nothing.
#pragma once

#include <p11-kit/pkcs11.h>

#include <type_traits>

namespace test {

// All pointers are null, and all numbers are this one.
template <typename... Parameters>
CK_RV CallWithNull(CK_RV (*function)(Parameters...), CK_BYTE number) {
    const auto argument = [number](auto zero) {
        if constexpr (std::is_pointer_v<decltype(zero)>)
            return zero;
        else
            return static_cast<decltype(zero)>(number);
    };
    return function(argument(Parameters{})...);
}

} // namespace test
