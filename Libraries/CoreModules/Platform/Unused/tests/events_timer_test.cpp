/*
 * Tests events and timers with real threads and short sleeps. The event tests cover both reset
 * modes, time-outs and destruction right after a wait. The timer callbacks take no argument, so
 * they report through the global atomics, and the tests wait for the call count to rise before
 * they kill a timer or look at its effects.
 */
#include "Platform/Unused/events.h"
#include "Platform/Unused/time_value.h"
#include "Platform/Unused/timer.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <future>
#include <thread>
#include <vector>

using namespace VC::util;

namespace {

TEST(Event, ManualResetStaysSignalledAndAutoResetLetsOnePass) {
    event_t_* manual = SYS_CreateEvent(true, true);
    EXPECT_EQ(SYS_WaitForEvent(manual, 0), 0);
    EXPECT_EQ(SYS_WaitForEvent(manual, kWaitForever), 0);
    SYS_ResetEvent(manual);
    EXPECT_EQ(SYS_WaitForEvent(manual, 0), ETIMEDOUT);
    SYS_DestroyEvent(manual);

    event_t_* automatic = SYS_CreateEvent(false, true);
    EXPECT_EQ(SYS_WaitForEvent(automatic, 0), 0);
    EXPECT_EQ(SYS_WaitForEvent(automatic, 0), ETIMEDOUT);
    SYS_SetEvent(automatic);
    {
        const std::lock_guard lock(automatic->mutex);
        EXPECT_EQ(SYS_UnlockedWaitForEvent(automatic, 1000), 0);
        EXPECT_EQ(SYS_UnlockedWaitForEvent(automatic, 0), ETIMEDOUT);
        // The poll runs in another thread because this one holds the mutex. It must give up at
        // try_lock, before it looks at the flag.
        EXPECT_EQ(std::async(std::launch::async, SYS_WaitForEvent, automatic, 0).get(), ETIMEDOUT)
            << "a poll must not wait for the mutex";
    }
    SYS_DestroyEvent(automatic);
}

TEST(Event, TimeOutPassesInFull) {
    event_t_* event = SYS_CreateEvent(false, false);
    const auto start = std::chrono::steady_clock::now();
    // 1050 ms exercises both the whole seconds and the remaining milliseconds of the deadline.
    EXPECT_EQ(SYS_WaitForEvent(event, 1050), ETIMEDOUT);
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::milliseconds(1050));
    SYS_DestroyEvent(event);
}

TEST(Event, WakesWaitersWithAnyTimeOut) {
    for (const bool manualReset : {true, false}) {
        event_t_* event = SYS_CreateEvent(manualReset, false);
        std::vector<std::future<int>> waiters;
        // One less than kWaitForever is an ordinary time-out, so it takes the path with a computed
        // deadline and tests that a huge number of seconds still works there.
        for (const std::uint64_t timeOut : {kWaitForever, kWaitForever - 1, std::uint64_t{60000}})
            waiters.push_back(std::async(std::launch::async, SYS_WaitForEvent, event, timeOut));
        SYS_MilliSleep(20);
        if (manualReset) {
            SYS_SetEvent(event);
        } else {
            // Each round sends one signal and counts the finished waiters. The count may rise by
            // one at most; a round in which a slow waiter hasn't finished yet is simply followed
            // by another signal.
            for (std::size_t passed = 0; passed < waiters.size();) {
                SYS_SetEvent(event);
                SYS_MilliSleep(20);
                std::size_t ready = 0;
                for (const auto& waiter : waiters)
                    ready += waiter.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
                EXPECT_LE(ready, passed + 1) << "one signal let several pass";
                passed = ready;
            }
        }
        for (auto& waiter : waiters)
            EXPECT_EQ(waiter.get(), 0);
        SYS_DestroyEvent(event);
    }
}

