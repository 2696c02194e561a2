// Shows the window of a library that wants a fingerprint, or a warning.

#include "Caller.h"
#include "Common/Language.h"
#include "Common/Process.h"
#include "Texts.h"

#include <QApplication>
#include <QPushButton>

#include <cstdio>
#include <cstdlib>

namespace prompter {

namespace {

class WarningBox : public Window {
    Q_DECLARE_TR_FUNCTIONS(WarningBox)

public:
    explicit WarningBox(const QString& text) : Window(tr("Vellum Client - Message")) {
        AddMessage(text, QStyle::SP_MessageBoxWarning);
        AddButton(tr("OK"), Confirmed)->setFocus();
    }
};

int ShowWarning(const char* number) {
    const QString text = TextOf(QByteArray(number).toUInt(), kWarnings);
    if (text.isEmpty()) {
        std::fprintf(stderr, "BioPrompter has no warning %s.\n", number);
        return EXIT_FAILURE;
    }
    NewWindow<WarningBox>(text)->exec();
    return EXIT_SUCCESS;
}

int ShowWindow(const char* socket) {
    QApplication::setQuitOnLastWindowClosed(false); // the library has to know first
    Caller caller(socket);
    if (caller.Accept())
        return QApplication::exec();
    std::perror(socket);
    return EXIT_FAILURE;
}

int Run(int argc, char** argv) {
    const bool isWarning = argc == 3 && std::string(argv[1]) == VC::kWithoutSocket;
    if (argc != 2 && !isWarning) {
        std::fputs("BioPrompter is started by the libraries that need its windows.\n", stderr);
        return EXIT_FAILURE;
    }
    KeepSecretsInMemory();
    PrepareQt();
    if (!isWarning)
        EndWhenTold({std::string("/tmp/") + argv[1]});
    int count = 1; // Qt would take the library's arguments for its own
    const QApplication application(count, argv);
    QTranslator translator;
    LoadLanguage(translator);
    QCoreApplication::installTranslator(&translator);
    return isWarning ? ShowWarning(argv[2]) : ShowWindow(argv[1]);
}

} // namespace

} // namespace prompter

int main(int argc, char** argv) {
    return prompter::Run(argc, argv);
}
