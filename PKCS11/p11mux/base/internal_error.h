// Why the library itself failed last. The next C_GetSessionInfo tells it as a device error, once.
#pragma once

#include <p11-kit/pkcs11.h>

enum InternalError : CK_ULONG {
    kModuleVersionUnknown = 3,
    kConfigurationMissing = 0x100001,
    kConfigurationIncomplete = 0x100002,
    kModuleNotLoaded = 0x10000001,
    kModuleFunctionMissing = 0x10000002,
    kModuleNotUnloaded = 0x10000003,
};

// An InternalError or a result code; 0 for none. Calls set it one at a time.
inline CK_ULONG g_ulInternalError = 0;
