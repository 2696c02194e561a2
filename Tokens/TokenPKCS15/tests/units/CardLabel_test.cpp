/*
 * Changes the label in a card's token information step by step and parses the file after each
 * step, as if the card had been pulled out there. InfoWith builds the file before the change and
 * also the one expected at the end. StepsToLabel gives the writes, each with an offset and its
 * bytes, and they have to be applied in their order.
 */
#include "TokenPKCS15/Classes/CardLabel.h"

#include "P15ASN1Codec/owners.h"
#include "SmartCardUtility/SRC/Values/BerTLV.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>

using VC::ByteVector;

namespace {

constexpr int kLongestWrite = 238;

// With so many bytes for the algorithms that the card knows.
ByteVector InfoWith(const std::string& label, int algorithms) {
    ByteVector fields("020100 04080102030405060708 0C0A54657374206D616B6572", 0);
    const ByteVector text(reinterpret_cast<const unsigned char*>(label.data()),
                          static_cast<long>(label.size()));
    fields += SCU::BerTLV(0x80, text).ToByteVector();
    fields += ByteVector("03020560", 0);
    ByteVector list;
    // algorithms counts bytes, and an entry has 7 of them, so 70 gives ten entries. With 0 the
    // list is left out altogether.
    for (int i = 0; i < algorithms; i += 7)
        list += ByteVector("30050201000500", 0);
    if (!list.empty())
        fields += SCU::BerTLV(0xA2, list).ToByteVector();
    fields += ByteVector("1302656E", 0); // the language
    return SCU::BerTLV(0x30, fields).ToByteVector();
}

} // namespace

TEST(CardLabelTest, CanBeReadAfterEachCommand) {
    for (const std::string before : {"Test card", "A name that has all 32 characters"}) {
        for (const std::string after : {"New", "Another longer name for the card"}) {
            for (const int algorithms : {0, 70, 210, 700}) {
                SCOPED_TRACE(before + ", " + after + ", " + std::to_string(algorithms));
                ByteVector file = InfoWith(before.substr(0, 32), algorithms);
                // Zeros behind the information are the room into which a longer label can push the
                // rest.
                file.resize(file.size() + 40, 0);
                const auto steps = StepsToLabel(file, after, kLongestWrite);
                ASSERT_TRUE(steps);
                if (after.size() <= before.size() || algorithms < 200) {
                    EXPECT_EQ(steps->size(), 1U);
                }
                for (const InfoStep& step : *steps) {
                    EXPECT_LE(step.bytes.size(), kLongestWrite);
                    file.ReplacetAtByteVector(step.offset, step.bytes);
                    OwnedTokenInfo info;
                    ASSERT_EQ(cc_pkcs15_parse_tokeninfo(nullptr, &info, file.begin(),
                                                        static_cast<std::size_t>(file.size())),
                              0);
                    // The new label must be there from the first step on. Comparing just its
                    // length ignores the spaces behind it.
                    EXPECT_EQ(std::string(info.label).substr(0, after.size()), after);
                    EXPECT_STREQ(info.serialNumber, "0102030405060708");
                    // The bit string 05 60 has 5 unused bits; bits 1 and 2 are set, which gives 2
                    // + 4.
                    EXPECT_EQ(info.flags, 6U);
                }
                std::string padded = after;
                // A shorter label is filled with spaces to the old length: "New" over "Test card"
                // gets six.
                padded.resize(std::max(after.size(), before.substr(0, 32).size()), ' ');
                const ByteVector wanted = InfoWith(padded, algorithms);
                EXPECT_EQ(file.substr(0, wanted.size()), wanted);
            }
        }
    }
    // No zeros follow here, so a longer label has no room.
    EXPECT_FALSE(StepsToLabel(InfoWith("Test card", 0), "Longer than before", kLongestWrite));
}
