#include "DialogBridge/Process/UserWait.h"

#include <pthread.h>

#include <mutex>
#include <new>

namespace VC {

namespace {

std::mutex g_mutex;
void (*g_listener)() = nullptr;

// A thread that a forked process doesn't have may hold it.
[[maybe_unused]] const int g_forkHandler =
    pthread_atfork(nullptr, nullptr, [] { new (&g_mutex) std::mutex; });

} // namespace

void SetUserWaitListener(void (*listener)()) {
    const std::lock_guard hold(g_mutex);
    g_listener = listener;
}

void AnnounceUserWait() {
    const std::lock_guard hold(g_mutex);
    if (g_listener != nullptr)
        g_listener();
}

} // namespace VC
