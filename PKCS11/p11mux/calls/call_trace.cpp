#include "p11mux/calls/call_trace.h"

#include "Platform/IVexLogger.h"
#include "Platform/format_text.h"
#include "p11mux/objects/objtable.h"

#include <exception>
#include <iterator>
#include <string_view>
#include <vector>

using VC::FormatText;

namespace {

// Longer texts would flood the log.
constexpr std::size_t kLongestText = 6999;

// ---- Forms ----

std::string Line(const TracedValue& value, std::string_view text) {
    return (value.label + std::string(text)).append(",\n");
}

std::string AddressOf(const TracedValue& value) {
    return FormatText("%p", value.Behind<void>());
}

std::string Contents(const TracedValue& value, std::string_view text) {
    return Line(value, AddressOf(value).append(" (").append(text).append(")"));
}

std::string Block(const TracedValue& value, const std::string& text) {
    return value.label + AddressOf(value) + ",\n" + text + "\n";
}

std::string Index(const TracedValue& value, long index) {
    return Line(value, FormatText("%ld (%ld)", value.Number(), index));
}

std::string ShowSession(const TracedValue& value) {
    return Index(value, (value.Number() - 0x10) >> 4 & 0xFFF);
}

std::string ShowSlot(const TracedValue& value) {
    return Index(value, static_cast<long>(value.Number() & 0xF) - 1);
}

std::string ShowObject(const TracedValue& value) {
    constexpr CK_ULONG first = 0x10000;
    // Those who read the log know what is no object by the largest number.
    const CK_ULONG bits = value.Number() < first ? 0x7FFF : 0x3FF;
    return Index(value, (value.Number() - first) >> 16 & bits);
}

std::string ShowNumber(const TracedValue& value) {
    return Line(value, FormatText("%ld", value.Number()));
}

std::string ShowAddress(const TracedValue& value) {
    return Line(value, AddressOf(value));
}

std::string ShowNumberAt(const TracedValue& value) {
    const auto* const number = value.Behind<CK_ULONG>();
    return Contents(value, number != nullptr ? FormatText("%ld", *number) : "NULL_PTR");
}

std::string ShowPin(const TracedValue& value) {
    return Line(value, "********");
}

std::string ShowPinLength(const TracedValue& value) {
    return Line(value, "**");
}

std::string ShowTokenLabel(const TracedValue& value) {
    return Line(value, "'" + TraceText::get_text(value.Behind<char>(), 32) + "'");
}

std::string ShowBool(const TracedValue& value) {
    return Line(value, TraceText::get_bool(static_cast<CK_BBOOL>(value.Number())));
}

std::string ShowUserType(const TracedValue& value) {
    return Line(value, TraceText::get_user_type(value.Number()));
}

std::string ShowSessionFlags(const TracedValue& value) {
    return Line(value, TraceText::get_session_flags(value.Number()));
}

std::string ShowEventFlags(const TracedValue& value) {
    return Line(value, TraceText::get_event_flags(value.Number()));
}

std::string ShowMechanismType(const TracedValue& value) {
    return Line(value, TraceText::get_mechanism_list(value.values, 1));
}

std::string ShowData(const TracedValue& value) {
    return Contents(value, TraceText::get_value(value.Behind<void>(), value.values[1]));
}

std::string ShowSecret(const TracedValue& value) {
    return Contents(value, TraceText::get_secret_value(value.Behind<void>()));
}

// What a failed call leaves behind the pointers says nothing about the buffer.
CK_ULONG OutputLength(const TracedValue& value) {
    const auto* const length = value.Behind<CK_ULONG>(1);
    return value.rv == CKR_OK && length != nullptr ? *length : 0;
}

std::string ShowOutput(const TracedValue& value) {
    return Contents(value, TraceText::get_value(value.Behind<void>(), OutputLength(value)));
}

std::string ShowRandomOutput(const TracedValue& value) {
    return ShowSecret(value).erase(0, 2);
}

std::string ShowMechanisms(const TracedValue& value) {
    return Contents(value, TraceText::get_mechanism_list(value.Behind<CK_MECHANISM_TYPE>(),
                                                         OutputLength(value)));
}

std::string ShowFirstObject(const TracedValue& value) {
    return value.values[1] != 0 ? ShowNumberAt(value) : Contents(value, "");
}

std::string ShowObjects(const TracedValue& value) {
    const auto* const objects = value.Behind<CK_OBJECT_HANDLE>();
    const auto* const count = value.Behind<CK_ULONG>(2);
    if (value.rv != CKR_OK || objects == nullptr || count == nullptr)
        return ShowFirstObject(value);
    return Contents(value, TraceText::get_object_list(objects, *count));
}

std::string ShowMechanism(const TracedValue& value) {
    return Block(value, TraceText::get_mechanism(value.Behind<CK_MECHANISM>()));
}

std::string ShowLastMechanism(const TracedValue& value) {
    return value.label + AddressOf(value) + "\n" +
           TraceText::get_mechanism(value.Behind<CK_MECHANISM>()) + "\n";
}

std::string ShowTemplate(const TracedValue& value) {
    return Block(value, TraceText::get_template(value.Behind<CK_ATTRIBUTE>(), value.values[1],
                                                value.isPrivate));
}

// For buffers that the call hasn't filled.
std::string TypesAndLengths(const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    if (count > 1000) // that is no template
        return {};
    std::vector<CK_ATTRIBUTE> shown(attributes, attributes + count);
    for (CK_ATTRIBUTE& attribute : shown)
        attribute.pValue = nullptr;
    return TraceText::get_template(shown.data(), shown.size());
}

std::string ShowOutputTemplate(const TracedValue& value, bool isFilled) {
    const auto* const attributes = value.Behind<CK_ATTRIBUTE>();
    const CK_ULONG count = value.values[1];
    if (attributes == nullptr)
        return value.label + AddressOf(value) + " (NULL_PTR)";
    return value.label + AddressOf(value) + ",\n" +
           (isFilled ? TraceText::get_template(attributes, count, value.isPrivate)
                     : TypesAndLengths(attributes, count));
}

std::string ShowEmptyTemplate(const TracedValue& value) {
    return ShowOutputTemplate(value, false) + " \n";
}

std::string ShowFilledTemplate(const TracedValue& value) {
    return ShowOutputTemplate(value, value.rv == CKR_OK) + "\n";
}

template <typename Record, std::string (*render)(const Record*)>
std::string ShowRecord(const TracedValue& value) {
    const Record* const record = value.rv == CKR_OK ? value.Behind<Record>() : nullptr;
    return value.label + AddressOf(value) + "\n" + render(record) + "\n";
}

// ---- Forms of single functions, whose lines end or begin otherwise ----

std::string ShowLastAddress(const TracedValue& value) {
    return value.label + AddressOf(value) + "\n   ";
}

std::string ShowNoOutput(const TracedValue&) {
    return "   NO OUTPUT\n   ";
}

std::string ShowInfo(const TracedValue& value) {
    const CK_INFO* const info = value.rv == CKR_OK ? value.Behind<CK_INFO>() : nullptr;
    return ShowLastAddress(value) + TraceText::get_info(info) + "\n   ";
}

std::string ShowInitializeArguments(const TracedValue& value) {
    return value.label + AddressOf(value) + " [" +
           TraceText::get_initialize_args(value.Behind<CK_C_INITIALIZE_ARGS>()) + "]\n   ";
}

std::string ShowFunctionList(const TracedValue& value) {
    return value.Number() != 0 ? ShowLastAddress(value) : value.label + "NULL_PTR\n   ";
}

std::string ShowFunctionListOutput(const TracedValue& value) {
    return ShowFunctionList(value).erase(0, value.Number() != 0 ? 0 : 1);
}

std::string ShowWaitReserved(const TracedValue& value) {
    return value.label + AddressOf(value) + " \n";
}

// ---- Whole texts ----

bool IsAboutPrivateData(const CallText& call, const CK_ULONG* values) {
    for (std::size_t i = 0; i < std::size(call.arguments); ++i)
        if (call.arguments[i].form == &trace_form::Object && CObjectTable::IsPrivateData(values[i]))
            return true;
    return false;
}

std::string Compose(const std::string& start, TraceForm::Lines TraceForm::*time,
                    const CallText& call, const CK_ULONG* values, CK_RV rv) {
    const bool isPrivate = IsAboutPrivateData(call, values);
    const std::string lines = ArgumentLines({call, values, rv, isPrivate}, time, "   ");
    std::string text = start + "\n" + (lines.empty() ? "   NO OUTPUT\n" : lines);
    if (text.compare(text.size() - 2, 2, ",\n") == 0)
        text.erase(text.size() - 2, 1);
    return text.substr(0, kLongestText);
}

// How C_WaitForSlotEvent was polled; guarded by the CallLock.
bool g_isRunStarting = true;
long g_polls = 0;

} // namespace

