// The texts with which the log shows the calls of the exported functions, without their secrets.
#pragma once

#include "TraceText/call_table.h"
#include "p11mux/base/logger.h"

#include <string>

// The values are those of the call's arguments, in their order, with pointers as numbers. The
// remark follows the arrow with which the text begins.
std::string EntryText(const CallText& text, const CK_ULONG* values);
std::string ExitText(const CallText& text, const CK_ULONG* values, CK_RV rv,
                     const std::string& remark = "");

// Traces one call: its start when it is made, its end with End. Of a run of C_WaitForSlotEvent
// calls that don't block, only the first and the one that finds an event are shown, unless the log
// takes critical lines. A text for which there is no memory is left out. Used with the CallLock
// held.
class CallTrace {
public:
    CallTrace(CLogger& tracer, const CallText& text, const CK_ULONG* values);
    void End(CK_RV rv);

private:
    void WriteEntry();
    void WriteExit(CK_RV rv, const std::string& remark);

    CLogger& m_tracer;
    const CallText& m_text;
    const CK_ULONG* m_values;
    bool m_isPoll;
    bool m_isShown;
};

// The length or count of a buffer or list is the argument behind it, if there is one.
namespace trace_form {

extern const TraceForm Session, Slot, Object, Number, Address;
extern const TraceForm NumberAt;      // behind a pointer; the call may change it
extern const TraceForm AddressOutput; // shown again at the end
extern const TraceForm Pin, PinLength, TokenLabel, Bool, UserType, SessionFlags, MechanismType;
extern const TraceForm Data, SecretData, Output, SecretOutput, RandomOutput;
extern const TraceForm Mechanism, LastMechanism, Template, TemplateOutput;
extern const TraceForm MechanismsOutput, ObjectsOutput;
extern const TraceForm InfoOutput, SlotInfoOutput, TokenInfoOutput, MechanismInfoOutput,
    SessionInfoOutput;
extern const TraceForm FunctionListOutput, InitializeArguments, FinalizeReserved;
extern const TraceForm WaitFlags, WaitSlot, WaitReserved;

} // namespace trace_form
