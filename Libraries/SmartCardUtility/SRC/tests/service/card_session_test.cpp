/*
 * Tests the layers beneath CardUnit, namely reader access, cache and shared session state, against
 * a simulated PC/SC service. Program joins access and cache: it looks in the cache first, and only
 * what is missing there does it read from the card and add, so that processes profit from each
 * other. The tests then kill processes, pull the card, stop the service or send malformed answers.
 * A Program needs the service running and a card inserted, since its constructor attaches.
 */
#include "CoreLib/CardFrameworkException.h"
#include "FileCard.h"
#include "OwnMachine.h"
#include "PcscService.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/CacheManager.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"
#include "SmartCardUtility/SRC/Values/Apdu.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <random>
#include <thread>

using test::Bytes;
using test::ChildProcess;
using test::InsertedCard;
using test::PcscService;
using VC::ByteVector;

namespace {

// Stands for the card in the cache's keys. It isn't read from the card, so each process finds the
// same entries.
const ByteVector kCard("0102030405060708");
constexpr const char* kFile = "50154401";
constexpr const char* kDeepFile = "501550164401";
constexpr const char* kDeepNeighbour = "501550164402";

// Reads files as a token module does: what any process has read before comes from the cache.
class Program {
public:
    Program() { Attach(); }

    void Attach() {
        // Detaching first lets this be called again after a reset, a pulled card or a stopped
        // service.
        m_access.Detach(true);
        m_access.AttachByReader(PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1);
    }

    // The card's answer, with its status word.
    SCU::ResponseApdu Ask(const SCU::CommandApdu& command) {
        ByteVector response;
        // 258 is the room for the answer: 256 bytes of data and 2 of status.
        m_access.Transmit(command.GetBytes(), response, 258);
        return SCU::ResponseApdu(response);
    }

    Bytes Read(const char* hexPath) {
        const ByteVector path(hexPath);
        // One transaction covers the selection and the reads, or another process could select a
        // different file in between.
        m_access.BeginTransaction();
        const int size = Information(path).GetFileSize();
        ByteVector content;
        // Goes block by block, the last one shorter, until the size from the file information is
        // reached. The unary + hands std::min a plain value instead of the constant itself.
        while (content.size() < size)
            content +=
                Block(path, content.size(), std::min(size - content.size(), +SCU::s_BlockSize));
        m_access.EndTransaction();
        return {content.begin(), content.end()};
    }

    SCU::PCSCWrapper& Access() { return m_access; }
    SCU::CacheManager& Cache() { return m_cache; }

private:
    ByteVector Data(const SCU::CommandApdu& command) {
        const SCU::ResponseApdu response = Ask(command);
        // A status other than success becomes an exception, so callers need to deal with data
        // only.
        if (!response.IsSuccess())
            throw VC::CardFrameworkException(("The card answers " + response.ToString()).c_str());
        return response.GetData();
    }

    ByteVector Select(const ByteVector& path) { return Data({0x00, 0xA4, 0x08, 0x00, path, 0}); }

    // With cached information the card isn't asked and may have another file selected, which is
    // why Block selects again before it reads.
    SCU::FCI Information(const ByteVector& path) {
        if (const auto file = m_cache.GetCache(path, kCard))
            return SCU::FCI(file->GetFileCtrlInfo());
        const SCU::FCI information(Select(path));
        m_cache.AddCache(path, kCard, information);
        return information;
    }

    ByteVector Block(const ByteVector& path, int start, int length) {
        const auto offset = static_cast<std::uint16_t>(start);
        // The cache serves only if it has the whole range.
        if (const auto file = m_cache.GetCache(path, kCard);
            file && file->IsCacheInit(offset, static_cast<std::uint16_t>(length)))
            return file->GetCache(offset, static_cast<std::uint16_t>(length));
        Select(path);
        // The offset goes out as a high and a low byte: 300 becomes 0x01 and 0x2C.
        const ByteVector block =
            Data(SCU::CommandApdu(0x00, 0xB0, offset >> 8, offset & 0xFF, {}, length));
        // Finds nothing if AddCache has refused the file's information; the block is returned all
        // the same.
        if (auto file = m_cache.GetCache(path, kCard))
            file->AddToCache(offset, block);
        return block;
    }

