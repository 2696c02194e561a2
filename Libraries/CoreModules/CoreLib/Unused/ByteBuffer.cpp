#include "CoreLib/Unused/ByteBuffer.h"

#include <algorithm>
#include <cstring>
#include <ostream>

namespace {

std::size_t TextLength(const unsigned char* text) {
    return std::strlen(reinterpret_cast<const char*>(text));
}

} // namespace

ByteBuffer::ByteBuffer(const unsigned char* text) {
    *this = text;
}

void ByteBuffer::SetData(const unsigned char* bytes, std::size_t length) {
    if (bytes != nullptr)
        m_data = std::vector<unsigned char>(bytes, bytes + length);
}

void ByteBuffer::ConcatData(const unsigned char* bytes, std::size_t length) {
    if (bytes == nullptr)
        return;
    const std::vector<unsigned char> tail(bytes, bytes + length);
    m_data.insert(m_data.end(), tail.begin(), tail.end());
}

void ByteBuffer::SetLength(std::size_t length) {
    m_data.assign(length, 0xCC);
}

void ByteBuffer::ForceData(unsigned char byte) {
    std::fill(m_data.begin(), m_data.end(), byte);
}

void ByteBuffer::Clear() {
    m_data.clear();
}

unsigned char* ByteBuffer::GetData() {
    return m_data.empty() ? nullptr : m_data.data();
}

const unsigned char* ByteBuffer::GetData() const {
    return m_data.empty() ? nullptr : m_data.data();
}

unsigned char ByteBuffer::GetAt(std::size_t position) const {
    return position < m_data.size() ? m_data[position] : 0;
}

int ByteBuffer::SetAt(std::size_t position, unsigned char byte) {
    if (position >= m_data.size())
        return 0;
    m_data[position] = byte;
    return 1;
}

std::size_t ByteBuffer::Find(unsigned char byte, std::size_t start) const {
    for (std::size_t position = start; position < m_data.size(); ++position)
        if (m_data[position] == byte)
            return position;
    return npos;
}

bool ByteBuffer::Equals(const unsigned char* bytes, std::size_t length) const {
    return bytes != nullptr && length == m_data.size() &&
           std::equal(m_data.begin(), m_data.end(), bytes);
}

ByteBuffer& ByteBuffer::operator=(const unsigned char* text) {
    if (text != nullptr)
        SetData(text, TextLength(text) + 1);
    return *this;
}

ByteBuffer& ByteBuffer::operator=(unsigned char byte) {
    m_data.assign(1, byte);
    return *this;
}

ByteBuffer& ByteBuffer::operator+=(const ByteBuffer& other) {
    ConcatData(other.GetData(), other.GetLength());
    return *this;
}

ByteBuffer& ByteBuffer::operator+=(const unsigned char* text) {
    if (text != nullptr)
        ConcatData(text, TextLength(text));
    return *this;
}

ByteBuffer& ByteBuffer::operator+=(unsigned char byte) {
    m_data.push_back(byte);
    return *this;
}

bool ByteBuffer::operator==(const ByteBuffer& other) const {
    return m_data == other.m_data;
}

bool ByteBuffer::operator==(const unsigned char* text) const {
    return text != nullptr && Equals(text, TextLength(text));
}

std::ostream& operator<<(std::ostream& stream, const ByteBuffer& buffer) {
    if (buffer.GetLength() == 0)
        return stream << "null";
    static const char digits[] = "0123456789abcdef";
    stream << "Length=" << buffer.GetLength() << " Data=";
    for (std::size_t i = 0; i < buffer.GetLength(); ++i)
        stream << digits[buffer.GetAt(i) >> 4] << digits[buffer.GetAt(i) & 0x0F] << ' ';
    return stream;
}
