// The byte string of all class-based code: card commands, files, keys, digests and PINs.
#pragma once

#include "CoreLib/ByteVectorBase.h"

namespace VC {

// Owns its bytes and overwrites them with zeros before it gives their memory back. The buffer has a
// physical size of which the value takes the first size() bytes. It grows by the growth step, or by
// the step and what is asked for when the step is smaller than that.
//
// Any argument may be, or point into, the vector itself. Positions outside the value make an
// operation do nothing, and negative counts are 0, except where the operation says otherwise. A
// size above 2^31 - 1 throws std::length_error. Pointers and references into the value hold until
// the vector grows, is assigned to or freed. A vector needs a lock of its owner when threads share
// it.
class ByteVector : public ByteVectorBase {
public:
    // No value, no buffer. Only to be read; usable at any time, even while the process ends.
    static const ByteVector& EmptyByteVector;

    // Empty without a buffer; grows by just what is asked for.
    constexpr ByteVector() noexcept {}
    // Empty, with a buffer of growth bytes, which is also the growth step.
    static ByteVector WithRoom(int growth);
    explicit ByteVector(int) = delete; // neither a count of bytes nor a null pointer
    // Equal bytes; their count is the physical size and the growth step.
    ByteVector(const unsigned char& value, int count);
    static ByteVector Zeros(int count);
    ByteVector(const unsigned char* data, long n, int growth = 1024);
    // Decodes the text as HexStrToByteBuf does.
    explicit ByteVector(const char* hex, int growth = 1024);
    // The length of the view becomes the physical size and the growth step.
    ByteVector(const ByteVectorBase& view);
    // A copy has the physical size of the other vector, and that as its growth step. A move gives
    // the same and leaves the other vector empty without a buffer.
    ByteVector(const ByteVector& other);
    ByteVector(ByteVector&& other) noexcept;
    ~ByteVector() override { free(); }

    // Assignments take over the physical size of the other vector or the length of the view, and
    // keep the growth step.
    ByteVector& operator=(const ByteVector& other);
    ByteVector& operator=(ByteVector&& other) noexcept;
    ByteVector& operator=(const ByteVectorBase& view);
    void SetView(const unsigned char* data, int length) = delete;

    int GetPhysicalSize() const noexcept { return m_physicalSize; }
    unsigned char* begin() noexcept { return m_data; }
    const unsigned char* begin() const noexcept { return m_data; }
    unsigned char* end() noexcept { return m_data + m_length; }
    const unsigned char* end() const noexcept { return m_data + m_length; }
    const unsigned char& operator[](int i) const noexcept { return m_data[i]; }
    // Extends the value with zeros up to an index past its end. Throws std::length_error for a
    // negative one.
    unsigned char& operator[](int i) {
        if (static_cast<unsigned>(i) >= static_cast<unsigned>(m_length))
            ExtendTo(i);
        return m_data[i];
    }

    // Replace the value.
    void SetByteBuffer(const unsigned char* data, long n);
    void SetByteBuffer(const char* data, long n);
    void SetByteVector(const ByteVectorBase& bytes);
    void SetByteBufferFromHex(const char* hex);

    void clear() noexcept; // keeps the buffer, filled with zeros
    void free() noexcept;  // gives the buffer back
    // New bytes, and those of the buffer behind the value, become fill.
    void resize(int n, unsigned char fill);
    // Removes the bytes first to last, both included; last may lie past the end.
    void erase(int first, int last);
    void reverse() noexcept;

    // Overwrite bytes of the value; what would go past its end is left out.
    void Replace(int pos, unsigned char b) noexcept;
    void ReplaceAtByteBuffer(int pos, const unsigned char* data, int n) noexcept;
    void ReplacetAtByteVector(int pos, const ByteVectorBase& bytes) noexcept;

    // Insert before pos, which may be the end.
    void insert(int pos, unsigned char b);
    void InsertAtByteBuffer(int pos, const unsigned char* data, int n);
    void InsertAtByteVector(int pos, const ByteVectorBase& bytes);

    void Append(unsigned char b);
    void Append(unsigned short v); // 2 bytes, big-endian
    void Append(unsigned long v);  // the low 4 bytes, big-endian
    void AppendAtByteBuffer(const unsigned char* data, int n);
    void AppendAtByteVector(const ByteVectorBase& bytes);
    ByteVector& operator+=(const ByteVectorBase& bytes);

    // At most n bytes from pos on.
    ByteVector substr(int pos, int n) const;

    // These work on the whole buffer, not only the value, and give a vector whose length is this
    // one's physical size.
    ByteVector shift(int k) const;  // k > 0: k bytes towards the front; k < 0: towards the end
    ByteVector cshift(int k) const; // the same, what falls out comes in at the other side
    ByteVector apply(unsigned char (*f)(unsigned char)) const;
    ByteVector apply(unsigned char (*f)(const unsigned char&)) const;

private:
    void Adopt(unsigned char* buffer, int size) noexcept;
    void Assign(int physicalSize, const unsigned char* data, int n);
    int GrownSize(int physicalSize, long request) const;
    int SizeToHold(int n, int physicalSize) const;
    bool Owns(const unsigned char* data) const noexcept;
    void ExtendTo(int i);

    int m_physicalSize = 0;
    int m_growthStep = 0;
};

} // namespace VC
