/*
 * Checks how file control parameters are put together, read and refused, and how the compact
 * security attributes inside them pair access modes with conditions. Setters fill an object that a
 * conversion to ByteVector writes as a template with tag 62; the way back starts from the bytes a
 * card answers. Questions such as isPrivate and state are then answered from the parsed object.
 * Input that is refused must leave an existing object as it was.
 */
#include "IAS/SRC/Commands/FileControlParameters.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"

#include <gtest/gtest.h>

namespace {

using IAS::CFileControlParameters;
using IAS::CSecurityAttributeCompact;
using test::FailureOf;
using VC::ByteVector;
using Condition = std::pair<bool, unsigned char>;

TEST(FileControlParametersTest, BuildsTheTemplateOfANewFile) {
    EXPECT_EQ(ByteVector(CFileControlParameters()), ByteVector("6200"));

    CSecurityAttributeCompact attribute;
    // The conditions are set in the wrong order on purpose of the check: 8C03031234 has the mode
    // byte 03, then 12 for bit 2 and 34 for bit 1, the higher bit first.
    attribute.setSecurityConditionByte(2, 0x12);
    attribute.setSecurityConditionByte(1, 0x34);
    CFileControlParameters file(CFileControlParameters::TransparentEF);
    file.setSize(0x100);
    file.setSizeInclStruct(0xFFFF);
    file.setFileIdentifier(ByteVector("2F01"));
    file.setShortFileIdentifier(ByteVector("01"));
    // The order of the calls doesn't count: the name is set before the proprietary data but is
    // written last, as 8405A000000001.
    file.setDfName(ByteVector("A000000001"));
    file.setProprietaryBerTlvData(ByteVector("C000"));
    file.setProprietaryNonBerTlvData(ByteVector("07"));
    // With false the attribute stands directly in the template as 8C.
    file.setSecurityAttributeCompact(attribute, false);
    EXPECT_EQ(ByteVector(file), ByteVector("6225 80020100 8102FFFF 820101 83022F01 880101 A502C000"
                                           "850107 8C03031234 8405A000000001"));
    file = CFileControlParameters(CFileControlParameters::DF);
    // With true the lists go into A1, contacts as 8C and contactless as 9C. The two attributes of
    // the second list share one object: 5 + 8 = 13 bytes, hence A10D.
    file.setSecurityAttributesCompact({attribute}, {attribute, attribute}, true);
    EXPECT_EQ(ByteVector(file), ByteVector("6212 820138 A10D 8C03031234 9C06031234031234"));
}

TEST(FileControlParametersTest, ReadsTheAnswerOfASelection) {
    // The template with 62 sits inside one with 6F, next to an empty name, and the status word
    // follows. The inner one counts: the name is AA, and neither 6F nor 9000 is written back.
    const CFileControlParameters file(
        ByteVector("6F22 8400 621E 81020200 820101 8303010203 8800 8A0105 A108 8C021011 9C020122"
                   "8401AA 9000"));
    EXPECT_EQ(file.type(), CFileControlParameters::TransparentEF);
    EXPECT_EQ(file.size(), 0x200);
    // Reading is more lenient than the setter, which refuses an identifier of three bytes.
    EXPECT_EQ(file.fileIdentifier(), ByteVector("010203"));
    // The object is there but empty (8800), which is told as FF.
    EXPECT_EQ(file.shortFileIdentifier(), ByteVector("FF"));
    EXPECT_EQ(file.dfName(), ByteVector("AA"));
    const auto contact = file.securityAttributesCompact(CFileControlParameters::Contact);
    const auto contactless = file.securityAttributesCompact(CFileControlParameters::Contactless);
    ASSERT_EQ(contact.size(), 1U);
    ASSERT_EQ(contactless.size(), 1U);
    EXPECT_EQ(contact[0].securityConditionByte(0x10), Condition(true, 0x11));
    EXPECT_EQ(contactless[0].securityConditionByte(0x01), Condition(true, 0x22));
    // What other processes find in the cache is the same.
    EXPECT_EQ(ByteVector(file), ByteVector("621E 81020200 820101 8303010203 8800 8A0105 A108"
                                           "8C021011 9C020122 8401AA"));

    // Without a 62 inside, the content of 6F itself is read.
    EXPECT_EQ(CFileControlParameters(ByteVector("6F03820138")).type(), CFileControlParameters::DF);
}

// Mode bit 01 is reading. A file is private if no interface lets it be read without the user, so
// 91 over contacts with 41 over contactless is not private, but 91 with D1 is. Without a condition
// for reading it counts as private.
TEST(FileControlParametersTest, TellsWhetherReadingNeedsTheUser) {
    const struct {
        const char* attributes;
        bool isPrivate;
    } cases[] = {
        {"8C020100", false},          // everybody
        {"8C020141", false},          // a channel
        {"8C020191", true},           // the user
        {"8C020191 9C020141", false}, // only over contacts
        {"8C020100 9C0201D1", false},
        {"8C020191 9C0201D1", true},
        {"8C0201FF", true}, // nobody
        {"8C020200", true}, // no word of reading
        {"", true},
    };
    for (const auto& [attributes, isPrivate] : cases) {
        ByteVector answer(attributes);
        // The length goes in before the tag, while size() still counts the attributes alone:
        // 8C020100 becomes 62048C020100.
        answer.insert(0, static_cast<unsigned char>(answer.size()));
        answer.insert(0, static_cast<unsigned char>(0x62));
        EXPECT_EQ(CFileControlParameters(answer).isPrivate(), isPrivate) << attributes;
    }
}

// State 0 means that 8A is missing. Bit 02 makes no difference where bit 04 is set: 05 and 07 are
// both 3, 04 and 06 both 4. Values that fit no state, such as 02 and 10, give 6.
TEST(FileControlParametersTest, TellsTheLifeCycle) {
    const struct {
        const char* bytes;
        int state;
    } cases[] = {{"6200", 0},       {"62038A0101", 1}, {"62038A0103", 2}, {"62038A0105", 3},
                 {"62038A0107", 3}, {"62038A0104", 4}, {"62038A0106", 4}, {"62038A010C", 5},
                 {"62038A010F", 5}, {"62038A0110", 6}, {"62038A0102", 6}};
    for (const auto& c : cases)
        EXPECT_EQ(CFileControlParameters(ByteVector(c.bytes)).state(), c.state) << c.bytes;
}

// Wrong tags, cut or doubled objects and values of the wrong length are format errors. In 8C020311
// the mode 03 calls for two conditions and one is there, which is an illegal parameter.
TEST(FileControlParametersTest, RefusesOtherAnswers) {
    const struct {
        const char* bytes;
        const char* failure;
    } cases[] = {{"", VC::ExcIllegalParameter},
                 {"6400", VC::ExcFormatDecodingError},
                 {"6205820101", VC::ExcFormatDecodingError},
                 {"620482020101", VC::ExcFormatDecodingError},
                 {"6203800101", VC::ExcFormatDecodingError},
                 {"620581030000FF", VC::ExcFormatDecodingError},
                 {"620488020101", VC::ExcFormatDecodingError},
                 {"62028A00", VC::ExcFormatDecodingError},
                 {"6206820101820101", VC::ExcFormatDecodingError},
                 {"62048C020311", VC::ExcIllegalParameter}};
    CFileControlParameters file(CFileControlParameters::DF);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes);
        EXPECT_EQ(FailureOf([&] { file = ByteVector(c.bytes); }), c.failure);
    }
    // Sizes are written in two bytes, so 0xFFFF is the largest one.
    EXPECT_EQ(FailureOf([&] { file.setSize(0x10000); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { file.setSizeInclStruct(-1); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { file.setFileIdentifier(ByteVector("010203")); }),
              VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { file.setShortFileIdentifier(ByteVector("0102")); }),
              VC::ExcIllegalParameter);
    // Both sizes lie just outside the range of 5 to 16 bytes.
    for (const int size : {4, 17})
        EXPECT_EQ(FailureOf([&] { file.setDfName(ByteVector(0xA0, size)); }),
                  VC::ExcIllegalParameter);
    // None of the refused assignments and setters may have left a trace.
    EXPECT_EQ(ByteVector(file), ByteVector("6203820138"));
    EXPECT_EQ(FailureOf([] { CFileControlParameters{CFileControlParameters::OtherFile}; }),
              VC::ExcFail);
}

TEST(SecurityAttributeCompactTest, HasAConditionForEachAccessMode) {
    // 8D is the proprietary bit 80 with the modes 08, 04 and 01, so 10, 20 and 30 belong to them
    // in this order. The FF is left over and is not written back.
    CSecurityAttributeCompact attribute(ByteVector("8D102030FF"));
    EXPECT_TRUE(attribute.proprietary());
    EXPECT_EQ(attribute.securityConditionByte(0x04), Condition(true, 0x20));
    EXPECT_FALSE(attribute.securityConditionByte(0x02).first);
    EXPECT_EQ(FailureOf([&] { attribute = ByteVector("8D1020"); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { attribute = ByteVector(""); }), VC::ExcIllegalParameter);
    EXPECT_EQ(ByteVector(attribute), ByteVector("8D102030"));

    attribute.setProprietary(false);
    // Just the low seven bits select modes. 89 clears 08 and 01, which leaves 04; 186 then sets 04
    // and 02 to 90, hence 069090.
    attribute.clearSecurityConditionByte(0x89);
    attribute.setSecurityConditionByte(0x186, 0x90);
    EXPECT_EQ(ByteVector(attribute), ByteVector("069090"));
}

} // namespace
