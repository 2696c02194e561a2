/*
 * Answers the installation's card settings from one configuration section. An on/off setting is
 * held by a Switch shared by the whole process: its first IsOn reads the value, and later calls
 * take the stored one. The number from deviceAuthEntry bypasses that store and is read at each
 * call.
 */
#include "IAS/SRC/Card/Switches.h"

#include "Platform/config_file.h"

#include <atomic>

namespace IAS {

namespace {

class Switch {
public:
    constexpr Switch(const char* key, bool isOnByDefault)
        : m_key(key), m_isOnByDefault(isOnByDefault) {}

    bool IsOn() {
        // Threads that ask first at the same moment may each read the configuration; no lock is
        // needed, as each stores a complete 0 or 1.
        int state = m_state;
        if (state == kUnread)
            m_state = state = Read();
        return state != 0;
    }

private:
    static constexpr int kUnread = -1;

    int Read() const {
        const VC::ConfigHandle section(SYS_ConfigOpen(CardSwitches::kSection));
        // Reduced to 0 or 1 so that a configured -1 is stored as 1 and not taken for kUnread.
        return VC::ConfigInt(section.get(), m_key, m_isOnByDefault ? 1 : 0) != 0 ? 1 : 0;
    }

    const char* const m_key;
    const bool m_isOnByDefault;
    std::atomic<int> m_state{kUnread};
};

Switch g_defaultCiaWithGlobalPin("DefaultCIAWithGlobalPIN", true);
Switch g_enforceContactlessSM("EnforceContactlessSM", true);
Switch g_enforceAlwaysAuthenticate("EnforceAlwaysAuthenticate", false);
Switch g_pinProtectFreeKeysCtl("PINProtectFreeKeysCTL", false);
Switch g_allowLowerSizeKeyGen("AllowLowerSizeKeyGen", false);

} // namespace

bool CardSwitches::defaultCiaWithGlobalPin() {
    return g_defaultCiaWithGlobalPin.IsOn();
}

bool CardSwitches::enforceContactlessSM() {
    return g_enforceContactlessSM.IsOn();
}

bool CardSwitches::enforceAlwaysAuthenticate() {
    return g_enforceAlwaysAuthenticate.IsOn();
}

bool CardSwitches::pinProtectFreeKeysCtl() {
    return g_pinProtectFreeKeysCtl.IsOn();
}

bool CardSwitches::allowLowerSizeKeyGen() {
    return g_allowLowerSizeKeyGen.IsOn();
}

int CardSwitches::deviceAuthEntry() {
    const VC::ConfigHandle section(SYS_ConfigOpen(kSection));
    // The setting counts from 1, the result from 0: 3 gives 2, and the default of 1 gives 0.
    return VC::ConfigInt(section.get(), "DeviceAuthEntry", 1) - 1;
}

} // namespace IAS
