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

std::vector<std::pair<const char*, std::function<benchmark::Work()>>>& Measurements() {
    static std::vector<std::pair<const char*, std::function<benchmark::Work()>>> measurements;
    return measurements;
}

double MedianTime(const benchmark::Work& work, std::chrono::milliseconds duration) {
    std::vector<double> times;
    const auto end = Clock::now() + duration;
    for (auto start = Clock::now(); times.empty() || start < end; start = Clock::now()) {
        work();
        times.push_back(Microseconds(Clock::now() - start).count());
    }
    const auto middle = times.begin() + static_cast<std::ptrdiff_t>(times.size() / 2);
    std::nth_element(times.begin(), middle, times.end());
    return *middle;
}

} // namespace

benchmark::Measurement::Measurement(const char* title, std::function<Work()> prepare) {
    Measurements().emplace_back(title, std::move(prepare));
}

int main(int argc, char** argv) {
    const std::chrono::milliseconds duration(argc > 1 ? std::atoi(argv[1]) : 500);
    for (const auto& [title, prepare] : Measurements())
        std::printf("%10.2f us  %s\n", MedianTime(prepare(), duration), title);
}
