#include "SmartCardUtility/SRC/SharedState/CacheManager.h"

#include "CoreLib/CardFrameworkException.h"
#include "OwnMachine.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sys/ptrace.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstring>
#include <random>
#include <vector>

namespace {

using SCU::CacheManager;
using SCU::FCI;
using SCU::SharedCache;
using VC::ByteVector;

constexpr char kSegment[] = "Shm_PTX50_SCU_Cache";
const ByteVector kCard("0102030405060708");
const ByteVector kOtherCard("0102030405060709");
const ByteVector kFile("DF01EF02");

FCI FileOf(int size) {
    ByteVector information("6F048102");
    information.Append(static_cast<unsigned short>(size));
    return FCI(information);
}

ByteVector Filled(unsigned char value, int size) {
    return ByteVector(value, size);
}

// The cache in a segment of 1,024 bytes, which has room for one file of 500 bytes.
class CacheTest : public testing::Test {
protected:
    ~CacheTest() override { SYS_shm_delete(m_segment); }

    unsigned char* Bytes() const { return static_cast<unsigned char*>(SYS_shm_open(m_segment)); }
    std::string Hex(int offset, int length) const {
        return test::ToHex(Bytes() + offset, static_cast<std::size_t>(length));
    }

    static constexpr int kSize = 1024;
    const test::OwnMachine m_machine;
    SYS_ShmHandle* const m_segment = SYS_shm_create(kSegment, kSize);
    CacheManager m_cache;
};

TEST_F(CacheTest, Layout) {
    EXPECT_EQ(Hex(0, 28), "00040000"
                          "08000000"
                          "f8030000"
                          "000000000000000000000000"
                          "00000000");
    ASSERT_TRUE(m_cache.AddCache(ByteVector("EF01"), kCard, FileOf(3)));
    m_cache.GetCache(ByteVector("EF01"), kCard)->AddToCache(1, ByteVector("AABB"));
    const std::string head = "00040000"
                             "28000000"
                             "20000000"
                             "0102030405060708"
                             "ef010000"
                             "200e"
                             "6f0481020003";
    const std::string freeArea = "d8030000"
                                 "000000000000000000000000";
    EXPECT_EQ(Hex(0, 56), head + "510100" + "520300aabb" + freeArea);
    m_cache.GetCache(ByteVector("EF01"), kCard)->AddToCache(0, ByteVector("998877"));
    EXPECT_EQ(Hex(0, 56), head + "510101" + "5203998877" + freeArea);
    m_cache.FlushAllCaches();
    EXPECT_FALSE(m_cache.IsCacheExist(ByteVector("EF01"), kCard));
    EXPECT_EQ(Hex(0, 24), "0004000008000000f8030000000000000000000000000000");
}

TEST(CacheSizeTest, SettingCountsForNewCache) {
    const test::OwnMachine machine;
    const test::TempDir root;
    const test::ScopedEnv environment("VC_PATH", root.Path());
    for (const auto& [setting, size] : std::vector<std::pair<const char*, int>>{
             {"", 655360}, {"CacheSize: 1\n", 1024}, {"CacheSize: 100000\n", 2097152}}) {
        test::WriteFile(root / "SCU/conf", setting);
        const CacheManager first;
        test::WriteFile(root / "SCU/conf", "CacheSize: 7\n");
        const CacheManager second;
        std::int32_t recorded = 0;
        SYS_ShmHandle* const segment = SYS_shm_get(kSegment);
        SYS_shm_read(segment, 0, &recorded, sizeof recorded);
        SYS_shm_delete(segment);
        EXPECT_EQ(recorded, size) << setting;
    }
}

TEST_F(CacheTest, BlocksThatAreKnown) {
    struct Case {
        int size, offset, length;
        const char* known; // of the blocks at 0, 238 and 476
    };
    for (const Case& c : std::vector<Case>{{500, 0, 238, "100"},
                                           {500, 238, 262, "011"},
                                           {500, 100, 400, "011"},
                                           {500, 0, 100, "000"},
                                           {500, 1, 475, "010"},
                                           {500, 480, 20, "000"},
                                           {500, 476, 65000, "001"},
                                           {500, 500, 10, "000"},
                                           {476, 0, 476, "110"},
                                           {0, 0, 10, "000"}}) {
        m_cache.FlushAllCaches();
        ASSERT_TRUE(m_cache.AddCache(kFile, kCard, FileOf(c.size)));
        const auto offset = static_cast<std::uint16_t>(c.offset);
        SharedCache file = *m_cache.GetCache(kFile, kCard);
        EXPECT_EQ(file.GetLength(), c.size);
        file.AddToCache(offset, Filled('a', c.length));
        std::string known;
        for (const std::uint16_t start : {0, 238, 476})
            known += file.IsCacheInit(start, 0) ? '1' : '0';
        EXPECT_EQ(known, c.known) << c.size << " " << c.offset << " " << c.length;
        ByteVector content = Filled(0, c.size);
        content.ReplacetAtByteVector(c.offset, Filled('a', c.length));
        EXPECT_EQ(file.GetCache(0, 500), content);
    }
}

TEST_F(CacheTest, Reads) {
    ASSERT_TRUE(m_cache.AddCache(kFile, kCard, FileOf(500)));
    SharedCache file = *m_cache.GetCache(kFile, kCard);
    file.AddToCache(238, Filled('a', 262));
    struct Case {
        std::uint16_t offset, length;
        bool isKnown;
        int count;
    };
    for (const Case& c : std::vector<Case>{{230, 20, false, 20},
                                           {238, 0, true, 238},
                                           {238, 239, true, 239},
                                           {480, 0, true, 20},
                                           {476, 238, true, 24},
                                           {476, 239, false, 24},
                                           {500, 0, false, 0},
                                           {65535, 65535, false, 0}}) {
        EXPECT_EQ(file.IsCacheInit(c.offset, c.length), c.isKnown) << c.offset << " " << c.length;
        EXPECT_EQ(file.GetCache(c.offset, c.length).size(), c.count) << c.offset << " " << c.length;
    }
    file.AddToCache(300, Filled('b', 1));
    EXPECT_TRUE(file.IsCacheInit(238, 262)) << "a change inside a known block keeps it known";
}

TEST_F(CacheTest, BlocksAreTakenBeforeAWrite) {
    ASSERT_TRUE(m_cache.AddCache(kFile, kCard, FileOf(500)));
    SharedCache file = *m_cache.GetCache(kFile, kCard);
    struct Case {
        std::uint16_t offset, length;
        int taken;
        const char* known; // of the blocks at 0, 238 and 476
    };
    for (const Case& c : std::vector<Case>{{0, 238, 238, "011"},
                                           {237, 2, 476, "001"},
                                           {238, 0, 238, "101"},
                                           {300, 200, 262, "100"},
                                           {480, 60000, 24, "110"},
                                           {500, 1, 24, "110"},
                                           {720, 1, 0, "111"}}) {
        file.AddToCache(0, Filled('a', 500));
        EXPECT_EQ(file.TakeBlocks(c.offset, c.length), Filled('a', c.taken)) << c.offset;
        std::string known;
        for (const std::uint16_t start : {0, 238, 476})
            known += file.IsCacheInit(start, 0) ? '1' : '0';
        EXPECT_EQ(known, c.known) << c.offset << " " << c.length;
    }
    file.AddToCache(0, Filled('a', 500));
    file.TakeBlocks(0, 1);
    EXPECT_TRUE(file.TakeBlocks(0, 300).empty()) << "one of them isn't known";
}

TEST_F(CacheTest, ControlInformationComesBackAsTheCardGaveIt) {
    for (const char* information :
         {"", "6F0481020003", "620481020003", "6F048102000351015252025151", "85020102"}) {
        m_cache.FlushAllCaches();
        ASSERT_TRUE(m_cache.AddCache(kFile, kCard, FCI(ByteVector(information))));
        EXPECT_EQ(m_cache.GetCache(kFile, kCard)->GetFileCtrlInfo(), ByteVector(information));
    }
}

TEST_F(CacheTest, WhatIsNotCached) {
    struct Case {
        const char *path, *card, *information;
    };
    for (const Case& c :
         {Case{"DF01DF02EF03", "0102030405060708", ""}, Case{"EF010000", "0102030405060708", ""},
          Case{"EF01", "0000000000000000", ""}, Case{"EF01", "01020304050607", ""},
          Case{"EF01", "0102030405060708", "6F058102"}}) {
        const ByteVector path(c.path), card(c.card);
        EXPECT_FALSE(m_cache.AddCache(path, card, FCI(ByteVector(c.information)))) << c.path;
        EXPECT_FALSE(m_cache.IsCacheExist(path, card)) << c.path;
    }
    ASSERT_TRUE(m_cache.AddCache(ByteVector("DF01DF02"), kCard, FileOf(3)));
    EXPECT_FALSE(m_cache.IsCacheExist(ByteVector("DF01DF02EF03"), kCard));
    EXPECT_FALSE(m_cache.GetCache(kFile, kCard));
}

TEST_F(CacheTest, OldestFilesMakeRoom) {
    struct Case {
        const char* path;
        int size;
        const char* cached; // of the files of this table
    };
    const std::vector<Case> cases{{"EF01", 220, "100000"}, {"EF02", 220, "110000"},
                                  {"EF03", 220, "111000"}, {"EF04", 220, "001100"},
                                  {"EF05", 100, "001110"}, {"EF06", 220, "000111"}};
    for (const Case& added : cases) {
        ASSERT_TRUE(m_cache.AddCache(ByteVector(added.path), kCard, FileOf(added.size)));
        std::string cached;
        for (const Case& c : cases)
            cached += m_cache.IsCacheExist(ByteVector(c.path), kCard) ? '1' : '0';
        EXPECT_EQ(cached, added.cached) << added.path;
    }

    EXPECT_FALSE(m_cache.AddCache(kFile, kCard, FileOf(964))) << "larger than the cache";
    EXPECT_TRUE(m_cache.IsCacheExist(ByteVector("EF06"), kCard));
    EXPECT_TRUE(m_cache.AddCache(kFile, kCard, FileOf(963)));
}

TEST_F(CacheTest, ProcessesShareFilesAndCardsDoNot) {
    test::ChildProcess other([](const test::ChildProcess::Parent&) {
        CacheManager cache;
        for (const ByteVector& card : {kCard, kOtherCard}) {
            cache.AddCache(kFile, card, FileOf(3));
            cache.GetCache(kFile, card)->AddToCache(0, card);
        }
        return 0;
    });
    ASSERT_EQ(other.Join(), 0);
    EXPECT_TRUE(m_cache.AddCache(kFile, kCard, FileOf(3)));
    EXPECT_TRUE(m_cache.GetCache(kFile, kCard)->IsCacheInit(0, 3)) << "added once more";
    m_cache.FlushCache(kCard);
    EXPECT_FALSE(m_cache.IsCacheExist(kFile, kCard));
    EXPECT_TRUE(m_cache.GetCache(kFile, kOtherCard)->IsCacheInit(0, 3));
    EXPECT_EQ(m_cache.GetCache(kFile, kOtherCard)->GetCache(0, 0), ByteVector("010203"));
}

TEST_F(CacheTest, ViewKeepsOthersOut) {
    ASSERT_TRUE(m_cache.AddCache(kFile, kCard, FileOf(3)));
    auto file = m_cache.GetCache(kFile, kCard);
    test::ChildProcess other([this](const test::ChildProcess::Parent& parent) {
        parent.Report('s');
        m_cache.FlushAllCaches();
        return 0;
    });
    other.Next();
    usleep(50000);
    file->AddToCache(0, ByteVector("010203"));
    EXPECT_TRUE(file->IsCacheInit(0, 3));
    EXPECT_EQ(Hex(4, 4), "28000000");
    file.reset();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_FALSE(m_cache.IsCacheExist(kFile, kCard));
}

TEST_F(CacheTest, BrokenSegment) {
    std::mt19937 random(1);
    const std::int32_t values[] = {0, -1, 1, 15, 16, 17, 1023, 1025, INT32_MAX, INT32_MIN};
    for (int round = 0; round < 20000; ++round) {
        const std::int32_t value = values[random() % std::size(values)];
        std::memcpy(Bytes() + random() % (random() % 2 == 0 ? 64 : kSize - 4), &value,
                    1 + random() % 4);
        m_cache.FlushCache(kCard);
        ASSERT_TRUE(m_cache.AddCache(kFile, kCard, FileOf(300)));
        SharedCache file = *m_cache.GetCache(kFile, kCard);
        file.AddToCache(0, Filled('a', 300));
        ASSERT_EQ(file.GetCache(0, 300), Filled('a', file.GetLength()));
    }
}

TEST(SharedCacheTest, BrokenBlock) {
    std::mt19937 random(1);
    const ByteVector good = SharedCache::MakeBlock(FileOf(300));
    int readable = 0;
    for (int round = 0; round < 20000; ++round) {
        // Of its exact size, for the address sanitizer.
        const int size = random() % 2 == 0 ? good.size() : 1 + static_cast<int>(random() % 300);
        std::vector<unsigned char> block(good.begin(), good.begin() + size);
        block[random() % std::min<std::size_t>(block.size(), 24)] =
            static_cast<unsigned char>(random());
        try {
            SharedCache file(block.data(), static_cast<int>(block.size()));
            file.AddToCache(0, Filled('a', 65535));
            file.IsCacheInit(0, 65535);
            file.GetCache(0, 65535);
            file.GetFileCtrlInfo();
            file.TakeBlocks(100, 65535);
            ++readable;
        } catch (const VC::CardFrameworkException&) {
        }
    }
    EXPECT_GT(readable, 0);
}

// Whether another process could go on with the segment, in which known blocks are of one letter.
void ExpectUsable(const test::Bytes& segment) {
    const auto number = [&](std::size_t offset) {
        std::uint32_t value;
        std::memcpy(&value, segment.data() + offset, sizeof value);
        return value;
    };
    bool hasNext = false;
    std::size_t start = 8;
    while (start < segment.size() && number(start) >= 16 &&
           start + number(start) <= segment.size()) {
        hasNext = hasNext || start == number(4);
        const ByteVector card(segment.data() + start + 4, 8);
        const std::size_t end = start + number(start);
        if (card != Filled(0, 8)) {
            EXPECT_TRUE(card == kCard || card == kOtherCard) << card;
            EXPECT_EQ(ByteVector(segment.data() + start + 12, 4), kFile);
            test::Bytes block(segment.data() + start + 16, segment.data() + end);
            const SharedCache file(block.data(), static_cast<int>(block.size()));
            EXPECT_EQ(file.GetLength(), 500);
            for (const std::uint16_t offset : {0, 238, 476}) {
                const ByteVector bytes = file.GetCache(offset, 0);
                EXPECT_TRUE(!file.IsCacheInit(offset, 0) || bytes.Min() == bytes.Max());
            }
        }
        start = end;
    }
    EXPECT_EQ(start, segment.size());
    EXPECT_TRUE(hasNext);
}

// Looks at the segment after every single instruction of another process.
TEST_F(CacheTest, ProcessKilledAtAnyMomentLeavesUsableCache) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "ten times the instructions take too long";
#endif
    constexpr int kRefused = 1;
    ASSERT_TRUE(m_cache.AddCache(kFile, kCard, FileOf(500)));
    m_cache.GetCache(kFile, kCard)->AddToCache(0, Filled('a', 500));
    const pid_t child = fork();
    if (child == 0) {
        if (ptrace(PTRACE_TRACEME, 0, nullptr, nullptr) != 0)
            _exit(kRefused);
        raise(SIGSTOP);
        m_cache.GetCache(kFile, kCard)->AddToCache(0, Filled('b', 500));
        m_cache.AddCache(kFile, kOtherCard, FileOf(500));
        m_cache.FlushAllCaches();
        _exit(0);
    }
    test::Bytes last;
    int changes = 0;
    int status = 0;
    while (waitpid(child, &status, 0) == child && WIFSTOPPED(status)) {
        if (last.empty() || std::memcmp(last.data(), Bytes(), kSize) != 0) {
            last.assign(Bytes(), Bytes() + kSize);
            ExpectUsable(last);
            ++changes;
        }
        ASSERT_EQ(ptrace(PTRACE_SINGLESTEP, child, nullptr, nullptr), 0);
    }
    if (WIFEXITED(status) && WEXITSTATUS(status) == kRefused)
        GTEST_SKIP() << "the system refuses ptrace";
    EXPECT_EQ(status, 0);
    EXPECT_GT(changes, 10);
}

} // namespace
