// Processes may be killed, and cards refuse, at any command.
#include "IAS/SRC/CardFiles/ListRewriting.h"

#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "IAS/SRC/tests/WritingTerminal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <set>

namespace {

using test::Bytes;
using VC::ByteVector;

const char kFile[] = "2f10";
// The size of the whole file, filler included. Lists in the tables must fit, as ListOf would cut
// off what is beyond it.
constexpr int kFileSize = 1500;

// An object of that size, with its own letter inside.
struct Object {
    char letter;
    // Counts the header of four bytes, so it must be larger than 4. The length field gets the
    // rest: for 300 that is 296, or 01 28 in hex.
    int size;

    Bytes Encoded() const {
        Bytes bytes = {0x30, 0x82, static_cast<std::uint8_t>((size - 4) >> 8),
                       static_cast<std::uint8_t>(size - 4)};
        bytes.resize(static_cast<std::size_t>(size), static_cast<std::uint8_t>(letter));
        return bytes;
    }
};
using Objects = std::vector<Object>;

// Not a byte to fill with, but a mark that ListOf shall leave the list at its own length.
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

// Lets files be compared when it doesn't matter which filler follows the list. Objects lose
// nothing, because their last byte is a letter.
Bytes WithoutFiller(Bytes file) {
    while (!file.empty() && IsFiller(file.back()))
        file.pop_back();
    return file;
}

// The letters of the objects that a reader finds whole; a question mark for other elements.
std::string Found(const Bytes& file, const Objects& known) {
    std::string letters;
    const ByteVector content = test::VectorOf(file);
    // A zero where an element should begin ends the list, and whatever is behind it isn't found.
    // FF is stepped over one byte at a time.
    for (int start = 0; start < content.size() && content[start] != 0x00;) {
        if (IsFiller(content[start])) {
            ++start;
            continue;
        }
        const int size = IAS::CBerTlv::getBerTlvSize(content, static_cast<unsigned long>(start));
        // An element without a proper size, or one that runs past the end of the file, spoils the
        // whole result, even if others were found before it.
        if (size <= 0 || size > content.size() - start)
            return "unreadable";
        const Bytes element(file.begin() + start, file.begin() + start + size);
        const auto object = std::find_if(known.begin(), known.end(),
                                         [&](const auto& o) { return o.Encoded() == element; });
        // Objects are compared with all their bytes, so one with the right letter but another
        // size, or with damaged contents, gives a question mark.
        letters += object != known.end() ? object->letter : '?';
        start += size;
    }
    return letters;
}

// The letters of the records that readers see, sorted.
std::string Shown(const Bytes& file, const Objects& known) {
    const std::string found = Found(file, known);
    const std::set<int> remains = IAS::FindRemains(test::VectorOf(file));
    std::string letters;
    // Found gives one letter for an element, so a position in its string serves as the element's
    // number, which is what FindRemains returns.
    for (int number = 0; number < static_cast<int>(found.size()); ++number) {
        if (remains.count(number) == 0)
            letters += found[static_cast<std::size_t>(number)];
    }
    // Rewriting may put a record in another place, so the order must not count in comparisons.
    std::sort(letters.begin(), letters.end());
    return letters;
}

// What must be found whatever happens: those that are in both lists.
std::string Staying(const Objects& before, const Objects& after) {
    std::string letters;
    for (const Object& object : before) {
        if (std::any_of(after.begin(), after.end(),
                        [&](const auto& o) { return o.Encoded() == object.Encoded(); }))
            letters += object.letter;
    }
    return letters;
}

// The parameter picks the constructor that File uses. Rewrite starts over with a new card, whereas
// Repair goes on with the card that Rewrite left behind.
class ListRewritingTest : public testing::TestWithParam<bool> {
protected:
    // Gives the status of the change.
    int Rewrite(const Bytes& before, const Objects& after, int refused, bool isLast) {
        // A new card and terminal for each attempt give the same starting point and count the
        // writes from zero again. With -2 for refused no command fails, as commands are numbered
        // from 0.
        card = std::make_shared<test::IasCard>();
        card->AddFile(kFile, before);
        terminal = std::make_unique<test::WritingTerminal>(card);
        terminal->refused = refused;
        terminal->isLast = isLast;
        // Handed over without filler, so that RewriteList has to deal with the rest of the file
        // itself.
        const ByteVector list = test::VectorOf(ListOf(after, kNoFill));
        try {
            return test::StatusOf([&] { IAS::RewriteList(File(), list); });
        } catch (const VC::CardFrameworkException& e) {
            // A list that doesn't fit is reported by an exception and not by the card. It becomes
            // a status here so that callers can compare numbers in both cases; other exceptions of
            // this kind fail the test.
            EXPECT_STREQ(e.GetDebugMessage(), VC::ExcCardFull);
            return 0x6A84;
        }
    }

