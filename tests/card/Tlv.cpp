/*
 * Takes byte strings apart into tagged objects and puts them together again. Reader steps through
 * a string once and throws when a tag, a length or a value would run past its end; ReadTlvs,
 * TakeTlv and Pick are built on it. Encode goes the other way. Pick and Merge read one level of
 * objects into a list, call themselves for nested ones and encode the result anew.
 */
#include "Tlv.h"

#include <algorithm>
#include <stdexcept>

namespace test {

namespace {

// Keeps iterators into the caller's bytes, not a copy, so these must outlive it and stay unchanged
// while it reads.
class Reader {
public:
    explicit Reader(const Bytes& bytes) : m_next(bytes.begin()), m_end(bytes.end()) {}

    bool IsAtEnd() const { return m_next == m_end; }

    Bytes Take(std::size_t length) {
        if (length > static_cast<std::size_t>(m_end - m_next))
            throw std::invalid_argument("a data object isn't complete");
        m_next += length;
        return {m_next - length, m_next};
    }

    std::uint32_t Number(std::size_t width) {
        return static_cast<std::uint32_t>(NumberIn(Take(width)));
    }

    // Five low bits that are all set announce further bytes, and bit 80 in one of those announces
    // another: 7f 49 gives 0x7f49 and ends there. The check before each shift allows three bytes
    // at most.
    std::uint32_t Tag() {
        std::uint32_t tag = Number(1);
        if ((tag & 0x1f) != 0x1f)
            return tag;
        do {
            if (tag > 0xffff)
                throw std::invalid_argument("a tag is too long");
            tag = tag << 8 | Number(1);
        } while ((tag & 0x80) != 0);
        return tag;
    }

    // Below 80 the first byte is the length itself. 81 to 83 tell how many bytes hold it: 82 01 00
    // stands for 256.
    Bytes Value() {
        const std::uint32_t length = Number(1);
        if (length < 0x80)
            return Take(length);
        if (length < 0x81 || length > 0x83)
            throw std::invalid_argument("a data object has no proper length");
        return Take(Number(length & 0x7f));
    }

    // The list within a header list; nothing where a whole object is meant.
    Bytes List() {
        if (!IsAtEnd() && (*m_next == 0 || *m_next == 0x80)) {
            ++m_next;
            return {};
        }
        return Value();
    }

    Bytes Rest() const { return {m_next, m_end}; }

private:
    Bytes::const_iterator m_next;
    const Bytes::const_iterator m_end;
};

bool IsConstructed(std::uint32_t tag) {
    // The mark for constructed objects is in the tag's first byte, so 0x7f49 is cut down to 0x7f.
    while (tag > 0xff)
        tag >>= 8;
    return (tag & 0x20) != 0;
}

template <typename Objects>
auto Find(std::uint32_t tag, Objects& objects) {
    return std::find_if(objects.begin(), objects.end(),
                        [tag](const Tlv& object) { return object.tag == tag; });
}

std::size_t WidthOf(std::size_t number) {
    std::size_t width = 1;
    while (number > 0xff) {
        number >>= 8;
        ++width;
    }
    return width;
}

} // namespace

void Append(Bytes& target, const Bytes& bytes) {
    target.insert(target.end(), bytes.begin(), bytes.end());
}

Bytes Joined(std::initializer_list<Bytes> parts) {
    Bytes all;
    for (const Bytes& part : parts)
        Append(all, part);
    return all;
}

// The offset may be the size, which gives nothing, but not more: the subtraction would wrap
// around.
Bytes Slice(const Bytes& bytes, std::size_t offset, std::size_t length) {
    const auto start = bytes.begin() + offset;
    return {start, start + std::min(length, bytes.size() - offset)};
}

// Fills from the last byte backwards. Spare width becomes leading zeros, and what doesn't fit is
// cut off: 0x1234 in one byte is 34.
Bytes BigEndian(std::size_t number, std::size_t width) {
    Bytes bytes(width);
    for (; width != 0; number >>= 8)
        bytes[--width] = static_cast<std::uint8_t>(number);
    return bytes;
}

std::size_t NumberIn(const Bytes& bigEndian) {
    std::size_t number = 0;
    for (const std::uint8_t byte : bigEndian)
        number = number << 8 | byte;
    return number;
}

Bytes Encode(std::uint32_t tag, const Bytes& value) {
    Bytes bytes = BigEndian(tag, WidthOf(tag));
    const std::size_t width = WidthOf(value.size());
    // 127 bytes are still written as 7f alone, 128 as 81 80.
    if (value.size() > 0x7f)
        bytes.push_back(static_cast<std::uint8_t>(0x80 | width));
    Append(bytes, BigEndian(value.size(), width));
    Append(bytes, value);
    return bytes;
}

std::vector<Tlv> ReadTlvs(const Bytes& bytes) {
    std::vector<Tlv> objects;
    for (Reader reader(bytes); !reader.IsAtEnd();) {
        const std::uint32_t tag = reader.Tag();
        objects.push_back({tag, reader.Value()});
    }
    return objects;
}

Tlv TakeTlv(Bytes& bytes) {
    Reader reader(bytes);
    const std::uint32_t tag = reader.Tag();
    const Tlv object = {tag, reader.Value()};
    // Comes last: the reader points into these bytes, and when reading throws they are still
    // whole.
    bytes = reader.Rest();
    return object;
}

Bytes ValueOf(std::uint32_t tag, const Bytes& objects) {
    const std::vector<Tlv> all = ReadTlvs(objects);
    const auto found = Find(tag, all);
    return found == all.end() ? Bytes() : found->value;
}

// The result has the order of the header list. From 7f49 02 81 80 comes a 7f49 with just its
// object 81, or nothing if that one is missing.
Bytes Pick(const Bytes& objects, const Bytes& headerList) {
    const std::vector<Tlv> all = ReadTlvs(objects);
    Bytes picked;
    for (Reader reader(headerList); !reader.IsAtEnd();) {
        const std::uint32_t tag = reader.Tag();
        const Bytes list = reader.List();
        const auto found = Find(tag, all);
        if (found == all.end())
            continue;
        const Bytes value = list.empty() ? found->value : Pick(found->value, list);
        if (list.empty() || !value.empty())
            Append(picked, Encode(tag, value));
    }
    return picked;
}

// Objects keep their places and new ones go to the end: 30 03 81 01 aa with 30 03 82 01 bb becomes
// 30 06 81 01 aa 82 01 bb.
Bytes Merge(const Bytes& objects, const Bytes& update) {
    std::vector<Tlv> all = ReadTlvs(objects);
    for (const Tlv& change : ReadTlvs(update)) {
        const auto found = Find(change.tag, all);
        if (found == all.end())
            all.push_back(change);
        else
            found->value =
                IsConstructed(change.tag) ? Merge(found->value, change.value) : change.value;
    }
    Bytes merged;
    for (const Tlv& object : all)
        Append(merged, Encode(object.tag, object.value));
    return merged;
}

} // namespace test
