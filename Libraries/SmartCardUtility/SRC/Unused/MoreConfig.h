// Settings of the section "SCU" that nothing in the system reads.
#pragma once

#include "SmartCardUtility/SRC/Runtime/Config.h"

#include <cstdint>
#include <string>

namespace SCU {

// Calls and defaults as in Config. What is a switch is off unless said otherwise.
class MoreConfig : public Config {
public:
    enum Security { SecurityNone = 0, MacSign = 1, MacEncryption = 2 };
    enum SerialNumberMode { SerialNumberDefault = 0, Chip = 1, CardGp92 = 2 };

    // The library's own log files, see Logger::Init.
    static std::string LogFile();
    static int LogLevel(); // a Logger::Level
    static bool LogByPid();
    static bool LogByThread();
    static bool LogVerbose();
    static bool LogDebug();
    static bool LogInfo();
    static bool LogWarning();
    static bool LogError();

    static Security SecurityLevel();
    static SerialNumberMode CardSerialNumberMode();

    static std::int32_t PCSCStatusValidityTime(); // 10
    static bool PCSCPoolingEnabled();             // true
    static std::int32_t PCSCPoolingTimeout();     // 1000 milliseconds
};

} // namespace SCU
