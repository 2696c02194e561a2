// Writes the calls of the module to its log: what goes in, and what comes out.
#pragma once

#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"
#include "TokenIASVL/SRC/Errors/Log.h"
#include "TokenModule/token_module.h"

#include <sstream>
#include <string>

namespace TokenIAS {

// Arguments and results, a line each. Names are filled up to the width, so that the values stand
// below each other. Null pointers are shown as such. Secrets are only shown by their address.
class TraceLines {
public:
    TraceLines(std::ostream& out, int width) : m_out(out), m_width(width) {}

    // For the lines that follow.
    TraceLines& Align(int width);

    TraceLines& Decimal(const char* name, CK_ULONG value);
    TraceLines& Hex(const char* name, CK_ULONG value);
    TraceLines& Bool(const char* name, CK_BBOOL value);
    TraceLines& User(const char* name, CK_USER_TYPE value);
    TraceLines& Pointer(const char* name, const void* value);     // of a secret, too
    TraceLines& Counted(const char* name, const CK_ULONG* value); // with the number there
    TraceLines& Bytes(const char* name, const CK_BYTE* data, CK_ULONG length); // the first ones
    // Up to a zero, and between the quotes.
    TraceLines& Text(const char* name, const void* text, std::size_t longest,
                     const char* quote = "\"");
    TraceLines& Mechanism(const CK_MECHANISM* mechanism);
    TraceLines& MechanismType(const char* name, CK_MECHANISM_TYPE type);
    TraceLines& Template(const CK_ATTRIBUTE* attributes); // the first one, without its value
    // The address, with the number there in hexadecimal.
    TraceLines& Target(const char* name, const CK_ULONG* value, const char* valueName = "");
    TraceLines& ObjectClass(const char* name, const CK_OBJECT_CLASS* objectClass);
    TraceLines& Scope(const char* name, const CK_BBOOL* isPrivate);
    TraceLines& Slots(const char* name, const CK_SLOT_ID* slots, CK_ULONG count);

    // Records behind the line with their address.
    TraceLines& Record(const CK_VERSION* version);
    TraceLines& Record(const CK_SLOT_INFO& info);
    TraceLines& Record(const CK_TOKEN_INFO& info);
    TraceLines& Record(const CK_MECHANISM_INFO& info);
    TraceLines& Record(const DEVICE_STATUS& status);
    TraceLines& Record(const CK_MECHANISM_TYPE* mechanisms, CK_ULONG count);

private:
    std::ostream& Begin(const char* name);

    std::ostream& m_out;
    int m_width;
};

// The name of a return value.
std::string ckrToString(CK_RV rv);

// What both sides begin with: the program, the function and an arrow.
void BeginTrace(std::ostream& text, const char* function, const char* arrow);

// Makes the call, and writes both sides of it if the log is on when it begins: `in(lines)`, and
// `out(lines, rv)`.
template <typename In, typename Work, typename Out>
CK_RV Traced(const char* function, int width, In in, Work work, Out out) {
    const bool isTraced = IsLogging();
    const auto write = [&](const char* file, int line, const auto& describe) {
        std::ostringstream text;
        describe(text);
        g_pLoggerIASLog->vex_log_msg(VEX_LOG_INFO, VEX_LOG_PLACE "%s", file, line, function,
                                     text.str().c_str());
    };
    if (isTraced)
        write(__FILE_NAME__, __LINE__, [&](std::ostream& text) {
            BeginTrace(text, function, " -->");
            TraceLines lines(text, width);
            in(lines);
            text << ")";
        });
    const SCU::PerfCounter counter(isTraced);
    const CK_RV rv = work();
    if (isTraced)
        write(__FILE_NAME__, __LINE__, [&](std::ostream& text) {
            BeginTrace(text, function, " <--");
            TraceLines lines(text, width);
            out(lines, rv);
            text << ")\n(" << counter << " ms) rv = 0x" << std::hex << rv << std::dec << " ("
                 << ckrToString(rv) << ")\n";
        });
    return rv;
}

} // namespace TokenIAS
