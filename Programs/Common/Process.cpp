#include "Common/Process.h"

#include "Common/Language.h"
#include "DialogBridge/Protocol/LocalSocket.h"

#include <QCoreApplication>

#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <thread>

#ifdef __SANITIZE_ADDRESS__
// The leak checker is a debugger, and these programs let none in.
extern "C" __attribute__((visibility("default"))) const char* __asan_default_options() {
    return "detect_leaks=0";
}
#endif

namespace prompter {

namespace {

const pid_t g_starter = getppid();

constexpr char kNoScreen[] =
    QT_TR_NOOP("Vellum Client can't open its window: this user has no screen here.");

// The user sees these messages between those of the program that wanted the card. Only the reason
// why there is no window concerns him, and without a screen Qt tells him to reinstall the program.
void ShowQtMessage(QtMsgType type, const QMessageLogContext&, const QString& text) {
    static bool hasScreen = true;
    if (text.startsWith(QLatin1String("could not connect to display")))
        hasScreen = false;
    if (type != QtFatalMsg)
        return;
    QTranslator translator;
    LoadLanguage(translator);
    const QString translated = translator.translate("Process", kNoScreen);
    const QString noScreen = translated.isEmpty() ? QLatin1String(kNoScreen) : translated;
    std::fprintf(stderr, "%s\n", (hasScreen ? text : noScreen).toLocal8Bit().constData());
    _exit(EXIT_FAILURE);
}

} // namespace

pid_t Starter() {
    return g_starter;
}

void KeepSecretsInMemory() {
    const rlimit none = {0, 0};
    setrlimit(RLIMIT_CORE, &none);
    prctl(PR_SET_DUMPABLE, 0);
}

void PrepareQt() {
    qInstallMessageHandler(ShowQtMessage);
    // The mask may be the caller's, and all users believe the lists of fonts that root saves.
    umask(umask(0) | S_IWGRP | S_IWOTH);
    // The library leaves nothing in the environment that misleads Qt.
    QCoreApplication::setSetuidAllowed(true);
    // The choice was made for other programs: it may be a part of Qt whose windows nobody sees, or
    // one that isn't installed, such as that for Wayland.
    const QByteArray platform = qgetenv("QT_QPA_PLATFORM");
    if (platform == "offscreen" || platform == "minimal")
        qunsetenv("QT_QPA_PLATFORM");
    else if (!platform.isEmpty())
        qputenv("QT_QPA_PLATFORM", platform + ";xcb");
    // The windows don't need OpenGL. It takes longer to load than all else, and opens the devices
    // that the screen names.
    setenv("QT_XCB_GL_INTEGRATION", "none", 1);
}

void EndWhenTold(std::vector<std::string> paths) {
    sigset_t signals;
    sigemptyset(&signals);
    for (const int signal : {SIGTERM, SIGINT, SIGHUP}) {
        std::signal(signal, SIG_DFL);
        sigaddset(&signals, signal);
    }
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
    std::thread([signals, paths = std::move(paths)] {
        int signal = 0;
        sigwait(&signals, &signal);
        for (const std::string& path : paths)
            VC::RemoveServers(path);
        _exit(128 + signal);
    }).detach();
}

} // namespace prompter
