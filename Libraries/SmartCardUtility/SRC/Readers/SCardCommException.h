// The exceptions of failed PC/SC calls.
#pragma once

#include "CoreLib/CardFrameworkException.h"

#include <string>

namespace SCU {

// Carries the code that the call returned. Codes are 64-bit numbers, as in PC/SC's LONG: 0x80100068
// is positive.
class SCardCommException : public VC::CardFrameworkException {
public:
    enum FRAMEWORK_ID { FrameworkNone = 0, FrameworkPCSC = 1 };

    // The message is "<name>. Error code = 0x80100068".
    SCardCommException(FRAMEWORK_ID id, long code, const char* name);
    // The message is "SCardCommException with error code = 0x80100068".
    explicit SCardCommException(long code);

    long GetReturnCode() const { return m_code; }
    FRAMEWORK_ID GetFrameworkId() const { return m_id; }

protected:
    long m_code;

private:
    SCardCommException(const std::string& message, long code, FRAMEWORK_ID id);

    FRAMEWORK_ID m_id;
};

class PCSCException : public SCardCommException {
public:
    explicit PCSCException(long code) : PCSCException(code, "PCSCException") {}

    long GetResponseCode() const { return m_code; }
    void SetResponseCode(unsigned long code) { m_code = static_cast<long>(code); }

protected:
    PCSCException(long code, const char* name) : SCardCommException(FrameworkPCSC, code, name) {}
};

// The card was reset or lost its power, or the service stopped: the connection must be made anew.
class PCSCResetException : public PCSCException {
public:
    explicit PCSCResetException(long code) : PCSCException(code, "PCSCResetException") {}
};

// Throws the exception that belongs to the code of a PC/SC call, unless that is 0.
void ThrowIfFailed(long code);

} // namespace SCU
