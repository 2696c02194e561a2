// Traces the calls of a card unit: what each is given and gives, and how long it takes.
#pragma once

#include "SmartCardUtility/SRC/Readers/PCSCWrapper.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"
#include "SmartCardUtility/SRC/Values/AID.h"
#include "SmartCardUtility/SRC/Values/Apdu.h"
#include "SmartCardUtility/SRC/Values/StringList.h"

#include <initializer_list>
#include <iosfwd>
#include <list>
#include <ostream>
#include <string>

namespace SCU {

// A value with its name, as a trace shows it. It refers to the value, which is read only when the
// trace is really written.
class Traced {
public:
    using Write = void (*)(std::ostream& stream, const void* value);

    Traced(const char* label, const void* value, Write write, const char* separator = "\t= ")
        : m_label(label), m_value(value), m_write(write), m_separator(separator) {}

    void WriteIn(std::ostream& stream) const;
    void WriteOut(std::ostream& stream) const;

    template <typename T>
    static Traced Hex(const char* label, const T& value) {
        return {label, &value, [](std::ostream& stream, const void* v) {
                    stream << "0x" << std::hex
                           << static_cast<unsigned long>(*static_cast<const T*>(v)) << std::dec;
                }};
    }
    // Numbers in decimal, texts, and bytes as their digits.
    template <typename T>
    static Traced Value(const char* label, const T& value, const char* separator = "\t= ") {
        return {label, &value,
                [](std::ostream& stream, const void* v) { stream << *static_cast<const T*>(v); },
                separator};
    }
    static Traced Bool(const char* label, const bool& value);      // "true"
    static Traced UpperBool(const char* label, const bool& value); // "TRUE"
    static Traced TextToNul(const char* label, const std::string& value);
    static Traced Status(const char* label, const PCSCWrapper::PCSCStatus& value);
    static Traced State(const char* label, const PCSCWrapper::PCSCStatus& value);
    static Traced List(const char* label, const StringList& value);
    static Traced List(const char* label, const std::list<AID>& value);

    // Only the length of a secret: "4 ** ** ** ** ".
    static Traced Secret(const char* label, const VC::ByteVector& value);
    static Traced SecretAnswer(const char* label, const ResponseApdu& value);
    // Not even the length.
    static Traced Hidden(const char* label);

    static Traced Response(const ResponseApdu& value, const char* label = "response");
    // Shows nothing of an answer with secrets; the command tells whether it has some. Nor of the
    // secrets in the command itself.
    struct Exchange {
        const CommandApdu& command;
        const ResponseApdu& response;
    };
    static Traced Command(const char* label, const CommandApdu& value);
    static Traced Answer(const char* label, const Exchange& value);

private:
    const char* m_label;
    const void* m_value;
    Write m_write;
    const char* m_separator;
};

// From the construction to End. A call that throws has no end in the trace.
class TracedCall {
public:
    using Values = std::initializer_list<Traced>;

    TracedCall(Logger::Level level, const char* operation, const void* object, Values in);

    void Error(const char* text) const;
    void End(Values out) const;

private:
    void Write(Logger::Level level, const std::string& text) const;

    const Logger::Level m_level;
    const char* const m_operation;
    const PerfCounter m_time{true};
};

} // namespace SCU
