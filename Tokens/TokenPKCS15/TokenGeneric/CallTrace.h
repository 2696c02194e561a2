// Writes the calls of the module to its log: what goes in, what comes out, and how long it took.
#pragma once

#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <functional>
#include <string>

// Arguments and results, a line each.
class TraceLines {
public:
    // The parts follow each other: numbers in decimal, pointers as addresses, and texts. Names are
    // filled up so that the values stand below each other; one with "=" stands as it is.
    template <typename... Parts>
    TraceLines& Line(const char* name, const Parts&... parts) {
        Begin(name);
        (Add(parts), ...);
        m_text += "\n";
        return *this;
    }
    // An address, with what is there in parentheses.
    template <typename... Parts>
    TraceLines& At(const char* name, const void* address, const Parts&... parts) {
        return Line(name, address, " (", parts..., ")");
    }

    const std::string& Text() const { return m_text; }

private:
    void Begin(const char* name);
    void Add(CK_ULONG number);
    void Add(const void* address);
    void Add(const char* text) { m_text += text; }
    void Add(const std::string& text) { m_text += text; }

    std::string m_text;
};

using DescribeEntry = std::function<void(TraceLines&)>;
using DescribeExit = std::function<void(TraceLines&, CK_RV rv)>;

// One side of a call. Only while the log is on, and in a turn of the module. A text for which there
// is no memory is left out. Calls that tell nothing but their return value add no lines.
void WriteEntry(const char* function, const DescribeEntry& describe) noexcept;
void WriteExit(const char* function, const SCU::PerfCounter& time, CK_RV rv,
               const DescribeExit& describe) noexcept;

// Makes the call, with both sides around it. What it throws passes, and leaves out the second one.
template <typename In, typename Work, typename Out>
CK_RV TraceCall(const char* function, const In& in, const Work& work, const Out& out) {
    if (!IsLogging())
        return work();
    WriteEntry(function, std::cref(in));
    const SCU::PerfCounter time(true);
    const CK_RV rv = work();
    WriteExit(function, time, rv, std::cref(out));
    return rv;
}
