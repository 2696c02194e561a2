// The lengths of PINs that the driver library of a PIN pad demands, where one is installed.
#pragma once

#include <optional>

namespace SCU {

struct PinLengths {
    int min;
    int max;
};

// For PINs that unblock others or are an administrator's, or for all others. Nothing without such
// a library, and when it doesn't know; zeros when it sets no limits.
std::optional<PinLengths> PinPadDriverLengths(bool isAdministrators);

} // namespace SCU