namespace trace_form {

const TraceForm Session{ShowSession, nullptr};
const TraceForm Slot{ShowSlot, nullptr};
const TraceForm Object{ShowObject, nullptr};
const TraceForm Number{ShowNumber, nullptr};
const TraceForm NumberAt{ShowNumberAt, ShowNumberAt};
const TraceForm Address{ShowAddress, nullptr};
const TraceForm AddressOutput{ShowAddress, ShowAddress};
const TraceForm Pin{ShowPin, nullptr};
const TraceForm PinLength{ShowPinLength, nullptr};
const TraceForm TokenLabel{ShowTokenLabel, nullptr};
const TraceForm Bool{ShowBool, nullptr};
const TraceForm UserType{ShowUserType, nullptr};
const TraceForm SessionFlags{ShowSessionFlags, nullptr};
const TraceForm MechanismType{ShowMechanismType, nullptr};

const TraceForm Data{ShowData, nullptr};
const TraceForm SecretData{ShowSecret, nullptr};
const TraceForm Output{ShowAddress, ShowOutput};
const TraceForm SecretOutput{ShowAddress, ShowSecret};
const TraceForm RandomOutput{ShowAddress, ShowRandomOutput};

const TraceForm Mechanism{ShowMechanism, nullptr};
const TraceForm LastMechanism{ShowLastMechanism, nullptr};
const TraceForm Template{ShowTemplate, nullptr};
const TraceForm TemplateOutput{ShowEmptyTemplate, ShowFilledTemplate};

const TraceForm MechanismsOutput{ShowAddress, ShowMechanisms};
const TraceForm ObjectsOutput{ShowFirstObject, ShowObjects};
const TraceForm InfoOutput{ShowLastAddress, ShowInfo};
const TraceForm SlotInfoOutput{ShowAddress, ShowRecord<CK_SLOT_INFO, TraceText::get_slot_info>};
const TraceForm TokenInfoOutput{ShowAddress, ShowRecord<CK_TOKEN_INFO, TraceText::get_token_info>};
const TraceForm MechanismInfoOutput{ShowAddress,
                                    ShowRecord<CK_MECHANISM_INFO, TraceText::get_mechanism_info>};
const TraceForm SessionInfoOutput{ShowAddress,
                                  ShowRecord<CK_SESSION_INFO, TraceText::get_session_info>};

const TraceForm FunctionListOutput{ShowFunctionList, ShowFunctionListOutput};
const TraceForm InitializeArguments{ShowInitializeArguments, ShowNoOutput};
const TraceForm FinalizeReserved{ShowLastAddress, ShowNoOutput};
const TraceForm WaitFlags{ShowEventFlags, ShowEventFlags};
const TraceForm WaitSlot{ShowAddress, ShowNumberAt};
const TraceForm WaitReserved{ShowWaitReserved, nullptr};

} // namespace trace_form