TEST(Event, WaiterMayDestroyItAtOnce) {
    for (int round = 0; round < 2000; ++round) {
        event_t_* event = SYS_CreateEvent(false, false);
        // The setter may still be inside SYS_SetEvent when the wait here returns. Joining it only
        // after the event is destroyed leaves that overlap possible, and many rounds make it
        // likely to occur.
        std::thread setter([event] { SYS_SetEvent(event); });
        EXPECT_EQ(SYS_WaitForEvent(event, kWaitForever), 0);
        SYS_DestroyEvent(event);
        setter.join();
    }
}

// No test sets the count back to 0, so the exact counts expected below need a process for each
// test.
std::atomic<int> g_calls{0};
std::atomic<bool> g_hold{false};
std::atomic<SYS_TimerHandle*> g_timer{nullptr};

void Count() {
    ++g_calls;
}

void WaitForCalls(int count) {
    while (g_calls < count)
        SYS_MilliSleep(1);
}

TEST(Timer, CallsUntilItIsKilled) {
    SYS_TimerHandle* timer = SYS_SetTimer(5, Count);
    ASSERT_NE(timer, nullptr);
    WaitForCalls(3);
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(SYS_KillTimer(timer));
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5));
    // Read after the kill, so that any later call would show as a difference once the sleep is
    // over.
    const int calls = g_calls;
    SYS_MilliSleep(50);
    EXPECT_EQ(g_calls, calls);
    EXPECT_TRUE(SYS_KillTimer(nullptr));
}

TEST(Timer, IsReclaimedByItsThreadWhenTheCallbackOutlastsTheKill) {
    // Keeps the callback busy, so that the kill has to return while the timer's thread is still in
    // it. Clearing the flag afterwards lets the callback end, and the count must stay at 1.
    g_hold = true;
    SYS_TimerHandle* timer = SYS_SetTimer(1, [] {
        ++g_calls;
        while (g_hold)
            SYS_MilliSleep(1);
    });
    WaitForCalls(1);
    EXPECT_FALSE(SYS_KillTimer(timer));
    g_hold = false;
    SYS_MilliSleep(100);
    EXPECT_EQ(g_calls, 1);
}

TEST(Timer, CallbackMayKillItsOwnTimer) {
    g_timer = SYS_SetTimer(20, [] {
        // The callback can run before SYS_SetTimer has returned and its result is stored, so it
        // spins until the handle is there.
        while (g_timer == nullptr) {
        }
        EXPECT_FALSE(SYS_KillTimer(g_timer));
        ++g_calls;
    });
    WaitForCalls(1);
    SYS_MilliSleep(100);
    EXPECT_EQ(g_calls, 1);
}

TEST(Timer, RunsNoSignalHandlers) {
    // Static, because a signal handler must be a lambda without captures; the same goes for the
    // callback below.
    static std::atomic<pthread_t> handledBy;
    signal(SIGUSR1, [](int) { handledBy = pthread_self(); });
    static std::atomic<bool> blocked{false};
    SYS_TimerHandle* timer = SYS_SetTimer(1, [] {
        sigset_t mask;
        // With a null set, pthread_sigmask changes nothing and only reports the mask of the
        // calling thread, here the timer's.
        pthread_sigmask(SIG_SETMASK, nullptr, &mask);
        blocked = sigismember(&mask, SIGUSR1) == 1;
        ++g_calls;
    });
    WaitForCalls(1);
    EXPECT_TRUE(blocked);
    // raise sends the signal to the calling thread and returns after the handler has run, so
    // handledBy is already set in the next line.
    raise(SIGUSR1);
    EXPECT_EQ(handledBy, pthread_self()) << "the caller's own signals must go on arriving";
    EXPECT_TRUE(SYS_KillTimer(timer));
}

// A forked process has only a copy of the thread that called fork. The kill must therefore succeed
// there without the timer's thread, and must leave the parent's timer able to be killed as well.
TEST(Timer, CanBeKilledInAForkedProcess) {
    SYS_TimerHandle* timer = SYS_SetTimer(1, Count);
    WaitForCalls(1);
    test::ChildProcess child(
        [timer](const test::ChildProcess::Parent&) { return SYS_KillTimer(timer) ? 0 : 1; });
    EXPECT_EQ(child.Join(), 0);
    EXPECT_TRUE(SYS_KillTimer(timer));
}

} // namespace
