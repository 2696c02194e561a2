#include "CoreLib/ByteVectorBase.h"

#include "Platform/hex.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <numeric>
#include <ostream>

namespace VC {

namespace {

constexpr char kDigits[] = "0123456789ABCDEF";
constexpr int kBytesPerLine = 16;
constexpr int kCharsPerLine = 3 * kBytesPerLine + 1;

unsigned DigitValue(char digit) {
    const int code = static_cast<signed char>(digit);
    if (code > 'F')
        return static_cast<unsigned>(code - 'a' + 10);
    if (code <= '9')
        return static_cast<unsigned>(code - '0');
    return static_cast<unsigned>(code - 'A' + 10);
}

char* WriteHex(char* out, const unsigned char* data, long n) {
    for (long i = 0; i < n; ++i) {
        *out++ = ' ';
        *out++ = kDigits[data[i] >> 4];
        *out++ = kDigits[data[i] & 15];
    }
    return out;
}

} // namespace

ByteVectorBase::ByteVectorBase(int offset, const ByteVectorBase& other) noexcept {
    if (offset >= 0 && offset < other.m_length)
        SetView(other.m_data + offset, other.m_length - offset);
}

int ByteVectorBase::GetByteBuffer(unsigned char* out, int* capacity) const noexcept {
    *capacity = std::clamp(*capacity, 0, m_length);
    std::copy_n(m_data, *capacity, out);
    return *capacity;
}

void ByteVectorBase::GetString(char* out, int* capacity) const noexcept {
    const int n = std::min(m_length, (std::max(*capacity, 1) - 1) / 3);
    if (n < 1)
        return;
    ByteBufToHexStr(out, m_data, n);
    *capacity = 3 * n + 1;
}

void ByteVectorBase::GetPrettyString(char* out, int* capacity) const noexcept {
    const int room = std::max(*capacity, 1) - 1;
    const int fitting = room / kCharsPerLine * kBytesPerLine + room % kCharsPerLine / 3;
    const int n = std::min(m_length, fitting);
    if (n < 1)
        return;
    ByteBufToPrettyHexStr(out, m_data, n, false);
    *capacity = 3 * n + (n - 1) / kBytesPerLine + 1;
}

std::string ByteVectorBase::ToString() const {
    return HexText(m_data, static_cast<std::size_t>(m_length), " ");
}

std::wstring ByteVectorBase::ToWString() const {
    const std::string text = ToString();
    return std::wstring(text.begin(), text.end());
}

unsigned char ByteVectorBase::Sum() const noexcept {
    return static_cast<unsigned char>(std::accumulate(m_data, m_data + m_length, 0U));
}

unsigned char ByteVectorBase::Min() const noexcept {
    return *std::min_element(m_data, m_data + m_length);
}

unsigned char ByteVectorBase::Max() const noexcept {
    return *std::max_element(m_data, m_data + m_length);
}

void ByteVectorBase::HexStrToByteBuf(const char* text, unsigned char* out, int* count) noexcept {
    if (text == nullptr || count == nullptr)
        return;
    const int capacity = out != nullptr ? *count : 0;
    int pairs = 0;
    unsigned high = 0;
    bool haveHigh = false;
    for (; *text != '\0' && pairs < INT_MAX; ++text) {
        if (*text == ' ')
            continue;
        const unsigned value = DigitValue(*text);
        if (haveHigh) {
            if (pairs < capacity)
                out[pairs] = static_cast<unsigned char>(high << 4 | value);
            ++pairs;
        }
        high = value;
        haveHigh = !haveHigh;
    }
    *count = pairs;
}

void ByteVectorBase::ByteBufToHexStr(char* out, const unsigned char* data, long n) noexcept {
    if (out == nullptr || data == nullptr)
        return;
    *WriteHex(out, data, n) = '\0';
}

void ByteVectorBase::ByteBufToPrettyHexStr(char* out, const unsigned char* data, long n,
                                           bool) noexcept {
    if (out == nullptr || data == nullptr)
        return;
    for (; n > kBytesPerLine; n -= kBytesPerLine, data += kBytesPerLine) {
        out = WriteHex(out, data, kBytesPerLine);
        *out++ = '\n';
    }
    *WriteHex(out, data, n) = '\0';
}

void ByteVectorBase::ByteBufToAsciiStr(char* out, const unsigned char* data, long n) noexcept {
    if (out == nullptr || data == nullptr)
        return;
    if (n > 0)
        std::memcpy(out, data, static_cast<std::size_t>(n));
    else
        *out = '\0';
}

std::ostream& operator<<(std::ostream& stream, const ByteVectorBase& bytes) {
    return stream << bytes.ToString();
}

bool operator==(const ByteVectorBase& a, const ByteVectorBase& b) noexcept {
    return a.size() == b.size() && std::equal(a.begin(), a.begin() + a.size(), b.begin());
}

bool operator<(const ByteVectorBase& a, const ByteVectorBase& b) noexcept {
    if (a.size() != b.size())
        return a.size() < b.size();
    return !a.empty() && std::memcmp(a.begin(), b.begin(), static_cast<std::size_t>(a.size())) < 0;
}

} // namespace VC
