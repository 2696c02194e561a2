// A block of bytes that owns its memory, for the certificate classes.
#pragma once

#include <cstddef>
#include <iosfwd>
#include <vector>

// A `text` is zero-terminated. Bytes handed in may belong to the buffer itself. Pointers into the
// content end with the next change of its length.
class ByteBuffer {
public:
    static constexpr std::size_t npos = static_cast<std::size_t>(-1);

    ByteBuffer() = default;
    ByteBuffer(const unsigned char* text); // with its terminator; empty for null
    ByteBuffer(const ByteBuffer&) = default;
    virtual ~ByteBuffer() = default;

    // Replace or extend the content; null changes nothing.
    void SetData(const unsigned char* bytes, std::size_t length);
    void ConcatData(const unsigned char* bytes, std::size_t length);

    void SetLength(std::size_t length); // replaces the content with bytes 0xCC
    void ForceData(unsigned char byte); // sets every byte
    void Clear();

    // Null when the buffer is empty.
    unsigned char* GetData();
    const unsigned char* GetData() const;
    operator const unsigned char*() const { return GetData(); }
    std::size_t GetLength() const { return m_data.size(); }

    unsigned char GetAt(std::size_t position) const;     // 0 outside the content
    int SetAt(std::size_t position, unsigned char byte); // 1 when stored, 0 outside the content
    unsigned char& operator[](std::size_t position) { return m_data[position]; } // not checked

    // The position of the byte at or behind `start`, or npos.
    std::size_t Find(unsigned char byte, std::size_t start = 0) const;

    bool Equals(const unsigned char* bytes, std::size_t length) const; // false for null

    ByteBuffer& operator=(const ByteBuffer&) = default;
    ByteBuffer& operator=(const unsigned char* text); // with its terminator; null changes nothing
    ByteBuffer& operator=(unsigned char byte);

    ByteBuffer& operator+=(const ByteBuffer& other);
    ByteBuffer& operator+=(const unsigned char* text); // without its terminator
    ByteBuffer& operator+=(unsigned char byte);

    bool operator==(const ByteBuffer& other) const;
    bool operator==(const unsigned char* text) const; // without its terminator; false for null

    // A number for the owner's use.
    void SetIndex(int index) { m_index = index; }
    int GetIndex() const { return m_index; }

private:
    std::vector<unsigned char> m_data;
    int m_index = 0;
};

// Writes "null", or the content as in "Length=2 Data=0a ff ".
std::ostream& operator<<(std::ostream& stream, const ByteBuffer& buffer);
