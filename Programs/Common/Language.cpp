#include "Common/Language.h"

#include <QLocale>

namespace prompter {

void LoadLanguage(QTranslator& translator) {
    for (const QString& name : QLocale::system().uiLanguages()) {
        const QLocale locale(name);
        if (locale.language() == QLocale::English)
            return;
        // "C" also stands for languages that Qt doesn't know.
        if (locale.language() != QLocale::C &&
            translator.load(locale, QString(), QString(), QStringLiteral(":/translations")))
            return;
    }
}

} // namespace prompter
