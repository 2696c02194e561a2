// Shows one window for a library, as its arguments say.

#include "Caller.h"
#include "Common/Language.h"
#include "Common/Process.h"
#include "Common/SecretField.h"
#include "DialogBridge/Protocol/PinProtocol.h"
#include "EntryWindow.h"
#include "MessageBox.h"
#include "PinPad.h"
#include "Translations.h"

#include <QApplication>

#include <charconv>
#include <cstdio>
#include <cstdlib>

namespace prompter {

namespace {

using Arguments = std::vector<std::string>;
using Texts = std::vector<QString>;

int NumberAt(const Arguments& arguments, std::size_t place, int otherwise) {
    if (place >= arguments.size())
        return otherwise;
    const std::string& text = arguments[place];
    int number = otherwise;
    const auto result = std::from_chars(text.data(), text.data() + text.size(), number);
    return result.ptr == text.data() + text.size() ? number : otherwise;
}

// A limit that makes no sense would lock its owner out: it doesn't count.
PinLimits LimitsIn(const Arguments& arguments) {
    constexpr int kLongest = static_cast<int>(VC::kLongestSecret);
    constexpr int kSeconds = 30;
    if (arguments.size() < 6)
        return {4, 16, kSeconds, kSeconds};
    int shortest = NumberAt(arguments, 2, 0);
    int longest = NumberAt(arguments, 3, 0);
    if (longest < 1 || longest > kLongest)
        longest = kLongest;
    if (shortest < 1 || shortest > kLongest)
        shortest = 1;
    if (shortest > longest) {
        shortest = 1;
        longest = kLongest;
    }
    const auto secondsAt = [&](std::size_t place) {
        const int seconds = NumberAt(arguments, place, kSeconds);
        return seconds < 1 ? kSeconds : seconds;
    };
    return {static_cast<std::size_t>(shortest), static_cast<std::size_t>(longest), secondsAt(4),
            secondsAt(5)};
}

// Shows the window until the user has acted, and tells the library what `makeAnswer` makes of it.
template <typename MakeAnswer>
int Ask(Window& window, MakeAnswer makeAnswer) {
    bool isLost = false;
    Caller caller([&] {
        isLost = true;
        window.reject();
    });
    const int result = window.exec();
    QGuiApplication::sync(); // the window goes before the library has its answer
    if (isLost)
        return EXIT_FAILURE;
    const Answer answer =
        result == Window::Cancelled ? Answer{VC::kCancelled, {}, {}} : makeAnswer(result);
    return caller.Tell(answer) ? EXIT_SUCCESS : EXIT_FAILURE;
}

int ShowPinPad(const Arguments& arguments, const Texts& texts, const char* request) {
    const std::string layout = arguments.size() > 1 ? arguments[1] : std::string();
    const auto window = NewWindow<PinPad>(texts, DigitsOfKeys(layout), LimitsIn(arguments));
    return Ask(*window, [&](int) {
        return Answer{VC::kServerReady, request, {window->Field().Secret()}};
    });
}

int ShowEntry(const Arguments& arguments, const Texts& texts, const char* request) {
    const auto kind = request == std::string(VC::kMrzRequest) ? EntryWindow::MachineReadableZone
                                                              : EntryWindow::Secret;
    const auto window = NewWindow<EntryWindow>(kind, texts, arguments[0].back() != '0');
    return Ask(*window, [&](int) { return Answer{VC::kServerReady, request, window->Secrets()}; });
}

int ShowMessage(const Arguments& arguments, const Texts& texts, const char*) {
    const int style = NumberAt(arguments, 1, VC::InformationStyle);
    const auto window = NewWindow<MessageBox>(texts, style);
    if (style == VC::InformationStyle || style == VC::WarningStyle) {
        window->exec();
        return EXIT_SUCCESS;
    }
    return Ask(*window, [](int result) {
        return Answer{result == Window::Retried ? VC::kRetryPressed : VC::kOkPressed, {}, {}};
    });
}

int ShowLabelledMessage(const Arguments& arguments, const Texts& texts, const char*) {
    const QString label = arguments.size() > 1 ? QString::fromStdString(arguments[1]) : QString();
    const auto colour = arguments.size() > 2 ? std::strtoul(arguments[2].c_str(), nullptr, 16) : 0;
    NewWindow<MessageBox>(texts, label, QColor(static_cast<QRgb>(colour & 0xFFFFFF)))->exec();
    return EXIT_SUCCESS;
}

struct Mode {
    const char* word;
    std::size_t texts;
    int (*show)(const Arguments& arguments, const Texts& texts, const char* request);
    const char* request; // for the secrets
};
constexpr Mode kModes[] = {
    {VC::kSoftPinPad, VC::kEntryTexts, ShowPinPad, VC::kCanRequest},
    {VC::kCanEntry, VC::kEntryTexts, ShowEntry, VC::kCanRequest},
    {VC::kFirstPinEntry, VC::kEntryTexts, ShowEntry, VC::kPinRequest},
    {VC::kSecondPinEntry, VC::kEntryTexts, ShowEntry, VC::kPinRequest},
    {VC::kMrzEntry, VC::kEntryTexts, ShowEntry, VC::kMrzRequest},
    {VC::kCsdEntry, VC::kEntryTexts, ShowEntry, VC::kCsdRequest},
    {VC::kTransportEntry, VC::kEntryTexts, ShowEntry, VC::kTransportRequest},
    {VC::kMessageBox, VC::kMessageTexts, ShowMessage, nullptr},
    {VC::kLabelledBox, VC::kMessageTexts, ShowLabelledMessage, nullptr},
};

int Run(const Arguments& arguments) {
    // Qt would take the library's arguments for its own.
    char name[] = "PinPrompter";
    char* names[] = {name, nullptr};
    int count = 1;
    const auto isAsked = [&](const char* word) {
        return !arguments.empty() && arguments[0].find(word) != std::string::npos;
    };
    QTranslator translator;
    if (isAsked(VC::kTranslation)) {
        const QCoreApplication application(count, names);
        LoadLanguage(translator);
        return ServeTranslations(translator) ? EXIT_SUCCESS : EXIT_FAILURE;
    }
    for (const Mode& mode : kModes) {
        if (!isAsked(mode.word))
            continue;
        const QApplication application(count, names);
        LoadLanguage(translator);
        QCoreApplication::installTranslator(&translator);
        const Texts texts = ReceiveTexts(mode.texts);
        return texts.empty() ? EXIT_FAILURE : mode.show(arguments, texts, mode.request);
    }
    std::fputs("PinPrompter is started by the libraries that need its windows.\n", stderr);
    return EXIT_FAILURE;
}

} // namespace

} // namespace prompter

int main(int argc, char** argv) {
    prompter::KeepSecretsInMemory();
    prompter::PrepareQt();
    prompter::EndWhenTold({VC::kTextSocket, VC::kControlSocket});
    return prompter::Run({argv, argv + argc});
}
