#include "SmartCardUtility/SRC/Values/BerTLV.h"

#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/Values/FCI.h"

#include <gtest/gtest.h>

#include <optional>
#include <random>
#include <string>

using SCU::BerTLV;
using SCU::FCI;
using SCU::Tag;
using VC::ByteVector;

namespace {

std::optional<BerTLV> Parsed(const ByteVector& bytes) {
    try {
        return BerTLV(bytes);
    } catch (const VC::CardFrameworkException& e) {
        EXPECT_STREQ(e.GetDebugMessage(), "Error encountered while decoding format.");
        return std::nullopt;
    }
}

ByteVector Nested(int levels) {
    ByteVector bytes("04 00");
    for (; levels > 0; --levels) {
        BerTLV outer(Tag(0x30));
        outer.SetValue(bytes);
        bytes = outer.ToByteVector();
    }
    return bytes;
}

} // namespace

TEST(BerTLV, WritesWhatItReadInShortestForm) {
    const struct {
        const char* input;
        const char* output;
    } cases[] = {
        {"6F 81 05 84 03 A0 00 01", "6F 05 84 03 A0 00 01 "},
        {"84 84 00 00 00 01 AA BB", "84 01 AA "},
        {"84 80 AA", "84 00 "},
        {"BF 81 02 01 01", "fails"},
        {"BF 81 02 02 81 00", "BF 81 02 02 81 00 "},
        {"9F 38 03 01 02 03 00", "9F 38 03 01 02 03 "},
        {"7F 49 81 06 82 02 01 02 81 00", "7F 49 06 82 02 01 02 81 00 "},
        {"", ""},
        {"6F", "fails"},
        {"1F", "fails"},
        {"1F 81", "fails"},
        {"84 01", "fails"},
        {"84 82 01", "fails"},
        {"84 84 80 00 00 01 AA", "fails"},
        {"84 FF FF FF FF FF FF FF FF FF FF FF", "fails"},
        {"6F 03 84 02 AA BB", "fails"}, // the child would end behind its parent
        {"00 6F 08 00 84 01 AA 00 00 81 00", "6F 05 84 01 AA 81 00 "}, // filler
        {"6F 02 00 00", "6F 00 "},
        {"6F 01 FF", "fails"},
        {"00 00", ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.input);
        const std::optional<BerTLV> element = Parsed(ByteVector(c.input));
        EXPECT_EQ(element ? element->ToByteVector().ToString() : "fails", c.output);
    }
}

TEST(BerTLV, LimitsItsDepth) {
    EXPECT_TRUE(Parsed(Nested(BerTLV::kMaxDepth)));
    EXPECT_FALSE(Parsed(Nested(BerTLV::kMaxDepth + 1)));
}

TEST(BerTLV, SurvivesRandomBytes) {
    std::mt19937 random(1);
    // Mostly bytes that make sense somewhere, so that trees come about.
    const ByteVector likely("30 6F 04 84 7F 1F 49 81 82 80 00 01 02 03 05 08 10");
    int read = 0;
    for (int round = 0; round < 50000; ++round) {
        ByteVector bytes = ByteVector::WithRoom(static_cast<int>(random() % 40));
        for (int i = 0; i < bytes.GetPhysicalSize(); ++i) {
            const unsigned value = random();
            bytes.Append(value % 8 == 0 ? static_cast<unsigned char>(value >> 8)
                                        : likely[static_cast<int>(value >> 8) % likely.size()]);
        }
        int pos = 0;
        try {
            const ByteVector once = BerTLV(bytes, pos).ToByteVector();
            ASSERT_LE(pos, bytes.size());
            ASSERT_EQ(BerTLV(once).ToByteVector(), once) << bytes;
            read += once.size() > 4;
        } catch (const VC::CardFrameworkException&) {
        }
    }
    EXPECT_GT(read, 1000);
}

