// Formats like printf, into a string.
#pragma once

#include <cstdarg>
#include <optional>
#include <string>

namespace VC {

// Empty when the format can't be carried out.
std::string FormatText(const char* format, ...) __attribute__((format(printf, 1, 2)));

// For functions that take a format themselves; nothing when it can't be carried out.
std::optional<std::string> FormatArguments(const char* format, va_list arguments)
    __attribute__((format(printf, 1, 0)));

} // namespace VC
