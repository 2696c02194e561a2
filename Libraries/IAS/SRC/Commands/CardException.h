// The failures that a card or a PIN pad reports.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/StatusWords.h"

namespace SCU {

// A card's status word other than 9000; callers decide by it. The message is "IsoException"
// wherever this library throws one.
class IsoException : public VC::CardFrameworkException {
public:
    IsoException(unsigned short sw, const char* message)
        : CardFrameworkException(message), m_sw(sw) {}
    explicit IsoException(const char* message) : IsoException(0, message) {}

    unsigned short sw12() const { return m_sw; }

private:
    unsigned short m_sw;
};

// The code with which the PC/SC service failed a PIN pad's operation.
class OsException : public VC::CardFrameworkException {
public:
    OsException(unsigned long code, const char* message)
        : CardFrameworkException(message), m_code(code) {}

    unsigned long osError() const { return m_code; }

private:
    unsigned long m_code;
};

} // namespace SCU