    // What was cut off is repaired, and that may be cut off, too.
    void Repair(int refused = -2) {
        // The terminal is replaced but the card stays. Its count of writes starts again, so
        // callers must take the count of a rewriting before they repair.
        terminal = std::make_unique<test::WritingTerminal>(card);
        terminal->refused = refused;
        terminal->isLast = refused >= 0;
        // The status is dropped because a repair that is cut off fails on purpose; tests look at
        // the file instead.
        test::StatusOf([&] { IAS::RepairList(File()); });
    }

    IAS::CCiaFile File() {
        // Built anew for each call, since Rewrite and Repair replace the terminal that it works
        // on. It is kept in a member because the file returned is made from a reference to it.
        commands = std::make_unique<IAS::CCiaCard>(*terminal);
        const IAS::CCiaPath path{{}, ByteVector(kFile)};
        return GetParam() ? IAS::CCiaFile(*commands, path, nullptr)
                          : IAS::CCiaFile(*commands, path);
    }

    void ExpectAll(const std::string& letters, const Objects& known) const {
        const std::string found = Found(card->File(kFile), known);
        // Needed before the search for letters, since the word itself contains some of them, such
        // as a and b.
        EXPECT_NE(found, "unreadable");
        for (const char letter : letters)
            EXPECT_NE(found.find(letter), std::string::npos) << letter << " in " << found;
    }

