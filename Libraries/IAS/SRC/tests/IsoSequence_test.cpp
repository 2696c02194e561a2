/*
 * Checks, by comparing hex text, that sequences of card information survive reading and writing,
 * that flags turn into bit strings and back, and that a file is split into its elements. A number
 * as template argument picks the kind of sequence, and Setup comes before members are set, decoded
 * or encoded. Outcome turns results and exceptions into one string, so that both fit the same
 * comparison.
 */
#include "IAS/SRC/CardInformation/IsoSequence.h"

#include "CoreLib/tests/DerText.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

using IASSCU::CISOSequence;
using test::Der;
using test::Hex;
using test::Outcome;
using test::Text;
using VC::CInteger;

template <int Type>
CISOSequence<Type> Read(const std::string& der) {
    CISOSequence<Type> sequence(Der(der));
    sequence.Setup();
    sequence.Decode();
    return sequence;
}

TEST(IsoSequenceTest, WritesWhatItReads) {
    // A PIN with reference 0, which isn't written, and one with all the tags there are.
    const std::string plain = "300d030206c00a0101020104020108";
    // Decoding gives 0 for the reference that these bytes lack.
    EXPECT_EQ(0, int(CInteger(Read<4>(plain).Member("pwdReference"))));
    CISOSequence<4> password;
    password.Setup();
    password.Member("pwdFlags", IASSCU::flagsToBitstring(3));
    password.Member("pwdType", VC::CEnum(1));
    password.Member("minLength", CInteger(4));
    password.Member("storedLength", CInteger(8));
    password.Member("pwdReference", CInteger(0));
    password.Encode();
    EXPECT_EQ(Text(password), plain);
    // 0x81 needs two content bytes, 0081, since 81 alone would be a negative INTEGER.
    password.Member("pwdReference", CInteger(0x81));
    password.Member("padChar", Der("040100"));
    password.Member("path", Der("300404023f00"));
    password.Member("cioSecurityId", CInteger(2));
    password.Encode();
    EXPECT_EQ(Text(password), "301d030206c00a010102010402010880020081040100300404023f00820102");

    // An object whose attributes stand under tags of their own.
    const auto object = Read<26>("300e3000a00430020400a10430020500");
    EXPECT_EQ(Text(object.Member("classAttributes")), "0000");
    EXPECT_EQ(Text(object.Member("subClassAttributes")), "30020400");
    EXPECT_EQ(Text(object.Member("typeAttributes")), "30020500");
}

TEST(IsoSequenceTest, ReadsUnderOtherTags) {
    const auto algorithmIn = [](const std::string& der) {
        return Outcome([&] { return Text(Read<46>(der).Member("algorithm")); });
    };
    // The outer tag may be a1 in place of 30, but 31, a SET, is refused, and a NULL where the
    // object identifier belongs counts as missing data.
    EXPECT_EQ(algorithmIn("a10506032a0304"), "06032a0304");
    EXPECT_EQ(algorithmIn("310506032a0304"), VC::ExcFormatDecodingError);
    EXPECT_EQ(algorithmIn("30020500"), VC::ExcBERMandatoryDataMissing);
}

TEST(IsoSequenceTest, FlagsAreNamedBits) {
    // Bit n of the number is bit n of the string, counted from the top of the first byte, and
    // trailing zero bits are dropped: 0x100 is bit 8, which gives the bytes 00 80 with 7 bits
    // unused.
    const struct {
        unsigned flags;
        const char* bits;
    } cases[] = {{0, "030100"},
                 {1, "03020780"},
                 {3, "030206c0"},
                 {0x100, "0303070080"},
                 {0x80000000, "03050000000001"}};
    for (const auto& c : cases) {
        EXPECT_EQ(Text(IASSCU::flagsToBitstring(static_cast<int>(c.flags))), c.bits);
        EXPECT_EQ(static_cast<unsigned>(IASSCU::bitstringToFlags(VC::CBitString(Der(c.bits)))),
                  c.flags);
    }
    // The set bit has the number 4 * 8 + 3 = 35, too high for 32 flags, and is ignored.
    EXPECT_EQ(IASSCU::bitstringToFlags(VC::CBitString(Der("0306040000000010"))), 0);
}

TEST(IsoSequenceTest, FileIsSplitIntoElements) {
    // Bytes 00 and ff around elements are skipped. In the last row the second element claims 5
    // bytes where 3 follow, and the call fails as a whole although the first one is good.
    const struct {
        const char* file;
        const char* elements;
    } cases[] = {{"", ""},
                 {"ff", ""},
                 {"00", ""},
                 {"00003000ff", "3000 "},
                 {"3000300302010500ff00", "3000 3003020105 "},
                 {"30003005020105", VC::ExcBERInconsistentDataLength}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file);
        EXPECT_EQ(Outcome([&] {
                      std::string elements;
                      for (const VC::ByteVector& e : IASSCU::getConcatinatedOctets(Hex(c.file)))
                          elements += Text(e) + " ";
                      return elements;
                  }),
                  c.elements);
    }
}

} // namespace
