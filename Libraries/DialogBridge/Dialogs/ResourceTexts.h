// The texts of dialogs in the user's language. StringTable.inc has them all.
//
// The functions may be called from any thread.
#pragma once

#include "DialogBridge/Dialogs/StringTable.h"

#include <array>
#include <map>
#include <string>
#include <string_view>

namespace VC {

// Lets PinPrompter translate the texts, which takes a moment, once per process. Others who call it
// meanwhile wait. A failure leaves the rest of the texts in English.
void LoadTranslation();

// In English until the translation is loaded; empty for None and unknown numbers. Good as long as
// the library is loaded.
std::wstring_view TextOf(TextId id);

// That text with a name in the place of its "%s". The name may come from a card: it stays within
// one line, and is cut when it is long.
std::wstring TextWithName(TextId id, std::wstring_view name);

// What asks for the old or unblocking PIN, for the new one and for its confirmation. The first is
// None when that is known.
using PinSteps = std::array<TextId, 3>;

// All steps in one text, for a reader on whose keys the user does them.
std::wstring Instructions(const PinSteps& steps);

// Text that isn't UTF-8 is taken for Latin-1.
std::wstring FromUtf8(const std::string& text);

// What PinPrompter answers now: only texts that differ from the English ones, and of formats only
// those that take the same values in the same order.
std::map<TextId, std::wstring> ReadTranslation();

} // namespace VC

#pragma GCC visibility push(default)
extern "C" {

// LoadTranslation and TextOf as the token modules export them. The handles and the name aren't
// used. The buffer has 256 characters; an unknown number leaves it alone. All that return something
// return 1.
int InitLocalization(void* handle, const char* component);
int TranslateResourceText(void* handle, int id, wchar_t* text);

// These do nothing.
int EndLocalization(void* handle);
void TranslateText();
void GetResourceText();

} // extern "C"
#pragma GCC visibility pop
