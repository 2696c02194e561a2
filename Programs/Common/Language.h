// The languages that a program speaks: those of the catalogues in its resources.
#pragma once

#include <QTranslator>

namespace prompter {

// That of the user. Leaves the translator empty for English and for languages without a catalogue.
void LoadLanguage(QTranslator& translator);

} // namespace prompter
