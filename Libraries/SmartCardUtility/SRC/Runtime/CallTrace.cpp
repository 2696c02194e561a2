#include "SmartCardUtility/SRC/Runtime/CallTrace.h"

#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <cstdint>
#include <sstream>

namespace SCU {

std::string CallStart(const char* operation, const void* object) {
    std::ostringstream text;
    text << " " << logprocess;
    if (object != nullptr)
        text << " 0x" << std::hex << reinterpret_cast<std::uintptr_t>(object) << "::";
    text << operation << "\n{";
    return text.str();
}

std::string CallEnd(const PerfCounter& time) {
    PerfMonitor::Add(PerfMonitor::Operations, time);
    std::ostringstream text;
    text << "}\n(" << PerfMonitor::Query(PerfMonitor::Operations) << " ms, "
         << PerfMonitor::Total(PerfMonitor::Operations) << " s)";
    return text.str();
}

} // namespace SCU
