/*
 * Checks the padding of PKCS #1 blocks in both directions: a table of blocks goes through the
 * parser, and a short payload through the type 1 builder. Failures are compared by their message.
 */
#include "IAS/SRC/Unused/Pkcs1Padding.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"

#include <gtest/gtest.h>

namespace {

using test::FailureOf;
using VC::ByteVector;

TEST(Pkcs1Test, FindsTheDataOfABlock) {
    const struct {
        const char* block;
        int type; // -1 for none
        const char* data;
    } cases[] = {
        {"0002 0102030405060708 00 AA00", 2, "AA00"}, {"0002 01020304050607 00 AAAA", -1, ""},
        {"0002 01020304050607080910", -1, ""},        {"0001 FFFFFFFFFFFFFFFF 00", 1, ""},
        {"0001 FFFFFFFFFFFFFFFF 00 AA", 1, "AA"},     {"0001 FFFFFFFFFFFFFFFFFF", -1, ""},
        {"0001 FFFFFEFFFFFFFFFF 00 AA", -1, ""},      {"0000 000000000000000000 AA00", 0, "AA00"},
        {"0000 000000000000000000", 0, ""},           {"0000 0000000000000000 AA00", -1, ""},
        {"0003 0102030405060708 00 AA", -1, ""},      {"0102 0102030405060708 00 AA", -1, ""}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.block);
        int type = -1;
        ByteVector data;
        EXPECT_EQ(
            FailureOf([&] { data = IASSCU::CheckTypePkcsPadding(ByteVector(c.block), type); }),
            c.type < 0 ? VC::ExcEncryptedDataInvalid : "");
        // For a bad block c.type is -1, so the type must still be -1 after the failure.
        EXPECT_EQ(type, c.type);
        EXPECT_EQ(data, ByteVector(c.data));
    }
    // Two bytes are too short for a block, which is reported as a wrong length and not as invalid
    // data.
    int type = 0;
    EXPECT_EQ(FailureOf([&] { IASSCU::CheckTypePkcsPadding(ByteVector("0001"), type); }),
              VC::ExcWrongDataLength);
}

TEST(Pkcs1Test, PadsWhatIsSigned) {
    const ByteVector data("AABB");
    // 13 bytes are 2 of header, 8 of FF, a zero and 2 of data. As 8 bytes of FF are the least, 12
    // must fail already.
    EXPECT_EQ(IASSCU::AddType1Pkcs1Padding(13, data), ByteVector("0001 FFFFFFFFFFFFFFFF 00 AABB"));
    for (const int length : {12, 0, -2147483647})
        EXPECT_EQ(FailureOf([&] { IASSCU::AddType1Pkcs1Padding(length, data); }),
                  VC::ExcWrongDataLength);
}

} // namespace
