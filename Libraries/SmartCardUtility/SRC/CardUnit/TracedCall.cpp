#include "SmartCardUtility/SRC/CardUnit/TracedCall.h"

#include "SmartCardUtility/SRC/Readers/ApduTrace.h"
#include "SmartCardUtility/SRC/Runtime/CallTrace.h"

#include <iterator>
#include <sstream>

namespace SCU {

namespace {

template <typename T>
const T& As(const void* value) {
    return *static_cast<const T*>(value);
}

void WriteMasked(std::ostream& stream, int length) {
    stream << "\t= " << length << " ";
    for (int i = 0; i < length; ++i)
        stream << "** ";
}

void WriteMaskedResponse(std::ostream& stream, const ResponseApdu& response) {
    const VC::ByteVector& bytes = response.GetBytes();
    const int length = bytes.size() < 2 ? bytes.size() : response.GetDataLength();
    WriteMasked(stream, length);
    stream << VC::ByteVectorBase(length, bytes);
}

template <typename List>
void WriteList(std::ostream& stream, const char* kind, const List& list) {
    stream << " : {count = " << std::distance(list.begin(), list.end()) << "}";
    int position = 0;
    for (const auto& item : list)
        stream << "\n\t" << kind << " " << ++position << ": " << item;
}

} // namespace

void Traced::WriteIn(std::ostream& stream) const {
    stream << "\n\t" << m_label << " [in]";
    m_write(stream, m_value);
}

void Traced::WriteOut(std::ostream& stream) const {
    stream << "\t" << m_label << " [out]";
    m_write(stream, m_value);
    stream << "\n";
}

void Traced::Show(std::ostream& stream, const std::string& value) {
    stream << "\t= " << VC::VisibleText(value);
}

void Traced::Show(std::ostream& stream, const VC::ByteVector& value) {
    if (SecretExchange::IsGoingOn())
        WriteMasked(stream, value.size());
    else
        stream << "\t= " << value;
}

void Traced::Show(std::ostream& stream, const ResponseApdu& value) {
    if (SecretExchange::IsGoingOn())
        WriteMaskedResponse(stream, value);
    else
        stream << "\t= " << value.ToString();
}

void Traced::Show(std::ostream& stream, const PCSCWrapper::PCSCStatus& value) {
    stream << ":\n" << value.StatusToString();
}

void Traced::Show(std::ostream& stream, const StringList& value) {
    WriteList(stream, "smart card", value);
}

void Traced::Show(std::ostream& stream, const std::list<AID>& value) {
    WriteList(stream, "aid", value);
}

Traced Traced::UpperBool(const char* label, const bool& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                stream << ": " << (As<bool>(v) ? "TRUE" : "FALSE");
            }};
}

Traced Traced::TextToNul(const char* label, const std::string& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                stream << " = " << VC::VisibleText(As<std::string>(v).c_str());
            }};
}

Traced Traced::ReaderState(const char* label, const PCSCWrapper::PCSCStatus& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                stream << ":\n" << As<PCSCWrapper::PCSCStatus>(v).StateToString();
            }};
}

Traced Traced::Secret(const char* label, const VC::ByteVector& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                WriteMasked(stream, As<VC::ByteVector>(v).size());
            }};
}

Traced Traced::SecretResponse(const char* label, const ResponseApdu& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                WriteMaskedResponse(stream, As<ResponseApdu>(v));
            }};
}

Traced Traced::Hidden(const char* label) {
    return {label, nullptr, [](std::ostream& stream, const void*) { stream << "\t= XX XX ..."; }};
}

Traced Traced::Command(const char* label, const CommandApdu& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                stream << "\t= " << ApduTrace::Command(As<CommandApdu>(v).GetBytes());
            }};
}

Traced Traced::Response(const char* label, const Exchange& value) {
    return {label, &value, [](std::ostream& stream, const void* v) {
                ApduTrace trace;
                trace.Next(As<Exchange>(v).command.GetBytes());
                stream << "\t= " << trace.Response(As<Exchange>(v).response.GetBytes());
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
    Write(level, operation, text.str());
    m_time.Reinit();
}

void TracedCall::End(Values out) const {
    if (!Logger::Traces(m_level))
        return;
    std::ostringstream text;
    for (const Traced& value : out)
        value.WriteOut(text);
    text << CallEnd(m_time);
    Write(m_level, m_operation, text.str());
}

void TracedCall::Write(Logger::Level level, const char* operation, const std::string& text) {
    if (Logger::Traces(level))
        Logger::Trace(level, __FILE_NAME__, __LINE__, operation, text);
}

} // namespace SCU
