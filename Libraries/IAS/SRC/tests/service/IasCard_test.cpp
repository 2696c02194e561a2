// From the card object through the PC/SC service to a card and back.
#include "IasCard.h"

#include "DespiteReset.h"
#include "IAS/SRC/Channels/SmPaceAuth.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/Commands/FileControlParameters.h"
#include "IAS/SRC/Commands/IasSecureMessaging.h"
#include "IAS/SRC/Commands/Transaction.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "OthersConnection.h"
#include "PaceHandshake.h"
#include "PcscService.h"
#include "VectorOf.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <sys/mman.h>

#include <cstring>
#include <functional>
#include <memory>
#include <stdexcept>

using IAS::CCiaCard;
using IAS::CIasTerminal;
using IAS::CTransaction;
using test::BytesOf;
using test::ChildProcess;
using test::IasCard;
using test::InsertedCard;
using test::OthersConnection;
using test::PcscService;
using test::SecureChannel;
using test::StatusOf;
using test::VectorOf;
using VC::ByteVector;

namespace {

// Both ends know the keys: nothing has to be said to open it.
class Channel : public IAS::CIasSecureMessaging {
public:
    // The key length of 16 bytes has to match the keys that Open sets.
    Channel(IasVersion version, SymmetricAlgorithm algorithm) {
        setFlags(CommandMac | CommandEncryption | ResponseMac | ResponseEncryption | Reestablish);
        setSessKeyAlgo(algorithm, 16);
        setIasVersion(version);
        setMacLength(8);
    }

    // Gives the same keys and the same counter to the library's end and to the card object,
    // without any command. It therefore works only in the process that holds the card object;
    // others get the state through a SharedRecord.
    void Open(IasCard& card, const SecureChannel::Dialect& dialect) {
        const ByteVector kenc("404142434445464748494A4B4C4D4E4F");
        const ByteVector kmac("606162636465666768696A6B6C6D6E6F");
        // As long as a block of the cipher: 16 bytes for AES, 8 for 3-DES. Starting from FE in all
        // bytes, the second increment already carries into the next byte.
        const ByteVector ssc(0xFE, sessionKeyAlg() == Aes ? 16 : 8);
        setSessionKeys(kenc, kmac);
        setSsc(ssc);
        card.OpenChannel({dialect, BytesOf(kenc), BytesOf(kmac), BytesOf(ssc)});
        m_isActive = true;
    }

    bool active() const override { return m_isActive; }
    void setActive(bool active) override { m_isActive = active; }
    void reset() override { m_isActive = false; }
    // Reached when the library wants the channel opened again. What happens then is up to the
    // test, through onLost.
    void establish(IAS::CCard&) override { onLost(); }

    // By default a lost channel is an error, so a test that doesn't expect the loss fails instead
    // of quietly going on with a new channel.
    std::function<void()> onLost = [] { throw std::runtime_error("the card dropped the channel"); };

private:
    bool m_isActive = false;
};

// Version and algorithm configure the library's end, the dialect the card's end; in each row they
// must describe the same channel.
constexpr struct {
    const char* name;
    IAS::CIasSecureMessaging::IasVersion version;
    IAS::CIasSecureMessaging::SymmetricAlgorithm algorithm;
    const SecureChannel::Dialect& dialect;
} kChannels[] = {
    {"version 2, 3-DES", Channel::Version2, Channel::TripleDes, SecureChannel::kVersion2TripleDes},
    {"version 2, AES", Channel::Version2, Channel::Aes, SecureChannel::kVersion2Aes},
    {"version 3, 3-DES", Channel::Version3, Channel::TripleDes, SecureChannel::kVersion3TripleDes},
    {"version 3, AES", Channel::Version3, Channel::Aes, SecureChannel::kVersion3Aes},
};

class IasCardTest : public testing::Test {
protected:
    // The whole path, as the card object wants it; commands within the application select the same
    // file as 4401.
    static constexpr char kFile[] = "50154401";

    IasCardTest() : m_card(IasCard::Issued()), m_inserted(m_card) {}

    static ByteVector Application() { return ByteVector(IasCard::kApplication); }

    // The CCiaCard is new each time, so a secure messaging handler has to be set again in each
    // use. The transaction lasts until use has returned or thrown.
    void UseCard(CIasTerminal& terminal, const std::function<void(CCiaCard&)>& use) {
        const CTransaction transaction(terminal);
        CCiaCard card(terminal);
        use(card);
    }

