// Conversion between integer types that refuses to change the value.
#pragma once

#include <cstdint>
#include <limits>
#include <stdexcept>
#include <type_traits>

namespace SCU {

inline constexpr char strSafeCastError[] = "scu::numeric_cast failed";

// The value as a To. Throws std::underflow_error or std::overflow_error, with the text above, when
// it is below or above what To can hold. Takes integers and enumerations.
template <typename To, typename From>
constexpr To numeric_cast(From value) {
    static_assert(std::is_integral_v<To>);
    if constexpr (std::is_enum_v<From>) {
        return numeric_cast<To>(static_cast<std::underlying_type_t<From>>(value));
    } else {
        static_assert(std::is_integral_v<From>);
        using Limits = std::numeric_limits<To>;
        if constexpr (std::is_signed_v<From>) {
            if (value < 0) {
                if (static_cast<std::intmax_t>(value) < static_cast<std::intmax_t>(Limits::min()))
                    throw std::underflow_error(strSafeCastError);
                return static_cast<To>(value);
            }
        }
        if (static_cast<std::uintmax_t>(value) > static_cast<std::uintmax_t>(Limits::max()))
            throw std::overflow_error(strSafeCastError);
        return static_cast<To>(value);
    }
}

} // namespace SCU

using SCU::numeric_cast;
