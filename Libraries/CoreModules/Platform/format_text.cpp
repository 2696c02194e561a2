#include "Platform/format_text.h"

#include <cstdio>
#include <utility>

std::string VC::FormatText(const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    auto text = FormatArguments(format, arguments);
    va_end(arguments);
    return text ? std::move(*text) : std::string();
}

std::optional<std::string> VC::FormatArguments(const char* format, va_list arguments) {
    va_list again;
    va_copy(again, arguments);
    const int length = vsnprintf(nullptr, 0, format, again);
    va_end(again);
    if (length < 0)
        return std::nullopt;
    std::string text(static_cast<std::size_t>(length), '\0');
    vsnprintf(text.data(), text.size() + 1, format, arguments);
    return text;
}
