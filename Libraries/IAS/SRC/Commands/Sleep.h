// Waiting, also while signals come in.
#pragma once

#include <chrono>
#include <thread>

// Not at all when the number is negative.
inline void Sleep(int milliseconds) {
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}
