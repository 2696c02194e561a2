// Reads INI text files.
//
// "[name]" opens a section, also when the name was used before. "key = value" is an entry of the
// last section; the one before the first section has an empty name. A line that starts with "#" or
// ";" is a comment, and any other line is ignored. Blanks around names, keys and values don't
// count. A line longer than 255 characters is read as several lines.
//
// Names are case-sensitive. The first section of a name counts, and in it the first entry of a key.
#pragma once

#include <string>
#include <string_view>
#include <vector>

class ini {
public:
    ini() = default;
    explicit ini(const char* path) { load(path); }

    // Adds the file to what was loaded before: 0, or 1 and no change when it can't be read.
    int load(const char* path);

    // The bytes of all loaded files: exactly what the values were read from.
    const std::string& text() const { return m_text; }

    // Empty when the entry is missing; valid until the next load.
    std::string_view value(std::string_view section, std::string_view key) const;

    // The length of the value, 0 when the entry is missing. Copies the value to *out without a
    // terminator, unless `out` is NULL; at most 254 characters.
    int read_string(std::string_view section, std::string_view key, char** out) const;

    // Store the decimal number at the start of the value, or whether it differs from 0; a missing
    // entry counts as 0, and a number out of range as the nearest one. The result is 0.
    int read_int(std::string_view section, std::string_view key, int* out) const;
    int read_bool(std::string_view section, std::string_view key, bool* out) const;

private:
    struct Property {
        std::string key;
        std::string value;
    };
    struct Element {
        std::string name;
        std::vector<Property> properties;
    };

    std::string m_text;
    std::vector<Element> m_sections;
};
