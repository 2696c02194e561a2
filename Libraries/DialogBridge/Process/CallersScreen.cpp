#include "DialogBridge/Process/CallersScreen.h"

#include <fcntl.h>
#include <sys/auxv.h>
#include <sys/stat.h>

#include <cstdlib>
#include <cstring>

namespace VC {

namespace {

// Only a file of his own: the key to another user's screen would get to whoever plays this one.
Descriptor FindKey() {
    const char* const home = getenv("HOME");
    const char* const named = getenv("XAUTHORITY");
    const std::string path = named != nullptr  ? named
                             : home != nullptr ? std::string(home) + "/.Xauthority"
                                               : std::string();
    Descriptor key(open(path.c_str(), O_PATH | O_CLOEXEC)); // which does nothing to a device
    struct stat status = {};
    const bool isCallers = fstat(key.Get(), &status) == 0 && S_ISREG(status.st_mode) &&
                           status.st_uid == getauxval(AT_UID);
    return isCallers ? std::move(key) : Descriptor();
}

} // namespace

CallersScreen FindCallersScreen() {
    // Else the screen itself tells where the bus is, which can be a program to run, and where the
    // files of the mouse pointer are, which can be devices. The screen's resources, which can name
    // such files too, and those in the caller's home are read for each setting that is missing.
    CallersScreen screen{{"DBUS_SESSION_BUS_ADDRESS=disabled:", "XCURSOR_PATH=/dev/null",
                          "XCURSOR_THEME=default", "XCURSOR_CORE=1", "XCURSOR_THEME_CORE=0",
                          "XCURSOR_SIZE=16", "XCURSOR_DITHER=threshold"},
                         FindKey()};
    if (screen.key)
        screen.environment.push_back("XAUTHORITY=/proc/self/fd/" +
                                     std::to_string(CallersScreen::kKeyPlace));
    for (const char* name : {"DISPLAY", "LANG", "LANGUAGE", "LC_ALL", "LC_CTYPE", "LC_MESSAGES"}) {
        const char* const value = getenv(name);
        // A language with "/" is a file of the caller's texts, which C functions take for formats.
        if (value != nullptr && std::strchr(value, '/') == nullptr)
            screen.environment.push_back(std::string(name) + "=" + value);
    }
    return screen;
}

} // namespace VC
