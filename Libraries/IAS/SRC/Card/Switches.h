// The settings that say how this installation treats all IAS cards.
#pragma once

namespace IAS {

// Read once, at the first question of the process, but for deviceAuthEntry.
struct CardSwitches {
    static constexpr const char* kSection = "SCU/SCUIasVellumV4";

    static bool defaultCiaWithGlobalPin(); // on by default
    static bool enforceContactlessSM();    // on by default
    static bool enforceAlwaysAuthenticate();
    static bool pinProtectFreeKeysCtl();
    static bool allowLowerSizeKeyGen();
    static int deviceAuthEntry(); // from 0 on
};

} // namespace IAS
