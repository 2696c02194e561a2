// Measurements that the benchmark program prints beside each other.
#pragma once

#include <functional>

namespace benchmark {

using Work = std::function<void()>;
using CountingWork = std::function<int()>;

// Adds a line to the report. The function prepares what the work needs, which isn't timed; the work
// is repeated. Either may throw, which makes the program fail. For a namespace-scope constant:
//
//     const benchmark::Measurement hash("hash 1 MB", [] {
//         return [data = Megabyte()] { Hash(data); };
//     });
struct Measurement {
    Measurement(const char* title, std::function<Work()> prepare);
    // Also prints what the work counted the last time, with that word behind it. The function
    // returns null for what the system doesn't allow.
    Measurement(const char* title, const char* counted, std::function<CountingWork()> prepare);
};

} // namespace benchmark