    SCU::PCSCWrapperMicrosoft m_access;
    SCU::CacheManager m_cache;
};

SCU::SharedContext& OpenContext() {
    using SCU::ContextStore;
    // The reader's name is the key, so each process that calls this gets the same shared state.
    return ContextStore::GetContext(ContextStore::CreateContext(PcscService::kReader));
}

Bytes ContentOf(const std::string& path) {
    // Seeded by the path's last digit, so each process can work out the expected content for
    // itself. The two deep files have equal lengths but end in 1 and 2, which keeps them apart.
    std::mt19937 random(static_cast<unsigned>(path.back()));
    Bytes content(path == kFile ? 2048 : 300);
    std::generate(content.begin(), content.end(), std::ref(random));
    return content;
}

template <typename Card = test::FileCard>
std::shared_ptr<Card> CardWithFiles() {
    auto card = std::make_shared<Card>();
    for (const char* path : {kFile, kDeepFile, kDeepNeighbour})
        card->AddFile(path, ContentOf(path));
    return card;
}

// Answers every command with the same bytes.
class RawCard : public test::CardType {
public:
    explicit RawCard(const Bytes& answer) : m_answer(answer) {}
    // Borrows the ATR of a FileCard, so that only the answers to commands are out of the ordinary.
    Bytes Atr() const override { return test::FileCard().Atr(); }
    Bytes Process(const Bytes&) override { return m_answer; }

private:
    const Bytes m_answer;
};

} // namespace

TEST(CardSessionTest, OnlyOneProcessReadsAFileFromTheCard) {
    const PcscService service;
    InsertedCard inserted(CardWithFiles());
    Program program;
    // The child is started before this process reads, so both may read at once. Its exit code is 1
    // for a match, being a bool turned into a number.
    const auto readsIt = [&](const char* path) {
        ChildProcess other([path](const auto&) { return Program().Read(path) == ContentOf(path); });
        return program.Read(path) == ContentOf(path) && other.Join() == 1;
    };
    ASSERT_EQ(program.Read(kFile), ContentOf(kFile));
    inserted.ClearLog();
    EXPECT_TRUE(readsIt(kFile));
    EXPECT_EQ(inserted.Log(), std::vector<std::string>());
    // Nobody has read these two files yet, so both processes may find the cache empty and fill it
    // together.
    EXPECT_TRUE(readsIt(kDeepFile));
    EXPECT_TRUE(readsIt(kDeepNeighbour));
}