std::string EntryText(const CallText& text, const CK_ULONG* values) {
    return Compose("-->", &TraceForm::entry, text, values, CKR_OK);
}

std::string ExitText(const CallText& text, const CK_ULONG* values, CK_RV rv,
                     const std::string& remark) {
    return Compose("<--" + remark, &TraceForm::exit, text, values, rv);
}

CallTrace::CallTrace(CLogger& tracer, const CallText& text, const CK_ULONG* values)
    : m_tracer(tracer), m_text(text), m_values(values),
      m_isPoll(text.arguments[0].form == &trace_form::WaitFlags &&
               (values[0] & CKF_DONT_BLOCK) != 0 && !tracer.IsLoggerPriority(VEX_LOG_CRITICAL)),
      m_isShown(!m_isPoll || g_isRunStarting) {
    if (m_isPoll)
        ++g_polls;
    if (m_isShown)
        WriteEntry();
}

void CallTrace::End(CK_RV rv) {
    if (!m_isPoll) {
        WriteExit(rv, "");
    } else if (m_isShown) {
        WriteExit(rv, " (Initial call)");
        g_isRunStarting = false;
    } else if (rv == CKR_OK) {
        WriteEntry();
        WriteExit(rv, " (Call #" + std::to_string(g_polls) + ")");
        g_polls = 0;
        g_isRunStarting = true;
    }
}

void CallTrace::WriteEntry() try {
    m_tracer.add_track(m_text.function, CKR_OK, EntryText(m_text, m_values));
} catch (const std::exception&) {
}

void CallTrace::WriteExit(CK_RV rv, const std::string& remark) try {
    m_tracer.add_track(nullptr, rv, ExitText(m_text, m_values, rv, remark));
} catch (const std::exception&) {
}
