#include "SmartCardUtility/SRC/CardUnit/TracedCall.h"

#include "SmartCardUtility/SRC/Readers/ApduTrace.h"
#include "SmartCardUtility/SRC/Runtime/CallTrace.h"

#include <sstream>

namespace SCU {

namespace {

template <typename T>
const T& As(const void* value) {
    return *static_cast<const T*>(value);
}

void WriteMasked(std::ostream& stream, const VC::ByteVectorBase& secret) {
    stream << secret.size() << " ";
    for (int i = 0; i < secret.size(); ++i)
        stream << "** ";
}

template <typename List>
void WriteList(std::ostream& stream, const char* kind, std::size_t count, const List& list) {
    stream << "{count = " << count << "}";
    int position = 0;
    for (const auto& item : list)
        stream << "\n\t" << kind << " " << ++position << ": " << item;
}

} // namespace

void Traced::WriteIn(std::ostream& stream) const {
    stream << "\n\t" << m_label << " [in]" << m_separator;
    m_write(stream, m_value);
}

void Traced::WriteOut(std::ostream& stream) const {
    stream << "\t" << m_label << " [out]" << m_separator;
    m_write(stream, m_value);
    stream << "\n";
}

Traced Traced::Bool(const char* label, const bool& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                stream << (As<bool>(v) ? "true" : "false");
            }};
}

Traced Traced::UpperBool(const char* label, const bool& value) {
    return {label, &value,
            [](std::ostream& stream, const void* v) { stream << (As<bool>(v) ? "TRUE" : "FALSE"); },
            ": "};
}

Traced Traced::TextToNul(const char* label, const std::string& value) {
    return {label, &value,
            [](std::ostream& stream, const void* v) { stream << As<std::string>(v).c_str(); },
            " = "};
}

Traced Traced::Status(const char* label, const PCSCWrapper::PCSCStatus& value) {
    return {label, &value,
            [](std::ostream& stream, const void* v) {
                stream << As<PCSCWrapper::PCSCStatus>(v).StatusToString();
            },
            ":\n"};
}

Traced Traced::State(const char* label, const PCSCWrapper::PCSCStatus& value) {
    return {label, &value,
            [](std::ostream& stream, const void* v) {
                stream << As<PCSCWrapper::PCSCStatus>(v).StateToString();
            },
            ":\n"};
}

Traced Traced::List(const char* label, const StringList& value) {
    return {label, &value,
            [](std::ostream& stream, const void* v) {
                const auto& names = As<StringList>(v);
                WriteList(stream, "smart card", static_cast<std::size_t>(names.GetCount()), names);
            },
            " : "};
}

Traced Traced::List(const char* label, const std::list<AID>& value) {
    return {label, &value,
            [](std::ostream& stream, const void* v) {
                const auto& aids = As<std::list<AID>>(v);
                WriteList(stream, "aid", aids.size(), aids);
            },
            " : "};
}

Traced Traced::Secret(const char* label, const VC::ByteVector& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                WriteMasked(stream, As<VC::ByteVector>(v));
            }};
}

Traced Traced::SecretAnswer(const char* label, const ResponseApdu& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                const VC::ByteVector& bytes = As<ResponseApdu>(v).GetBytes();
                const int length =
                    bytes.size() < 2 ? bytes.size() : As<ResponseApdu>(v).GetDataLength();
                WriteMasked(stream, VC::ByteVectorBase(bytes.begin(), length));
                stream << VC::ByteVectorBase(length, bytes);
            }};
}

Traced Traced::Hidden(const char* label) {
    return {label, nullptr, [](std::ostream& stream, const void*) { stream << "XX XX ..."; }};
}

Traced Traced::Response(const ResponseApdu& value, const char* label) {
    return {label, &value,
            [](std::ostream& stream, const void* v) { stream << As<ResponseApdu>(v).ToString(); }};
}

Traced Traced::Command(const char* label, const CommandApdu& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                stream << ApduTrace::Command(As<CommandApdu>(v).GetBytes());
            }};
}

Traced Traced::Answer(const char* label, const Exchange& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                ApduTrace trace;
                trace.Next(As<Exchange>(v).command.GetBytes());
                stream << trace.Response(As<Exchange>(v).response.GetBytes());
            }};
}

TracedCall::TracedCall(Logger::Level level, const char* operation, const void* object, Values in)
    : m_level(level), m_operation(operation) {
    if (!Logger::Traces(level))
        return;
    std::ostringstream text;
    text << CallStart(operation, object);
    for (const Traced& value : in)
        value.WriteIn(text);
    Write(level, text.str());
}

void TracedCall::Write(Logger::Level level, const std::string& text) const {
    Logger::Trace(level, __FILE_NAME__, __LINE__, m_operation, text);
}

void TracedCall::Error(const char* text) const {
    if (Logger::Traces(Logger::LEVEL_ERROR))
        Write(Logger::LEVEL_ERROR, text);
}

void TracedCall::End(Values out) const {
    if (!Logger::Traces(m_level))
        return;
    std::ostringstream text;
    for (const Traced& value : out)
        value.WriteOut(text);
    text << CallEnd(m_time);
    Write(m_level, text.str());
}

} // namespace SCU
