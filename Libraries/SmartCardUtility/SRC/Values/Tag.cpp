#include "SmartCardUtility/SRC/Values/Tag.h"

#include "CoreLib/CardFrameworkException.h"

namespace SCU {

namespace {

constexpr unsigned char kConstructed = 0x20;
constexpr unsigned char kMoreBytes = 0x1F; // in the first byte, when all of these are set
constexpr unsigned char kNotLast = 0x80;   // in the bytes after it

} // namespace

Tag::Tag(unsigned short number) {
    if (number < 0x100)
        m_bytes.Append(static_cast<unsigned char>(number));
    else
        m_bytes.Append(number);
}

Tag::Tag(const VC::ByteVectorBase& bytes, int& pos) {
    if (pos < 0 || pos >= bytes.size())
        return;
    int end = pos + 1;
    if ((bytes[pos] & kMoreBytes) == kMoreBytes) {
        while (end < bytes.size() && (bytes[end] & kNotLast) != 0)
            ++end;
        if (end++ == bytes.size())
            throw VC::CardFrameworkException(VC::ExcFormatDecodingError);
    }
    m_bytes = VC::ByteVectorBase(bytes.begin() + pos, end - pos);
    pos = end;
}

Tag::Tag(const VC::ByteVectorBase& bytes) {
    int pos = 0;
    *this = Tag(bytes, pos);
}

unsigned short Tag::getBinaryEncodingForShortTag() const {
    unsigned number = 0;
    for (int i = 0; i < getSize() && i < 2; ++i)
        number = number << 8 | m_bytes[i];
    return static_cast<unsigned short>(number);
}

void Tag::setConstructed(bool constructed) {
    if (m_bytes.empty())
        return;
    const unsigned char first = m_bytes[0] & static_cast<unsigned char>(~kConstructed);
    m_bytes[0] = constructed ? first | kConstructed : first;
}

} // namespace SCU
