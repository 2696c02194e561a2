// A key that doesn't stand in memory as it is.
#pragma once

#include "CoreLib/ByteVector.h"

namespace IASSCU {

class CMaskedKey {
public:
    // Up to 32 bytes. Throws VC::CardFrameworkException "An unknown error occurred." when the
    // system has no random bytes to hide it with; the old key stays then.
    void Set(const VC::ByteVector& key);
    // The key, for as short a time as possible; empty before it is set.
    VC::ByteVector Get() const;
    int Size() const { return m_size; }

private:
    int m_size = 0;
    VC::ByteVector m_buffer;
};

} // namespace IASSCU
