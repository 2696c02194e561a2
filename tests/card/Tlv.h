// The data objects that cards and terminals write: a tag, a length and a value.
#pragma once

#include "TestSupport.h"

#include <cstdint>
#include <initializer_list>

namespace test {

// The tag is the number that its bytes make: 0x7f49.
struct Tlv {
    std::uint32_t tag;
    Bytes value;
};

void Append(Bytes& target, const Bytes& bytes);
Bytes Joined(std::initializer_list<Bytes> parts);
// As much of it as there is.
Bytes Slice(const Bytes& bytes, std::size_t offset, std::size_t length);
Bytes BigEndian(std::size_t number, std::size_t width);
std::size_t NumberIn(const Bytes& bigEndian);
Bytes Encode(std::uint32_t tag, const Bytes& value);

// These throw std::invalid_argument for bytes that aren't whole objects.

std::vector<Tlv> ReadTlvs(const Bytes& bytes);
// Removes the first object from the bytes.
Tlv TakeTlv(Bytes& bytes);
// The value of the object with that tag; empty when there is none.
Bytes ValueOf(std::uint32_t tag, const Bytes& objects);

// Those of the objects that a header list names: a tag with the length 00 or 80 for a whole object,
// a constructed tag with a list of its own for parts of it. What isn't there is left out.
Bytes Pick(const Bytes& objects, const Bytes& headerList);
// The objects with those of the update added, or in the place of the ones with the same tags.
// Constructed ones are merged in the same way.
Bytes Merge(const Bytes& objects, const Bytes& update);

} // namespace test