    // In the application: a file of 4 KB is read and changed, then both keys sign and one
    // deciphers.
    void UseEverything(CCiaCard& card) {
        IAS::CFileControlParameters parameters;
        card.selectEF(Application(), ByteVector("4401"), &parameters);
        EXPECT_EQ(parameters.size(), 4096);
        // Compared with what the card object holds now, not with a constant, because an earlier
        // use may already have changed the file.
        EXPECT_EQ(card.readBinary(0, 4096), VectorOf(m_card->File(kFile)));
        const ByteVector changed(0xA5, 700);
        // Ends at 3700, within the 4096 bytes. 700 bytes need at least three short commands, both
        // for writing and for reading.
        card.updateBinary(3000, changed);
        EXPECT_EQ(card.readBinary(3000, 700), changed);

        card.verify(IasCard::kPin, ByteVector("31323334"));
        const ByteVector digest(0x5A, 32);
        EXPECT_TRUE(IsSignature(digest, Sign(card, "84010180 0142", digest)));
        Decipher(card);
    }

    // The environment has to be set first: the operation itself gets nothing but the digest.
    static ByteVector Sign(CCiaCard& card, const char* environment, const ByteVector& digest) {
        card.manageSecurityEnvironment(0x41, 0xB6, ByteVector(environment));
        return card.performSecurityOperation(0x9E, 0x9A, digest, 0);
    }

    // OpenSSL checks the signature over the finished digest, without hashing it again; for SHA-256
    // this must have 32 bytes. Errors give zero or negative results, so comparing with 1 counts
    // them as no signature.
    static bool IsSignature(const ByteVector& digest, const ByteVector& signature) {
        const test::Key key = test::TestRsaKey();
        const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
            EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
        return EVP_PKEY_verify_init(context.get()) == 1 &&
               EVP_PKEY_CTX_set_signature_md(context.get(), EVP_sha256()) == 1 &&
               EVP_PKEY_verify(context.get(), signature.begin(), signature.size(), digest.begin(),
                               digest.size()) == 1;
    }

    // The cryptogram doesn't fit into one short command.
    static void Decipher(CCiaCard& card) {
        const ByteVector message("00112233");
        const test::Key key = test::TestRsaKey();
        const std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)> context(
            EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
        // One leading byte, then 256 bytes of cryptogram written behind it. The length tells
        // OpenSSL how much room there is and is replaced by what it has written.
        unsigned char cryptogram[257] = {0x81};
        std::size_t length = 256;
        // A failing ASSERT leaves just this function, not the test.
        ASSERT_EQ(EVP_PKEY_encrypt_init(context.get()), 1);
        ASSERT_EQ(EVP_PKEY_encrypt(context.get(), cryptogram + 1, &length, message.begin(), 4), 1);
        card.manageSecurityEnvironment(0x41, 0xB8, ByteVector("84010180011A"));
        EXPECT_EQ(card.performSecurityOperation(0x80, 0x86, ByteVector(cryptogram, 257), 0),
                  message);
    }

    // The order of these members matters: the service is there before the card is inserted, and
    // goes after it.
    PcscService m_service;
    std::shared_ptr<IasCard> m_card;
    InsertedCard m_inserted;
};

} // namespace

TEST_F(IasCardTest, ServesWithShortAndExtendedLengths) {
    CIasTerminal terminal(PcscService::kReader, false);
    for (const bool isExtended : {false, true}) {
        SCOPED_TRACE(isExtended);
        terminal.setExtendedLengthSupport(isExtended);
        m_inserted.ClearLog();
        UseCard(terminal, [&](CCiaCard& card) { UseEverything(card); });
        const std::size_t commands = m_inserted.Log().size();
        // Reading 4096 bytes in pieces of 256 takes 16 short commands alone, so fewer than 16 in
        // all prove that extended lengths were really used.
        EXPECT_LT(commands, isExtended ? 16U : 40U);
    }
}

