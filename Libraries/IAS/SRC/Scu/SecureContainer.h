// Secret bytes that wait in memory, enciphered.
#pragma once

#include "CoreLib/ByteVector.h"

namespace IASSCU {

// Throws VC::CardFrameworkException "An unknown error occurred." when the bytes can't be protected,
// which leaves the old ones, or not be recovered.
class CSecureContainer {
public:
    void put(const VC::ByteVector& bytes);
    VC::ByteVector get() const;
    bool empty() const { return m_protected.empty(); }
    void clear() { m_protected.free(); }

private:
    VC::ByteVector m_protected;
};

} // namespace IASSCU
