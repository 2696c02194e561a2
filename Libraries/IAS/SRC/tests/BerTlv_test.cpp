/*
 * Checks how BER-TLV objects are written, parsed, searched and taken apart. Most inputs are short
 * hex strings made to hit a limit of the format, such as a length that needs one more byte.
 * Failures are compared by the text of the exception, and where an object or a result is used
 * again after one, the test also shows that it wasn't damaged.
 */
#include "IAS/SRC/Commands/BerTlv.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"

#include <gtest/gtest.h>

namespace {

using IAS::CBerTlv;
using test::FailureOf;
using VC::ByteVector;

std::string Hex(const VC::ByteVectorBase& bytes) {
    return bytes.ToString();
}

// Lengths up to 127 take one byte. From 128 on, a byte 81, 82 or 83 says how many follow: 256 is
// 82 01 00.
TEST(BerTlvTest, WritesTheShortestLength) {
    const struct {
        unsigned long tag;
        int size;
        const char* header;
    } cases[] = {{0x5F20, 0, "5F 20 00 "},
                 {0x80, 127, "80 7F "},
                 {0x7F49, 128, "7F 49 81 80 "},
                 {0x04, 256, "04 82 01 00 "},
                 {0x04, 65536, "04 83 01 00 00 "}};
    for (const auto& c : cases) {
        const ByteVector bytes = CBerTlv(c.tag, c.size);
        // Compares the header alone, as the content behind it doesn't matter here.
        EXPECT_EQ(Hex(bytes).substr(0, std::string(c.header).size()), c.header);
        const CBerTlv read(bytes);
        EXPECT_EQ(read.tag(), c.tag);
        EXPECT_EQ(read.data().size(), c.size);
    }
    // An object without a tag has no bytes at all, unlike one with empty content.
    EXPECT_TRUE(CBerTlv().octet().empty());
}

TEST(BerTlvTest, RefusesWhatIsNoObject) {
    // 7FFFFFFF is the greatest 32-bit signed number, so adding the header to it would overflow.
    // The length in eight bytes is only 2, but a single byte follows.
    const struct {
        const char* bytes;
        const char* failure;
    } cases[] = {{"", VC::ExcIllegalParameter},
                 {"80", VC::ExcFormatDecodingError},
                 {"5F", VC::ExcFormatDecodingError},
                 {"1F8181810100", VC::ExcFormatDecodingError},           // a tag of five bytes
                 {"8080000000", VC::ExcFormatDecodingError},             // no definite length
                 {"808480000000", VC::ExcFormatDecodingError},           // 2^31 bytes
                 {"80847FFFFFFF01", VC::ExcFormatDecodingError},         // fewer than it says
                 {"8088000000000000000201", VC::ExcFormatDecodingError}, // the same, with zeros
                 {"8003AABB", VC::ExcFormatDecodingError}};
    CBerTlv object(0x81, ByteVector("AA"));
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes);
        EXPECT_EQ(FailureOf([&] { object = ByteVector(c.bytes); }), c.failure);
    }
    // None of the failed assignments may have changed the object.
    EXPECT_EQ(Hex(object.octet()), "81 01 AA ");
    EXPECT_EQ(FailureOf([] { CBerTlv().data(); }), VC::ExcFail);
    EXPECT_EQ(FailureOf([] { CBerTlv(0x30, 0).asByte(); }), VC::ExcFail);
    // The tag 80 lacks the bit 20 of constructed objects, so it can't have children; 30 has it.
    EXPECT_EQ(FailureOf([] { CBerTlv(0x80, 0).getSubTlvs(); }), VC::ExcFail);
}

TEST(BerTlvTest, ReadsLengthsOfCardsThatLeaveOutThePrefix) {
    // 85 is meant as the length 133 itself. By the rules it announces five bytes of length, so
    // without the second argument the parser takes the FFs for a huge one and refuses.
    ByteVector bytes("A485");
    bytes += ByteVector(0xFF, 133);
    EXPECT_EQ(CBerTlv(bytes, 1).data().size(), 133);
    EXPECT_EQ(FailureOf([&] { CBerTlv{bytes}; }), VC::ExcFormatDecodingError);
}

TEST(BerTlvTest, FindsChildren) {
    // Bytes 00 and FF between the objects are filling and are skipped, which leaves 80, 81 and 80.
    const ByteVector content("0000800111008101220000FF80020A");
    EXPECT_EQ(CBerTlv::getSubTlvs(content).size(), 3U);
    EXPECT_EQ(Hex(CBerTlv::getSubTlv(0x81, content).data()), "22 ");
    EXPECT_TRUE(CBerTlv::getSubTlv(0x82, content).isNull());
    // Asking for a single object is refused when its tag occurs twice; an absent one gives a null
    // object.
    EXPECT_EQ(FailureOf([&] { CBerTlv::getSubTlv(0x80, content); }), VC::ExcFormatDecodingError);
    // Of the last one there is less than it says.
    EXPECT_EQ(Hex(CBerTlv::getSubTlvs(0x80, content)[1].data()), "0A ");

    CBerTlv parent(0x30, 0);
    // A null object adds nothing, and plain bytes are taken as an object already encoded.
    parent << CBerTlv(0x80, 1) << CBerTlv() << ByteVector("810105");
    EXPECT_EQ(parent.getSubTlvs().size(), 2U);
    EXPECT_EQ(parent.getSubTlv(0x81).asByte(), 5);
}

TEST(BerTlvTest, TellsTheSizeBeforeAllOfItIsThere) {
    // Two bytes of header and two of content make 4, though only three bytes are there. The second
    // argument is where to start; -1 means that the size can't be told, also when it exceeds an
    // int.
    EXPECT_EQ(CBerTlv::getBerTlvSize(ByteVector("8002AA"), 0), 4);
    EXPECT_EQ(CBerTlv::getBerTlvSize(ByteVector("8002AA"), 3), -1);
    EXPECT_EQ(CBerTlv::getBerTlvSize(ByteVector("5F"), 0), -1);
    EXPECT_EQ(CBerTlv::getBerTlvSize(ByteVector("80847FFFFFFF"), 0), -1);
}

TEST(BerTlvTest, SplitsAndMerges) {
    const ByteVector content("30068001AA8101BB8200");
    CBerTlv object(0x70, content);
    ByteVector headers;
    ByteVector values;
    object.split(headers, values);
    // Only contents of primitive objects go to the values. The length of 30 then counts the
    // headers left in it, 4 in place of 6, and merge has to work out the 6 again.
    EXPECT_EQ(Hex(headers), "30 04 80 01 81 01 82 00 ");
    EXPECT_EQ(Hex(values), "AA BB ");
    object.clear();
    object.merge(headers, values);
    EXPECT_EQ(object.data(), content);
    // Values left over and values missing are different failures.
    EXPECT_EQ(FailureOf([&] { object.merge(headers, ByteVector("AABBCC")); }),
              VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { object.merge(headers, ByteVector("AA")); }),
              VC::ExcFormatDecodingError);

    // A hundred objects within each other are deeper than split and merge are willing to follow.
    ByteVector nested;
    for (int i = 0; i < 100; ++i)
        nested = CBerTlv(0x30, nested);
    EXPECT_EQ(FailureOf([&] { CBerTlv(0x30, nested).split(headers, values); }),
              VC::ExcFormatDecodingError);
    EXPECT_EQ(FailureOf([&] { object.merge(nested, values); }), VC::ExcFormatDecodingError);
}

} // namespace
