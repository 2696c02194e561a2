// Threads that a library starts in somebody else's program, and the end of that library.
#pragma once

#include <pthread.h>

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
