// Which conditions a card sets for the use of a file, in the compact format.
#pragma once

#include "CoreLib/ByteVector.h"

#include <functional>
#include <map>
#include <utility>

namespace IAS {

// An access-mode byte, and a security-condition byte for each of its bits 40 to 01 that is set. For
// files the bits are 40 delete, 20 terminate, 10 activate, 08 deactivate, 04 write, 02 update and
// 01 read. A new object has no conditions.
class CSecurityAttributeCompact {
public:
    CSecurityAttributeCompact() = default;
    // Read the attribute that the bytes begin with; what follows doesn't matter. Fewer bytes than
    // it takes throw VC::CardFrameworkException "Illegal parameter in function call." and leave the
    // object as it was.
    explicit CSecurityAttributeCompact(const VC::ByteVectorBase& bytes) { *this = bytes; }
    CSecurityAttributeCompact& operator=(const VC::ByteVectorBase& bytes);
    operator VC::ByteVector() const;

    bool proprietary() const { return m_isProprietary; }
    void setProprietary(bool isProprietary) { m_isProprietary = isProprietary; }

    // Whether there is a condition for that one bit, and which; 0 when there is none.
    std::pair<bool, unsigned char> securityConditionByte(int bit) const;
    // For all bits of the mask; others than 40 to 01 don't matter.
    void setSecurityConditionByte(int mask, unsigned char condition);
    void clearSecurityConditionByte(int mask);

private:
    bool m_isProprietary = false;
    std::map<int, unsigned char, std::greater<int>> m_conditions; // by access-mode bit
};

} // namespace IAS
