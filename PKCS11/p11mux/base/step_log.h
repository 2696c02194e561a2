// The line that every step of a PKCS#11 call writes to the diagnostic log "p11mux".
#pragma once

#include "Platform/IVexLogger.h"
#include "p11mux/base/logger.h"

// Logs the outcome of a step, as an error unless it is CKR_OK, and gives it back:
//
//     return LOGGED(CKR_ARGUMENTS_BAD);
#define LOGGED(result) LogStep(__FILE_NAME__, __LINE__, __func__, result)

// Writes a debug line in printf's way; the format is a literal and has arguments.
#define TRACE(format, ...)                                                                         \
    do {                                                                                           \
        if (g_pLoggerDefaultLogger != nullptr)                                                     \
            g_pLoggerDefaultLogger->vex_log_msg(VEX_LOG_DEBUG, VEX_LOG_PLACE format,               \
                                                __FILE_NAME__, __LINE__, __func__, __VA_ARGS__);   \
    } while (false)

inline CK_RV LogStep(const char* file, int line, const char* function, CK_RV rv) {
    if (g_pLoggerDefaultLogger != nullptr)
        g_pLoggerDefaultLogger->vex_log_msg(rv == CKR_OK ? VEX_LOG_DEBUG : VEX_LOG_ERROR,
                                            VEX_LOG_PLACE "rv = 0x%.8lX", file, line, function, rv);
    return rv;
}
