#include "TokenIASVL/SRC/Errors/Log.h"

#include <cstring>

namespace TokenIAS {

IVexLogger* g_pLoggerIASLog = nullptr;

bool IsLogging() {
    return g_pLoggerIASLog != nullptr && g_pLoggerIASLog->IsActivated();
}

const char* FileNameOf(const char* path) {
    const char* const slash = std::strrchr(path, '/');
    return slash != nullptr ? slash + 1 : path;
}

} // namespace TokenIAS
