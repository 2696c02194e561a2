/*
 * Reads the real-time clock, sleeps, and calculates with pairs of seconds and microseconds.
 * Conversions to a coarser unit drop the rest.
 */
#include "Platform/Unused/time_value.h"

#include <time.h>

#include <tuple>

// 1500 becomes 1 s and 500000000 ns. A signal handler can end the sleep early; the answer is then
// -1 and the rest isn't slept.
int SYS_MilliSleep(std::int32_t milliseconds) {
    const timespec duration{milliseconds / 1000, milliseconds % 1000 * 1000000L};
    return nanosleep(&duration, nullptr);
}

SYS_TimeValue SYS_GetTickCount() {
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    return {now.tv_sec, now.tv_nsec / 1000};
}

int SYS_GetTime(std::int64_t* seconds, std::int64_t* milliseconds) {
    timespec now;
    if (const int error = clock_gettime(CLOCK_REALTIME, &now))
        return error;
    if (seconds != nullptr)
        *seconds = now.tv_sec;
    if (milliseconds != nullptr)
        *milliseconds = now.tv_nsec / 1000000;
    return 0;
}

SYS_TimeValue SYS_TimeAdd(SYS_TimeValue a, SYS_TimeValue b) {
    SYS_TimeValue sum{a.seconds + b.seconds, a.microseconds + b.microseconds};
    // One carry is enough as long as both microsecond parts are below 1000000, since their sum is
    // then at most 1999998.
    if (sum.microseconds >= 1000000) {
        sum.microseconds -= 1000000;
        ++sum.seconds;
    }
    return sum;
}

SYS_TimeValue SYS_TimeSub(SYS_TimeValue a, SYS_TimeValue b) {
    SYS_TimeValue difference{a.seconds - b.seconds, a.microseconds - b.microseconds};
    if (difference.microseconds < 0) {
        difference.microseconds += 1000000;
        --difference.seconds;
    }
    return difference;
}

int SYS_TimeCompare(SYS_TimeValue a, SYS_TimeValue b) {
    const auto left = std::tie(a.seconds, a.microseconds);
    const auto right = std::tie(b.seconds, b.microseconds);
    // Tuples compare the seconds first; the difference of the two results is 1, 0 or -1.
    return (left > right) - (left < right);
}

std::int64_t SYS_GetMilliSec(SYS_TimeValue time) {
    return time.seconds * 1000 + time.microseconds / 1000;
}

SYS_TimeValue SYS_SetMilliSec(std::int64_t milliseconds) {
    return {milliseconds / 1000, milliseconds % 1000 * 1000};
}
