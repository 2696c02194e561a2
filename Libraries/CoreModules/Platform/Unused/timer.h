// Timers that call a function again and again on a thread of their own.
#pragma once

#include <cstdint>

struct SYS_TimerHandle;

extern "C" {

// Calls the function once per period, the first time after one period, until SYS_KillTimer. The
// function must not throw; the host's signal handlers never run on its thread. NULL when the thread
// can't be started.
SYS_TimerHandle* SYS_SetTimer(std::int32_t milliseconds, void (*callback)());

// Stops a timer and gives up its handle; the callback may run once more. Waits for the timer's
// thread to end, at most two periods and ten seconds.
//
// True: the thread has ended (also for NULL). False: the callback is still running, or is the
// caller; the thread ends after it. Until then the library with this code and the callback must
// stay loaded.
bool SYS_KillTimer(SYS_TimerHandle* timer);

} // extern "C"