// Tries each kind of channel with both lengths. A round starts with plain commands, though the
// card still had the channel of the last round when that ended; the file must be refused to them.
TEST_F(IasCardTest, ServesThroughChannels) {
    CIasTerminal terminal(PcscService::kReader, false);
    for (const auto& c : kChannels) {
        for (const bool isExtended : {false, true}) {
            SCOPED_TRACE(std::string(c.name) + (isExtended ? ", extended" : ""));
            terminal.setExtendedLengthSupport(isExtended);
            Channel channel(c.version, c.algorithm);
            UseCard(terminal, [&](CCiaCard& card) {
                card.selectDF(Application(), ByteVector(), nullptr);
                EXPECT_EQ(StatusOf([&] {
                              card.selectEF(Application(), ByteVector("4403"), nullptr);
                              card.readBinary(0, 5);
                          }),
                          0x6982);
                // Both ends are opened first, then the library is told to use the channel, and
                // from smon on the commands go through it.
                channel.Open(*m_card, c.dialect);
                card.setSecureMessageHandler(&channel);
                card.smon();
                EXPECT_EQ(card.readBinary(0, 5), ByteVector("0102030405"));
                UseEverything(card);
            });
            // The end of the transaction must not cost the card its channel.
            EXPECT_TRUE(m_card->HasChannel());
        }
    }
}

TEST_F(IasCardTest, ReadsWholeFilesInWhateverPieces) {
    CIasTerminal terminal(PcscService::kReader, false);
    const ByteVector content = VectorOf(m_card->File(kFile));
    for (const int longestAnswer : {256, 255, 100}) {
        terminal.setMaxReceiveSize(longestAnswer);
        UseCard(terminal, [&](CCiaCard& card) {
            card.selectDF(Application(), ByteVector(), nullptr);
            // Lengths around the limits of a short answer. At most 100 bytes at a time, 257 come
            // as 100, 100 and 57.
            for (const int length : {1, 255, 256, 257, 4096}) {
                SCOPED_TRACE(std::to_string(length) + " in " + std::to_string(longestAnswer));
                const ByteVector start(VC::ByteVectorBase(content.begin(), length));
                // The read with the file's identifier has to come first: so far only the
                // application is selected, and the next line reads from whatever file is current.
                EXPECT_EQ(card.readBinary(static_cast<unsigned short>(0x4401), 0, length), start);
                EXPECT_EQ(card.readBinary(0, length), start);
            }
        });
    }
}

namespace {

// The channel's state, where all processes find it.
class SharedRecord {
public:
    // An anonymous shared mapping is passed on to forked processes, so the record has to exist
    // before the child does; one made later would be private to its process.
    SharedRecord()
        : m_memory(static_cast<unsigned char*>(
              mmap(nullptr, kSize, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0))) {}
    ~SharedRecord() { munmap(m_memory, kSize); }
    SharedRecord(const SharedRecord&) = delete;
    SharedRecord& operator=(const SharedRecord&) = delete;

    // One byte of length, then the record, which may thus have at most 255 bytes. There is no
    // lock: the tests call this and Get while they hold the card's transaction, or before the
    // other process is told to start.
    void Put(const ByteVector& record) {
        m_memory[0] = static_cast<unsigned char>(record.size());
        std::memcpy(m_memory + 1, record.begin(), static_cast<std::size_t>(record.size()));
    }
    ByteVector Get() const { return ByteVector(m_memory + 1, m_memory[0]); }

private:
    static constexpr std::size_t kSize = 256;
    unsigned char* m_memory;
};

} // namespace

// One process opens the channel with the password, the other gets nothing but the saved state and
// goes on with it. Then the first one continues from what the other has saved.
TEST_F(IasCardTest, AnotherProcessGoesOnWithoutThePassword) {
    const auto pace =
        std::make_shared<test::PaceHandshake>(std::vector{test::PaceHandshake::Protocol()});
    pace->SetPassword(test::PaceHandshake::kCan, {'1', '2', '3', '4', '5', '6'});
    pace->Publish(*m_card);
    m_card->AddHandshake(pace);

    SharedRecord record;
    const auto read = [&](CCiaCard& card, IAS::CSmPaceAuth& channel) {
        channel.setFlags(0x1F);
        channel.restore(record.Get());
        card.setSecureMessageHandler(&channel);
        card.smon();
        card.selectEF(Application(), ByteVector("4403"), nullptr);
        EXPECT_EQ(card.readBinary(0, 5), ByteVector("0102030405"));
        // Saved again before the transaction ends, since the commands have moved the channel's
        // state on; the next process would otherwise go on from an old one.
        record.Put(channel.save());
    };
    ChildProcess other([&](const auto& parent) {
        parent.Wait();
        CIasTerminal terminal(PcscService::kReader, false);
        IAS::CSmPaceAuth channel;
        UseCard(terminal, [&](CCiaCard& card) { read(card, channel); });
        // Failed expectations of the child are known only there, so they are passed on as its exit
        // code.
        return HasFailure() ? 1 : 0;
    });

    CIasTerminal terminal(PcscService::kReader, false);
    IAS::CSmPaceAuth channel;
    channel.setPacePassword(IAS::CSmPaceAuth::Can, ByteVector("313233343536"));
    UseCard(terminal, [&](CCiaCard& card) { channel.establish(card); });
    record.Put(channel.save());
    // Cleared after the channel has been opened, as the commands for that can't be protected yet.
    m_inserted.ClearLog();
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    UseCard(terminal, [&](CCiaCard& card) { read(card, channel); });
    // The log has the commands in hexadecimal digits, class byte first. 0c marks secure messaging,
    // so a single plain command would fail here.
    for (const std::string& command : m_inserted.Log())
        EXPECT_EQ(command.substr(0, 2), "0c") << command;
}

