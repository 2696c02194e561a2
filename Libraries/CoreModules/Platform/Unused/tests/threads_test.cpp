/*
 * Tests the mutex functions, the thread functions and the time arithmetic. The mutex test uses the
 * thread functions to look at a mutex from outside, and the clock test uses the sleep to move the
 * time on. The time values are worked examples at the edges where a second is carried or borrowed.
 */
#include "Platform/Unused/critical_section.h"
#include "Platform/Unused/threads.h"
#include "Platform/Unused/time_value.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <mutex>

namespace {

TEST(CriticalSection, KeepsOtherThreadsOutUntilItIsUnlockedAsOftenAsLocked) {
    pthread_mutex_t* mutex = nullptr;
    ASSERT_EQ(SYS_cs_create(&mutex, 1), 1);
    // A recursive mutex always lets its holder in again, so only another thread can tell whether
    // it is free. That thread returns its argument when it got the mutex and NULL otherwise, and
    // unlocks what it has locked.
    const auto isFree = [&] {
        void* result = nullptr;
        pthread_t thread;
        const auto tryLock = [](void* slot) -> void* {
            auto* tried = static_cast<pthread_mutex_t*>(slot);
            if (pthread_mutex_trylock(tried) != 0)
                return nullptr;
            SYS_cs_unlock(tried);
            return slot;
        };
        EXPECT_EQ(SYS_ThreadCreate(&thread, 0, tryLock, mutex), 1);
        EXPECT_EQ(SYS_ThreadJoin(&thread, &result), 1);
        return result != nullptr;
    };
    EXPECT_EQ(SYS_cs_lock(mutex), 1);
    EXPECT_EQ(SYS_cs_lock(mutex), 1);
    EXPECT_EQ(SYS_cs_unlock(mutex), 1);
    // Two locks and one unlock: the mutex is still held once.
    EXPECT_FALSE(isFree());
    EXPECT_EQ(SYS_cs_unlock(mutex), 1);
    EXPECT_TRUE(isFree());
    EXPECT_EQ(SYS_cs_delete(mutex), 1);

    EXPECT_EQ(SYS_cs_lock(nullptr), 0);
    EXPECT_EQ(SYS_cs_unlock(nullptr), 0);
    EXPECT_EQ(SYS_cs_delete(nullptr), 0);
}

TEST(CriticalSection, ObjectIsRecursiveWhateverTheFlagSays) {
    COsiCriticalSection section(false);
    const std::lock_guard outer(section);
    // The second guard locks in the same thread, which works only with a recursive mutex.
    const std::lock_guard inner(section);
}

TEST(Thread, EndsThroughExitAndCancel) {
    pthread_t thread;
    void* result = nullptr;
    int value = 0;
    ASSERT_EQ(SYS_ThreadCreate(
                  &thread, 0, [](void* argument) -> void* { SYS_ThreadExit(argument); }, &value),
              1);
    EXPECT_EQ(SYS_ThreadJoin(&thread, &result), 1);
    EXPECT_EQ(result, &value);

    // pause() is a cancellation point, so the request takes effect although the loop has no end.
    const auto sleeper = [](void*) -> void* {
        for (;;)
            pause();
    };
    ASSERT_EQ(SYS_ThreadCreate(&thread, 0, sleeper, nullptr), 1);
    EXPECT_EQ(SYS_ThreadCancel(thread), 1);
    EXPECT_EQ(SYS_ThreadJoin(&thread, &result), 1);
    EXPECT_EQ(result, PTHREAD_CANCELED);
}

void ExpectTime(SYS_TimeValue time, std::int64_t seconds, std::int64_t microseconds) {
    EXPECT_EQ(time.seconds, seconds);
    EXPECT_EQ(time.microseconds, microseconds);
}

TEST(TimeValue, CarriesAndBorrowsSeconds) {
    ExpectTime(SYS_TimeAdd({0, 600000}, {0, 400000}), 1, 0);
    ExpectTime(SYS_TimeAdd({1, 600000}, {2, 399999}), 3, 999999);
    // 100 - 200 is -100, so a second is borrowed: 999900 microseconds, and 5 - 3 - 1 = 1 second.
    ExpectTime(SYS_TimeSub({5, 100}, {3, 200}), 1, 999900);
    ExpectTime(SYS_TimeSub({5, 200}, {3, 200}), 2, 0);
    ExpectTime(SYS_SetMilliSec(1500), 1, 500000);
    // Division truncates towards zero, so the sign ends up in the microseconds.
    ExpectTime(SYS_SetMilliSec(-1), 0, -1000);
    EXPECT_EQ(SYS_GetMilliSec({2, 999}), 2000);
}

TEST(TimeValue, ComparesSecondsBeforeMicroseconds) {
    EXPECT_EQ(SYS_TimeCompare({2, 0}, {1, 999999}), 1);
    EXPECT_EQ(SYS_TimeCompare({1, 5}, {1, 6}), -1);
    EXPECT_EQ(SYS_TimeCompare({1, 5}, {1, 5}), 0);
}

TEST(TimeValue, ClockAndSleepAgree) {
    const SYS_TimeValue before = SYS_GetTickCount();
    EXPECT_EQ(SYS_MilliSleep(20), 0);
    std::int64_t seconds = 0;
    std::int64_t milliseconds = 0;
    EXPECT_EQ(SYS_GetTime(&seconds, &milliseconds), 0);
    const std::int64_t slept = seconds * 1000 + milliseconds - SYS_GetMilliSec(before);
    EXPECT_GE(slept, 19);
    // The upper bound is wide because a busy machine may wake the thread late.
    EXPECT_LT(slept, 10000);
}

} // namespace
