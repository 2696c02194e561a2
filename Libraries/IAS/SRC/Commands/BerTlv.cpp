#include "IAS/SRC/Commands/BerTlv.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/DerOctet.h"

#include <algorithm>

namespace IAS {

namespace {

constexpr unsigned char kConstructed = 0x20;
constexpr unsigned char kLongForm = 0x80;

using VC::Require;

VC::ByteVectorBase Part(const VC::ByteVectorBase& bytes, int start, int length) {
    return {bytes.begin() + start, length};
}

// The big-endian bytes of the low 32 bits, at least one.
VC::ByteVector NumberBytes(unsigned long number) {
    VC::ByteVector bytes;
    for (int shift = 24; shift >= 0; shift -= 8) {
        const auto byte = static_cast<unsigned char>(number >> shift);
        if (byte != 0 || !bytes.empty() || shift == 0)
            bytes.Append(byte);
    }
    return bytes;
}

void AppendHeader(VC::ByteVector& out, unsigned long tag, int length) {
    out += NumberBytes(tag);
    out += VC::CDerOctet::LengthOctets(static_cast<unsigned long>(length));
}

// Goes through bytes that objects stand in.
class Reader {
public:
    explicit Reader(const VC::ByteVectorBase& bytes, int position = 0)
        : m_bytes(bytes.begin(), bytes.size()), m_position(position) {}

    int Position() const { return m_position; }
    int Rest() const { return m_bytes.size() - m_position; }
    bool AtEnd() const { return m_position >= m_bytes.size(); }

    void SkipFiller() {
        m_position = CBerTlv::nextObject(m_bytes, m_position, CBerTlv::Zeros::AreSkipped);
    }

    unsigned long Tag() {
        constexpr int kLongest = 4;
        constexpr unsigned char kContinues = 0x1F;
        Require(!AtEnd(), VC::ExcIllegalParameter);
        const int start = m_position;
        unsigned char byte = Next();
        unsigned long tag = byte;
        bool continues = (byte & kContinues) == kContinues;
        while (continues) {
            Require(m_position - start < kLongest, VC::ExcFormatDecodingError);
            byte = Next();
            tag = tag << 8 | byte;
            continues = (byte & 0x80) != 0;
        }
        Require(!AtEnd(), VC::ExcFormatDecodingError);
        return tag;
    }

    // What the length says; the bytes may be fewer.
    int Length() {
        constexpr int kLargestBeforeShift = 0x7FFFFF;
        Require(!AtEnd(), VC::ExcIllegalParameter);
        const unsigned char first = Next();
        if (first < kLongForm)
            return first;
        Require(first != kLongForm, VC::ExcFormatDecodingError);
        int length = 0;
        for (int i = first & ~kLongForm; i > 0; --i) {
            Require(length <= kLargestBeforeShift, VC::ExcFormatDecodingError);
            length = length << 8 | Next();
        }
        return length;
    }

    // A length of 128 to 255 may be written as that one byte, if it fits the input.
    int LenientLength() {
        if (!AtEnd() && m_bytes[m_position] >= kLongForm &&
            m_bytes.size() == m_bytes[m_position] + 2)
            return Next();
        return Length();
    }

    // At most `length` bytes.
    VC::ByteVectorBase Take(int length) {
        const int taken = std::min(length, Rest());
        m_position += taken;
        return Part(m_bytes, m_position - taken, taken);
    }

    VC::ByteVectorBase TakeAll(int length) {
        Require(length <= Rest(), VC::ExcFormatDecodingError);
        return Take(length);
    }

private:
    unsigned char Next() {
        Require(!AtEnd(), VC::ExcFormatDecodingError);
        return m_bytes[m_position++];
    }

