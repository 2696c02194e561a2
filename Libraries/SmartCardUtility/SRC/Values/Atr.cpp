#include "SmartCardUtility/SRC/Values/Atr.h"

namespace SCU {

VC::ByteVector Atr::GetHistoricalBytes() const {
    // T0 and each TD tell in their high half which of TA, TB, TC and the next TD follow.
    constexpr int kT0 = 1;
    int pos = kT0;
    for (bool more = true; more;) {
        if (pos >= m_bytes.size())
            return VC::ByteVector();
        const unsigned char present = m_bytes[pos];
        for (const int bit : {0x10, 0x20, 0x40, 0x80})
            pos += (present & bit) != 0;
        more = (present & 0x80) != 0;
    }
    return m_bytes.substr(pos + 1, m_bytes[kT0] & 0x0F);
}

} // namespace SCU
