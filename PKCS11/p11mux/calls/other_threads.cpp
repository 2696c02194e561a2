#include "p11mux/calls/other_threads.h"

#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <exception>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;
using std::chrono::nanoseconds;

struct Thread {
    pid_t id;
    nanoseconds start; // its processor time when it was listed
};

// All there is for a thread that has ended.
nanoseconds ProcessorTime(pid_t thread) {
    constexpr int schedulerTimeOfThread = 6;
    const clockid_t clock = static_cast<clockid_t>(~static_cast<unsigned>(thread) << 3) |
                            schedulerTimeOfThread; // as the system numbers these clocks
    timespec time = {};
    if (clock_gettime(clock, &time) != 0)
        return nanoseconds::max();
    return std::chrono::seconds(time.tv_sec) + nanoseconds(time.tv_nsec);
}

std::vector<Thread> ListOtherThreads() {
    std::vector<Thread> threads;
    for (const auto& entry : std::filesystem::directory_iterator("/proc/self/task")) {
        const pid_t id = std::stoi(entry.path().filename());
        if (id != gettid())
            threads.push_back({id, ProcessorTime(id)});
    }
    return threads;
}

// A thread that waits for a page of its program counts as awake.
bool IsAwake(pid_t thread) {
    std::ifstream status("/proc/self/task/" + std::to_string(thread) + "/status");
    constexpr char label[] = "State:\t";
    for (std::string line; std::getline(status, line);) {
        if (line.rfind(label, 0) == 0)
            return line.find_first_of("RD", sizeof label - 1) == sizeof label - 1;
    }
    return false;
}

bool HasRunOn(const Thread& thread) {
    return ProcessorTime(thread.id) - thread.start >= 1ms || !IsAwake(thread.id);
}

} // namespace

void LetOtherThreadsRunOn(std::chrono::steady_clock::time_point deadline) try {
    for (const Thread& thread : ListOtherThreads()) {
        while (!HasRunOn(thread) && std::chrono::steady_clock::now() < deadline)
            std::this_thread::sleep_for(100us);
    }
} catch (const std::exception&) { // without /proc or memory: nothing tells
    std::this_thread::sleep_for(10ms);
}
