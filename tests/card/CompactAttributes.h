// The security attributes of files, as ISO 7816-4 has them in their compact form: a byte with the
// kinds of access, then one condition for each, from the highest bit down.
#pragma once

#include "TestSupport.h"

#include <cstdint>

namespace test {

struct Access {
    enum : std::uint8_t { Read = 0x01, Update = 0x02, Delete = 0x40 };
    // The same bits for a folder.
    enum : std::uint8_t { DeleteWithin = 0x01, CreateWithin = 0x02 };
};

struct ConditionByte {
    enum : std::uint8_t {
        Always = 0x00,
        Environment = 0x0f,
        User = 0x10,
        Terminal = 0x20,
        Channel = 0x40,
        All = 0x80, // else any one of them suffices
        Never = 0xff,
    };
};

// Never for a kind of access that they don't have.
std::uint8_t ConditionOf(const Bytes& attributes, std::uint8_t access);
// The same conditions, and a channel in any case.
Bytes WithChannel(Bytes attributes);

} // namespace test