    std::shared_ptr<test::IasCard> card;
    std::unique_ptr<test::WritingTerminal> terminal;
    std::unique_ptr<IAS::CCiaCard> commands;
};

TEST_P(ListRewritingTest, LosesNothingWhereverItEnds) {
    const Object a{'a', 100}, b{'b', 150}, c{'c', 120}, d{'d', 90}, big{'B', 500}, large{'L', 300};
    // Rows add, delete or change one record at different places. Many sizes differ by just one or
    // two bytes from the old one, because an element takes at least two bytes, tag and length, and
    // a single spare byte can't be made into one.
    const struct {
        Objects before;
        Objects after;
        std::uint8_t fill = 0x00;
    } cases[] = {
        {{}, {a}},
        {{a, b}, {a, b, c}},
        {{a, b}, {a, b, big}},
        {{a, b}, {a, b, c}, 0xFF},
        {{a, d, c, b}, {a, c, b}},
        {{d, a, a}, {a, a}},
        {{a, b, c}, {a, b}},
        {{a, big}, {a}},
        {{a, big, b, c}, {a, b, c}},
        {{a, b, big, c}, {a, big, c}},
        {{big, large, a}, {large, a}},
        {{b, {'M', 400}, large, a}, {{'M', 400}, large, a}},
        {{a, large, c, {'M', 400}}, {{'x', 101}, large, c, {'M', 400}}},
        {{a, large, c, {'M', 400}}, {{'x', 99}, large, c, {'M', 400}}},
        {{a, large, c, {'M', 400}}, {{'x', 110}, large, c, {'M', 400}}},
        {{a, large, c, {'M', 400}}, {{'x', 94}, large, c, {'M', 400}}},
        {{a, large, c}, {a, {'x', 310}, c}},
        {{a, large, c}, {a, {'x', 290}, c}},
        {{a, large, c}, {a, {'x', 300}, c}},
        {{a, c, large}, {a, c, {'x', 301}}},
        {{a, c, large}, {a, c, {'x', 299}}},
        {{a, b, c, d}, {a, {'x', 100}, c, d}},
        {{a, b, d, d}, {a, {'x', 180}, d, d}},
        {{a, b, c, d}, {a, {'x', 152}, c, d}},
        {{a, b, c, d}, {a, {'x', 148}, c, d}},
        {{a, b, c, d}, {a, {'x', 150}, c, d}},
        {{a, b, c, d}, {a, {'x', 151}, c, d}},
        {{a, b, c, d}, {a, {'x', 149}, c, d}},
        {{a, {'e', 20}, {'f', 20}}, {a, {'x', 21}, {'f', 20}}},
        {{d, {'e', 90}, {'f', 90}, {'g', 20}}, {{'e', 90}, {'f', 90}, {'g', 20}}},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &test - cases);
        const Bytes before = ListOf(test.before, test.fill);
        // The run without disturbance comes first: it shows the result that is wanted and tells
        // how many commands there are to fail in turn.
        ASSERT_EQ(Rewrite(before, test.after, -2, false), 0x9000);
        // The rest must be zeros up to the end of the file, even in the row that started with FF
        // as filler.
        EXPECT_EQ(card->File(kFile), ListOf(test.after));
        const int writes = terminal->writes;
        Objects known = test.before;
        known.insert(known.end(), test.after.begin(), test.after.end());
        const std::string staying = Staying(test.before, test.after);
        for (int n = 0; n < writes; ++n) {
            SCOPED_TRACE(testing::Message() << "command " << n);
            // The rewriting ends at command n and can't tidy up, as when the process is killed.
            EXPECT_EQ(Rewrite(before, test.after, n, true), 0x6581);
            ExpectAll(staying, known);
            // A changed one is there, too.
            if (test.before.size() == test.after.size()) {
                // Both lists have the same number of records, so fewer elements would mean that
                // neither the old nor the new form of the changed one is there.
                EXPECT_GE(Found(card->File(kFile), known).size(), test.before.size());
            }

            // Kept because Repair writes to the same card, and the loop below needs this state
            // again for each of its rounds.
            const Bytes left = card->File(kFile);
            Repair();
            const Bytes repaired = card->File(kFile);
            const std::string shown = Shown(repaired, known);
            // Readers that leave out the remains must see the same records before and after the
            // repair.
            EXPECT_EQ(Shown(left, known), shown);
            // A repair ends with the old list or the new one, not with a mixture. For the old one,
            // other filler may follow.
            EXPECT_TRUE(repaired == ListOf(test.before) || repaired == ListOf(test.after) ||
                        WithoutFiller(repaired) == ListOf(test.before, kNoFill))
                << Found(left, known) << " " << Found(repaired, known);
            const int repairs = terminal->writes;
            for (int m = 0; m < repairs; ++m) {
                // The repair is itself cut off at each of its commands, starting from the same
                // broken file. One more repair must then reach the very bytes that an undisturbed
                // one gives.
                card->AddFile(kFile, left);
                Repair(m);
                ExpectAll(staying, known);
                EXPECT_EQ(Shown(card->File(kFile), known), shown) << "repaired up to " << m;
                Repair();
                EXPECT_EQ(card->File(kFile), repaired) << "repaired up to " << m;
            }

            // Now a single command is refused and later ones may pass, so the old list must be
            // back without any call of Repair.
            EXPECT_EQ(Rewrite(before, test.after, n, false), 0x6581);
            EXPECT_EQ(WithoutFiller(card->File(kFile)), ListOf(test.before, kNoFill));
        }
    }
}

