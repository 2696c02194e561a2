// Processes may be killed, and cards refuse, at any command.
#include "IAS/SRC/Card/ListRewriting.h"

#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/tests/CardTerminal.h"
#include "IAS/SRC/tests/StatusOf.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

namespace {

using test::Bytes;
using VC::ByteVector;

const char kFile[] = "2f10";
constexpr int kFileSize = 1500;

// Refuses commands to write from one on: that one only, or all.
class WritingTerminal : public test::CardTerminal {
public:
    using CardTerminal::CardTerminal;

    void sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                  const ByteVector& data, unsigned long le, ByteVector& response,
                  unsigned short& sw) override {
        const int number = ins == 0xD6 ? writes++ : -1;
        if (number == refused || (isLast && number > refused)) {
            response.clear();
            sw = 0x6581;
            return;
        }
        CardTerminal::sendAPDU(cla, ins, p1, p2, data, le, response, sw);
    }

    int writes = 0;
    int refused = -2;
    bool isLast = false;
};

// An object of that size, with its own letter inside.
struct Object {
    char letter;
    int size;

    Bytes Encoded() const {
        Bytes bytes = {0x30, 0x82, static_cast<std::uint8_t>((size - 4) >> 8),
                       static_cast<std::uint8_t>(size - 4)};
        bytes.resize(static_cast<std::size_t>(size), static_cast<std::uint8_t>(letter));
        return bytes;
    }
};
using Objects = std::vector<Object>;

constexpr std::uint8_t kNoFill = 0x01;

Bytes ListOf(const Objects& objects, std::uint8_t fill = 0x00) {
    Bytes list;
    for (const Object& object : objects) {
        const Bytes bytes = object.Encoded();
        list.insert(list.end(), bytes.begin(), bytes.end());
    }
    if (fill != kNoFill)
        list.resize(kFileSize, fill);
    return list;
}

bool IsFiller(std::uint8_t byte) {
    return byte == 0x00 || byte == 0xFF;
}

Bytes WithoutFiller(Bytes file) {
    while (!file.empty() && IsFiller(file.back()))
        file.pop_back();
    return file;
}

// The letters of the objects that a reader finds whole, and how many elements are none of them.
std::string Found(const Bytes& file, const Objects& known, int& others) {
    std::string letters;
    const ByteVector content = test::VectorOf(file);
    for (int start = 0; start < content.size() && !IsFiller(content[start]);) {
        const int size = IAS::CBerTlv::getBerTlvSize(content, static_cast<unsigned long>(start));
        if (size <= 0 || size > content.size() - start)
            return "unreadable";
        const Bytes element(file.begin() + start, file.begin() + start + size);
        const auto object = std::find_if(known.begin(), known.end(),
                                         [&](const auto& o) { return o.Encoded() == element; });
        if (object != known.end())
            letters += object->letter;
        else
            ++others;
        start += size;
    }
    return letters;
}

class ListRewritingTest : public testing::TestWithParam<bool> {
protected:
    // Gives the status of the change.
    int Rewrite(const Objects& before, std::uint8_t fill, const Objects& after, int refused,
                bool isLast) {
        card = std::make_shared<test::IasCard>();
        card->AddFile(kFile, ListOf(before, fill));
        terminal = std::make_unique<WritingTerminal>(card);
        terminal->refused = refused;
        terminal->isLast = isLast;
        IAS::CCiaCard commands(*terminal);
        const IAS::CCiaPath path(ByteVector(0), ByteVector(kFile));
        const IAS::CCiaFile file =
            GetParam() ? IAS::CCiaFile(commands, path, nullptr) : IAS::CCiaFile(commands, path);
        return test::StatusOf(
            [&] { IAS::RewriteList(file, test::VectorOf(ListOf(after, kNoFill))); });
    }

    std::shared_ptr<test::IasCard> card;
    std::unique_ptr<WritingTerminal> terminal;
};

TEST_P(ListRewritingTest, LosesNothingWhereverItEnds) {
    const Object a{'a', 100}, b{'b', 150}, c{'c', 120}, d{'d', 90}, big{'B', 500};
    const struct {
        Objects before;
        Objects after;
        std::string stay;
        int mostHidden; // of those that stay
        std::uint8_t fill = 0x00;
    } cases[] = {
        {{}, {a}, "", 0},
        {{a, b}, {a, b, c}, "ab", 0},
        {{a, b}, {a, b, big}, "ab", 0},
        {{a, b}, {a, b, c}, "ab", 0, 0xFF},
        {{a, d, c, b}, {a, c, b}, "acb", 1},
        {{d, a, a}, {a, a}, "aa", 1},
        {{a, b, c}, {a, b}, "ab", 0},
        {{a, big}, {a}, "a", 0},
        {{a, big, b, c}, {a, b, c}, "abc", 1},
        {{a, b, big, c}, {a, big, c}, "aBc", 1},
        {{a, b, c, d}, {a, {'x', 100}, c, d}, "acd", 1}, // shorter
        {{a, b, d, d}, {a, {'x', 180}, d, d}, "add", 0}, // longer
        {{a, b, c, d}, {a, {'x', 152}, c, d}, "acd", 0},
        {{a, b, c, d}, {a, {'x', 148}, c, d}, "acd", 0},
        {{a, b, c, d}, {a, {'x', 150}, c, d}, "acd", 0},
        {{a, b, c, d}, {a, {'x', 151}, c, d}, "acd", 0},
        {{a, b, c, d}, {a, {'x', 149}, c, d}, "acd", 0},
        {{a, {'e', 20}, {'f', 20}}, {a, {'x', 21}, {'f', 20}}, "af", 0},
        {{d, {'e', 90}, {'f', 90}, {'g', 20}}, {{'e', 90}, {'f', 90}, {'g', 20}}, "efg", 0},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &test - cases);
        ASSERT_EQ(Rewrite(test.before, test.fill, test.after, -2, false), 0x9000);
        EXPECT_EQ(card->File(kFile), ListOf(test.after));
        const int writes = terminal->writes;
        for (int n = 0; n < writes; ++n) {
            SCOPED_TRACE(testing::Message() << "command " << n);
            EXPECT_EQ(Rewrite(test.before, test.fill, test.after, n, true), 0x6581);
            Objects known = test.before;
            known.insert(known.end(), test.after.begin(), test.after.end());
            int others = 0;
            const std::string found = Found(card->File(kFile), known, others);
            EXPECT_NE(found, "unreadable");
            EXPECT_LE(others, 1);
            int hidden = 0;
            auto next = found.begin();
            for (const char letter : test.stay) {
                const auto place = std::find(next, found.end(), letter);
                if (place == found.end())
                    ++hidden;
                else
                    next = place + 1;
            }
            EXPECT_LE(hidden, test.mostHidden) << found;

            EXPECT_EQ(Rewrite(test.before, test.fill, test.after, n, false), 0x6581);
            EXPECT_EQ(WithoutFiller(card->File(kFile)), ListOf(test.before, kNoFill));
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Caching, ListRewritingTest, testing::Bool());

} // namespace
