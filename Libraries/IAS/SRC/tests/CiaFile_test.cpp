#include "IAS/SRC/CardFiles/CiaFile.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/CardFiles/CioFile.h"
#include "IAS/SRC/CardInformation/CioDataContainer.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/tests/CardTerminal.h"
#include "IAS/SRC/tests/StatusOf.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <random>

namespace {

using IAS::CCiaFile;
using IAS::CCiaPath;
using IAS::CFileControlParameters;
using test::Bytes;
using test::BytesOf;
using test::FailureOf;
using test::FromHex;
using test::VectorOf;
using VC::ByteVector;
using Texts = std::vector<std::string>;

const char kFile[] = "2f10";

CCiaPath Path(const char* path = kFile, int index = -1, int length = -1) {
    CCiaPath result{{}, ByteVector(path)};
    result.setIndex(index);
    result.setLength(length);
    return result;
}

// As several programs share it: it may lose anything at any time.
class SharedCache : public CCiaFile::ICache {
public:
    std::function<bool()> forgets = [] { return false; };

    void create(const ByteVector& key, const CFileControlParameters& fcp) override {
        m_entries[test::Hex(key)] = {fcp, ByteVector()};
    }
    bool putData(const ByteVector& key, const ByteVector& data) override {
        Entry* const entry = Find(key);
        if (entry != nullptr)
            entry->data = data;
        return entry != nullptr;
    }
    bool getFcp(const ByteVector& key, CFileControlParameters& fcp) const override {
        const Entry* const entry = Find(key);
        if (entry != nullptr)
            fcp = entry->fcp;
        return entry != nullptr;
    }
    bool getData(const ByteVector& key, ByteVector& data) const override {
        const Entry* const entry = Find(key);
        if (entry == nullptr || entry->data.empty())
            return false;
        data = entry->data;
        return true;
    }
    void purge(const ByteVector& key) override {
        if (Find(key) != nullptr)
            m_entries.erase(test::Hex(key));
    }

private:
    struct Entry {
        CFileControlParameters fcp;
        ByteVector data;
    };

    Entry* Find(const ByteVector& key) const {
        if (forgets())
            m_entries.clear();
        const auto entry = m_entries.find(test::Hex(key));
        return entry != m_entries.end() ? &entry->second : nullptr;
    }

    mutable std::map<std::string, Entry> m_entries;
};

class CiaFileTest : public testing::Test {
protected:
    CiaFileTest() {
        terminal.onAnswer = [this](const IAS::CCardCommand& command, Bytes& answer) {
            const std::string place = std::to_string(command.p1 << 8 | command.p2);
            if (command.ins == 0xA4) {
                if (m_sent.empty() || m_sent.back() != "select")
                    m_sent.emplace_back("select");
                return;
            }
            m_sent.push_back(command.ins == 0xB0
                                 ? "read " + place
                                 : "write " + place + " " + std::to_string(command.data.size()));
            if (fails())
                answer = FromHex("6581");
        };
    }

    // Since the last call, selecting a file being one of them. Nothing is selected afterwards.
    Texts Sent() {
        card.onBeginTransaction();
        return std::exchange(m_sent, {});
    }

