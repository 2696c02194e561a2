// Writes the calls of the module to its log: what goes in, what comes out, and how long it took.
#pragma once

#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"
#include "TraceText/call_table.h"

// One side of a call. Only while the log is on, and in a turn of the module. A text for which there
// is no memory is left out.
void WriteEntry(const TracedCall& call) noexcept;
void WriteExit(const TracedCall& call, const SCU::PerfCounter& time) noexcept;

// Makes the call, with both sides around it. What it throws passes, and leaves out the second one.
template <typename Work>
CK_RV TraceCall(TracedCall call, const Work& work) {
    if (!IsLogging())
        return work();
    WriteEntry(call);
    const SCU::PerfCounter time(true);
    call.rv = work();
    WriteExit(call, time);
    return call.rv;
}

// The length or count of a buffer or list is the argument behind it. What is shown "again" is shown
// at both times, and an "output" has its address at first.
namespace trace_form {

extern const TraceForm Number, NumberAgain, Bool, BoolAgain, Handle, User, MechanismType, Pin;
extern const TraceForm NumberAt, HandleAt; // behind a pointer; the call may change it
extern const TraceForm Mechanism, Template;
extern const TraceForm Data, SecretData, Output, SecretOutput;

extern const TraceForm VersionOutput, SlotsOutput, CountOutput, SlotInfoOutput, SlotNameOutput,
    TokenInfoOutput, TokenNameOutput, DeviceStatusOutput, DeviceErrorOutput, MechanismsOutput,
    MechanismCountOutput, MechanismInfoOutput;
extern const TraceForm ErrorCode, ErrorTextOutput, ErrorLengthOutput;
extern const TraceForm ParameterLength, Parameter, ParameterOutput; // the length stands before
extern const TraceForm SoPin, Label;
extern const TraceForm ObjectClass, Privacy, ListedAttributes, ReadAttributes, AttributeCount;
extern const TraceForm RecoveredData, RecoveredLength, EncryptedData, EncryptedOutput, Seed,
    RandomOutput;

} // namespace trace_form
