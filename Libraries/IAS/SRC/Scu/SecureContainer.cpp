/*
 * Keeps bytes in the form that SYS_Secure_Memory makes of them and turns them back on request.
 * Both ways share one function that differs by mode only. Empty content skips the system call and
 * is stored as no bytes.
 */
#include "IAS/SRC/Scu/SecureContainer.h"

#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/crypto_openssl.h"

namespace IASSCU {

namespace {

enum Mode : int { kRecover = 0, kProtect = 1 };

// Calls twice: without an output buffer to learn the length, then with one of that size.
VC::ByteVector Converted(const VC::ByteVector& bytes, Mode mode) {
    const auto size = static_cast<std::uint32_t>(bytes.size());
    std::uint32_t length = 0;
    if (SYS_Secure_Memory(bytes.begin(), size, nullptr, &length, mode) != 0)
        throw VC::CardFrameworkException(VC::ExcFail);
    VC::ByteVector result = VC::ByteVector::Zeros(static_cast<int>(length));
    if (SYS_Secure_Memory(bytes.begin(), size, result.begin(), &length, mode) != 0)
        throw VC::CardFrameworkException(VC::ExcFail);
    return result;
}

} // namespace

void CSecureContainer::put(const VC::ByteVector& bytes) {
    m_protected = bytes.empty() ? VC::ByteVector() : Converted(bytes, kProtect);
}

VC::ByteVector CSecureContainer::get() const {
    return empty() ? VC::ByteVector() : Converted(m_protected, kRecover);
}

} // namespace IASSCU
