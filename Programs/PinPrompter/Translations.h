// The libraries' texts in the language of the user.
#pragma once

#include <QTranslator>

namespace prompter {

// Translates what a library asks for, until it has all it wants; false when it didn't finish.
bool ServeTranslations(const QTranslator& translator);

} // namespace prompter
