// Wall-clock time, arithmetic with time values, and sleeping.
#pragma once

#include <cstdint>

// In a normalised value the microseconds lie in 0..999,999. SYS_SetMilliSec(-1) serves as the mark
// of a value that isn't set yet.
struct SYS_TimeValue {
    std::int64_t seconds;
    std::int64_t microseconds;
};

extern "C" {

// Sleeps once: 0, or -1 when a signal cut the sleep short.
int SYS_MilliSleep(std::int32_t milliseconds);

// The time of day; it jumps when the clock is set.
SYS_TimeValue SYS_GetTickCount();

// The time of day as seconds and the milliseconds within the second; either pointer may be NULL. 0,
// or an error that leaves both alone.
int SYS_GetTime(std::int64_t* seconds, std::int64_t* milliseconds);

// Sum and difference of normalised values are normalised.
SYS_TimeValue SYS_TimeAdd(SYS_TimeValue a, SYS_TimeValue b);
SYS_TimeValue SYS_TimeSub(SYS_TimeValue a, SYS_TimeValue b);

// 1 when a is the later one, -1 when it is the earlier one, 0 when they are equal.
int SYS_TimeCompare(SYS_TimeValue a, SYS_TimeValue b);

std::int64_t SYS_GetMilliSec(SYS_TimeValue time);
SYS_TimeValue SYS_SetMilliSec(std::int64_t milliseconds);

} // extern "C"
