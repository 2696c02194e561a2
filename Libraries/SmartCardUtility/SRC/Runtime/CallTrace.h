// The first and the last part of a call's trace.
#pragma once

#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"

#include <string>

namespace SCU {

// " [program pid:1234 th:-1] 0x55d0::Name\n{"; without an object only the name.
std::string CallStart(const char* operation, const void* object = nullptr);
// "}\n(3 ms, 0.2 s)". Adds the time to those of the process's operations.
std::string CallEnd(const PerfCounter& time);

} // namespace SCU