// Without room for a copy a gap stays, or nothing is changed.
TEST_P(ListRewritingTest, FullFilesLoseNothing) {
    // The last record gets 1500 - 100 - 700 - 500 = 200 bytes, which leaves no filler at all.
    const Object a{'a', 100}, large{'L', 700}, rest{'R', kFileSize - 100 - 700 - 500};
    const Objects before = {a, large, {'B', 500}, rest};
    const struct {
        Objects after;
        std::string found; // nothing when it can't be done
    } cases[] = {
        {{large, {'B', 500}, rest}, "?LBR"},
        {{a, {'B', 500}, rest}, "aBR"},
        {{a, large, {'B', 500}}, "aLB"},
        {{a, {'x', 690}, {'B', 500}, rest}, ""},
        {{{'x', 100}, large, {'B', 500}, rest}, "xLBR"},
        {{a, large, {'B', 500}, {'x', 110}}, "aLBx"},
    };
    for (const auto& test : cases) {
        SCOPED_TRACE(testing::Message() << "case " << &test - cases);
        const int status = Rewrite(ListOf(before), test.after, -2, false);
        // An empty string in the table stands for a change that must be refused, and then the old
        // list must still be there.
        EXPECT_EQ(status == 0x9000, !test.found.empty());
        Objects known = before;
        known.insert(known.end(), {{'x', 100}, {'x', 110}});
        EXPECT_EQ(Found(card->File(kFile), known), test.found.empty() ? "aLBR" : test.found);
        const int writes = terminal->writes;
        for (int n = 0; n < writes; ++n) {
            Rewrite(ListOf(before), test.after, n, true);
            ExpectAll(Staying(before, test.after), known);
        }
    }
    // A larger one goes behind the others.
    const Objects fewer = {a, large, {'B', 500}};
    const Objects larger = {{'x', 110}, large, {'B', 500}};
    ASSERT_EQ(Rewrite(ListOf(fewer), larger, -2, false), 0x9000);
    EXPECT_EQ(Found(card->File(kFile), larger), "?LBx");
    const int writes = terminal->writes;
    for (int n = 0; n < writes; ++n) {
        Rewrite(ListOf(fewer), larger, n, true);
        ExpectAll("LB", {a, large, {'B', 500}, {'x', 110}});
        // With just these two known, the others turn into question marks, and the check is that
        // the old or the new form is there.
        EXPECT_NE(Found(card->File(kFile), {a, {'x', 110}}).find_first_of("ax"), std::string::npos);
        Repair();
        const std::string found = Found(card->File(kFile), {a, large, {'B', 500}, {'x', 110}});
        EXPECT_TRUE(found == "aLB" || found == "?LBx") << found;
    }
    // A new record goes into the gap.
    Rewrite(ListOf(before), cases[0].after, -2, false);
    const ByteVector list = test::VectorOf(card->File(kFile));
    EXPECT_TRUE(IAS::HasRemains(list));
    // The gap of 100 bytes is at the start of the file, hence 0. A record of 99 would leave one
    // byte, too little for an element, while 98 leaves two, enough for a tag and a length of zero.
    EXPECT_EQ(IAS::FindGap(list, 100), 0);
    EXPECT_EQ(IAS::FindGap(list, 99), -1);
    EXPECT_EQ(IAS::FindGap(list, 98), 0);
}

