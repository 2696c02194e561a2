// Failures on their way to a program: as PKCS#11 return values.
#pragma once

#include "CoreLib/CardFrameworkException.h"

#include <p11-kit/pkcs11.h>

namespace TokenIAS {

// Programs of this system know it by this number, whatever later standards say.
constexpr CK_RV kPinTooWeak = 0x1B8;

// What the module itself finds wrong. Making one also writes it to the module's log, with the place
// in the code that threw it, which the last arguments give by themselves.
class CkException : public VC::CardFrameworkException {
public:
    explicit CkException(CK_RV rv, const char* file = __builtin_FILE(), int line = __builtin_LINE(),
                         const char* function = __builtin_FUNCTION()) noexcept;

    CK_RV rv() const { return m_rv; }

    // The return value for a failure of the module, the card, the reader or the system; never
    // throws. For all but the first kind `deviceError`, unless null, gets the code that
    // TOK_GetDeviceError reports.
    static CK_RV asCkError(const VC::CardFrameworkException& failure,
                           CK_ULONG* deviceError) noexcept;

private:
    CK_RV m_rv;
};

// Throws a CkException unless the condition holds.
inline void Check(bool condition, CK_RV otherwise, const char* file = __builtin_FILE(),
                  int line = __builtin_LINE(), const char* function = __builtin_FUNCTION()) {
    if (!condition)
        throw CkException(otherwise, file, line, function);
}

} // namespace TokenIAS
