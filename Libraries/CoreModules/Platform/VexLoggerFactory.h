// Makes the diagnostic loggers of the system's components.
#pragma once

#include "Platform/IVexLogger.h"

class CVexLoggerFactory {
public:
    // The logger of a component; the caller ends it with DestroyVexLogger. The settings are read
    // here and stay as they are, only the user's consent is asked anew for every line.
    //
    // NULL when the directory can't be read, doesn't list the component or has no settings for it.
    // A component that isn't switched on by a validly signed list gets a logger that never writes.
    static IVexLogger* CreateVexLogger(const char* directory, const char* component);

    // NULL is ignored. With the last logger ends the consent state that this process keeps alive.
    static void DestroyVexLogger(IVexLogger* logger);
};
