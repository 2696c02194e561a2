#include "SmartCardUtility/SRC/Runtime/Config.h"

#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <cstdlib>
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
    return Choice(key, {{"true", 1}, {"TRUE", 1}}, 0) != 0;
}

bool IsNotSwitchedOff(const char* key) {
    return Choice(key, {{"false", 0}, {"FALSE", 0}}, 1) != 0;
}

std::int32_t PositiveNumber(const char* key, std::int32_t otherwise) {
    const std::string value = Config::GetOverrideValue(key);
    const auto number = static_cast<std::int32_t>(std::strtol(value.c_str(), nullptr, 0));
    return number < 1 ? otherwise : number;
}

std::uint16_t ShortNumber(const char* key, std::uint16_t otherwise) {
    const std::string value = Config::GetOverrideValue(key);
    if (value.empty())
        return otherwise;
    return static_cast<std::uint16_t>(std::strtol(value.c_str(), nullptr, 0));
}

} // namespace

bool Config::GetValue(const std::string& section, const std::string& key, std::string& value) {
    const VC::ConfigHandle settings(SYS_ConfigOpen(section.c_str()));
    char text[256];
    int length = sizeof text;
    if (SYS_ConfigSearchString(settings.get(), key.c_str(), text, &length) != 0)
        return false;
    value = text;
    return true;
}

std::string Config::GetOverrideValue(const std::string& key) {
    std::string value;
    GetValue("SCU/", key, value);
    return value;
}

std::string Config::LogFile() {
    return GetOverrideValue("LogFile");
}

int Config::LogLevel() {
    return Choice("LogLevel",
                  {{"VERBOSE", Logger::LEVEL_VERBOSE},
                   {"DEBUG", Logger::LEVEL_DEBUG},
                   {"INFO", Logger::LEVEL_INFO},
                   {"WARNING", Logger::LEVEL_WARNING},
                   {"ERROR", Logger::LEVEL_ERROR}},
                  Logger::LEVEL_NONE);
}

bool Config::LogByPid() {
    return IsSwitchedOn("LogByPid");
}

bool Config::LogByThread() {
    return IsSwitchedOn("LogByThread");
}

bool Config::LogVerbose() {
    return IsSwitchedOn("LogVerbose");
}

bool Config::LogDebug() {
    return IsSwitchedOn("LogDebug");
}

bool Config::LogInfo() {
    return IsSwitchedOn("LogInfo");
}

bool Config::LogWarning() {
    return IsSwitchedOn("LogWarning");
}

bool Config::LogError() {
    return IsSwitchedOn("LogError");
}

bool Config::CacheEnabled() {
    return IsNotSwitchedOff("CacheEnabled");
}

std::int32_t Config::CacheSize() {
    return PositiveNumber("CacheSize", 640);
}

std::string Config::CacheCounterPath(const std::string& otherwise) {
    const std::string value = GetOverrideValue("CacheCounterPath");
    return value.empty() ? otherwise : value;
}

std::uint16_t Config::CacheCounterOffset(std::uint16_t otherwise) {
    return ShortNumber("CacheCounterOffset", otherwise);
}

std::uint16_t Config::CacheCounterLength(std::uint16_t otherwise) {
    return ShortNumber("CacheCounterLength", otherwise);
}

Config::Security Config::SecurityLevel() {
    return static_cast<Security>(Choice(
        "SecurityLevel", {{"MAC_SIGN", MacSign}, {"MAC_ENCRYPTION", MacEncryption}}, SecurityNone));
}

Config::SerialNumberMode Config::CardSerialNumberMode() {
    return static_cast<SerialNumberMode>(Choice(
        "CardSerialNumberMode", {{"CARD_GP92", CardGp92}, {"CHIP", Chip}}, SerialNumberDefault));
}

std::int32_t Config::PCSCStatusValidityTime() {
    return PositiveNumber("PCSCStatusValidityTime", 10);
}

bool Config::PCSCCheckIfStarted() {
    return IsNotSwitchedOff("PCSCCheckIfStarted");
}

bool Config::PCSCPoolingEnabled() {
    return IsNotSwitchedOff("PCSCPoolingEnabled");
}

std::int32_t Config::PCSCPoolingTimeout() {
    return PositiveNumber("PCSCPoolingTimeout", 1000);
}

} // namespace SCU