// The parameter is the second argument of the terminal's constructor, for which the tests above
// pass false.
class SharedChannelTest : public IasCardTest, public testing::WithParamInterface<bool> {
protected:
    // Some hundred commands, in transactions of a few; each goes on where the last one ended, in
    // whichever process that was.
    int ReadByTurns() {
        CIasTerminal terminal(PcscService::kReader, GetParam());
        for (int i = 0; i < 50; ++i)
            Read(terminal);
        return 0;
    }

    void Read(
        CIasTerminal& terminal, const std::function<void()>& onRead = [] {}) {
        UseCard(terminal, [&](CCiaCard& card) {
            // Between this and Put no other process can use the card, as the transaction covers
            // both. So the record always fits the card's state when a transaction ends normally.
            m_channel.restore(m_record.Get());
            card.setSecureMessageHandler(&m_channel);
            card.smon();
            for (unsigned char number = 1; number <= 4; ++number) {
                card.selectEF(Application(), ByteVector("4403"), nullptr);
                if (card.readBinary(number - 1, 1) != ByteVector(number, 1))
                    throw std::runtime_error("another byte");
            }
            // Called before the state is saved: a process that dies here leaves a record older
            // than the card's counter.
            onRead();
            m_record.Put(m_channel.save());
        });
    }

    // The dialect has to match the version and algorithm of m_channel.
    void OpenChannel() { m_channel.Open(*m_card, SecureChannel::kVersion3Aes); }

    Channel m_channel{Channel::Version3, Channel::Aes};

    SharedRecord m_record;
};

INSTANTIATE_TEST_SUITE_P(, SharedChannelTest, testing::Bool());

TEST_P(SharedChannelTest, ProcessesTakeTurns) {
    ChildProcess other([this](const auto& parent) {
        parent.Wait();
        return ReadByTurns();
    });
    const OthersConnection connection(SCARD_SHARE_SHARED); // else the service soon resets the card
    OpenChannel();
    // The record must be filled before the child is told to go on, because reading it is the first
    // thing the child does.
    m_record.Put(m_channel.save());
    other.Tell();
    EXPECT_EQ(ReadByTurns(), 0);
    EXPECT_EQ(other.Join(), 0);
    EXPECT_TRUE(m_card->HasChannel());
}

// The child is killed in its transaction, after commands that the record doesn't know of. The next
// process starts with the outdated record, must notice that, and opens a new channel.
TEST_P(SharedChannelTest, GoesOnWhenTheProcessWithTheCardDies) {
    ChildProcess other([this](const auto& parent) {
        parent.Wait();
        CIasTerminal terminal(PcscService::kReader, GetParam());
        Read(terminal, [&] {
            parent.Report('r');
            parent.Wait();
        });
        return 0;
    });
    const OthersConnection connection(SCARD_SHARE_SHARED);
    OpenChannel();
    m_record.Put(m_channel.save());
    other.Tell();
    // Waits until the child has done its reading and still holds the card.
    EXPECT_EQ(other.Next(), 'r');
    other.Kill();

    // Nobody knows where the card's counter stands.
    int lost = 0;
    m_channel.onLost = [&] {
        ++lost;
        OpenChannel();
    };
    CIasTerminal terminal(PcscService::kReader, GetParam());
    test::DespiteReset([&] { Read(terminal); });
    // Not exactly one: if the service resets the card in the middle, DespiteReset repeats the
    // reading with the same old record.
    EXPECT_GT(lost, 0);
    // The reading before has saved the new channel, so this one has to go on without a further
    // loss or can reopen it.
    Read(terminal);
}
