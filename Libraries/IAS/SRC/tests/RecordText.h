// Records of card files as hexadecimal text, whole and damaged.
#pragma once

#include "CoreLib/tests/DerText.h"

#include <gtest/gtest.h>

#include <string>

namespace test {

inline std::string Wrapped(const std::string& tag, const std::string& contents) {
    return tag + Text(VC::CDerOctet::LengthOctets(Hex(contents).size())) + Text(Hex(contents));
}

inline std::string Sequence(const std::string& contents) {
    return Wrapped("30", contents);
}

// Whatever `read` makes a record of can be changed, written and read again. The record is damaged
// in every place: cut there, or with another byte.
template <typename Read, typename Change>
void ExpectRefusedOrRewritable(const std::string& record, Read read, Change change) {
    int readCount = 0;
    const auto check = [&](const std::string& damaged) {
        decltype(read(damaged)) object;
        if (Outcome([&] { object = read(damaged); }) != "done")
            return;
        ++readCount;
        change(*object);
        const std::string written = Outcome([&] { return Text(object->encode()); });
        EXPECT_EQ(written.substr(0, 2), "30") << damaged << ": " << written;
        EXPECT_EQ(Outcome([&] { return Text(read(written)->encode()); }), written) << damaged;
    };
    for (std::size_t i = 0; i < record.size(); i += 2) {
        check(record.substr(0, i));
        for (const char* const byte : {"00", "01", "02", "05", "30", "7f", "80", "a0", "ff"})
            check(std::string(record).replace(i, 2, byte));
    }
    EXPECT_GT(readCount, 0);
}

} // namespace test
