#include "SmartCardUtility/SRC/Unused/MoreConfig.h"

#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <cstddef>
#include <utility>

namespace SCU {

namespace {

// The number that a value of one of these words stands for.
template <std::size_t Count>
int Choice(const char* key, const std::pair<const char*, int> (&words)[Count], int otherwise) {
    const std::string value = Config::GetOverrideValue(key);
    for (const auto& [word, number] : words) {
        if (value == word)
            return number;
    }
    return otherwise;
}

bool IsSwitchedOn(const char* key) {
    const std::string value = Config::GetOverrideValue(key);
    return value == "true" || value == "TRUE";
}

} // namespace

std::string MoreConfig::LogFile() {
    return GetOverrideValue("LogFile");
}

int MoreConfig::LogLevel() {
    return Choice("LogLevel",
                  {{"VERBOSE", Logger::LEVEL_VERBOSE},
                   {"DEBUG", Logger::LEVEL_DEBUG},
                   {"INFO", Logger::LEVEL_INFO},
                   {"WARNING", Logger::LEVEL_WARNING},
                   {"ERROR", Logger::LEVEL_ERROR}},
                  Logger::LEVEL_NONE);
}

bool MoreConfig::LogByPid() {
    return IsSwitchedOn("LogByPid");
}

bool MoreConfig::LogByThread() {
    return IsSwitchedOn("LogByThread");
}

bool MoreConfig::LogVerbose() {
    return IsSwitchedOn("LogVerbose");
}

bool MoreConfig::LogDebug() {
    return IsSwitchedOn("LogDebug");
}

bool MoreConfig::LogInfo() {
    return IsSwitchedOn("LogInfo");
}

bool MoreConfig::LogWarning() {
    return IsSwitchedOn("LogWarning");
}

bool MoreConfig::LogError() {
    return IsSwitchedOn("LogError");
}

MoreConfig::Security MoreConfig::SecurityLevel() {
    return static_cast<Security>(Choice(
        "SecurityLevel", {{"MAC_SIGN", MacSign}, {"MAC_ENCRYPTION", MacEncryption}}, SecurityNone));
}

MoreConfig::SerialNumberMode MoreConfig::CardSerialNumberMode() {
    return static_cast<SerialNumberMode>(Choice(
        "CardSerialNumberMode", {{"CARD_GP92", CardGp92}, {"CHIP", Chip}}, SerialNumberDefault));
}

std::int32_t MoreConfig::PCSCStatusValidityTime() {
    return PositiveNumber("PCSCStatusValidityTime", 10);
}

bool MoreConfig::PCSCPoolingEnabled() {
    return IsNotSwitchedOff("PCSCPoolingEnabled");
}

std::int32_t MoreConfig::PCSCPoolingTimeout() {
    return PositiveNumber("PCSCPoolingTimeout", 1000);
}

} // namespace SCU
