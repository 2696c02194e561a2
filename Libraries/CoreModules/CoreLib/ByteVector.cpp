/*
 * Keeps bytes in a buffer of its own that may be larger than the content: m_length counts the
 * content, m_physicalSize the buffer. New content goes through Assign, insertions and appends
 * through InsertAtByteBuffer, and both hand over to Adopt when the buffer changes, which wipes the
 * old one before it is deleted. GrownSize decides how large a new buffer gets, based on the growth
 * step of the vector. Some methods, such as shift and apply, work on the whole buffer, not only on
 * the content.
 */
#include "CoreLib/ByteVector.h"

#include <algorithm>
#include <climits>
#include <functional>
#include <stdexcept>
#include <string.h>
#include <utility>

namespace VC {

namespace {

// Unlike memmove and memset these accept the null pointer of an empty vector.
void Copy(unsigned char* to, const unsigned char* from, int n) {
    if (n > 0)
        memmove(to, from, static_cast<size_t>(n));
}

void Fill(unsigned char* to, unsigned char value, int n) {
    if (n > 0)
        memset(to, value, static_cast<size_t>(n));
}

// The bytes are not initialised; the callers fill the buffer completely.
unsigned char* Allocate(int size) {
    return size > 0 ? new unsigned char[static_cast<size_t>(size)] : nullptr;
}

// Negative lengths become 0; those that don't fit an int throw before anything is allocated.
int CheckedLength(long n) {
    if (n > INT_MAX)
        throw std::length_error("ByteVector");
    return n > 0 ? static_cast<int>(n) : 0;
}

// Never destroyed: the destructors of other statics may still read it.
union Lasting {
    // Being constexpr, it sets up the vector at compile time, so that other statics can use it in
    // their constructors too.
    constexpr Lasting() : value() {}
    ~Lasting() {}