    VC::ByteVectorBase m_bytes;
    int m_position;
};

std::vector<CBerTlv> Scan(const VC::ByteVectorBase& bytes, const unsigned long* wanted,
                          bool skipsFiller) {
    std::vector<CBerTlv> found;
    Reader reader(bytes);
    while (true) {
        if (skipsFiller)
            reader.SkipFiller();
        if (reader.AtEnd())
            return found;
        const unsigned long tag = reader.Tag();
        const int length = reader.Length();
        const VC::ByteVectorBase value = reader.Take(length);
        if (wanted == nullptr || *wanted == tag)
            found.emplace_back(tag, value);
    }
}

CBerTlv TheOnly(std::vector<CBerTlv> found) {
    Require(found.size() <= 1, VC::ExcFormatDecodingError);
    return found.empty() ? CBerTlv() : std::move(found.front());
}

void Split(const VC::ByteVectorBase& content, int depth, VC::ByteVector& headers,
           VC::ByteVector& values) {
    Require(depth < CBerTlv::kMaxDepth, VC::ExcFormatDecodingError);
    for (Reader reader(content); !reader.AtEnd();) {
        const unsigned long tag = reader.Tag();
        const int length = reader.Length();
        const VC::ByteVectorBase value = reader.TakeAll(length);
        if (!CBerTlv::constructed(tag)) {
            AppendHeader(headers, tag, length);
            values += value;
            continue;
        }
        VC::ByteVector inner;
        Split(value, depth + 1, inner, values);
        AppendHeader(headers, tag, inner.size());
        headers += inner;
    }
}

VC::ByteVector Merge(const VC::ByteVectorBase& headers, int depth, Reader& values) {
    Require(depth < CBerTlv::kMaxDepth, VC::ExcFormatDecodingError);
    VC::ByteVector content;
    for (Reader reader(headers); !reader.AtEnd();) {
        const int start = reader.Position();
        const unsigned long tag = reader.Tag();
        const int length = reader.Length();
        if (!CBerTlv::constructed(tag)) {
            content += Part(headers, start, reader.Position() - start);
            content += values.TakeAll(length);
            continue;
        }
        const VC::ByteVector inner = Merge(reader.TakeAll(length), depth + 1, values);
        AppendHeader(content, tag, inner.size());
        content += inner;
    }
    return content;
}

} // namespace

CBerTlv::CBerTlv(unsigned long tag, const VC::ByteVectorBase& value)
    : m_isNull(false), m_tag(tag), m_value(value) {}

CBerTlv::CBerTlv(unsigned long tag, int n) : m_isNull(false), m_tag(tag) {
    Require(n >= 0, VC::ExcIllegalParameter);
    m_value.resize(n, 0);
}

CBerTlv::CBerTlv(const VC::ByteVector& bytes) {
    Decode(bytes, false);
}

CBerTlv::CBerTlv(const VC::ByteVector& bytes, int mode) : m_mode(mode) {
    Decode(bytes, true);
}

CBerTlv& CBerTlv::operator=(const VC::ByteVector& bytes) {
    Decode(bytes, m_mode != 0);
    return *this;
}

void CBerTlv::Decode(const VC::ByteVector& bytes, bool isLenient) {
    Reader reader(bytes);
    const unsigned long tag = reader.Tag();
    const int length = isLenient ? reader.LenientLength() : reader.Length();
    VC::ByteVector value(reader.TakeAll(length));
    m_value = std::move(value);
    m_tag = tag;
    m_isNull = false;
}

void CBerTlv::RequireForm(bool isConstructed) const {
    Require(constructed() == isConstructed, VC::ExcFail);
}

unsigned long CBerTlv::tag() const {
    Require(!m_isNull, VC::ExcFail);
    return m_tag;
}

VC::ByteVector CBerTlv::data() const {
    Require(!m_isNull, VC::ExcFail);
    return m_value;
}

bool CBerTlv::constructed() const {
    return constructed(tag());
}

int CBerTlv::tagClass() const {
    return tagClass(tag());
}

void CBerTlv::setData(const VC::ByteVectorBase& value) {
    Require(!m_isNull, VC::ExcFail);
    m_value = value;
}

unsigned char CBerTlv::asByte() const {
    RequireForm(false);
    Require(m_value.size() == 1, VC::ExcFormatDecodingError);
    return m_value[0];
}

unsigned short CBerTlv::asShort() const {
    RequireForm(false);
    Require(m_value.size() == 2, VC::ExcFormatDecodingError);
    return static_cast<unsigned short>(m_value[0] << 8 | m_value[1]);
}

unsigned long CBerTlv::asNumber() const {
    RequireForm(false);
    Require(!m_value.empty() && m_value.size() <= 8, VC::ExcFormatDecodingError);
    unsigned long number = 0;
    for (const unsigned char byte : m_value)
        number = number << 8 | byte;
    return number;
}

void CBerTlv::setByte(unsigned char value) {
    RequireForm(false);
    m_value = VC::ByteVector(value, 1);
}

void CBerTlv::setShort(unsigned short value) {
    RequireForm(false);
    m_value.clear();
    m_value.Append(value);
}

void CBerTlv::setNumber(unsigned long value) {
    RequireForm(false);
    m_value = NumberBytes(value);
}

void CBerTlv::addSubTlv(const VC::ByteVectorBase& encoding) {
    RequireForm(true);
    m_value += encoding;
}

void CBerTlv::addSubTlv(const CBerTlv& child) {
    addSubTlv(child.octet());
}

CBerTlv& CBerTlv::operator<<(const VC::ByteVectorBase& encoding) {
    addSubTlv(encoding);
    return *this;
}

CBerTlv& CBerTlv::operator<<(const CBerTlv& child) {
    addSubTlv(child);
    return *this;
}

std::vector<CBerTlv> CBerTlv::getSubTlvs() const {
    RequireForm(true);
    return Scan(m_value, nullptr, false);
}

std::vector<CBerTlv> CBerTlv::getSubTlvs(unsigned long tag) const {
    RequireForm(true);
    return Scan(m_value, &tag, false);
}

CBerTlv CBerTlv::getSubTlv(unsigned long tag) const {
    return TheOnly(getSubTlvs(tag));
}

std::vector<CBerTlv> CBerTlv::getSubTlvs(const VC::ByteVectorBase& bytes) {
    return Scan(bytes, nullptr, true);
}

std::vector<CBerTlv> CBerTlv::getSubTlvs(unsigned long tag, const VC::ByteVectorBase& bytes) {
    return Scan(bytes, &tag, true);
}

CBerTlv CBerTlv::getSubTlv(unsigned long tag, const VC::ByteVectorBase& bytes) {
    return TheOnly(getSubTlvs(tag, bytes));
}

int CBerTlv::getBerTlvSize(const VC::ByteVectorBase& bytes, unsigned long offset) {
    if (offset >= static_cast<unsigned long>(bytes.size()))
        return -1;
    try {
        Reader reader(bytes, static_cast<int>(offset));
        reader.Tag();
        const long length = reader.Length();
        const long size = reader.Position() - static_cast<long>(offset) + length;
        return size <= 0x7FFFFFFF ? static_cast<int>(size) : -1;
    } catch (const VC::CardFrameworkException&) {
        return -1;
    }
}

int CBerTlv::nextObject(const VC::ByteVectorBase& bytes, int offset, Zeros zeros) {
    const auto isSkipped = [&](unsigned char byte) {
        return byte == 0xFF || (byte == 0x00 && zeros == Zeros::AreSkipped);
    };
    while (offset < bytes.size() && isSkipped(bytes[offset]))
        ++offset;
    return offset;
}

int CBerTlv::endOfObjects(const VC::ByteVectorBase& bytes, int offset) {
    int end = offset;
    while (true) {
        const int start = nextObject(bytes, end);
        const int size = getBerTlvSize(bytes, static_cast<unsigned long>(start));
        if (size < 0 || size > bytes.size() - start || bytes[start] == 0)
            return end;
        end = start + size;
    }
}

std::vector<VC::ByteVector> CBerTlv::objectsInFile(const VC::ByteVector& file) {
    std::vector<VC::ByteVector> objects;
    int end = 0;
    while (true) {
        const int start = nextObject(file, end, Zeros::AreSkipped);
        const int size = getBerTlvSize(file, static_cast<unsigned long>(start));
        if (size < 0 || size > file.size() - start)
            return objects;
        objects.push_back(file.substr(start, size));
        end = start + size;
    }
}

int CBerTlv::tagClass(unsigned long tag) {
    return NumberBytes(tag)[0] >> 6;
}

bool CBerTlv::constructed(unsigned long tag) {
    return (NumberBytes(tag)[0] & kConstructed) != 0;
}

VC::ByteVector CBerTlv::octet() const {
    VC::ByteVector out = VC::ByteVector::WithRoom(m_isNull ? 0 : m_value.size() + 10);
    if (m_isNull)
        return out;
    AppendHeader(out, m_tag, m_value.size());
    out += m_value;
    return out;
}

void CBerTlv::split(VC::ByteVector& headers, VC::ByteVector& values) const {
    RequireForm(true);
    VC::ByteVector newHeaders;
    VC::ByteVector newValues;
    Split(m_value, 0, newHeaders, newValues);
    headers = std::move(newHeaders);
    values = std::move(newValues);
}

void CBerTlv::merge(const VC::ByteVectorBase& headers, const VC::ByteVectorBase& values) {
    RequireForm(true);
    Reader reader(values);
    VC::ByteVector content = Merge(headers, 0, reader);
    Require(reader.AtEnd(), VC::ExcIllegalParameter);
    m_value = std::move(content);
}

} // namespace IAS
