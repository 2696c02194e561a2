// The tag of a BER-TLV element.
#pragma once

#include "CoreLib/ByteVector.h"

namespace SCU {

// Holds the bytes as they are encoded; without bytes it is no tag at all.
class Tag {
public:
    Tag() = default;
    // One byte for a number below 256, else two: 0x84, 0x7F49.
    Tag(unsigned short number);
    // Reads the tag at `pos` and moves `pos` behind it; no tag when no bytes are left there. Throws
    // VC::CardFrameworkException "Error encountered while decoding format." when the bytes end
    // before the tag does.
    Tag(const VC::ByteVectorBase& bytes, int& pos);
    // Reads the tag at the start.
    explicit Tag(const VC::ByteVectorBase& bytes);

    int getSize() const { return m_bytes.size(); }
    const VC::ByteVector& getBytes() const { return m_bytes; }
    // The first two bytes as a number, or the only one; 0 without bytes.
    unsigned short getBinaryEncodingForShortTag() const;

    bool isConstructed() const { return !m_bytes.empty() && (m_bytes[0] & 0x20) != 0; }
    void setConstructed(bool constructed);

    bool operator==(const Tag& other) const { return m_bytes == other.m_bytes; }
    bool operator!=(const Tag& other) const { return !(*this == other); }

private:
    VC::ByteVector m_bytes;
};

} // namespace SCU
