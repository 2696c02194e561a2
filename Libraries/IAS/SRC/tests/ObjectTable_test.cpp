/*
 * Tests a table in shared memory that gives card objects identifiers on which several programs
 * agree. Two table objects with the same name play two programs, while a raw view of the same
 * block checks the layout or damages it. An identifier is made by sharedId() for a position, moved
 * by addObject(), ended by removeObject() and looked up by location(). Each table needs init()
 * with the card's thumbprint first, and another thumbprint empties the table for both.
 */
#include "IAS/SRC/SharedState/ObjectTable.h"

#include "CoreLib/Digest.h"
#include "CoreLib/tests/FailureOf.h"
#include "SmartCardUtility/SRC/SharedState/SharedMemory.h"
#include "TestSupport.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <functional>
#include <random>
#include <set>

namespace {

using IAS::CObjectTable;
using test::FailureOf;
using VC::ByteVector;

// A header of 40 bytes, 256 entries of 8 bytes and a checksum of 4 make 40 + 2048 + 4 = 2092.
constexpr int kSize = 2092;
// These are 21 bytes, one more than the table stores.
const char kThumbprint[] = "0102030405060708090A0B0C0D0E0F101112131415";

class ObjectTableTest : public testing::Test {
protected:
    ObjectTableTest() {
        m_table.init(ByteVector(kThumbprint));
        m_other.init(ByteVector(kThumbprint));
        m_block.Connect("OBJLIST_MAP_" + m_name, kSize);
    }

    // Asks the other table, so an answer shows that the change went through shared memory.
    std::string Where(const ByteVector& id) {
        int cia = 0, file = 0, entry = 0;
        const std::string failure = FailureOf([&] { m_other.location(id, &cia, &file, &entry); });
        return failure.empty()
                   ? std::to_string(cia) + " " + std::to_string(file) + " " + std::to_string(entry)
                   : failure;
    }
    // Reads in the byte order of the machine, which is how the block holds its numbers.
    std::uint32_t Number(int offset) const {
        std::uint32_t number = 0;
        std::memcpy(&number, m_block[offset], sizeof number);
        return number;
    }
    // As another program would that knows the layout.
    void Seal() {
        // The sum covers all but its own last four bytes. Of the MD5 value only the first four
        // bytes are kept, in reverse order.
        ByteVector sum = VC::CDigest(VC::CDigest::MD5, ByteVector(m_block[0], kSize - 4));
        std::reverse(sum.begin(), sum.begin() + 4);
        std::memcpy(m_block[kSize - 4], sum.begin(), 4);
    }

