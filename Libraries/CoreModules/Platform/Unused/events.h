// Events with which the threads of one process wait for each other.
#pragma once

#include <pthread.h>

#include <cstdint>
#include <mutex>

namespace VC::util {

struct event_t_ {
    std::mutex mutex; // the one SYS_UnlockedWaitForEvent needs; the rest is private
    pthread_cond_t condition = PTHREAD_COND_INITIALIZER;
    bool autoReset = false;
    bool signalled = false;
};

// A time-out that never passes.
constexpr std::uint64_t kWaitForever = ~std::uint64_t{0};

// A manual-reset event stays signalled, for every waiter, until SYS_ResetEvent; any other one lets
// a single waiter pass. The caller ends the event with SYS_DestroyEvent. NULL when memory is short.
event_t_* SYS_CreateEvent(bool manualReset, bool signalled);

// Answer 0. A waiter that was let pass may destroy the event at once.
int SYS_SetEvent(event_t_* event);
int SYS_ResetEvent(event_t_* event);

// Waits until the event is signalled: 0, or an error number, ETIMEDOUT when the time is over.
// Setting the clock doesn't change the wait. A time-out of 0 never blocks, and so also gives
// ETIMEDOUT while another thread is busy with the event.
int SYS_WaitForEvent(event_t_* event, std::uint64_t milliseconds);

// The same wait for a caller that holds the event's mutex, and still holds it afterwards.
int SYS_UnlockedWaitForEvent(event_t_* event, std::uint64_t milliseconds);

// Nobody may be waiting for the event.
int SYS_DestroyEvent(event_t_* event);

} // namespace VC::util
