/*
 * Reads and writes files of a simulated card through CardUnit, and checks that the bytes equal the
 * card's own copy and which commands the inserted card's log shows. What one unit has read serves
 * others through a shared cache, so a second process may cost the card no read at all. A new
 * session looks at a small marker file on the card, which writes renew, to learn whether the
 * cached bytes still hold. Child processes play the other programs on this computer; changing the
 * card object directly plays another computer.
 */
#include "OpenedUnit.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/CacheManager.h"
#include "Tlv.h"
#include "VectorOf.h"

#include <sys/stat.h>
#include <unistd.h>

#include <functional>
#include <vector>

using namespace test;
using SCU::CacheManager;
using VC::ByteVector;

namespace {

constexpr const char* kFile = "50154401";
// Starts as 32 zero bytes. A write to a file selected by its path puts a new value here, with 'Z'
// at index 18.
constexpr const char* kMarkerFile = "0002";
constexpr const char* kRead = "00b0";

// Hands the status word back unchecked, because some tests want another than 0x9000, such as
// 0x6284 for a warning.
unsigned short Select(CardUnit& unit, const char* path) {
    SCU::ResponseApdu response;
    unit.SelectFileByPathFromRoot(ByteVector(path), response);
    return response.GetSw();
}

// Reads a file as long as the card says it is.
Bytes Read(CardUnit& unit, const char* path) {
    // The length comes from the answer to this very selection, so a file that has grown from 800
    // to 1000 bytes is read whole.
    SCU::ResponseApdu response;
    unit.SelectFileByPathFromRootReplyFCI(ByteVector(path), response);
    EXPECT_EQ(response.GetSw(), 0x9000) << path;
    const unsigned short length = SCU::FCI(response.GetData()).GetFileSize();
    unit.ReadBinary(0, length, response);
    EXPECT_EQ(response.GetSw(), 0x9000) << path;
    return BytesOf(response.GetData());
}

// Names no file: it writes into the one selected last, so a test must call Select or Read before.
unsigned short Write(CardUnit& unit, int offset, const ByteVector& data) {
    SCU::ResponseApdu response;
    unit.UpdateBinary(static_cast<unsigned short>(offset), data, response);
    return response.GetSw();
}

class CardCacheTest : public CardUnitTest {
protected:
    Bytes OnCard(const char* path = kFile) const { return m_card->File(path); }

    void OpenAgain() {
        // After the close nobody else has the card, hence OpenUnit gives 1; tests that open a
        // second unit beside m_unit expect 2. The log is cleared after the opening, so counts
        // cover only what the test then asks for.
        m_unit.Close();
        ASSERT_EQ(OpenUnit(m_unit), 1);
        m_inserted.ClearLog();
    }

    // What a program on another machine does.
    void ChangeCard(const Bytes& content) {
        m_card->AddFile(kFile, content);
        // The counter goes up before its use: the first change gives 32 bytes of 1, which differ
        // from the zeros at the start, the next 32 bytes of 2.
        m_card->AddFile(kMarkerFile, Bytes(32, ++m_changes));
    }

private:
    unsigned char m_changes = 0;
};

} // namespace