    // Whether the card says so of a read or a write, which it has done.
    std::function<bool()> fails = [] { return false; };
    std::shared_ptr<test::IasCard> files = std::make_shared<test::IasCard>();
    test::CardTerminal terminal{files};
    IAS::CCiaCard card{terminal};

private:
    Texts m_sent;
};

TEST_F(CiaFileTest, SendsOnlyWhatDiffers) {
    const struct {
        std::vector<int> changed; // first and last byte of each run
        Texts sent;
    } cases[] = {
        {{}, {}},
        {{7, 7}, {"select", "write 7 1"}},
        {{0, 0, 300, 300}, {"select", "write 0 1", "write 300 1"}},
        {{20, 20, 30, 30}, {"select", "write 20 11"}},
        {{100, 699}, {"select", "write 100 255", "write 355 255", "write 610 90"}},
        {{0, 0, 254, 255}, {"select", "write 0 255", "write 255 1"}},
        {{999, 999}, {"select", "write 999 1"}},
    };
    for (const auto& c : cases) {
        Bytes content(1000, 0x55);
        files->AddFile(kFile, content);
        CCiaFile file(card, Path(), nullptr);
        file.read();
        Sent();
        for (std::size_t i = 0; i < c.changed.size(); i += 2)
            std::fill(content.begin() + c.changed[i], content.begin() + c.changed[i + 1] + 1, 0xAA);
        file.write(VectorOf(content));
        EXPECT_EQ(Sent(), c.sent);
        EXPECT_EQ(files->File(kFile), content);
        EXPECT_EQ(file.read(), VectorOf(content));
        EXPECT_EQ(Sent(), Texts());
    }
}

TEST_F(CiaFileTest, WritesOverWhatStoodBehindAList) {
    for (const char* old : {"3001AA 00 3001BB 3001CC", "3001AA 3001BB 00 BBCC", "3001AA FFFFFFFFFF",
                            "00 3001BB 3001CC AA"}) {
        for (const int written : {4, 6, 8}) {
            const Bytes before = FromHex(old);
            Bytes after = FromHex("3001DD 0000000000");
            after.resize(static_cast<std::size_t>(written));
            files->AddFile(kFile, before);
            CCiaFile file(card, Path(), nullptr);
            file.readTLV();
            file.write(VectorOf(after));
            after.insert(after.end(), before.begin() + written, before.end());
            EXPECT_EQ(files->File(kFile), after) << old << ", " << written;
            file.setCursor(0, file.size());
            EXPECT_EQ(file.read(), VectorOf(after)) << old << ", " << written;
        }
    }
}

TEST_F(CiaFileTest, LeavesOutTheRestOfADirectory) {
    const Bytes object = FromHex("a006300404024404");
    const struct {
        std::size_t secondObject; // its place; it is the last one
        std::uint8_t filler;
        Texts sent;
    } cases[] = {
        {8, 0x00, {"select", "read 0"}},
        {8, 0xFF, {"select", "read 0"}},
        // The gap is no longer than an object that was removed.
        {130, 0x00, {"select", "read 0", "read 256"}},
        {130, 0xFF, {"select", "read 0", "read 256"}},
        // It lies across the end of a part, and ends with the file.
        {252, 0x00, {"select", "read 0", "read 256"}},
        {992, 0x00, {"select", "read 0"}},
    };
    for (const auto& c : cases) {
        Bytes content(1000, c.filler);
        std::copy(object.begin(), object.end(), content.begin());
        std::copy(object.begin(), object.end(),
                  content.begin() + static_cast<std::ptrdiff_t>(c.secondObject));
        files->AddFile(kFile, content);
        CCiaFile file(card, Path(), nullptr);
        Sent();
        const std::size_t found = IAS::CBerTlv::objectsInFile(file.readDirectory()).size();
        EXPECT_EQ(found, c.secondObject < 500 ? 2U : 1U);
        EXPECT_EQ(Sent(), c.sent);
        file.readDirectory();
        EXPECT_EQ(Sent(), Texts());
        // Whoever wants all of it gets it.
        EXPECT_EQ(test::BytesOf(file.read()), content);
    }
}

TEST_F(CiaFileTest, FindsAllOfAFullDirectory) {
    const Bytes object = FromHex("a006300404024404");
    for (const std::size_t gap : {0, 300}) { // before the first object
        for (const std::size_t size : {104, 256, 304, 512}) {
            Bytes content(gap, 0xFF);
            for (std::size_t end = 0; end < size; end += object.size())
                content.insert(content.end(), object.begin(), object.end());
            files->AddFile(kFile, content);
            // Cards tell of more than there is.
            files->SetControlInformation(kFile, FromHex("620a 80020400 8201018a0105"));
            CCiaFile file(card, Path(), nullptr);
            EXPECT_EQ(BytesOf(file.readDirectory()), content) << gap << " " << size;
        }
    }
}

TEST_F(CiaFileTest, StaysInItsWindow) {
    const Bytes before = FromHex("300111 00 300122 FFFF 300133");
    const struct {
        int index, length;
        const char* objects;
        const char* after; // writing AA, padded with BB
    } cases[] = {
        {-1, -1, "300111 000000000000000000", "AABBBBBBBBBBBBBBBBBBBBBB"},
        {4, -1, "300111 000000000000000000", "AABBBBBBBBBBBBBBBBBBBBBB"},
        {0, 4, "300111 00", "AABBBBBB 300122 FFFF 300133"},
        {4, 5, "300122 FFFF", "300111 00 AABBBBBBBB 300133"},
        {9, 1000, "300133", "300111 00 300122 FFFF AABBBB"},
    };
    for (const auto& c : cases) {
        for (const bool caches : {false, true}) {
            SCOPED_TRACE(std::to_string(c.index) + ", " + std::to_string(c.length));
            files->AddFile(kFile, before);
            CCiaFile file = caches ? CCiaFile(card, Path(kFile, c.index, c.length), nullptr)
                                   : CCiaFile(card, Path(kFile, c.index, c.length));
            EXPECT_EQ(BytesOf(file.readTLV()), FromHex(c.objects));
            EXPECT_EQ(FailureOf([&] { file.write(ByteVector(0xAA, file.path().length() + 1), 0); }),
                      VC::ExcFileFull);
            file.write(ByteVector("AA"), 0xBB);
            EXPECT_EQ(files->File(kFile), FromHex(c.after));
        }
    }
}

class Random {
public:
    explicit Random(int seed) : m_engine(static_cast<unsigned>(seed)) {}

