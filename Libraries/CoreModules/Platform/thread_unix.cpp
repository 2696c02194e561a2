#include "Platform/thread.h"

#include <dlfcn.h>
#include <signal.h>

#include <atomic>

namespace {

std::atomic<bool> g_hasThreads{false};
std::atomic<bool> g_isExiting{false};
std::atomic<bool> g_isUnloading{false};

__attribute__((destructor)) void NoticeUnload() {
    VC::BeginUnload();
}

// An exit ends the static objects first, and then calls the functions that end the libraries. When
// a library is unloaded it's the other way round.
const struct ExitNotice {
    ~ExitNotice() {
        if (g_isUnloading)
            return;
        g_isExiting = true;
        if (g_hasThreads) // and an exit handler may still unload the library
            VC::KeepLibrary();
    }
} g_exitNotice;

} // namespace

int VC::CreateThreadWithoutSignals(pthread_t& thread, void* (*function)(void*), void* argument) {
    // New threads inherit the mask.
    sigset_t all;
    sigset_t before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    g_hasThreads = true;
    const int error = pthread_create(&thread, nullptr, function, argument);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return error;
}

void VC::KeepLibrary() {
    Dl_info library;
    if (CanKeepLibrary() && dladdr(reinterpret_cast<void*>(&KeepLibrary), &library) != 0)
        dlopen(library.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
}

bool VC::CanKeepLibrary() {
    return !g_isUnloading;
}

bool VC::BeginUnload() {
    if (!g_isExiting)
        g_isUnloading = true;
    return g_isUnloading;
}
