/*
 * Passes thread calls on to pthreads and turns their error numbers into 1 or 0.
 */
#include "Platform/Unused/threads.h"

int SYS_ThreadCreate(pthread_t* thread, unsigned flags, void* (*function)(void*), void* argument) {
    pthread_attr_t attributes;
    if (pthread_attr_init(&attributes) != 0)
        return 0;
    const int state = (flags & 1) != 0 ? PTHREAD_CREATE_DETACHED : PTHREAD_CREATE_JOINABLE;
    const bool started = pthread_attr_setdetachstate(&attributes, state) == 0 &&
                         pthread_create(thread, &attributes, function, argument) == 0;
    // The attributes matter only while the thread is being created, so they are destroyed at once,
    // whether it started or not.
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
