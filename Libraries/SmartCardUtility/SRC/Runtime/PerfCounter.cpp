#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"

#include <atomic>
#include <ostream>

namespace SCU {

namespace {

struct Spent {
    std::atomic<long> last = 0;
    std::atomic<long> total = 0;
};
Spent s_spent[PerfMonitor::CounterCount]; // milliseconds

} // namespace

void PerfCounter::Reinit() {
    if (m_enabled)
        m_start = std::chrono::steady_clock::now();
}

double PerfCounter::Query() const {
    if (!m_enabled)
        return 0;
    const auto elapsed = std::chrono::steady_clock::now() - m_start;
    return static_cast<double>(
        std::chrono::duration_cast<std::chrono::milliseconds>(elapsed).count());
}

std::ostream& operator<<(std::ostream& stream, const PerfCounter& counter) {
    return stream << counter.Query();
}

void PerfMonitor::Add(Counter counter, const PerfCounter& operation) {
    const auto milliseconds = static_cast<long>(operation.Query());
    s_spent[counter].last = milliseconds;
    s_spent[counter].total += milliseconds;
}

double PerfMonitor::Query(Counter counter) {
    return static_cast<double>(s_spent[counter].last);
}

double PerfMonitor::Total(Counter counter) {
    return static_cast<double>(s_spent[counter].total) / 1000;
}

} // namespace SCU
