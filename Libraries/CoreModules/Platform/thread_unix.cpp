#include "Platform/thread.h"

#include <dlfcn.h>
#include <signal.h>

int SYS_ThreadCreate(pthread_t* thread, unsigned flags, void* (*function)(void*), void* argument) {
    pthread_attr_t attributes;
    if (pthread_attr_init(&attributes) != 0)
        return 0;
    const int state = (flags & 1) != 0 ? PTHREAD_CREATE_DETACHED : PTHREAD_CREATE_JOINABLE;
    const bool started = pthread_attr_setdetachstate(&attributes, state) == 0 &&
                         pthread_create(thread, &attributes, function, argument) == 0;
    pthread_attr_destroy(&attributes);
    return started;
}

int SYS_ThreadCancel(pthread_t thread) {
    return pthread_cancel(thread) == 0;
}

int SYS_ThreadJoin(const pthread_t* thread, void** result) {
    return pthread_join(*thread, result) == 0;
}

void SYS_ThreadExit(void* result) {
    pthread_exit(result);
}

int VC::CreateThreadWithoutSignals(pthread_t& thread, void* (*function)(void*), void* argument) {
    // New threads inherit the mask.
    sigset_t all;
    sigset_t before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    const int error = pthread_create(&thread, nullptr, function, argument);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return error;
}

void VC::KeepLibrary() {
    Dl_info library;
    if (dladdr(reinterpret_cast<void*>(&KeepLibrary), &library) != 0)
        dlopen(library.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
}
