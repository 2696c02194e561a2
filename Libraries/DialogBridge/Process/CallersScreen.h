// What a program needs to show windows to a caller who has fewer rights than it, and no more: he
// could turn most other variables against it.
#pragma once

#include "DialogBridge/Protocol/LocalSocket.h"

#include <string>
#include <vector>

namespace VC {

struct CallersScreen {
    // The program must have the key as this descriptor.
    static constexpr int kKeyPlace = 3;

    std::vector<std::string> environment; // all of the program's
    Descriptor key;                       // empty when the screen is open to all
};

// That of whoever started this process.
CallersScreen FindCallersScreen();

} // namespace VC
