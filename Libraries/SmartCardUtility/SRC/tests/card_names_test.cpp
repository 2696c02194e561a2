#include "SmartCardUtility/SRC/Readers/CardNames.h"
#include "SmartCardUtility/SRC/Readers/Vxcard.h"
#include "TestSupport.h"

#include <gtest/gtest.h>

#include <cstring>

namespace {

using namespace std::string_literals;

class CardNames : public testing::Test {
protected:
    void WriteTypes(const std::string& text) const { test::WriteFile(m_root / "atr.cnf", text); }

private:
    test::TempDir m_root;
    test::ScopedEnv m_environment{"VC_PATH", m_root.Path()};
};

// What VxCardListCards gives for an ATR in a buffer of just its size; "untouched" when it gives
// nothing.
std::string ListCards(const std::string& atr) {
    const test::Bytes bytes = test::FromHex(atr);
    char* cards = nullptr;
    unsigned long length = 0;
    EXPECT_EQ(VxCardListCards(0, bytes.data(), nullptr, 0, &cards, &length), 0);
    const std::string result = cards != nullptr ? std::string(cards, length) : "untouched";
    EXPECT_EQ(VxCardFreeMemory(0, cards), 0);
    return result;
}

bool Matches(const SCU::StringList& names, const std::string& atr) {
    const test::Bytes bytes = test::FromHex(atr);
    return SCU::IsCardMatchAtr(names,
                               VC::ByteVectorBase(bytes.data(), static_cast<int>(bytes.size())));
}

TEST_F(CardNames, ListsTheFirstTypeThatFitsTheStartOfTheAtr) {
    WriteTypes("# Card: Comment\r\nCard: CardOne\r\nATR: 3b6e00\r\nATRMASK: FFFFFF\r\n"
               "Card: CardTwo\nATR: 3BFF\nATRMASK: FFFF\n"
               "Card: Masked\nATR: 3B11\nATRMASK: 00FF\n"
               "Card: Late\nATR: 3B6E00\nATRMASK: FFFFFF\n");
    const struct {
        const char* atr;
        std::string cards;
    } cases[] = {
        {"3B6E000080", "CardOne\0\0"s},
        {"3BFF1300", "CardTwo\0\0"s},
        {"3F11AA55", "Masked\0\0"s},
        {"3B021450", "\0"s},
    };
    for (const auto& [atr, cards] : cases)
        EXPECT_EQ(ListCards(atr), cards) << atr;
}

TEST_F(CardNames, ListReusesTheBufferAndLeavesItAloneWithoutCards) {
    const test::Bytes atr = test::FromHex("3B00");
    char* cards = nullptr;
    unsigned long length = 7;
    const auto list = [&] { return VxCardListCards(0, atr.data(), nullptr, 0, &cards, &length); };
    EXPECT_EQ(list(), 0x80100001);
    for (const char* text : {"", "ATR: 3B00\nATRMASK: FFFF\n"}) {
        WriteTypes(text);
        EXPECT_EQ(list(), 0);
    }
    EXPECT_EQ(cards, nullptr);
    EXPECT_EQ(length, 7u);

    WriteTypes("Card: C\nATR: 3B00\nATRMASK: FFFF\n");
    EXPECT_EQ(list(), 0);
    EXPECT_EQ(std::string(cards, length), "C\0\0"s);
    WriteTypes("Card: C\n");
    EXPECT_EQ(list(), 0);
    EXPECT_EQ(std::string(cards, length), "\0"s);
    VxCardFreeMemory(0, cards);
}

TEST_F(CardNames, FindsTheEndOfTheAtrByItsStructure) {
    const std::string atrs[] = {
        "3B021450",                  // two historical bytes
        "3B800181",                  // T=1 has a check byte
        "3B80800101",                // the same, declared in the second group
        "3BF1112233104455",          // T=0 has none
        "3B" + std::string(64, 'F'), // never ends: 33 bytes
    };
    for (const std::string& atr : atrs) {
        const auto type = [&](const std::string& name, std::size_t digits) {
            const std::string zeros(digits, '0');
            return "Card: " + name + "\nATR: " + zeros + "\nATRMASK: " + zeros + "\n";
        };
        WriteTypes(type("Longer", atr.size() + 2) + type("Exact", atr.size()));
        EXPECT_EQ(ListCards(atr), "Exact\0\0"s) << atr;
    }
}

TEST_F(CardNames, UnusableTypesFitNoCard) {
    const char* const types[] = {
        "Card: A\nATRMASK: 0000\n",
        "Card: A\nATR: 3B00\n",
        "Card: A\nCard: B\nATR: 3B00\nATRMASK: FFFF\n", // the lines belong to B
        "Card: A\nATR: 3B00\nATRMASK: 00\n",
        "Card: A\nATR: 3B00\nATRMASK: \n",
        "Card: A\nATR: 3B000\nATRMASK: 00000\n",
        "Card: A\nATR: 3BXX\nATRMASK: 0000\n",
        "Card: A\nATR: 3B00\nATRMASK: 00 0\n",
    };
    for (const char* text : types) {
        WriteTypes(text);
        EXPECT_FALSE(Matches({"A"}, "3B00")) << text;
        EXPECT_NE(ListCards("3B00").substr(0, 1), "A") << text;
    }
}

TEST_F(CardNames, MatchNeedsANamedTypeOfTheSameLength) {
    WriteTypes("Card: One\nATR: 3B8F8001\nATRMASK: FFFFFF00\n"
               "Card: Two\nATR: 3B00\nATRMASK: FFFF\n"
               "Card: Copied\nATR: 3B...\nATRMASK: FF...\n"
               "Card: Copied\nATR: 3B 01 \nATRMASK: FF FF\n"
               "Card: Copied\nATR: 3B 02\nATRMASK: FFFF\n");
    const struct {
        SCU::StringList names;
        const char* atr;
        bool matches;
    } cases[] = {
        {{"One"}, "3B8F8000", true},
        {{"One"}, "3B8F80FF", true},
        {{"One"}, "3B8F8101", false},
        {{"One"}, "3B8F80", false},
        {{"One"}, "3B8F800100", false},
        {{"One"}, "", false},
        {{"One", "Two"}, "3B00", true},
        {{"Missing", "Two"}, "3B00", true},
        {{}, "3B00", false},
        {{"Tw"}, "3B00", false},
        {{"Copied"}, "3B01", true},
        {{"Copied"}, "3B02", true},
        {{"Copied"}, "3B00", false},
    };
    for (const auto& [names, atr, matches] : cases)
        EXPECT_EQ(Matches(names, atr), matches) << names.ToMultiString() << " " << atr;
}

TEST_F(CardNames, OnlyUsableTypesAreRemembered) {
    EXPECT_FALSE(Matches({"A"}, "3B00"));
    WriteTypes("Card: A\nATR: 3B00\nATRMASK: FFFF\nCard: B\nATR: 3B01\n");
    EXPECT_TRUE(Matches({"A"}, "3B00"));
    EXPECT_FALSE(Matches({"B"}, "3B01"));
    WriteTypes("Card: B\nATR: 3B01\nATRMASK: FFFF\n");
    EXPECT_TRUE(Matches({"A"}, "3B00"));
    EXPECT_TRUE(Matches({"B"}, "3B01"));
}

TEST(ConvHex, ConvertsWholePairsInPlace) {
    const struct {
        const char* text;
        int size;
        const char* bytes;
    } cases[] = {
        {"2a7B", 4, "\x2A\x7B"}, {"2A7B", 3, "\x2A"}, {"2A7", 100, "\x2A"},
        {"2A", 0, "2A"},         {"2A", -1, "2A"},
    };
    for (const auto& [text, size, bytes] : cases) {
        std::string buffer = text;
        ConvHex(reinterpret_cast<unsigned char*>(buffer.data()), size);
        EXPECT_EQ(buffer.substr(0, std::strlen(bytes)), bytes) << text << " " << size;
    }
}

} // namespace
