/*
 * Builds events from a flag, a mutex and a condition variable. Setting an event raises the flag
 * under the mutex and wakes waiters. SYS_WaitForEvent takes the mutex and goes on to
 * SYS_UnlockedWaitForEvent, which sleeps until the flag is up and, for an auto-reset event, takes
 * it down before the mutex is released.
 */
#include "Platform/Unused/events.h"

#include <time.h>

#include <cerrno>
#include <new>

namespace VC::util {

namespace {

// The nanoseconds must stay below a full second, so an excess is carried. At 7.970 s, 1050 ms give
// 8 s and 1020000000 ns, which become 9 s and 20000000 ns.
timespec DeadlineAfter(std::uint64_t milliseconds) {
    timespec deadline;
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    deadline.tv_sec += static_cast<time_t>(milliseconds / 1000);
    deadline.tv_nsec += static_cast<long>(milliseconds % 1000 * 1000000);
    if (deadline.tv_nsec >= 1000000000) {
        deadline.tv_nsec -= 1000000000;
        ++deadline.tv_sec;
    }
    return deadline;
}

int WaitUntilSignalled(event_t_& event, std::uint64_t milliseconds) {
    pthread_mutex_t* mutex = event.mutex.native_handle();
    const bool forever = milliseconds == kWaitForever;
    const timespec deadline = forever ? timespec{} : DeadlineAfter(milliseconds);
    // Waking proves nothing: it may be spurious, or another waiter may have lowered the flag
    // first. So the flag decides, and the absolute deadline keeps repeated waits from adding up.
    while (!event.signalled) {
        const int error =
            forever ? pthread_cond_wait(&event.condition, mutex)
                    : pthread_cond_clockwait(&event.condition, mutex, CLOCK_MONOTONIC, &deadline);
        // A signal that arrives together with the deadline counts: no other waiter was woken for
        // it.
        if (error != 0 && !event.signalled)
            return error;
    }
    return 0;
}

} // namespace

event_t_* SYS_CreateEvent(bool manualReset, bool signalled) {
    auto* event = new (std::nothrow) event_t_;
    if (event != nullptr) {
        event->autoReset = !manualReset;
        event->signalled = signalled;
    }
    return event;
}

int SYS_SetEvent(event_t_* event) {
    // Waking under the mutex, because a waiter may destroy the event as soon as it gets the mutex.
    const std::lock_guard lock(event->mutex);
    event->signalled = true;
    return event->autoReset ? pthread_cond_signal(&event->condition)
                            : pthread_cond_broadcast(&event->condition);
}

int SYS_ResetEvent(event_t_* event) {
    const std::lock_guard lock(event->mutex);
    event->signalled = false;
    return 0;
}

int SYS_WaitForEvent(event_t_* event, std::uint64_t milliseconds) {
    std::unique_lock lock(event->mutex, std::defer_lock);
    if (milliseconds != 0)
        lock.lock();
    else if (!lock.try_lock())
        return ETIMEDOUT;
    return SYS_UnlockedWaitForEvent(event, milliseconds);
}

int SYS_UnlockedWaitForEvent(event_t_* event, std::uint64_t milliseconds) {
    if (!event->signalled && milliseconds == 0)
        return ETIMEDOUT;
    if (const int error = WaitUntilSignalled(*event, milliseconds))
        return error;
    if (event->autoReset)
        event->signalled = false;
    return 0;
}

int SYS_DestroyEvent(event_t_* event) {
    if (event == nullptr)
        return 0;
    pthread_cond_destroy(&event->condition);
    delete event;
    return 0;
}

} // namespace VC::util
