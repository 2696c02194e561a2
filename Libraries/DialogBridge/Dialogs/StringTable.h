// The texts of StringTable.inc, each with its name and number.
#pragma once

namespace VC {

// `TextId::Cancel` is 7020.
enum class TextId : int {
    None = 0,
#define TEXT(number, name, english) name = number,
#include "DialogBridge/Dialogs/StringTable.inc"
#undef TEXT
};

struct ResourceText {
    TextId id;
    const wchar_t* english;
};

inline constexpr ResourceText kStringTable[] = {
#define TEXT(number, name, english) {TextId::name, english},
#include "DialogBridge/Dialogs/StringTable.inc"
#undef TEXT
};

} // namespace VC