// One record of a list of any sizes is changed, added or deleted, and the file may have little
// room.
TEST_P(ListRewritingTest, AnyListsLoseNothing) {
    // Without a seed of its own it gives the same numbers in each run, so a failing round can be
    // repeated.
    std::minstd_rand random;
    // Both ends can come up: for -2 and 2 the remainder is 0 to 4, which gives -2 to 2.
    const auto number = [&](int least, int most) {
        return least + static_cast<int>(random() % static_cast<unsigned>(most - least + 1));
    };
    for (int round = 0; round < 400 && !HasFailure(); ++round) {
        Objects before;
        int size = 0;
        for (char letter = 'a'; letter < 'i'; ++letter) {
            // About one in three is large. One that doesn't fit is left out, and smaller ones may
            // still follow. The first one fits in any case, so there is a record to change below.
            const int next = number(0, 2) == 0 ? number(200, 700) : number(20, 200);
            if (size + next > kFileSize)
                continue;
            before.push_back({letter, next});
            size += next;
        }
        Objects after = before;
        const auto changed = after.begin() + number(0, static_cast<int>(after.size()) - 1);
        if (number(0, 2) == 0)
            after.erase(changed);
        else
            *changed = {'x', std::max(changed->size + number(-2, 2) * number(1, 30), 20)};
        if (ListOf(after, kNoFill).size() > kFileSize)
            continue;
        SCOPED_TRACE(testing::Message() << "round " << round);
        Objects known = before;
        known.insert(known.end(), after.begin(), after.end());
        const std::string staying = Staying(before, after);
        Rewrite(ListOf(before), after, -2, false);
        const int writes = terminal->writes;
        // Each command is tried in both ways: n = 4 ends everything at command 2, and n = 5 has
        // just that command refused.
        for (int n = 0; n < 2 * writes; ++n) {
            Rewrite(ListOf(before), after, n / 2, n % 2 == 0);
            const std::string shown = Shown(card->File(kFile), known);
            Repair();
            ExpectAll(staying, known);
            std::string found = Found(card->File(kFile), known);
            // Gaps may stay after a repair, but beside them the file must hold just what readers
            // saw before it.
            found.erase(std::remove(found.begin(), found.end(), '?'), found.end());
            std::sort(found.begin(), found.end());
            EXPECT_EQ(shown, found);
            // The old and the new form of a record must not both be left, and no letter may come
            // twice, as the letters in these lists all differ.
            EXPECT_LE(found.size(), before.size()) << found;
            EXPECT_EQ(std::set<char>(found.begin(), found.end()).size(), found.size()) << found;
        }
    }
}

// Programs that know nothing of copies may change the list before it is repaired.
TEST_P(ListRewritingTest, OthersMayChangeTheListMeanwhile) {
    const Objects before = {{'a', 100}, {'L', 300}, {'M', 300}};
    const Objects after = {{'a', 100}, {'x', 320}, {'M', 300}};
    const Objects known = {{'a', 100}, {'L', 300}, {'M', 300}, {'x', 320}, {'o', 50}};
    Rewrite(ListOf(before), after, -2, false);
    const int writes = terminal->writes;
    for (int n = 0; n < writes; ++n) {
        SCOPED_TRACE(testing::Message() << "command " << n);
        Rewrite(ListOf(before), after, n, true);
        const Bytes left = card->File(kFile);
        const Bytes other = known.back().Encoded();
        // The other program adds its record right behind the last object, whatever the broken
        // rewriting has left there.
        Bytes added(left.begin(), left.begin() + IAS::CBerTlv::endOfObjects(test::VectorOf(left)));
        added.insert(added.end(), other.begin(), other.end());
        added.resize(kFileSize);
        card->AddFile(kFile, added);
        Repair();
        ExpectAll("aMo", known);

        // The first one goes, and its place is that of another one.
        Bytes removed(left.begin() + 100, left.end());
        removed.resize(kFileSize);
        card->AddFile(kFile, removed);
        Repair();
        ExpectAll("M", known);
        // The changed record must be there in its old or new form, though which one depends on
        // where the rewriting ended.
        EXPECT_NE(Found(card->File(kFile), known).find_first_of("Lx"), std::string::npos);
    }
}

TEST_P(ListRewritingTest, FillerBetweenRecordsHidesNothing) {
    const Objects objects = {{'a', 100}, {'b', 250}, {'c', 120}};
    Objects more = objects;
    more.push_back({'d', 150});
    // The records take 470 bytes. With 900 of filler and the new 150 that makes 1520, more than
    // the file holds, so the last round can succeed only if the filler's space is used.
    for (const int filler : {1, 40, 900}) {
        Bytes before = ListOf(objects, kNoFill);
        before.insert(before.begin() + 100, static_cast<std::size_t>(filler), 0xFF);
        before.resize(kFileSize);
        Rewrite(before, more, -2, false);
        const int writes = terminal->writes;
        ExpectAll("abcd", more);
        for (int n = 0; n < writes; ++n) {
            SCOPED_TRACE(testing::Message() << filler << " bytes, command " << n);
            Rewrite(before, more, n, true);
            ExpectAll("abc", more);
        }
    }
}

// Runs the tests above twice, once for each way in which File opens the file.
INSTANTIATE_TEST_SUITE_P(Caching, ListRewritingTest, testing::Bool());

} // namespace
