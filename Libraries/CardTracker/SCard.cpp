#include "CardTracker/SCard.h"

#include <pthread.h>
#include <sys/stat.h>
#include <winscard.h>

#include <chrono>
#include <mutex>
#include <new>
#include <thread>

namespace {

std::timed_mutex g_establishing;
thread_local bool t_isHeldForFork = false;

// The service may hang, which mustn't keep the program from going on.
void BeforeFork() {
    t_isHeldForFork = g_establishing.try_lock_for(std::chrono::seconds(1));
}

void InParent() {
    if (t_isHeldForFork)
        g_establishing.unlock();
}

[[maybe_unused]] const int g_forkHandlers =
    pthread_atfork(BeforeFork, InParent, [] { new (&g_establishing) std::timed_mutex; });

} // namespace

long SCard::EstablishContext(unsigned long scope, long& context) {
    const std::lock_guard hold(g_establishing);
    return SCardEstablishContext(scope, nullptr, nullptr, &context);
}

long SCard::WaitForResourceAndGetContext(unsigned long totalMs, unsigned long periodMs,
                                         unsigned long scope) {
    for (unsigned long retries = periodMs != 0 ? totalMs / periodMs : 0;; --retries) {
        SCARDCONTEXT context = 0;
        if (EstablishContext(scope, context) == SCARD_S_SUCCESS)
            return context;
        if (retries == 0)
            return 0;
        std::this_thread::sleep_for(std::chrono::milliseconds(periodMs));
    }
}

bool SCard::WaitForSCManager(unsigned long totalMs, unsigned long periodMs, unsigned long scope) {
    const long context = WaitForResourceAndGetContext(totalMs, periodMs, scope);
    if (context == 0)
        return false;
    ReleaseContext(context);
    return true;
}

long SCard::ReleaseContext(long context) {
    constexpr long kInvalidHandle = 0x80070006;
    return context != 0 ? SCardReleaseContext(context) : kInvalidHandle;
}

SCard::ContextHold::~ContextHold() {
    if (m_context != 0 && m_process == getpid())
        ReleaseContext(m_context);
}

std::int64_t SCard::StartOfService() {
    constexpr std::int64_t kNanoseconds = 1'000'000'000;
    struct stat file {};
    if (stat("/run/pcscd/pcscd.pid", &file) != 0)
        return 0;
    return file.st_mtim.tv_sec * kNanoseconds + file.st_mtim.tv_nsec;
}