TEST(BerTLV, ReadsElementsInARow) {
    const ByteVector bytes("81 01 AA 99 02 90 00");
    int pos = 0;
    EXPECT_EQ(BerTLV(bytes, pos).getTag(), Tag(0x81));
    EXPECT_EQ(pos, 3);
    EXPECT_EQ(BerTLV(bytes, pos).ValueAsByteVector(), ByteVector("90 00"));
    EXPECT_EQ(BerTLV(bytes, pos).getTag().getSize(), 0);
    EXPECT_EQ(pos, 7);
}

TEST(BerTLV, BuildsTemplates) {
    BerTLV root(Tag(0x70));
    root.add(BerTLV(0x84, ByteVector(0x11, 10)));
    EXPECT_EQ(root.getLength(), 12);
    root.findTag(0x84)->SetValue(ByteVector(0x22, 200));
    EXPECT_EQ(root.getLength(), 203);

    const BerTLV outer(0x4F, root); // becomes 6F
    EXPECT_EQ(outer.ToByteVector().substr(0, 10), ByteVector("6F 81 CE 70 81 CB 84 81 C8 22"));

    EXPECT_FALSE(root.findTag(0x84)->add(root));
    const BerTLV key(0x7F49, ByteVector("82 01 03 81 02 01 02"));
    EXPECT_EQ(key.children().size(), 2u);
    EXPECT_EQ(key.toBinaryContent(), ByteVector("82 01 03 81 02 01 02"));

    BerTLV raw(Tag(0x30)); // wraps bytes that aren't BER
    raw.SetValue(ByteVector("FF"));
    EXPECT_EQ(raw.ToByteVector(), ByteVector("30 01 FF"));
}

TEST(BerTLV, FindsChildren) {
    const BerTLV root(ByteVector("6F 0D 84 01 01 A5 03 88 01 02 84 00 5F2D 00"));
    const BerTLV* const first = root.findTag(0x84);
    const BerTLV* const second = root.findTag(0x84, first);
    ASSERT_TRUE(first != nullptr && second != nullptr);
    EXPECT_EQ(first->getLength(), 1);
    EXPECT_EQ(second->getLength(), 0);
    EXPECT_EQ(root.findTag(0x84, second), nullptr);
    EXPECT_EQ(root.findTag(0x88), nullptr) << "lies one level deeper";

    int count = 0;
    for (const BerTLV* child = nullptr; (child = root.findTag(0, child)) != nullptr;)
        ++count;
    EXPECT_EQ(count, 4);
}

TEST(BerTLV, DescribesItself) {
    EXPECT_EQ(BerTLV(ByteVector("6F 03 84 01 AA")).ToXmlString(), "<BerTLV>\n"
                                                                  "  <Tag id  = \"0x6F \" />\n"
                                                                  "  <Len val = \"0x03 \" />\n"
                                                                  "  <BerTLV>\n"
                                                                  "    <Tag id  = \"0x84 \" />\n"
                                                                  "    <Len val = \"0x01 \" />\n"
                                                                  "    AA \n"
                                                                  "  </BerTLV>\n"
                                                                  "</BerTLV>\n");
}

TEST(FCI, AnswersItsDataObjects) {
    const struct {
        const char* bytes;
        int size, id, descriptor;
        const char* name;
    } cases[] = {
        {"62 0D 81 02 01 00 82 01 01 83 02 50 15 84 00", 0x100, 0x5015, 1, "84 00 "},
        {"6F 07 84 05 A0 00 00 00 63", 0, 0, -1, "84 05 A0 00 00 00 63 "},
        {"62 09 81 01 07 82 00 A5 02 83 00", 0, 0, -1, ""},          // too short, or a level deeper
        {"62 0D 81 02 01 00", 0, 0, -1, ""},                         // cut off
        {"00 62 0A 82 01 01 00 81 02 01 00 00 00", 0x100, 0, 1, ""}, // filler between them
        {"", 0, 0, -1, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.bytes);
        const FCI fci{ByteVector(c.bytes)};
        EXPECT_EQ(fci.GetFileSize(), c.size);
        EXPECT_EQ(fci.GetFileId(), c.id);
        EXPECT_EQ(fci.GetFDB(), c.descriptor);
        EXPECT_EQ(fci.GetFileName().ToString(), c.name);
    }
}
