// The threads of the process beside the calling one.
#pragma once

#include <chrono>

// Returns when each of them has ended, sleeps, or has had the processor for a while since: whoever
// was about to finish a few steps without a system call is then through with them, however busy the
// machine is. Returns at the deadline in any case.
void LetOtherThreadsRunOn(std::chrono::steady_clock::time_point deadline);