    ByteVector value;
};
const Lasting kEmpty;

} // namespace

const ByteVector& ByteVector::EmptyByteVector = kEmpty.value;

// The growth is both the room at the start and the step by which the buffer grows later.
ByteVector ByteVector::WithRoom(int growth) {
    ByteVector room = Zeros(growth);
    room.m_length = 0;
    return room;
}

ByteVector ByteVector::Zeros(int count) {
    // A variable, because a literal 0 would also fit the constructors that take a pointer.
    constexpr unsigned char zero = 0;
    return ByteVector(zero, count);
}

ByteVector::ByteVector(const unsigned char& value, int count) : ByteVector() {
    Adopt(Allocate(count), std::max(count, 0));
    // Uses the size that Adopt has just set, which is 0 for a negative count.
    m_length = m_growthStep = m_physicalSize;
    Fill(m_data, value, m_length);
}

ByteVector::ByteVector(const unsigned char* data, long n, int growth) : ByteVector() {
    // Has to be set before SizeToHold, which reads it. With n = 5 and growth = 4 the buffer gets 4
    // + 4 = 8 bytes.
    m_growthStep = std::max(growth, 0);
    const int length = CheckedLength(n);
    Assign(SizeToHold(length, m_growthStep), data, length);
}

ByteVector::ByteVector(const char* hex, int growth) : ByteVector(WithRoom(growth)) {
    SetByteBufferFromHex(hex);
}

ByteVector::ByteVector(const ByteVectorBase& view) : ByteVector() {
    Assign(view.size(), view.begin(), view.size());
    m_growthStep = m_physicalSize;
}

ByteVector::ByteVector(const ByteVector& other) : ByteVector() {
    // Passes the physical size as the length, so the bytes behind the content are copied as well;
    // the real length is set afterwards.
    Assign(other.m_physicalSize, other.m_data, other.m_physicalSize);
    m_length = other.m_length;
    m_growthStep = m_physicalSize;
}

ByteVector::ByteVector(ByteVector&& other) noexcept : ByteVector() {
    *this = std::move(other);
    m_growthStep = m_physicalSize;
}

// Unlike the copy constructor it takes only the content, fills the rest of the buffer with zeros
// and keeps its own growth step.
ByteVector& ByteVector::operator=(const ByteVector& other) {
    if (this != &other)
        Assign(other.m_physicalSize, other.m_data, other.m_length);
    return *this;
}

ByteVector& ByteVector::operator=(ByteVector&& other) noexcept {
    if (this == &other)
        return *this;
    Adopt(std::exchange(other.m_data, nullptr), std::exchange(other.m_physicalSize, 0));
    m_length = std::exchange(other.m_length, 0);
    return *this;
}

ByteVector& ByteVector::operator=(const ByteVectorBase& view) {
    Assign(view.size(), view.begin(), view.size());
    return *this;
}

void ByteVector::SetByteBuffer(const unsigned char* data, long n) {
    const int length = CheckedLength(n);
    // The buffer doesn't shrink: content that fits goes into the present one.
    Assign(SizeToHold(length, m_physicalSize), data, length);
}

void ByteVector::SetByteBuffer(const char* data, long n) {
    SetByteBuffer(reinterpret_cast<const unsigned char*>(data), n);
}

void ByteVector::SetByteVector(const ByteVectorBase& bytes) {
    const int n = bytes.size();
    // Asks for n more bytes, not for the missing ones: from 4 bytes with a step of 2, n = 5 gives
    // 4 + 2 + 5 = 11, where SetByteBuffer would make 6.
    Assign(m_physicalSize < n ? GrownSize(m_physicalSize, n) : m_physicalSize, bytes.begin(), n);
}

void ByteVector::SetByteBufferFromHex(const char* hex) {
    int count = 0;
    // Without a buffer this call only finds the count; the second one decodes.
    HexStrToByteBuf(hex, nullptr, &count);
    ByteVector decoded = Zeros(count);
    HexStrToByteBuf(hex, decoded.m_data, &count);
    SetByteBuffer(decoded.m_data, count);
}

// Overwrites the whole buffer but keeps it for reuse; free() gives it up.
void ByteVector::clear() noexcept {
    Fill(m_data, 0, m_physicalSize);
    m_length = 0;
}

void ByteVector::free() noexcept {
    Adopt(nullptr, 0);
    m_length = 0;
}

void ByteVector::resize(int n, unsigned char fill) {
    n = std::max(n, 0);
    if (n > m_physicalSize)
        Assign(GrownSize(m_physicalSize, n), m_data, m_length);
    const int kept = std::min(m_length, n);
    // Fills up to the end of the buffer, not just to n, and overwrites what is cut off. With 5 of
    // 8 bytes in use, resize(3, 0xFF) sets bytes 3 to 7 to 0xFF.
    Fill(m_data + kept, fill, m_physicalSize - kept);
    m_length = n;
}

void ByteVector::erase(int first, int last) {
    if (first < 0 || first >= m_length || last < first)
        return;
    // Both ends are included, and a last beyond the content is cut to it. With 6 bytes, erase(1,
    // 2) leaves a tail of 5 - 2 = 3, which moves to position 1; the new length is 4.
    const int tail = m_length - 1 - std::min(last, m_length - 1);
    if (first + tail == 0)
        return clear();
    Copy(m_data + first, end() - tail, tail);
    m_length = first + tail;
}

void ByteVector::reverse() noexcept {
    std::reverse(begin(), end());
}

void ByteVector::Replace(int pos, unsigned char b) noexcept {
    ReplaceAtByteBuffer(pos, &b, 1);
}

void ByteVector::ReplaceAtByteBuffer(int pos, const unsigned char* data, int n) noexcept {
    // Never extends the content: bytes that would go past its end are dropped.
    if (pos >= 0 && pos < m_length)
        Copy(m_data + pos, data, std::min(n, m_length - pos));
}

void ByteVector::ReplacetAtByteVector(int pos, const ByteVectorBase& bytes) noexcept {
    ReplaceAtByteBuffer(pos, bytes.begin(), bytes.size());
}

void ByteVector::insert(int pos, unsigned char b) {
    InsertAtByteBuffer(pos, &b, 1);
}

void ByteVector::InsertAtByteBuffer(int pos, const unsigned char* data, int n) {
    // A position equal to the length is valid and means appending; others outside are ignored
    // silently.
    if (pos < 0 || pos > m_length || n <= 0)
        return;
    const int tail = m_length - pos;
    // Written as a difference, since m_length + n could overflow an int.
    if (n > m_physicalSize - m_length) {
        const int size = GrownSize(m_physicalSize, n);
        unsigned char* const buffer = Allocate(size);
        // The old buffer has to stay until these copies are made, because data may point into it;
        // Adopt then wipes it.
        Copy(buffer, m_data, pos);
        Copy(buffer + pos, data, n);
        Copy(buffer + pos + n, m_data + pos, tail);
        Fill(buffer + m_length + n, 0, size - m_length - n);
        Adopt(buffer, size);
    } else if (tail > 0 && Owns(data)) {
        // Moving the tail would change the bytes to insert.
        return InsertAtByteVector(pos, ByteVector(ByteVectorBase(data, n)));
    } else {
        // The tail has to move first, or the new bytes would overwrite it.
        Copy(m_data + pos + n, m_data + pos, tail);
        Copy(m_data + pos, data, n);
    }
    m_length += n;
}

void ByteVector::InsertAtByteVector(int pos, const ByteVectorBase& bytes) {
    InsertAtByteBuffer(pos, bytes.begin(), bytes.size());
}

void ByteVector::Append(unsigned char b) {
    AppendAtByteBuffer(&b, 1);
}

void ByteVector::Append(unsigned short v) {
    // The high byte comes first: 0x1234 is appended as 12 34.
    const unsigned char bytes[] = {static_cast<unsigned char>(v >> 8),
                                   static_cast<unsigned char>(v)};
    AppendAtByteBuffer(bytes, sizeof bytes);
}

void ByteVector::Append(unsigned long v) {
    // Four bytes, the highest first, also where unsigned long has eight; the upper half is dropped
    // then.
    const unsigned char bytes[] = {
        static_cast<unsigned char>(v >> 24), static_cast<unsigned char>(v >> 16),
        static_cast<unsigned char>(v >> 8), static_cast<unsigned char>(v)};
    AppendAtByteBuffer(bytes, sizeof bytes);
}

void ByteVector::AppendAtByteBuffer(const unsigned char* data, int n) {
    InsertAtByteBuffer(m_length, data, n);
}

void ByteVector::AppendAtByteVector(const ByteVectorBase& bytes) {
    AppendAtByteBuffer(bytes.begin(), bytes.size());
}

ByteVector& ByteVector::operator+=(const ByteVectorBase& bytes) {
    AppendAtByteVector(bytes);
    return *this;
}

ByteVector ByteVector::substr(int pos, int n) const {
    if (pos < 0 || pos >= m_length || n <= 0)
        return ByteVector();
    return ByteVector(m_data + pos, std::min(n, m_length - pos));
}

ByteVector ByteVector::shift(int k) const {
    ByteVector result = Zeros(m_physicalSize);
    // A positive k moves the bytes towards the front, a negative one towards the end, and zeros
    // fill up. For k beyond the size the count gets negative and Copy does nothing, while std::min
    // keeps the pointer inside the buffer. The result is as long as the buffer, not as the
    // content.
    if (k >= 0)
        Copy(result.m_data, m_data + std::min(k, m_physicalSize), m_physicalSize - k);
    else if (k > -m_physicalSize)
        Copy(result.m_data - k, m_data, m_physicalSize + k);
    return result;
}

ByteVector ByteVector::cshift(int k) const {
    if (m_physicalSize == 0)
        return ByteVector();
    k %= m_physicalSize;
    // The remainder of a negative k is negative: with 8 bytes, k = -3 becomes 5, and 5 places to
    // the front are the same as 3 to the end.
    if (k < 0)
        k += m_physicalSize;
    ByteVector result = Zeros(m_physicalSize);
    std::rotate_copy(m_data, m_data + k, m_data + m_physicalSize, result.m_data);
    return result;
}

ByteVector ByteVector::apply(unsigned char (*f)(unsigned char)) const {
    ByteVector result = Zeros(m_physicalSize);
    std::transform(m_data, m_data + m_physicalSize, result.m_data, f);
    return result;
}

ByteVector ByteVector::apply(unsigned char (*f)(const unsigned char&)) const {
    ByteVector result = Zeros(m_physicalSize);
    std::transform(m_data, m_data + m_physicalSize, result.m_data, f);
    return result;
}

// Replaces the buffer, not the length.
void ByteVector::Adopt(unsigned char* buffer, int size) noexcept {
    // The compiler may drop a memset right before the delete, but not this call.
    if (m_data != nullptr)
        explicit_bzero(m_data, static_cast<size_t>(m_physicalSize));
    delete[] m_data;
    m_data = buffer;
    m_physicalSize = size;
}

// Makes the n bytes, followed by zeros, the content of a buffer of that size.
void ByteVector::Assign(int physicalSize, const unsigned char* data, int n) {
    // Expects n to be at most physicalSize. A new buffer is allocated before anything changes, so
    // the vector stays as it was if that throws. The data may lie in the present buffer: Copy
    // allows overlaps, and Adopt comes only after it.
    unsigned char* const buffer = physicalSize == m_physicalSize ? m_data : Allocate(physicalSize);
    Copy(buffer, data, n);
    Fill(buffer + n, 0, physicalSize - n);
    if (buffer != m_data)
        Adopt(buffer, physicalSize);
    m_length = n;
}

int ByteVector::GrownSize(int physicalSize, long request) const {
    const long step = m_growthStep;
    // The request is added on top of the step when the step alone is too small: size 4, step 2 and
    // request 5 give 11, request 2 gives 6. A sum beyond INT_MAX throws.
    return CheckedLength(physicalSize + step + (step < request ? request : 0));
}

int ByteVector::SizeToHold(int n, int physicalSize) const {
    // Requests one byte more than is missing, so a buffer that grows here has at least one to
    // spare.
    return n > physicalSize ? GrownSize(physicalSize, n + 1L - physicalSize) : physicalSize;
}

bool ByteVector::Owns(const unsigned char* data) const noexcept {
    // Gives an order even for pointers into different arrays, for which the operator < promises
    // none.
    const std::less<const unsigned char*> before;
    return !before(data, m_data) && before(data, m_data + m_physicalSize);
}

void ByteVector::ExtendTo(int i) {
    // For INT_MAX the i + 1 below would overflow.
    if (i < 0 || i == INT_MAX)
        throw std::length_error("ByteVector");
    // Makes i the last index, so an i inside the content would cut off what follows it.
    resize(i + 1, 0);
}

} // namespace VC