TEST(CardSessionTest, ProcessesShareTheSessionUntilTheCardGoes) {
    const PcscService service;
    InsertedCard inserted(std::make_shared<test::FileCard>());
    const ByteVector key("303132333435363738393A3B3C3D3E3F");
    const ByteVector counter("0000000000000001");
    SCU::SharedContext& context = OpenContext();
    context.SetState(SCU::State_Authenticated);
    context.SetSessionKeyEnc(key);

    ChildProcess other([&](const auto& parent) {
        SCU::SharedContext& same = OpenContext();
        EXPECT_EQ(same.GetState(), SCU::State_Authenticated);
        EXPECT_EQ(same.GetSessionKeyEnc(), key);
        same.SetSSC(counter);
        parent.Report('s');
        parent.Wait();
        // This query in the child notices that the card is gone, and what it clears is cleared for
        // the parent's context too. The card must therefore be pulled before the child is told to
        // go on.
        SCU::SCUFactory::PCSCStatus status;
        SCU::SCUFactory::GetReaderStatusChange(PcscService::kReader, status);
        return testing::Test::HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(other.Next(), 's');
    EXPECT_EQ(context.GetSSC(), counter);
    inserted.Pull();
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(context.GetState(), SCU::State_Disconnected);
    // 32 digits make 16 bytes, the length of the key set above.
    EXPECT_EQ(context.GetSessionKeyEnc(), ByteVector(std::string(32, '0').c_str()));
    EXPECT_EQ(context.GetSSC(), ByteVector("0000000000000000"));
}

TEST(CardSessionTest, OtherUsersOpenNothing) {
    SKIP_WITHOUT_ROOT();
    const test::OwnMachine machine;
    OpenContext();
    const std::vector<std::string> segments = test::SharedMemoryFiles();
    EXPECT_EQ(segments.size(), 2U);
    ChildProcess other(
        [&](const auto&) {
            // Counts only refusals with EACCES, so a missing file can't pass for a protected one.
            // The count is the child's exit code.
            return std::count_if(segments.begin(), segments.end(), [](const std::string& path) {
                return open(path.c_str(), O_RDONLY | O_CLOEXEC) == -1 && errno == EACCES;
            });
        },
        65534);
    EXPECT_EQ(other.Join(), 2);
}

TEST(CardSessionTest, KilledProcessHoldsNobodyUp) {
    const PcscService service;
    const InsertedCard inserted(CardWithFiles());
    Program program;
    ChildProcess killed([&](const auto& parent) {
        Program other;
        other.Read(kFile);
        other.Access().BeginTransaction();
        // Stays in scope while the child waits, so the process dies with a transaction open and a
        // cached file in hand.
        const auto file = other.Cache().GetCache(ByteVector(kFile), kCard);
        parent.Report('h');
        parent.Wait();
        return 0;
    });
    ASSERT_EQ(killed.Next(), 'h');
    killed.Kill();
    EXPECT_THROW(program.Read(kFile), SCU::PCSCResetException) << "the service resets the card";
    program.Attach();
    EXPECT_EQ(program.Read(kFile), ContentOf(kFile));
    // Nobody has read this file before, so it must come from the card and can't be served by the
    // cache alone.
    EXPECT_EQ(program.Read(kDeepFile), ContentOf(kDeepFile));
}

TEST(CardSessionTest, ProgramGoesOnAfterAnInterruption) {
    struct SlowCard : test::FileCard {
        Bytes Execute(const Command& command) override {
            std::this_thread::sleep_for(std::chrono::milliseconds(10)); // so a command is under way
            return FileCard::Execute(command);
        }
    };
    PcscService service;
    const auto card = CardWithFiles<SlowCard>();
    // Optional, so that the same card can be pulled and later inserted again with emplace.
    std::optional<InsertedCard> inserted(card);
    ChildProcess reader([&](const auto& parent) {
        Program program;
        // Two rounds for two interruptions, the pulled card and the stopped service. An 'r'
        // follows each good read and an 'f' an exception; then the child waits until the way is
        // clear before it attaches again.
        for (int i = 0; i < 2; ++i) {
            try {
                for (;; parent.Report('r'))
                    if (program.Read(kDeepFile) != ContentOf(kDeepFile))
                        return 1;
            } catch (const VC::CardFrameworkException&) {
            }
            parent.Report('f');
            parent.Wait();
            program.Attach();
        }
        return program.Read(kDeepFile) == ContentOf(kDeepFile) ? 0 : 2;
    });
    const auto waitForFailure = [&] {
        // Reports of reads done before the interruption may still be waiting, so they are skipped.
        while (reader.Next() == 'r') {
        }
    };
    EXPECT_EQ(reader.Next(), 'r');
    inserted->Pull();
    waitForFailure();
    inserted.emplace(card);
    reader.Tell();
    // Proves that the program is reading again before the next interruption comes.
    EXPECT_EQ(reader.Next(), 'r');
    service.Stop();
    waitForFailure();
    service.Start();
    reader.Tell();
    EXPECT_EQ(reader.Join(), 0);
}

TEST(CardSessionTest, BrokenDataFromTheCardAreRefused) {
    std::string nested;
    // Each round wraps the last in another 6f: "6f00", then "6f026f00", up to 60 levels with an
    // outermost length of 118. The lengths are right; it is the depth that must be refused.
    for (unsigned char length = 0; length < 120; length += 2)
        nested = "6f" + test::ToHex({length}) + nested;
    const SCU::CommandApdu select(0x00, 0xA4, 0x08, 0x00, ByteVector(kFile), 0);
    const PcscService service;
    for (const std::string& data : {
             std::string("6f"),               // cut off
             std::string("6f1081020100"),     // its end is missing
             std::string("6f0481840fffffff"), // a length beyond all bounds
             "1f" + std::string(400, '8'),    // a tag without an end
             nested,
         }) {
        SCOPED_TRACE(data);
        // The status 9000 makes each answer a success, so only a look at the data can refuse it.
        const InsertedCard inserted(std::make_shared<RawCard>(test::FromHex(data + "9000")));
        Program program;
        const SCU::CommandApdu getData(0x00, 0xCA, 0x00, 0x6E, {}, 0);
        EXPECT_THROW(SCU::BerTLV(program.Ask(getData).GetData()), VC::CardFrameworkException);
        // FCI doesn't throw on such data but reports a size of 0. AddCache must then turn it down,
        // or other processes would take the file for empty.
        const SCU::FCI information(program.Ask(select).GetData());
        EXPECT_EQ(information.GetFileSize(), 0);
        EXPECT_FALSE(program.Cache().AddCache(ByteVector(kFile), kCard, information));
    }
    const InsertedCard talkative(std::make_shared<RawCard>(Bytes(600)));
    EXPECT_THROW(Program().Ask(select), SCU::PCSCException) << "more than was asked for";
}