TEST_F(CardCacheTest, SecondProcessReadsNothingFromTheCard) {
    ASSERT_EQ(Read(m_unit, kFile), OnCard());
    m_inserted.ClearLog();
    // The child opens the card while m_unit still has it, so it joins a running session and
    // needn't even read the marker. Its failed expectations reach this process only through the
    // exit code.
    ChildProcess other([this](const auto&) {
        CardUnit unit;
        EXPECT_EQ(OpenUnit(unit), 2);
        EXPECT_EQ(Read(unit, kFile), OnCard());
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(Count(kRead), 0);
}

TEST_F(CardCacheTest, NextSessionKnowsWhatOthersHaveChanged) {
    Read(m_unit, kFile);
    OpenAgain();
    EXPECT_EQ(Read(m_unit, kFile), OnCard());
    EXPECT_EQ(Count(kRead), 1) << "only the marker";

    const Bytes longer(1000, 'l');
    ChangeCard(longer);
    OpenAgain();
    EXPECT_EQ(Read(m_unit, kFile), longer);

    Bytes other(900, 'o');
    ChangeCard(other);
    OpenAgain();
    // This session begins with a write, not a read. The write renews the marker, so the 1000 old
    // bytes must be dropped from the cache first; otherwise the new marker would vouch for them.
    ASSERT_EQ(Select(m_unit, kFile), 0x9000);
    EXPECT_EQ(Write(m_unit, 0, ByteVector("77")), 0x9000);
    other[0] = 0x77;
    EXPECT_EQ(Read(m_unit, kFile), other) << "the new marker hides the change";
}

// Whoever changes the card can't change these.
TEST_F(CardCacheTest, MarkersThatProveNothing) {
    const Bytes time(32, '1');
    // Each file is one that the unit can't renew as a marker: too short, not writable, writable
    // only with a PIN, missing or empty.
    const struct {
        const char* file;
        std::function<void(const char*)> prepare;
    } cases[] = {
        {"0010", [&](auto file) { m_card->AddFile(file, Bytes(31, '1')); }}, // no room for a time
        {"0011", [&](auto file) { m_card->AddFile(file, time), m_card->ForbidChanges(file); }},
        {"0012",
         [&](auto file) {
             m_card->AddFile(file, time);
             m_card->ProtectFromChanges(file, KestrelCard::kPin);
         }},
        {"0013", [](auto) {}}, // there is none
        {"0014", [&](auto file) { m_card->AddFile(file, {}); }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.file);
        c.prepare(c.file);
        // The arguments are the file, the offset of the marker in it and its length.
        m_unit.SetLastUpdateParam(ByteVector(c.file), 0, 32);
        for (const std::uint8_t content : {'a', 'b', 'c'}) {
            // Only kFile changes, while the marker keeps its value. If the unit relied on it, the
            // round with 'b' would still read the 300 bytes of 'a'.
            m_card->AddFile(kFile, Bytes(300, content));
            OpenAgain();
            EXPECT_EQ(Read(m_unit, kFile), OnCard());
            // The first read may cost what it likes; the second must add nothing, since the cache
            // still serves within one session.
            const long reads = Count(kRead);
            EXPECT_EQ(Read(m_unit, kFile), OnCard());
            EXPECT_EQ(Count(kRead), reads) << "nobody else had the card";
        }
    }
    m_unit.SetLastUpdateParam(ByteVector(kMarkerFile), 0, 0); // as the settings may have it
    // A length of 0 leaves no marker to renew, and the write must succeed all the same.
    EXPECT_EQ(Write(m_unit, 0, ByteVector("55")), 0x9000);
}

TEST_F(CardCacheTest, EditionGoesOnUntilAFileMayHaveChanged) {
    const auto edition = [this] {
        const SCU::PCSCTransaction transaction(m_unit.GetSmartCardComm());
        return m_unit.GetEdition();
    };
    const auto letOther = [](const std::function<void(CardUnit&)>& work) {
        ChildProcess other([&](const auto&) {
            CardUnit unit;
            OpenUnit(unit);
            work(unit);
            return HasFailure() ? 1 : 0;
        });
        EXPECT_EQ(other.Join(), 0);
    };
    const auto change = [](CardUnit& unit) {
        // The three calls belong in this order within one transaction. Done so, a write leaves the
        // edition as it was, whereas a write without them makes a new one.
        const SCU::PCSCTransaction transaction(unit.GetSmartCardComm());
        unit.AnnounceChange();
        EXPECT_EQ(Write(unit, 0, ByteVector("03")), 0x9000);
        unit.EndChange();
    };
    const struct {
        const char* what;
        std::function<void()> happens;
        // True where the edition must differ from the one after the case before.
        bool isOther;
    } cases[] = {
        {"a read", [&] { Read(m_unit, kFile); }, false},
        {"another process reads", [&] { letOther([](auto& unit) { Read(unit, kFile); }); }, false},
        {"a reset", [&] { m_unit.GetSmartCardComm().WarmReset(); }, false},
        {"an announcement", [&] { m_unit.AnnounceChange(); }, false},
        {"a change that all have been told of", [&] { change(m_unit); }, false},
        {"a write", [&] { Write(m_unit, 0, ByteVector("01")); }, true},
        {"another process ends in the midst of its change",
         [&] {
             // The child announces a change and exits without EndChange. The complete change by
             // m_unit that follows must not cover this up, so the edition has to differ.
             letOther([](auto& unit) {
                 Select(unit, kFile);
                 unit.AnnounceChange();
                 EXPECT_EQ(Write(unit, 0, ByteVector("02")), 0x9000);
             });
             change(m_unit);
         },
         true},
        {"another computer writes and the card is reset",
         [&] {
             // The content is put back as it was; the marker alone differs, and that must suffice
             // for a new edition.
             ChangeCard(OnCard());
             m_unit.GetSmartCardComm().WarmReset();
         },
         true},
    };
    ASSERT_EQ(Select(m_unit, kFile), 0x9000);
    std::uint64_t before = edition();
    EXPECT_NE(before, 0u);
    // The cases share one card and one session, each starting from what the one before has left,
    // so the edition to compare with moves along.
    for (const auto& c : cases) {
        c.happens();
        const std::uint64_t now = edition();
        EXPECT_EQ(now != before, c.isOther) << c.what;
        before = now;
    }
}

TEST_F(CardCacheTest, MarkerWithinALongerFile) {
    m_card->AddFile("0004", Bytes(400, 't'));
    m_unit.SetLastUpdateParam(ByteVector("0004"), 300, 32);
    Read(m_unit, kFile);
    Write(m_unit, 0, ByteVector("55"));
    // The marker starts at 300, so its 'Z' is at 318; the file held only 't' before.
    EXPECT_EQ(OnCard("0004")[300 + 18], 'Z');
    OpenAgain();
    EXPECT_EQ(Read(m_unit, kFile), OnCard());
    EXPECT_EQ(Count(kRead), 1);
    // 0x012c is the offset 300 and 0x20 the length 32: of the 400 bytes only the marker's own are
    // read.
    EXPECT_EQ(Count("00b0012c20"), 1);
}

// Programs on other machines learn of a change only by the marker.
TEST_F(CardCacheTest, MarkerThatNeedsThePin) {
    m_card->ProtectFromChanges(kMarkerFile, KestrelCard::kPin);
    const Bytes before = OnCard(kMarkerFile);
    ASSERT_EQ(Select(m_unit, kFile), 0x9000);
    // The marker can't be renewed without the PIN, but the caller's own write has gone through,
    // and its status is the one to report.
    EXPECT_EQ(Write(m_unit, 0, ByteVector("55")), 0x9000);
    EXPECT_EQ(OnCard(kMarkerFile), before);

    SCU::ResponseApdu response;
    m_unit.Verify(KestrelCard::kPin, ByteVector("31323334"), response);
    ASSERT_EQ(response.GetSw(), 0x9000);
    EXPECT_EQ(Write(m_unit, 0, ByteVector("66")), 0x9000);
    EXPECT_NE(OnCard(kMarkerFile), before);
}

TEST_F(CardCacheTest, WritesReachTheCacheToo) {
    using Change = std::function<void(SCU::ResponseApdu&)>;
    // Fills with the low byte of the offset, made odd, so no case writes zeros and each has its
    // own value: 100 gives 101, 790 gives 23.
    const auto update = [this](int offset, int length) -> Change {
        return [=](auto& response) {
            m_unit.UpdateBinary(static_cast<unsigned short>(offset),
                                ByteVector(static_cast<unsigned char>(offset | 1), length),
                                response);
        };
    };
    // A length of 0 erases up to the end of the file, here from 700 to 799.
    const auto erase = [this](int offset, int length) -> Change {
        return [=](auto& response) {
            m_unit.EraseBinary(static_cast<unsigned short>(offset),
                               static_cast<unsigned short>(length), response);
        };
    };
    struct Case {
        const char* name;
        Change change;
    };
    // Brings the whole file into the cache, so each read in the loop can do without the card if
    // the change was carried over.
    Read(m_unit, kFile);
    for (const Case& c : std::vector<Case>{{"within a block", update(100, 20)},
                                           {"over a border", update(230, 20)},
                                           {"in pieces", update(10, 600)},
                                           {"the end", update(790, 10)},
                                           {"a range", erase(200, 300)},
                                           {"the rest", erase(700, 0)}}) {
        const Bytes before = OnCard();
        SCU::ResponseApdu response;
        c.change(response);
        ASSERT_EQ(response.GetSw(), 0x9000) << c.name;
        // A change that altered nothing on the card would let the comparison below pass without
        // proving anything.
        ASSERT_NE(OnCard(), before) << c.name;
        m_inserted.ClearLog();
        EXPECT_EQ(Read(m_unit, kFile), OnCard()) << c.name;
        EXPECT_EQ(m_inserted.Log().size(), 0U) << c.name;
    }
    // 790 + 11 is 801, one byte past the end. The card refuses, so the cache must not take the
    // 0x55 either.
    EXPECT_NE(Write(m_unit, 790, ByteVector(0x55, 11)), 0x9000);
    EXPECT_EQ(Read(m_unit, kFile), OnCard()) << "the card has refused";
    EXPECT_EQ(OnCard(kMarkerFile)[18], 'Z');
}

// Whoever selects a file in another way means that one, not the marker's.
TEST_F(CardCacheTest, FilesSelectedByIdentifier) {
    Read(m_unit, kFile);
    OpenAgain();
    SCU::ResponseApdu response;
    // Selecting one level at a time leads to kFile without the unit being given its path from the
    // root.
    for (const char* file : {"5015", "4401"}) {
        m_unit.SelectFile(SCU::SelectByIdentifier, SCU::ReturnNothing, ByteVector(file), response);
        ASSERT_EQ(response.GetSw(), 0x9000);
    }
    EXPECT_EQ(Write(m_unit, 3, ByteVector("778899")), 0x9000);
    m_unit.ReadBinary(0, 800, response);
    EXPECT_EQ(BytesOf(response.GetData()), OnCard());
    EXPECT_EQ(OnCard()[3], 0x77);
    // The marker still holds zeros. Renewing it would have meant selecting its file in place of
    // the one the caller chose.
    EXPECT_EQ(OnCard(kMarkerFile), Bytes(32));

    m_card->AddFile("50154405", Bytes(9, 'n'));
    // Both units share the card's one selection, and the reads of the second move it to another
    // file. The first was given no path by which to select its own file again, so its write gets
    // 0x6986 instead of landing in 50154405.
    CardUnit other;
    OpenUnit(other);
    EXPECT_EQ(Read(other, kFile), OnCard());
    EXPECT_EQ(Read(other, "50154405"), Bytes(9, 'n'));
    EXPECT_EQ(Write(m_unit, 0, ByteVector("99")), 0x6986) << "another file is selected now";
    EXPECT_EQ(OnCard("50154405"), Bytes(9, 'n'));
}

TEST_F(CardCacheTest, FilesNamedByShortIdentifier) {
    m_card->AddFile("0003", Bytes(300, 'm'));
    m_card->AddFile("50150003", Bytes(300, 'f'));
    // Joins the length, the first byte and the first status byte: "200f144" is 200 bytes beginning
    // with 'f', then 0x90, which is 144. Without data, byte 0 is the status itself: 0x6A is 'j'
    // and also 106.
    const auto read = [this](unsigned char file, unsigned char offset, unsigned short length) {
        SCU::ResponseApdu response;
        m_unit.ReadBinary(file, offset, length, response);
        return std::to_string(response.GetDataLength()) + static_cast<char>(response.GetByte(0)) +
               std::to_string(response.GetSw1());
    };
    // Whether the directory or a file in it is selected, identifier 3 must mean 50150003 with its
    // 'f', not 0003 at the root with its 'm'.
    for (const char* selected : {"5015", kFile}) {
        CacheManager().FlushAllCaches();
        ASSERT_EQ(Select(m_unit, selected), 0x9000);
        CacheManager().FlushAllCaches(); // another card's files may need the room
        EXPECT_EQ(read(3, 100, 200), "200f144") << selected;
        EXPECT_EQ(read(3, 250, 100), "50f144") << selected;
        EXPECT_EQ(read(9, 0, 10), "0j106") << "there is none";
        SCU::ResponseApdu response;
        m_unit.ReadBinary(0, 300, response);
        EXPECT_EQ(BytesOf(response.GetData()), Bytes(300, 'f')) << "it stays selected";
        // 0x66 is 'f', so this write leaves the content as it was, and the next round can expect
        // the same 300 bytes.
        m_unit.UpdateBinary(3, 255, ByteVector(0x66, 5), response);
        EXPECT_EQ(response.GetSw(), 0x9000);
    }
    EXPECT_EQ(OnCard("0003"), Bytes(300, 'm'));
}

TEST_F(CardCacheTest, ReadsPastTheEnd) {
    m_card->AddFile("50154410", Bytes(476, 'a'));
    ASSERT_EQ(Select(m_unit, "50154410"), 0x9000);
    // At offset 400 of 476 only 76 bytes are left. The 300 wanted need more than one command, and
    // a later one starts past the end, hence data together with 0x6B00. For 100 bytes at 470 one
    // command is enough: 6 bytes and 0x9000.
    struct Case {
        unsigned short offset, length;
        int count;
        unsigned short status;
    };
    // The first pass empties the cache before each case, the second leaves it filled; both must
    // give the same count and status.
    for (const bool isCached : {false, true})
        for (const Case& c : std::vector<Case>{{470, 6, 6, 0x9000},
                                               {470, 100, 6, 0x9000},
                                               {400, 300, 76, 0x6B00},
                                               {476, 1, 0, 0x6B00},
                                               {600, 10, 0, 0x6B00}}) {
            if (!isCached)
                CacheManager().FlushAllCaches();
            SCU::ResponseApdu response;
            m_unit.ReadBinary(c.offset, c.length, response);
            EXPECT_EQ(response.GetDataLength(), c.count) << c.offset << " " << isCached;
            EXPECT_EQ(response.GetSw(), c.status) << c.offset << " " << isCached;
        }
}

TEST_F(CardCacheTest, ReadsFarInALongFile) {
    Bytes content(40000);
    // Folding in the higher bits makes places 256 apart differ: index 0 gives 0, 256 gives 1 and
    // 32768 gives 128. A wrong high byte in an offset therefore shows.
    for (std::size_t i = 0; i < content.size(); ++i)
        content[i] = static_cast<std::uint8_t>(i ^ i >> 8);
    m_card->AddFile("50154410", content);
    ASSERT_EQ(Select(m_unit, "50154410"), 0x9000);
    // READ BINARY has 15 bits for its offset, so 32767 is the last start it can name, and each of
    // these reads runs beyond it.
    for (const unsigned short offset : {32600, 32700, 32767}) {
        SCU::ResponseApdu response;
        m_unit.ReadBinary(offset, 238, response);
        EXPECT_EQ(BytesOf(response.GetData()), Slice(content, offset, 238)) << offset;
    }
}

// The card has selected the file all the same.
TEST_F(CardCacheTest, SelectionWithAWarning) {
    m_card->AddFile("50154410", Bytes(800, 'w'));
    m_card->SetWarning("50154410", 0x6284);
    SCU::ResponseApdu response;
    ASSERT_EQ(Select(m_unit, kFile), 0x9000);
    // Reading one byte makes sure that kFile is selected on the card and not merely noted by the
    // unit.
    m_unit.ReadBinary(0, 1, response);
    EXPECT_EQ(Select(m_unit, "50154410"), 0x6284);
    // Expected is kFile's content, not the 'w': the unit stays with the file last selected with
    // 0x9000 and must select it again, since the card has moved on.
    m_unit.ReadBinary(0, 800, response);
    EXPECT_EQ(BytesOf(response.GetData()), OnCard());
}

TEST_F(CardCacheTest, FilesThatAreNotKept) {
    struct Case {
        const char* name;
        std::function<void()> prepare;
        const char* path;
        long reads, selections; // the second time
    };
    const auto openBlankCard = [this] {
        // With both numbers all 0xFF nothing tells this card from another like it, so its files
        // can't be kept under them.
        m_unit.Close();
        m_card->SetChipNumber(Bytes(8, 0xFF));
        m_card->SetSerialNumber(Bytes(8, 0xFF));
        ASSERT_EQ(OpenUnit(m_unit), 1);
    };
    const auto verify = [this] {
        SCU::ResponseApdu response;
        m_unit.Verify(KestrelCard::kPin, ByteVector("31323334"), response);
        ASSERT_EQ(response.GetSw(), 0x9000);
    };
    m_card->AddFile("501550164401", Bytes(300, 'd'));
    // The verified PIN and the blank numbers outlast their own case, so the blank card comes last.
    // The three levels of the deep path cost three selections, its 300 bytes two reads.
    for (const Case& c : std::vector<Case>{{"deep in the card", [] {}, "501550164401", 2, 3},
                                           {"with a PIN", verify, "50154402", 1, 1},
                                           {"on a blank card", openBlankCard, kFile, 4, 2}}) {
        c.prepare();
        EXPECT_EQ(Read(m_unit, c.path), OnCard(c.path)) << c.name;
        m_inserted.ClearLog();
        EXPECT_EQ(Read(m_unit, c.path), OnCard(c.path)) << c.name;
        EXPECT_EQ(Count(kRead), c.reads) << c.name;
        EXPECT_EQ(Count("00a4"), c.selections) << c.name;
        // Nothing else may have been sent either, such as a look at the marker.
        EXPECT_EQ(static_cast<long>(m_inserted.Log().size()), c.reads + c.selections) << c.name;
    }
}

TEST_F(CardCacheTest, SwitchedOff) {
    // Must be written before the new unit is opened; m_unit was opened earlier and keeps its
    // cache.
    WriteFile(m_installation / "SCU/conf", "CacheEnabled: false\n");
    CardUnit unit;
    ASSERT_EQ(OpenUnit(unit), 2);
    for (int i = 0; i < 2; ++i) {
        m_inserted.ClearLog();
        EXPECT_EQ(Read(unit, kFile), OnCard());
        // As many as the four reads and two selections on the blank card, and the second pass is
        // no cheaper.
        EXPECT_EQ(m_inserted.Log().size(), 6U);
    }
    EXPECT_EQ(Read(m_unit, kFile), OnCard()); // has a cache
    // A unit without a cache still has to tell the others: m_unit has just read the old byte, and
    // its last read below must give 0x77.
    EXPECT_EQ(Write(unit, 0, ByteVector("77")), 0x9000);
    EXPECT_EQ(OnCard()[0], 0x77);
    EXPECT_EQ(OnCard(kMarkerFile)[18], 'Z') << "for other computers";
    EXPECT_EQ(Read(unit, kFile), OnCard());
    EXPECT_EQ(Read(m_unit, kFile), OnCard());
}

// The file has the same byte everywhere, whoever was the last to write it.
TEST_F(CardCacheTest, ProcessesWriteAndReadOneFile) {
    constexpr int kRounds = 60;
    const auto work = [this](CardUnit& unit, int number) {
        Select(unit, kFile);
        for (int i = 0; i < kRounds; ++i) {
            // Even values come from this process and odd ones from the child, up to 2 * 59 + 1 =
            // 119. The 800 bytes take several commands, so a read let in between them would show
            // two values.
            EXPECT_EQ(Write(unit, 0, ByteVector(static_cast<unsigned char>(2 * i + number), 800)),
                      0x9000);
            const Bytes content = Read(unit, kFile);
            EXPECT_EQ(content, Bytes(800, content.at(0)));
        }
        return HasFailure() ? 1 : 0;
    };
    ChildProcess other([&](const auto&) {
        CardUnit unit;
        OpenUnit(unit);
        return work(unit, 1);
    });
    work(m_unit, 0);
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(Read(m_unit, kFile), OnCard());
}

TEST_F(CardCacheTest, ProcessKilledDuringAWrite) {
    const auto patiently = [](const auto& work) { // the first one afterwards hears of a reset
        // Only a reset is forgiven, and only once; a second one fails the test.
        try {
            return work();
        } catch (const SCU::PCSCResetException&) {
            return work();
        }
    };
    for (int round = 0; round < 20; ++round) {
        patiently([&] { return Read(m_unit, kFile); });
        ChildProcess other([&](const auto& parent) {
            CardUnit unit;
            OpenUnit(unit);
            Select(unit, kFile);
            parent.Report('w');
            for (int i = 0;; ++i)
                Write(unit, 0, ByteVector(static_cast<unsigned char>(i), 800));
            return 0;
        });
        ASSERT_EQ(other.Next(), 'w');
        // Waits from 1000 to 6890 microseconds, so that the kill meets the writing at different
        // points.
        usleep(static_cast<useconds_t>(1000 + round * 310));
        other.Kill();
        // The file may be half old and half new; what counts is that the cache agrees with the
        // card.
        const Bytes content = patiently([&] { return Read(m_unit, kFile); });
        ASSERT_EQ(content, OnCard()) << round;
    }
}

TEST_F(CardCacheTest, AnotherUserWrites) {
    constexpr uid_t kNobody = 65534;
    SKIP_WITHOUT_ROOT();
    // Lets the child, which runs as another user, enter the installation's directory.
    ASSERT_EQ(chmod((m_installation / "").c_str(), 0755), 0);
    ChildProcess other(
        [this](const auto& parent) {
            CardUnit unit;
            OpenUnit(unit);
            Select(unit, kFile);
            // The 300 bytes start one further each time: after the third write byte 1 holds 1,
            // byte 2 holds 2 and those from 3 to 302 hold 3. The child writes only when told, so
            // each read below follows one finished write.
            for (unsigned char i = 1; i < 4; ++i) {
                parent.Wait();
                EXPECT_EQ(Write(unit, i, ByteVector(i, 300)), 0x9000);
                parent.Report('w');
            }
            parent.Wait();
            EXPECT_EQ(Read(unit, kFile).at(0), 0x99);
            return HasFailure() ? 1 : 0;
        },
        kNobody);
    ASSERT_EQ(Select(m_unit, kFile), 0x9000);
    for (int i = 1; i < 4; ++i) {
        other.Tell();
        ASSERT_EQ(other.Next(), 'w');
        SCU::ResponseApdu response;
        m_unit.ReadBinary(0, 800, response);
        EXPECT_EQ(BytesOf(response.GetData()), OnCard()) << i;
    }
    Write(m_unit, 0, ByteVector(0x99, 10));
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
}

TEST_F(CardCacheTest, ProgramThatBecomesAnotherUser) {
    constexpr uid_t kNobody = 65534;
    SKIP_WITHOUT_ROOT();
    ASSERT_EQ(chmod((m_installation / "").c_str(), 0755), 0);
    // The change of user can't be taken back, so it is left to a child process.
    ChildProcess program([](const auto&) {
        CardUnit older;
        OpenUnit(older);
        Read(older, kFile);
        older.Close();
        EXPECT_EQ(setuid(kNobody), 0);
        CardUnit newer;
        OpenUnit(newer);
        // Both units are now open as the new user, one of them for the second time. What was left
        // behind from before the change must not part them: the last read has to show the byte
        // that the other unit wrote.
        OpenUnit(older);
        Read(older, kFile);
        Select(newer, kFile);
        EXPECT_EQ(Write(newer, 0, ByteVector("77")), 0x9000);
        EXPECT_EQ(Read(older, kFile).at(0), 0x77);
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(program.Join(), 0);
}
