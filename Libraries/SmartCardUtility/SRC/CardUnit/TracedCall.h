// Traces the calls of a card unit: what each is given and gives, and how long it takes.
#pragma once

#include "SmartCardUtility/SRC/Readers/PCSCWrapper.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"
#include "SmartCardUtility/SRC/Values/AID.h"
#include "SmartCardUtility/SRC/Values/Apdu.h"
#include "SmartCardUtility/SRC/Values/StringList.h"

#include <initializer_list>
#include <list>
#include <ostream>
#include <string>
#include <type_traits>

namespace SCU {

// A value with its name, as a trace shows it: bytes of a SecretExchange as secrets. It refers to
// the value, which is read only when the trace is really written.
class Traced {
public:
    // Numbers in hexadecimal, truth values as words, texts in one line, and bytes as their digits.
    template <typename T>
    Traced(const char* label, const T& value)
        : Traced(label, &value, [](std::ostream& stream, const void* v) {
              Show(stream, *static_cast<const T*>(v));
          }) {}
    template <typename T>
    Traced(const char* label, const T&& value) = delete; // would be gone

    template <typename T>
    static Traced Decimal(const char* label, const T& value) {
        return {label, &value, [](std::ostream& stream, const void* v) {
                    stream << "\t= " << *static_cast<const T*>(v);
                }};
    }
    // What an operation answers: the same, but numbers in decimal.
    template <typename T>
    static Traced Answer(const char* label, const T& value) {
        if constexpr (std::is_integral_v<T> && !std::is_same_v<T, bool>)
            return Decimal(label, value);
        else
            return {label, value};
    }
    static Traced UpperBool(const char* label, const bool& value); // "TRUE"
    static Traced TextToNul(const char* label, const std::string& value);
    // The state of a reader instead of that of a card.
    static Traced ReaderState(const char* label, const PCSCWrapper::PCSCStatus& value);

    // Only the length of a secret: "4 ** ** ** ** ".
    static Traced Secret(const char* label, const VC::ByteVector& value);
    static Traced SecretResponse(const char* label, const ResponseApdu& value); // and the status
    // Not even the length.
    static Traced Hidden(const char* label);

    // Any command and its response, without the secrets that such commands have.
    struct Exchange {
        const CommandApdu& command;
        const ResponseApdu& response;
    };
    static Traced Command(const char* label, const CommandApdu& value);
    static Traced Response(const char* label, const Exchange& value);

    void WriteIn(std::ostream& stream) const;
    void WriteOut(std::ostream& stream) const;

private:
    // Writes what stands behind the name.
    using Write = void (*)(std::ostream& stream, const void* value);

    Traced(const char* label, const void* value, Write write)
        : m_label(label), m_value(value), m_write(write) {}

    template <typename T>
    static void Show(std::ostream& stream, const T& value) {
        if constexpr (std::is_enum_v<T> || (std::is_integral_v<T> && !std::is_same_v<T, bool>))
            stream << "\t= 0x" << std::hex << static_cast<unsigned long>(value) << std::dec;
        else
            stream << "\t= " << std::boolalpha << value << std::noboolalpha;
    }
    static void Show(std::ostream& stream, const std::string& value);
    static void Show(std::ostream& stream, const VC::ByteVector& value);
    static void Show(std::ostream& stream, const ResponseApdu& value);
    static void Show(std::ostream& stream, const PCSCWrapper::PCSCStatus& value);
    static void Show(std::ostream& stream, const StringList& value);
    static void Show(std::ostream& stream, const std::list<AID>& value);

    const char* m_label;
    const void* m_value;
    Write m_write;
};

// From the construction to End. A call that throws has no end in the trace.
class TracedCall {
public:
    using Values = std::initializer_list<Traced>;

    // A static operation has no object.
    TracedCall(Logger::Level level, const char* operation, const void* object, Values in);

    void Error(const char* text) const { Write(Logger::LEVEL_ERROR, m_operation, text); }
    void End(Values out) const;

    // A message in between.
    static void Write(Logger::Level level, const char* operation, const std::string& text);

private:
    const Logger::Level m_level;
    const char* const m_operation;
    PerfCounter m_time{true};
};

} // namespace SCU
