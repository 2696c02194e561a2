// The general information of a card can be read whatever command was the last one.
#include "IAS/SRC/CardFiles/CiaInfoRewriting.h"

#include "CardInformation.h"
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "IAS/SRC/tests/WritingTerminal.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

namespace {

using IAS::CCiaInfoFile;
using test::Bytes;
using VC::ByteVector;

const char kFile[] = "2f10"; // everybody may change it

class CiaInfoRewritingTest : public testing::Test {
protected:
    // The information on the card is the model from which InfoWith makes its variants.
    CiaInfoRewritingTest() { test::CardInformation().PutOn(*card); }

    // Its label has that many characters.
    ByteVector InfoWith(int size) {
        // Only the label differs between two results, so their members behind it are the same but
        // shifted. With size 0 the label element is missing altogether.
        CCiaInfoFile info;
        info.load(test::VectorOf(card->File(test::CardInformation::kCardInfo)));
        info.setLabel(ByteVector('L', size));
        return info;
    }
    void Put(const ByteVector& info) {
        Bytes content = test::BytesOf(info);
        // Zeros fill the file up to 1024 bytes, which leaves room for information that grows.
        content.resize(1024);
        card->AddFile(kFile, content);
    }
    // With a number from 0 on, the terminal refuses the command of that number; the default
    // refuses none. The file returned works through commands and terminal, which the next call
    // replaces, so be done with it before opening another.
    CCiaInfoFile Open(int refused = -2) {
        terminal = std::make_unique<test::WritingTerminal>(card);
        terminal->refused = refused;
        terminal->isLast = refused >= 0;
        commands = std::make_unique<IAS::CCiaCard>(*terminal);
        return {*commands, IAS::CCiaPath(ByteVector(), ByteVector(kFile)), nullptr};
    }
    // Reads through a new terminal that refuses nothing, as a later session would after an
    // interrupted one.
    ByteVector Loaded() {
        CCiaInfoFile info = Open();
        LoadInfo(info);
        return info;
    }

    std::shared_ptr<test::IasCard> card = test::IasCard::Issued();
    // Declared before commands, which is built on it, so that it is destroyed after it.
    std::unique_ptr<test::WritingTerminal> terminal;
    std::unique_ptr<IAS::CCiaCard> commands;
};

TEST_F(CiaInfoRewritingTest, IsReadWhereverItEnds) {
    // The first pair gives the others their type. The sizes cover equal, slightly longer and much
    // longer labels; from 0 to 32 the content grows by 34 bytes, as tag and length of the label
    // are added.
    for (const auto& [oldSize, newSize] : {std::pair(9, 9),
                                           {9, 10},
                                           {9, 12},
                                           {0, 32},
                                           {1, 32},
                                           {9, 41},
                                           {9, 42},
                                           {9, 43},
                                           {9, 75}}) {
        SCOPED_TRACE(testing::Message() << oldSize << " to " << newSize);
        const ByteVector before = InfoWith(oldSize);
        const ByteVector after = InfoWith(newSize);
        int status = 0;
        int n = 0;
        // Each pass starts from the old file and refuses one command later than the pass before,
        // until the rewriting gets through. The limit of 20 ends the loop if it never does.
        for (; status != 0x9000 && n < 20; ++n) {
            Put(before);
            CCiaInfoFile info = Open(n);
            status = test::StatusOf([&] { RewriteInfo(info, before, after); });
            // There is no third state: after a failure at any command the old information is read,
            // and after success the new one.
            EXPECT_EQ(Loaded(), status == 0x9000 ? after : before) << "command " << n;
        }
        EXPECT_EQ(status, 0x9000);
        // Here n counts the passes, including the successful one. With equal sizes nothing
        // changes, so at most one refused command can matter, while a real change needs at least
        // two.
        EXPECT_EQ(n > 2, oldSize != newSize);
    }
}

// Others write it from the start on.
TEST_F(CiaInfoRewritingTest, TakesWhatIsLeftOfABrokenFile) {
    for (const auto& [oldSize, newSize] : {std::pair(9, 10), {9, 14}, {9, 30}, {10, 9}, {32, 9}}) {
        const ByteVector before = InfoWith(oldSize);
        const ByteVector after = InfoWith(newSize);
        CCiaInfoFile whole;
        whole.load(after);
        // The steps grow slowly: 240, 245, 250, 256 and so on.
        for (int written = 240; written < after.size(); written += 1 + written / 50) {
            SCOPED_TRACE(testing::Message() << oldSize << " to " << newSize << ", " << written);
            ByteVector broken = before;
            broken.resize(1024, 0x00);
            // The file now has a new start and an old rest. If the label grew from 9 to 30, the
            // old rest is 21 bytes ahead, so 21 bytes of the new content are missing at the cut.
            broken.ReplacetAtByteVector(0, after.substr(0, written));
            Put(broken);
            CCiaInfoFile info = Open();
            ASSERT_EQ(test::FailureOf([&] { LoadInfo(info); }), "");
            // The labels before and after differ, so this shows that the new start was used.
            EXPECT_EQ(info.label(), whole.label());
            EXPECT_EQ(info.cardflags(), whole.cardflags());
            EXPECT_EQ(info.seInfo().size(), whole.seInfo().size());
            const auto all = whole.supportedAlgorithms();
            const auto found = info.supportedAlgorithms();
            // The cut may cost up to three algorithms, but not more.
            EXPECT_GE(found.size() + 3, all.size());
            // True only for 32 to 9. The old rest lies 23 bytes behind there, so the last 23 bytes
            // written are repeated after the cut and nothing is lost.
            if (newSize + 8 < oldSize) { // what stands there twice is clear
                EXPECT_EQ(ByteVector(info), after);
            }
            // An algorithm may be missing, but none may be pieced together from the halves of two
            // others.
            for (const auto& algorithm : found) {
                EXPECT_TRUE(std::any_of(all.begin(), all.end(), [&](const auto& each) {
                    return each.reference->getValue() == algorithm.reference->getValue() &&
                           *each.objId == *algorithm.objId &&
                           each.algRef->getValue() == algorithm.algRef->getValue();
                }));
            }
        }
    }
}

// Nothing is left out of a file that is whole, but has a member of an unknown kind.
TEST_F(CiaInfoRewritingTest, RepairsNothingThatIsOnlyUnknown) {
    // This is an offset: four bytes of sequence header and three of the version come before the
    // tag. The assertion below stops the test if the tag is no longer there.
    constexpr int kSerialNumber = 7;
    ByteVector info = InfoWith(9);
    ASSERT_EQ(info[kSerialNumber], 0x04);
    // Only the tag changes, so all lengths still fit and the structure is not cut off. Loading
    // must then fail rather than drop the member.
    info[kSerialNumber] = 0x0D;
    Put(info);
    CCiaInfoFile file = Open();
    EXPECT_NE(test::FailureOf([&] { LoadInfo(file); }), "");
}

} // namespace
