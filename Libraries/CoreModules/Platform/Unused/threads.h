// Starts, cancels and joins threads.
#pragma once

#include <pthread.h>

extern "C" {

// All answer 1 for success and 0 for failure.

// Runs function(argument) in a new thread. With bit 0 of the flags set it is detached, otherwise
// the caller must join it.
int SYS_ThreadCreate(pthread_t* thread, unsigned flags, void* (*function)(void*), void* argument);

// Asks a thread to end at its next cancellation point; a joinable one must still be joined.
int SYS_ThreadCancel(pthread_t thread);

// Waits for the end of the thread. `result` may be NULL.
int SYS_ThreadJoin(const pthread_t* thread, void** result);

// Ends the calling thread.
[[noreturn]] void SYS_ThreadExit(void* result);

} // extern "C"
