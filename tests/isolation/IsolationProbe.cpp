// A library that carries the shared code and uses what could tie it to its host process.
#include "CoreLib/ByteVector.h"
#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/crypto_openssl.h"
#include "Platform/semaphore.h"

#define EXPORT extern "C" __attribute__((visibility("default")))

EXPORT const void* ProbeStatics() {
    return &g_ppCorelibLogger;
}

EXPORT int ProbeUse(const char* semaphoreName) {
    try {
        throw VC::CardFrameworkException(VC::ExcFail);
    } catch (const VC::CardFrameworkException&) {
    }
    VC::ByteVector secret(16);
    secret.Append(static_cast<unsigned char>(1));
    unsigned char out[32];
    unsigned int length = sizeof out;
    if (SYS_Secure_Memory(secret.begin(), 1, out, &length, 1) != 0)
        return -1;
    const int semaphore = SYS_SemaphoreInit(semaphoreName);
    return SYS_SemaphoreLock(semaphore) == 0 && SYS_SemaphoreUnLock(semaphore) == 0 ? semaphore
                                                                                    : -1;
}
