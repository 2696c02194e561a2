// A view of bytes that belong to someone else, with the hexadecimal renderings that traces use.
#pragma once

#include <iosfwd>
#include <string>

namespace VC {

// The viewed memory must outlive the view. Indexes aren't checked. A negative length counts as 0.
class ByteVectorBase {
public:
    constexpr ByteVectorBase() noexcept {}
    constexpr ByteVectorBase(const unsigned char* data, int length) noexcept
        : m_data(const_cast<unsigned char*>(data)), m_length(length > 0 ? length : 0) {}
    // The bytes of the other view from offset to its end; empty when offset lies outside of it.
    ByteVectorBase(int offset, const ByteVectorBase& other) noexcept;
    ByteVectorBase(const ByteVectorBase&) = default;
    ByteVectorBase& operator=(const ByteVectorBase&) = default;
    virtual ~ByteVectorBase() = default;

    void SetView(const unsigned char* data, int length) noexcept {
        *this = ByteVectorBase(data, length);
    }

    int size() const noexcept { return m_length; }
    bool empty() const noexcept { return m_length == 0; }
    const unsigned char* begin() const noexcept { return m_data; }
    const unsigned char& at(int i) const noexcept { return m_data[i]; }
    const unsigned char& operator[](int i) const noexcept { return m_data[i]; }

    // Copies as many bytes as fit; their number is the result and the new *capacity.
    int GetByteBuffer(unsigned char* out, int* capacity) const noexcept;

    // The text of ByteBufToHexStr or ByteBufToPrettyHexStr for as many whole bytes as fit with the
    // NUL; *capacity becomes the characters written, NUL included. When not even one byte fits, or
    // there is none, out and *capacity stay as they are: out then holds no text.
    void GetString(char* out, int* capacity) const noexcept;
    void GetPrettyString(char* out, int* capacity) const noexcept;

    // Two upper-case digits and a blank for every byte: "0A FF ".
    std::string ToString() const;
    std::wstring ToWString() const;

    unsigned char Sum() const noexcept; // modulo 256
    // The view must not be empty.
    unsigned char Min() const noexcept;
    unsigned char Max() const noexcept;

    // All of the following do nothing when given a null pointer, but for a null out of
    // HexStrToByteBuf.

    // Decodes pairs of digits of either case, between which blanks may stand; an odd last digit is
    // dropped. Other characters aren't rejected but give meaningless bytes. *count is the capacity
    // of out on entry and the number of pairs in the text on return, which may be more than were
    // stored. A null out only counts.
    static void HexStrToByteBuf(const char* text, unsigned char* out, int* count) noexcept;
    // A blank and two upper-case digits for every byte, " 0A FF": 3n + 1 characters with the NUL.
    static void ByteBufToHexStr(char* out, const unsigned char* data, long n) noexcept;
    // The same with a line feed after every 16 bytes that others follow.
    static void ByteBufToPrettyHexStr(char* out, const unsigned char* data, long n, bool) noexcept;
    // Copies the bytes as they are and adds no NUL; without bytes it writes just a NUL.
    static void ByteBufToAsciiStr(char* out, const unsigned char* data, long n) noexcept;

protected:
    unsigned char* m_data = nullptr;
    int m_length = 0;
};

// Writes the text of ToString.
std::ostream& operator<<(std::ostream& stream, const ByteVectorBase& bytes);

// A shorter value is the smaller one; values of equal length are ordered by their bytes.
bool operator==(const ByteVectorBase& a, const ByteVectorBase& b) noexcept;
bool operator<(const ByteVectorBase& a, const ByteVectorBase& b) noexcept;
inline bool operator!=(const ByteVectorBase& a, const ByteVectorBase& b) noexcept {
    return !(a == b);
}
inline bool operator>(const ByteVectorBase& a, const ByteVectorBase& b) noexcept {
    return b < a;
}
inline bool operator<=(const ByteVectorBase& a, const ByteVectorBase& b) noexcept {
    return !(b < a);
}
inline bool operator>=(const ByteVectorBase& a, const ByteVectorBase& b) noexcept {
    return !(a < b);
}

} // namespace VC
