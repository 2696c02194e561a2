// Measures how long operations take, for the traces.
#pragma once

#include <chrono>
#include <iosfwd>

namespace SCU {

// Runs from its construction or the last Reinit on.
class PerfCounter {
public:
    // A counter that isn't enabled costs nothing and shows 0.
    explicit PerfCounter(bool enabled) : m_enabled(enabled) { Reinit(); }
    void Reinit();
    double Query() const; // whole milliseconds

private:
    bool m_enabled;
    std::chrono::steady_clock::time_point m_start;
};

std::ostream& operator<<(std::ostream& stream, const PerfCounter& counter);

// What the operations of a kind took in this process, as far as they were measured.
class PerfMonitor {
public:
    enum Counter { Operations, Apdus, CounterCount };

    static void Add(Counter counter, const PerfCounter& operation);
    static double Query(Counter counter); // the last one, in milliseconds
    static double Total(Counter counter); // all together, in seconds
};

} // namespace SCU