    // The process number keeps test runs at the same time apart. The name has to be declared
    // before the tables, since members are initialised in this order and both tables take it.
    const std::string m_name = "test" + std::to_string(getpid());
    CObjectTable m_table{m_name};
    CObjectTable m_other{m_name};
    SCU::SharedMemory m_block;
};

TEST_F(ObjectTableTest, LayoutThatOthersReadToo) {
    const std::uint32_t generation = Number(28);
    const ByteVector second = m_table.sharedId(1, 2, 3);
    const ByteVector first = m_table.sharedId(0, 255, 65535);
    EXPECT_EQ(second.substr(0, 8), ByteVector(m_block[0], 8));
    EXPECT_EQ(ByteVector(m_block[8], 20), ByteVector(kThumbprint).substr(0, 20));
    // Each new object raises the generation by one.
    EXPECT_EQ(Number(28), generation + 2);
    EXPECT_EQ(Number(32), CObjectTable::id(first) + 1);
    EXPECT_EQ(Number(36), 2U);
    // Entries are sorted by position, not by age: `first` was made later but stands in front. A
    // position packs 8, 8 and 16 bits, so 1, 2, 3 becomes 0x01020003.
    EXPECT_EQ(Number(40), CObjectTable::id(first));
    EXPECT_EQ(Number(44), 0x00FFFFFFU);
    EXPECT_EQ(Number(48), CObjectTable::id(second));
    EXPECT_EQ(Number(52), 0x01020003U);

    const ByteVector before(m_block[0], kSize);
    // Sealing again must change nothing, which proves that the table computes its checksum in the
    // same way.
    Seal();
    EXPECT_EQ(ByteVector(m_block[0], kSize), before);
    EXPECT_EQ(m_other.sharedId(1, 2, 3), second);
    EXPECT_EQ(ByteVector(m_block[0], kSize), before) << "a known position changes nothing";
}

TEST_F(ObjectTableTest, IdentifiersFollowTheirObjects) {
    ByteVector ids[4];
    for (int i = 0; i < 4; ++i)
        ids[i] = m_table.sharedId(0, 1, i);
    m_table.removeObject(ids[1]);
    // Removing an object twice is no error.
    m_table.removeObject(ids[1]);
    // With object 1 gone, those behind it move up by one. A known identifier given to addObject()
    // takes the new position and keeps its number.
    m_table.addObject(ids[2], 0, 1, 1);
    m_table.addObject(ids[3], 0, 1, 2);
    EXPECT_EQ(Where(ids[0]), "0 1 0");
    EXPECT_EQ(Where(ids[1]), VC::ExcFail);
    EXPECT_EQ(Where(ids[2]), "0 1 1");
    EXPECT_EQ(Where(ids[3]), "0 1 2");
    // Position 3 is free again and must get a new number, not the one that moved on to position 2.
    EXPECT_GT(CObjectTable::id(m_other.sharedId(0, 1, 3)), CObjectTable::id(ids[3]));
}

TEST_F(ObjectTableTest, ProcessesAgree) {
    // Both children enter the same 250 positions at once and compare a table of their own with the
    // inherited one.
    const auto list = [&](const test::ChildProcess::Parent&) {
        CObjectTable table(m_name);
        table.init(ByteVector(kThumbprint));
        for (int i = 0; i < 250; ++i)
            if (table.sharedId(0, 0, i) != m_table.sharedId(0, 0, i)) // also what was forked
                return 1;
        return 0;
    };
    test::ChildProcess first(list), second(list);
    EXPECT_EQ(first.Join() + second.Join(), 0);
    // A position entered by both children at the same time would push the count above 250.
    EXPECT_EQ(Number(36), 250U);
    for (int i = 0; i < 250; ++i)
        EXPECT_EQ(Where(m_table.sharedId(0, 0, i)), "0 0 " + std::to_string(i));
}

TEST_F(ObjectTableTest, OnlyForeignChangesOfTheCardInvalidate) {
    const ByteVector id = m_table.sharedId(0, 0, 0);
    // Only the first 20 bytes count, so this is still the same card.
    m_table.init(ByteVector(kThumbprint).substr(0, 20));
    m_table.changeThumbprint(ByteVector("AA"));
    // A short thumbprint is filled up with zeros, so AA00 equals the AA that m_table has just set.
    m_other.init(ByteVector("AA00"));
    EXPECT_EQ(Where(id), "0 0 0");
    m_other.init(ByteVector("BB"));
    EXPECT_EQ(Where(id), VC::ExcFail);
    // The first 8 bytes name the table, so identifiers from before the change can't match in the
    // new one.
    EXPECT_NE(m_other.sharedId(0, 0, 0).substr(0, 8), id.substr(0, 8));
}

TEST_F(ObjectTableTest, RefusedCallsChangeNothing) {
    const ByteVector id = m_table.sharedId(0, 0, 0);
    // Together with entry 0 this makes 256, all that the table holds.
    for (int i = 1; i < 256; ++i)
        m_table.sharedId(0, 0, i);
    // One has the right table but a number that was not given out, the other a real number but
    // another table's mark.
    ByteVector forged(id), foreign(id);
    std::memset(forged.begin() + 8, 0xFF, 8);
    foreign[0] = static_cast<unsigned char>(foreign[0] ^ 1);
    const ByteVector before(m_block[0], kSize);
    const std::function<void()> refused[] = {
        [&] { m_table.sharedId(0, 0, 256); }, // the table is full
        [&] { m_table.sharedId(-1, 0, 0); },         [&] { m_table.sharedId(255, 0, 0); },
        [&] { m_table.sharedId(0, 256, 0); },        [&] { m_table.addObject(id, 0, 0, 65536); },
        [&] { m_table.addObject(forged, 0, 0, 0); }, [&] { m_table.removeObject(foreign); },
        [&] { m_table.removeObject(ByteVector()); },
    };
    for (std::size_t i = 0; i < std::size(refused); ++i)
        EXPECT_EQ(FailureOf(refused[i]), VC::ExcFail) << i;
    EXPECT_EQ(ByteVector(m_block[0], kSize), before);
    m_table.addObject(id, 1, 1, 1); // moves within a full table
    EXPECT_EQ(Where(id), "1 1 1");
    EXPECT_EQ(FailureOf([] { return IAS::ObjectHandle::none.handle(); }), VC::ExcIllegalParameter);
}

TEST_F(ObjectTableTest, NumbersStayUniqueWhenTheCounterIsSetBack) {
    const ByteVector id = m_table.sharedId(0, 0, 0);
    // The table also keeps its next number, at offset 32, so a shared counter that falls to 0
    // doesn't bring old numbers back.
    const SCU::SharedMemory counter("OBJLIST_GLOBAL_COUNTER", 4);
    std::memset(counter[0], 0, 4);
    EXPECT_GT(CObjectTable::id(m_table.sharedId(0, 0, 1)), CObjectTable::id(id));
    EXPECT_EQ(Where(id), "0 0 0");
}

TEST_F(ObjectTableTest, LostOrDamagedTableStartsAnew) {
    ByteVector id = m_table.sharedId(0, 0, 0);
    // The 40 bytes of header and the one entry are all in use, so a change to any of them must be
    // noticed. The next sharedId() builds a new table, which is why the identifier is fetched
    // again in each round.
    for (int offset = 0; offset < 48; ++offset) {
        *m_block[offset] ^= 0x55;
        EXPECT_EQ(Where(id), VC::ExcFail) << offset;
        id = m_table.sharedId(0, 0, 0);
    }
    for (const std::string& file : test::SharedMemoryFiles())
        std::filesystem::remove(file);
    EXPECT_EQ(Where(id), VC::ExcFail);
    EXPECT_EQ(Where(m_table.sharedId(0, 0, 0)), "0 0 0");
}

TEST_F(ObjectTableTest, ForeignContentWithRightChecksum) {
    std::mt19937 random(1);
    const std::uint32_t values[] = {0, 1, 255, 256, 257, 0x7FFFFFFF, 0xFFFFFFFE};
    for (int round = 0; round < 5000; ++round) {
        // Offsets 36 to 60 are the count and the first three entries. They get values at and
        // beyond the limits, such as a count of 257, and the valid checksum means that it can't be
        // what stops them.
        for (int i = 0; i < 3; ++i)
            std::memcpy(m_block[static_cast<int>(36 + random() % 7 * 4)],
                        &values[random() % std::size(values)], 4);
        Seal();
        const int entry = static_cast<int>(random() % 300);
        ByteVector id;
        // The calls only have to come back, with whatever result. After a failure, a thumbprint of
        // 1 to 20 bytes of 01 gives an empty table.
        if (!FailureOf([&] { id = m_table.sharedId(0, 0, entry); }).empty())
            m_table.init(ByteVector(1, 1 + round % 20)); // it was full
        else
            Where(id);
    }
    m_table.init(ByteVector("CC"));
    m_other.init(ByteVector("CC"));
    EXPECT_EQ(Where(m_table.sharedId(0, 0, 0)), "0 0 0");
}

// Callers keep them, and must not get another object for one. All programs share the counter, so
// another one's table may once have set it to where it was.
TEST_F(ObjectTableTest, NumbersDontComeAgainAfterLogout) {
    const auto list = [&] {
        std::set<std::uint64_t> numbers;
        for (int i = 0; i < 20; ++i)
            numbers.insert(CObjectTable::id(m_table.sharedId(0, 0, i)));
        return numbers;
    };
    const auto comeAgain = [&] {
        std::set<std::uint64_t> numbers = list();
        for (const std::string& file : test::SharedMemoryFiles())
            std::filesystem::remove(file);
        // Merging adds only numbers not seen before, so two lists without a repeat make 20 + 20 =
        // 40.
        numbers.merge(list());
        return numbers.size() < 40;
    };
    // One repeat can be chance, so only three in a row count as a failure.
    EXPECT_FALSE(comeAgain() && comeAgain() && comeAgain());
}

} // namespace
