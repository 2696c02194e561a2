// Writes the calls of the module to its log: what goes in, and what comes out.
#pragma once

#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"
#include "TokenIASVL/SRC/Errors/Log.h"
#include "TraceText/call_table.h"

#include <string>

namespace TokenIAS {

// Both sides of a call, without its secrets.
std::string EntryText(const TracedCall& call);
std::string ExitText(const TracedCall& call, const SCU::PerfCounter& time);

// Makes the call, and writes both sides of it if the log is on when it begins.
template <typename Work>
CK_RV Traced(TracedCall call, const Work& work) {
    const bool isTraced = IsLogging();
    const auto write = [&](int line, const std::string& text) {
        g_pLoggerIASLog->vex_log_msg(VEX_LOG_INFO, VEX_LOG_PLACE "%s", __FILE_NAME__, line,
                                     call.text.function, text.c_str());
    };
    if (isTraced)
        write(__LINE__, EntryText(call));
    const SCU::PerfCounter time(isTraced);
    call.rv = work();
    if (isTraced)
        write(__LINE__, ExitText(call, time));
    return call.rv;
}

// The length or count of a buffer or list is the argument behind it. What is shown "again" is shown
// at both times, and an "output" has its address at first.
namespace trace_form {

extern const TraceForm Hidden;
extern const TraceForm Number, NumberAgain, Handle, Bool, User, MechanismType, Label;
extern const TraceForm Address, AddressAgain; // also of secrets
extern const TraceForm NumberAt, HandleAt;    // behind a pointer; the call may change it
extern const TraceForm Data, Output, Mechanism, Template;
extern const TraceForm VersionOutput, SlotsOutput, CountOutput, SlotInfoOutput, SlotNameOutput,
    TokenInfoOutput, TokenNameOutput, DeviceStatusOutput, DeviceErrorOutput, MechanismsOutput,
    MechanismInfoOutput;
extern const TraceForm FoundObject, ObjectClass, Privacy, TemplateOutput;

} // namespace trace_form

} // namespace TokenIAS