    int Below(int n) { return static_cast<int>(m_engine() % static_cast<unsigned>(n)); }
    // Mostly short objects and what stands between them.
    ByteVector Content(int length) {
        constexpr unsigned char kBytes[] = {0x30, 0x01, 0x02, 0x00, 0x00, 0xFF};
        ByteVector content;
        while (length-- > 0)
            content.Append(kBytes[Below(6)]);
        return content;
    }

private:
    std::minstd_rand m_engine{1};
};

// What readTLV gives of a file, which may stop at any byte 00 and has only such bytes from there.
ByteVector StoppedLike(const ByteVector& objects, const ByteVector& content) {
    int same = 0;
    while (same < content.size() && objects[same] == content[same])
        ++same;
    if (same == 0 || content[same - 1] != 0x00)
        return content;
    ByteVector stopped = content.substr(0, same);
    stopped.resize(content.size(), 0x00);
    return stopped;
}

// Whatever is lost or fails on the way, the next call gives what the card holds.
TEST_F(CiaFileTest, NeverMistakesWhatTheCardHolds) {
    enum Cache { None, Own, Shared, Forgetful, kCaches };
    for (int run = 1; run <= 40 * kCaches; ++run) {
        SCOPED_TRACE("run " + std::to_string(run));
        Random random(run);
        const int size = 1 + random.Below(600);
        files->AddFile(kFile, BytesOf(random.Content(size)));
        fails = [&] { return random.Below(10) == 0; };
        const int kind = run % kCaches;
        SharedCache shared;
        if (kind == Forgetful)
            shared.forgets = [&] { return random.Below(8) == 0; };
        std::vector<CCiaFile> objects(kind == Own ? 1 : 2);
        for (CCiaFile& file : objects) {
            file.enableCaching(kind != None);
            file.setCacheProvider(kind > Own ? &shared : nullptr);
            file.open(card, Path());
        }
        for (int step = 0; step < 60; ++step) {
            CCiaFile& file = objects[static_cast<std::size_t>(step) % objects.size()];
            const int index = random.Below(size);
            const int length = random.Below(size - index + 1);
            const ByteVector data = random.Content(random.Below(length + 1));
            const ByteVector content = VectorOf(files->File(kFile));
            file.setCursor(index, length);
            if (kind == Shared)
                file.enableCaching(random.Below(4) != 0);
            FailureOf([&] {
                switch (random.Below(4)) {
                case 0:
                    EXPECT_EQ(file.read(), content.substr(index, length));
                    break;
                case 1: {
                    const ByteVector read = file.readTLV();
                    EXPECT_EQ(read, StoppedLike(read, content));
                    break;
                }
                case 2:
                    file.clearCache();
                    break;
                default:
                    file.write(data, 0xFF);
                    ByteVector written(data);
                    written.resize(length, 0xFF);
                    ByteVector expected(content);
                    expected.ReplacetAtByteVector(index, written);
                    EXPECT_EQ(VectorOf(files->File(kFile)), expected);
                }
            });
            ASSERT_FALSE(HasFailure()) << "step " << step;
        }
    }
}

TEST_F(CiaFileTest, ClosesListsOfAFailingCache) {
    files->AddFile(kFile, FromHex("00"));
    SharedCache shared;
    const IAS::CCryptoInfoObjectFile<IAS::CCioDataContainer> list(card, Path(), &shared);
    shared.forgets = []() -> bool { throw VC::CardFrameworkException(VC::ExcFail); };
}

TEST_F(CiaFileTest, OpensTransparentFilesOnly) {
    files->AddFile(kFile, FromHex("0102030405"));
    files->AddFile("2f11", FromHex("AA"));
    files->AddFile("2f12", FromHex("AA"));
    files->SetControlInformation("2f12", FromHex("6203 820102"));
    files->AddFile("2f13", {});
    CCiaFile file;
    for (const auto& call : std::initializer_list<std::function<void()>>{
             [&] { file.read(); }, [&] { file.readTLV(); }, [&] { file.write(ByteVector("AA")); },
             [&] { file.write(ByteVector(), 0); }})
        EXPECT_EQ(FailureOf(call), VC::ExcFail);

    SharedCache shared;
    file = CCiaFile(card, Path(kFile, 1, 3), &shared);
    EXPECT_EQ(FailureOf([&] { file.open(card, Path("2f12")); }), VC::ExcInconsistentFileType);
    EXPECT_EQ(test::StatusOf([&] { file.open(card, Path("2f20")); }), 0x6A82);
    for (const auto& [index, length] : {std::pair(-1, 1), {1, -1}, {2, 4}, {0x7FFFFFFF, 1}})
        EXPECT_EQ(FailureOf([&, i = index, n = length] { file.setCursor(i, n); }),
                  VC::ExcIllegalParameter);
    CCiaFile copy(file);
    EXPECT_EQ(copy.read(), ByteVector("020304"));
    Sent();
    // Known from the other one.
    EXPECT_EQ(CCiaFile(card, Path(), &shared).read(), ByteVector("0102030405"));
    EXPECT_EQ(Sent(), Texts());
    file.open(card, Path("2f11"));
    EXPECT_EQ(file.read(), ByteVector("AA"));
    EXPECT_EQ(copy.read(), ByteVector("020304"));

    file.open(card, Path("2f13"));
    EXPECT_TRUE(file.read().empty() && file.readTLV().empty());
    file.write(ByteVector(), 0xFF);
    EXPECT_EQ(FailureOf([&] { file.write(ByteVector("AA")); }), VC::ExcFileFull);
}

TEST_F(CiaFileTest, ReachesTheEndOfLongFiles) {
    for (const std::size_t size : {0x7FFF, 0x8000, 0x8001, 0xFFFF}) {
        for (const std::uint8_t fill : {0x00, 0xFF}) {
            SCOPED_TRACE(std::to_string(size) + ", " + std::to_string(fill));
            Bytes content(size, fill);
            content[0] = 0x30;
            content[1] = 0x00;
            files->AddFile(kFile, content);
            for (const bool caches : {false, true}) {
                CCiaFile file = caches ? CCiaFile(card, Path(), nullptr) : CCiaFile(card, Path());
                EXPECT_EQ(BytesOf(file.readTLV()), content);
                content[size - 1] ^= 0x55;
                content[0x7FFE] ^= 0x55;
                file.write(VectorOf(content));
                EXPECT_EQ(files->File(kFile), content);
                EXPECT_EQ(BytesOf(file.read()), content);
                content[size - 1] = content[0x7FFE] = fill;
                file.write(VectorOf(content));
            }
        }
    }
}

} // namespace
