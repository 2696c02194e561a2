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

namespace VC {

// Starts a joinable thread in which none of the host's signal handlers runs: 0 or an error number.
int CreateThreadWithoutSignals(pthread_t& thread, void* (*function)(void*), void* argument);

// The next three are about the library that this code is linked into.

// Keeps it in memory for good, for threads that can't be joined.
void KeepLibrary();
// False once it is being unloaded.
bool CanKeepLibrary();
// For the function that ends it (__attribute__((destructor))), to be called there first. True when
// the program goes on without the library, whose threads must end now. False when the process
// exits: other threads may still be at work, and need all that they use.
bool BeginUnload();

} // namespace VC
