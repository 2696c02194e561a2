#include "Platform/Unused/timer.h"

#include "Platform/Unused/time_value.h"
#include "Platform/thread.h"

#include <pthread.h>
#include <time.h>
#include <unistd.h>

#include <atomic>
#include <memory>
#include <new>

namespace {

enum State : std::int32_t {
    StopRequested = 0,
    Running = 1,
    Ended = 2,
    Abandoned = 3, // nobody waits any more: the thread releases the record
};

constexpr time_t kPatienceSeconds = 10;

} // namespace

struct SYS_TimerHandle {
    std::int32_t period;
    void (*callback)();
    std::atomic<std::int32_t> state{Running};
    pid_t process = getpid();
    pthread_t thread{};
};

namespace {

void* Run(void* argument) {
    auto* timer = static_cast<SYS_TimerHandle*>(argument);
    while (timer->state == Running) {
        SYS_MilliSleep(timer->period);
        timer->callback();
    }
    if (timer->state.exchange(Ended) == Abandoned)
        delete timer;
    return nullptr;
}

timespec Deadline(std::int32_t period) {
    timespec deadline;
    clock_gettime(CLOCK_MONOTONIC, &deadline);
    deadline.tv_sec += 2 * static_cast<time_t>(period) / 1000 + kPatienceSeconds;
    return deadline;
}

} // namespace

SYS_TimerHandle* SYS_SetTimer(std::int32_t milliseconds, void (*callback)()) {
    std::unique_ptr<SYS_TimerHandle> timer(new (std::nothrow)
                                               SYS_TimerHandle{milliseconds, callback});
    if (!timer || VC::CreateThreadWithoutSignals(timer->thread, Run, timer.get()) != 0)
        return nullptr;
    return timer.release();
}

bool SYS_KillTimer(SYS_TimerHandle* timer) {
    if (timer == nullptr)
        return true;
    // A forked process has the record, but not the thread.
    const bool hasThread = timer->process == getpid();
    if (hasThread) {
        timer->state = StopRequested;
        // Joining, not the thread's own word, tells that it has left this library's code.
        const pthread_t thread = timer->thread;
        const timespec deadline = Deadline(timer->period);
        if (pthread_clockjoin_np(thread, nullptr, CLOCK_MONOTONIC, &deadline) != 0) {
            if (timer->state.exchange(Abandoned) != Ended) {
                pthread_detach(thread);
                return false;
            }
            pthread_join(thread, nullptr);
        }
    }
    delete timer;
    return true;
}
