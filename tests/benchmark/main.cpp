// benchmark [milliseconds]: repeats every measurement for that long and prints the median time.
#include "Benchmark.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <utility>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
using Microseconds = std::chrono::duration<double, std::micro>;

struct Line {
    const char* title;
    const char* counted; // null for works that count nothing
    std::function<benchmark::CountingWork()> prepare;
};

// Measurement objects in other files add their lines during static initialization, whose order
// between files isn't fixed. A static inside the function exists by the first call, which a global
// vector might not.
std::vector<Line>& Lines() {
    static std::vector<Line> lines;
    return lines;
}

struct Result {
    double time;
    int count;
};

// Runs the work at least once, even if the duration is 0, and lets a round that has begun finish.
// The count is that of the last round.
Result Measure(const benchmark::CountingWork& work, std::chrono::milliseconds duration) {
    std::vector<double> times;
    int count = 0;
    const auto end = Clock::now() + duration;
    for (auto start = Clock::now(); times.empty() || start < end; start = Clock::now()) {
        count = work();
        times.push_back(Microseconds(Clock::now() - start).count());
    }
    // The times 3, 9 and 5 give index 1 and so 5; of an even number, the upper of the two middle
    // ones is taken.
    const auto middle = times.begin() + static_cast<std::ptrdiff_t>(times.size() / 2);
    std::nth_element(times.begin(), middle, times.end());
    return {*middle, count};
}

void Print(const Line& line, const Result& result) {
    constexpr double kMillisecond = 1000;
    // 1234.5 us is printed as 1.23 ms, 250 us stays as it is.
    const bool isLong = result.time >= kMillisecond;
    std::printf("%10.2f %s  %s", isLong ? result.time / kMillisecond : result.time,
                isLong ? "ms" : "us", line.title);
    if (line.counted != nullptr)
        std::printf(": %d %s", result.count, line.counted);
    std::printf("\n");
}

} // namespace

benchmark::Measurement::Measurement(const char* title, std::function<Work()> prepare) {
    Lines().push_back({title, nullptr, [prepare = std::move(prepare)] {
                           return [work = prepare()] {
                               work();
                               return 0;
                           };
                       }});
}

benchmark::Measurement::Measurement(const char* title, const char* counted,
                                    std::function<CountingWork()> prepare) {
    Lines().push_back({title, counted, std::move(prepare)});
}

int main(int argc, char** argv) {
    // Text that isn't a number gives 0, so each work runs once.
    const std::chrono::milliseconds duration(argc > 1 ? std::atoi(argv[1]) : 500);
    for (const Line& line : Lines()) {
        // An empty work means that the measurement can't run here. The work is destroyed before
        // the next line is prepared.
        if (const benchmark::CountingWork work = line.prepare())
            Print(line, Measure(work, duration));
        else
            std::printf("%13s  %s\n", "not allowed", line.title);
    }
}
