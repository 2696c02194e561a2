#include "SmartCardUtility/SRC/Runtime/Config.h"

#include "Platform/config_file.h"

#include <cstdlib>

namespace SCU {

namespace {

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

bool Config::IsNotSwitchedOff(const char* key) {
    const std::string value = GetOverrideValue(key);
    return value != "false" && value != "FALSE";
}

std::int32_t Config::PositiveNumber(const char* key, std::int32_t otherwise) {
    const std::string value = GetOverrideValue(key);
    const auto number = static_cast<std::int32_t>(std::strtol(value.c_str(), nullptr, 0));
    return number < 1 ? otherwise : number;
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

bool Config::PCSCCheckIfStarted() {
    return IsNotSwitchedOff("PCSCCheckIfStarted");
}

} // namespace SCU
