#include "Platform/ini.h"

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <limits>
#include <memory>
#include <optional>

namespace {

constexpr std::size_t kLongestPiece = 255;

struct Closer {
    void operator()(FILE* stream) const { fclose(stream); }
};

std::optional<std::string> ReadFile(const char* path) {
    const std::unique_ptr<FILE, Closer> stream(path != nullptr ? fopen(path, "re") : nullptr);
    if (!stream)
        return std::nullopt;
    std::string content;
    char buffer[4096];
    while (const std::size_t length = fread(buffer, 1, sizeof buffer, stream.get()))
        content.append(buffer, length);
    if (ferror(stream.get()))
        return std::nullopt;
    return content;
}

// Takes the next line, or as much of it as a piece may have, off the text.
std::string_view NextPiece(std::string_view& text) {
    const std::size_t lineEnd = text.substr(0, kLongestPiece).find('\n');
    const std::string_view piece =
        text.substr(0, lineEnd != text.npos ? lineEnd + 1 : kLongestPiece);
    text.remove_prefix(piece.size());
    return piece;
}

std::string strip(std::string text, char c) {
    text.erase(std::remove(text.begin(), text.end(), c), text.end());
    return text;
}

std::string_view ltrim(std::string_view text, char c) {
    return text.substr(std::min(text.find_first_not_of(c), text.size()));
}

std::string_view rtrim(std::string_view text, char c) {
    return text.substr(0, text.find_last_not_of(c) + 1);
}

std::string_view trim(std::string_view text, char c) {
    return ltrim(rtrim(text, c), c);
}

} // namespace

int ini::load(const char* path) {
    const std::optional<std::string> content = ReadFile(path);
    if (!content)
        return 1;
    m_text += *content;

    Element* section = nullptr;
    for (std::string_view rest = *content; !rest.empty();) {
        const std::string piece = strip(strip(std::string(NextPiece(rest)), '\r'), '\n');
        const std::string_view line = piece;
        if (line.empty() || line.front() == '#' || line.front() == ';')
            continue;
        if (line.front() == '[' && line.back() == ']') {
            const std::string_view name = trim(rtrim(ltrim(line, '['), ']'), ' ');
            section = &m_sections.emplace_back(Element{std::string(name), {}});
            continue;
        }
        const std::size_t equals = line.find('=');
        if (equals == line.npos)
            continue;
        if (section == nullptr)
            section = &m_sections.emplace_back();
        section->properties.push_back({std::string(trim(line.substr(0, equals), ' ')),
                                       std::string(trim(line.substr(equals + 1), ' '))});
    }
    return 0;
}

std::string_view ini::value(std::string_view section, std::string_view key) const {
    const auto element = std::find_if(m_sections.begin(), m_sections.end(),
                                      [&](const Element& e) { return e.name == section; });
    if (element == m_sections.end())
        return {};
    const auto& properties = element->properties;
    const auto property = std::find_if(properties.begin(), properties.end(),
                                       [&](const Property& p) { return p.key == key; });
    return property != properties.end() ? std::string_view(property->value) : std::string_view();
}

int ini::read_string(std::string_view section, std::string_view key, char** out) const {
    const std::string_view found = value(section, key);
    if (out != nullptr)
        found.copy(*out, found.size());
    return static_cast<int>(found.size());
}

int ini::read_int(std::string_view section, std::string_view key, int* out) const {
    using Limits = std::numeric_limits<int>;
    const std::string text(value(section, key));
    *out = static_cast<int>(
        std::clamp<long long>(strtoll(text.c_str(), nullptr, 10), Limits::min(), Limits::max()));
    return 0;
}

int ini::read_bool(std::string_view section, std::string_view key, bool* out) const {
    int number = 0;
    read_int(section, key, &number);
    *out = number != 0;
    return 0;
}
