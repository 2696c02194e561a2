// The two gates before every line of a diagnostic log: the signed list of components that may write
// one, and the user's consent.
//
// The list is the file "conf" of a logger directory, see logging.md. The consent is a state that
// all processes of one user share and every logger reads before each line. A process that becomes
// another user has his. All functions may be called from any thread.
#pragma once

#include "Platform/config_file.h"

class LogConfigurator {
public:
    // The settings of the directory's signed list; null when the file can't be read or its
    // signature isn't valid.
    static VC::ConfigHandle OpenSignedConfig(const char* directory);

    // Whether the list is valid and switches on any of this system's components.
    static bool CheckLogEnableInFile(const char* directory);

    // The three flags of the shared state; all are false until a process has set them. From then on
    // the state lasts as long as any process that has set or read it, unless that lets go of it.
    static bool IsLogEnabled();
    static bool GetUserConsent();
    static bool IsUserPrompted();

    // Sets the flags for all the user's processes at once; false when the system refuses.
    static bool SetUserConsent(bool logEnabled, bool consent, bool prompted);

    // Lets go of the state. Whoever has set or read it calls this before the library is unloaded;
    // the last logger of a process does it, too. 0, or 11 when there is none or the system refuses.
    static int FreeTriggerSharedMem();
};
