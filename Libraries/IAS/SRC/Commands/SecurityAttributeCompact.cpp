/*
 * Converts between the compact bytes and a map from access-mode bit to condition byte. Reading
 * walks the bits from 40 down to 01, and the map is sorted the same way, so writing gives the
 * conditions back in their order. Bytes 43 AA BB CC become 40 with AA, 02 with BB and 01 with CC.
 */
#include "IAS/SRC/Commands/SecurityAttributeCompact.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

namespace {

constexpr int kProprietary = 0x80;
constexpr int kHighestBit = 0x40;

} // namespace

CSecurityAttributeCompact& CSecurityAttributeCompact::operator=(const VC::ByteVectorBase& bytes) {
    if (bytes.empty())
        throw VC::CardFrameworkException(VC::ExcIllegalParameter);
    // Filled apart and moved over at the end, so a throw halfway leaves this object untouched.
    CSecurityAttributeCompact read;
    read.m_isProprietary = (bytes[0] & kProprietary) != 0;
    int next = 1;
    for (int bit = kHighestBit; bit != 0; bit >>= 1) {
        if ((bytes[0] & bit) == 0)
            continue;
        if (next == bytes.size())
            throw VC::CardFrameworkException(VC::ExcIllegalParameter);
        read.m_conditions[bit] = bytes[next++];
    }
    *this = std::move(read);
    return *this;
}

CSecurityAttributeCompact::operator VC::ByteVector() const {
    int accessMode = m_isProprietary ? kProprietary : 0;
    VC::ByteVector conditions;
    for (const auto& [bit, condition] : m_conditions) {
        accessMode |= bit;
        conditions.Append(condition);
    }
    conditions.insert(0, static_cast<unsigned char>(accessMode));
    return conditions;
}

// Looks up the number as a whole: a mask of two bits, such as 03, finds nothing.
std::pair<bool, unsigned char> CSecurityAttributeCompact::securityConditionByte(int bit) const {
    const auto found = m_conditions.find(bit);
    if (found == m_conditions.end())
        return {false, static_cast<unsigned char>(0)};
    return {true, found->second};
}

void CSecurityAttributeCompact::setSecurityConditionByte(int mask, unsigned char condition) {
    // Starting at 40 keeps bit 80 out of the map, from where it would be written as the
    // proprietary flag.
    for (int bit = kHighestBit; bit != 0; bit >>= 1)
        if ((mask & bit) != 0)
            m_conditions[bit] = condition;
}

void CSecurityAttributeCompact::clearSecurityConditionByte(int mask) {
    for (int bit = kHighestBit; bit != 0; bit >>= 1)
        if ((mask & bit) != 0)
            m_conditions.erase(bit);
}

} // namespace IAS
