// The settings of the card-utility library, from the section "SCU" of the configuration.
#pragma once

#include <cstdint>
#include <string>

namespace SCU {

// Every call reads the settings file, so a changed setting counts at once; code on a frequent path
// keeps what it read. A missing or senseless setting gives its default; only the counter's offset
// and length take any text as a number, 0 without digits. Nothing here fails.
class Config {
public:
    // The value of a key in a section, cut to 255 characters; false, and an unchanged `value`, when
    // there is none.
    static bool GetValue(const std::string& section, const std::string& key, std::string& value);
    // The same in the library's own section, empty when there is none.
    static std::string GetOverrideValue(const std::string& key);

    // The cache of card files: on unless switched off, 640 KiB.
    static bool CacheEnabled();
    static std::int32_t CacheSize();
    // The card file whose change tells that cached files are out of date.
    static std::string CacheCounterPath(const std::string& otherwise);
    static std::uint16_t CacheCounterOffset(std::uint16_t otherwise);
    static std::uint16_t CacheCounterLength(std::uint16_t otherwise);

    // Only the log tells what became of it.
    static bool PCSCCheckIfStarted();

protected:
    static bool IsNotSwitchedOff(const char* key);
    static std::int32_t PositiveNumber(const char* key, std::int32_t otherwise);
};

} // namespace SCU
