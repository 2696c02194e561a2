// The program's languages, and the libraries' texts in the language of the user.
#pragma once

#include <QTranslator>

namespace prompter {

// Leaves the translator empty for English and for languages without a catalogue.
void LoadLanguage(QTranslator& translator);

// Translates what a library asks for, until it has all it wants; false when it didn't finish.
bool ServeTranslations(const QTranslator& translator);

} // namespace prompter
