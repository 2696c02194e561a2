// A library that carries the shared code and uses what could tie it to its host process.
#include "CardTracker/CardRemovalTracker.h"
#include "CardTracker/CardTracker.h"
#include "CoreLib/ByteVector.h"
#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/crypto_openssl.h"
#include "DialogBridge/PinPad/Spe.h"
#include "Platform/semaphore.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/CacheManager.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"

// Default visibility keeps these functions exported even if the library is built with hidden
// symbols, and C linkage lets a host find them by their plain names.
#define EXPORT extern "C" __attribute__((visibility("default")))

namespace {

// The machine needn't have a PC/SC service.
template <typename Call>
void Try(Call call) {
    // Only the exception for failed reader communication is swallowed. Any other leaves the
    // function and reaches the host.
    try {
        call();
    } catch (const SCU::SCardCommException&) {
    }
}

void UseCards(const std::string& reader) {
    using SCU::ContextStore;
    using SCU::SCUFactory;
    ContextStore::GetContext(ContextStore::CreateContext(reader)).AddRefCount();
    SCU::CacheManager cache;
    const VC::ByteVector path("EF01"), card("0102030405060708");
    cache.AddCache(path, card, SCU::FCI());
    cache.GetCache(path, card);

    Try([] {
        SCU::StringList readers;
        SCUFactory::GetReaderList(readers);
    });
    Try([&] {
        SCUFactory::PCSCStatus status;
        SCUFactory::LocateCards(reader, {"card type"}, status);
    });
    CCardTracker tracker;
    // Stopped right after the start, so that the tracker has been at work but isn't left running
    // when the function ends.
    tracker.start(true);
    tracker.stop();
    CCardRemovalTracker removalTracker(reader);
    removalTracker.start();
    removalTracker.stop();
    SpeIsSpe(0);
    // Comes last, to let go of the context that was created and counted up at the beginning.
    ContextStore::ReleaseAll();
}

} // namespace

// The address of a global variable tells whether two users of this code share one copy of it:
// equal addresses mean shared state.
EXPORT const void* ProbeStatics() {
    return &g_ppCorelibLogger;
}

EXPORT int ProbeUse(const char* semaphoreName) {
    // Thrown and caught within the library, so that exception handling and its type information
    // are used, too.
    try {
        throw VC::CardFrameworkException(VC::ExcFail);
    } catch (const VC::CardFrameworkException&) {
    }
    VC::ByteVector secret;
    secret.Append(static_cast<unsigned char>(1));
    unsigned char out[32];
    unsigned int length = sizeof out;
    if (SYS_Secure_Memory(secret.begin(), 1, out, &length, 1) != 0)
        return -1;
    // The one name serves as the reader's name here and as the semaphore's name below.
    UseCards(semaphoreName);
    const int semaphore = SYS_SemaphoreInit(semaphoreName);
    // Locked and released again, so that no one else is kept waiting. The host gets the
    // semaphore's identifier, or -1 if a step failed.
    return SYS_SemaphoreLock(semaphore) == 0 && SYS_SemaphoreUnLock(semaphore) == 0 ? semaphore
                                                                                    : -1;
}
