// Symmetric device authentication between a terminal and a card, and the channel that it opens.
#include "IAS/SRC/Channels/SmSymmetricAuth.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Commands/CiaCard.h"
#include "IAS/SRC/Commands/Transaction.h"
#include "IAS/SRC/tests/StatusOf.h"
#include "IasCard.h"
#include "PcscService.h"
#include "SymmetricAuthentication.h"
#include "VectorOf.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>

namespace {

using Auth = IAS::CSmSymmetricAuth;
using test::FailureOf;
using test::FromHex;
using test::StatusOf;
using test::SymmetricAuthentication;
using test::VectorOf;
using VC::ByteVector;
using Cipher = test::SecureChannel::Cipher;
using Fault = SymmetricAuthentication::Fault;
using Layout = SymmetricAuthentication::Layout;

// These are 64 bytes, from 40 to 7f. Encryption keys are taken from the start and MAC keys from
// the end, so that two keys of 32 bytes just fit without sharing a byte.
constexpr char kKeys[] = "4041424344454647 48494a4b4c4d4e4f 5051525354555657 58595a5b5c5d5e5f"
                         "6061626364656667 68696a6b6c6d6e6f 7071727374757677 78797a7b7c7d7e7f";

// The defaults describe the common case, so an entry names only what is different about its card.
struct Kind {
    const char* name;
    int version;
    Cipher cipher;
    std::size_t keySize;
    std::size_t challengeLength = 8;
    Layout layout = Layout::Mirrored;
    Fault fault = Fault::None;
};

constexpr Kind kTripleDes = {"version 2, 3-DES", 2, Cipher::TripleDes, 16};
constexpr Kind kLongChallenges = {"version 2, AES-256, long challenges", 2, Cipher::Aes, 32, 16};
// The faults in this table are habits of a kind of card, with which opening still has to succeed.
// The test of refused answers sets faults of its own and passes over these entries.
constexpr Kind kKinds[] = {
    kTripleDes,
    kLongChallenges,
    {"version 0, 3-DES", 0, Cipher::TripleDes, 16},
    {"version 0, P1 41", 0, Cipher::TripleDes, 16, 8, Layout::Mirrored, Fault::WantsBareSet},
    {"version 0, AES", 0, Cipher::Aes, 16},
    {"version 1, 3-DES", 1, Cipher::TripleDes, 16},
    {"version 1, AES", 1, Cipher::Aes, 24},
    {"version 2, AES-128", 2, Cipher::Aes, 16},
    {"version 2, AES-192", 2, Cipher::Aes, 24},
    {"version 2, AES-256", 2, Cipher::Aes, 32},
    {"version 2, exact length", 2, Cipher::Aes, 16, 16, Layout::Mirrored, Fault::WantsExactLength},
    {"version 2, key first", 2, Cipher::Aes, 16, 16, Layout::KeyBeforeSerialNumbers},
};

// A card in a reader, and a terminal that knows its keys.
class Pair {
public:
    // Members are made in the order of their declaration, and that order matters: the handshake
    // before the card that gets it, the card in the reader before the terminal, and the
    // transaction before the first command. This is why public and private parts alternate below.
    explicit Pair(const Kind& kind)
        : m_profile(ProfileOf(kind)),
          handshake(std::make_shared<SymmetricAuthentication>(m_profile)), device(Issue()),
          inserted(device), m_terminal(test::PcscService::kReader, false),
          m_transaction(m_terminal), card(m_terminal) {
        handshake->Misbehave(kind.fault);
        card.useScheme2_32Bytes();
        card.selectDF(ByteVector(test::IasCard::kApplication), ByteVector(), nullptr);
        // The selection went out in plain. Without clearing the log, HasSentPlainCommands would
        // find it.
        inserted.ClearLog();
        Prepare(auth);
    }

    // A second object prepared in the same way can take over a saved channel, as one test does
    // with restore.
    void Prepare(Auth& channel) const {
        const bool isAes = m_profile.cipher == Cipher::Aes;
        channel.setFlags(0x1F);
        channel.setIasVersion(static_cast<Auth::IasVersion>(m_profile.version));
        channel.setSnIcc(VectorOf(m_profile.serialNumber));
        channel.setSnIfd(ByteVector("B1B2B3B4B5B6B7B8"));
        // The hash for deriving session keys follows the cipher: SHA-256 for AES and SHA-1 for
        // 3-DES.
        channel.setKeyDerivationAlg(isAes ? VC::CDigest::SHA256 : VC::CDigest::SHA1);
        channel.setSymmetricKey(m_profile.keyReference, VectorOf(m_profile.macKey),
                                VectorOf(m_profile.encryptionKey),
                                isAes ? Auth::Aes : Auth::TripleDes);
    }

    // What only a channel allows.
    ByteVector ReadSecret() { return card.readBinary(static_cast<unsigned short>(0x4403), 0, 5); }

    bool HasSentPlainCommands() const {
        const auto log = inserted.Log();
        return std::any_of(log.begin(), log.end(), [](const std::string& line) {
            // A log line starts with the class byte in hex. Both bits of 0C are set in a command
            // of secure messaging whose header is protected: 0c passes, while 00 counts as plain.
            return (FromHex(line.substr(0, 2)).front() & 0x0C) != 0x0C;
        });
    }

private:
    static SymmetricAuthentication::Profile ProfileOf(const Kind& kind) {
        const test::Bytes keys = FromHex(kKeys);
        SymmetricAuthentication::Profile profile;
        profile.serialNumber = FromHex("a1a2a3a4a5a6a7a8");
        profile.cipher = kind.cipher;
        // With a size of 16 the encryption key is 40 to 4f and the MAC key 70 to 7f. As they
        // differ, a mix-up of the two is noticed.
        profile.encryptionKey.assign(keys.begin(), keys.begin() + kind.keySize);
        profile.macKey.assign(keys.end() - kind.keySize, keys.end());
        profile.version = kind.version;
        profile.keyReference = 5;
        profile.challengeLength = kind.challengeLength;
        profile.layout = kind.layout;
        return profile;
    }

    // Not static, because it needs the handshake, which the constructor has made by then.
    std::shared_ptr<test::IasCard> Issue() const {
        auto issued = test::IasCard::Issued();
        issued->AddHandshake(handshake);
        return issued;
    }

    const SymmetricAuthentication::Profile m_profile;

public:
    const std::shared_ptr<SymmetricAuthentication> handshake;
    const std::shared_ptr<test::IasCard> device;
    test::InsertedCard inserted;

private:
    IAS::CIasTerminal m_terminal;
    const IAS::CTransaction m_transaction;

public:
    IAS::CCiaCard card;
    Auth auth;
};

const ByteVector kSecret("0102030405");

// A channel like the one that a password opens.
class OuterChannel : public IAS::CIasSecureMessaging {
public:
    // Both ends are set up with the same key, counter and MAC length, so the channel exists
    // without a handshake. The two must stay alike: the terminal's counter is 16 bytes of 33, and
    // so is the card's. ByteVector takes the value first, test::Bytes the count.
    explicit OuterChannel(test::IasCard& card) {
        const test::Bytes key = FromHex("202122232425262728292a2b2c2d2e2f");
        setFlags(0x1F);
        setSessKeyAlgo(Aes, 16);
        setIasVersion(Version3);
        setMacLength(8);
        setSessionKeys(VectorOf(key), VectorOf(key));
        setSsc(ByteVector(0x33, 16));
        card.OpenChannel({test::SecureChannel::kVersion3Aes, key, key, test::Bytes(16, 0x33)});
    }

    bool active() const override { return true; }
    void setActive(bool) override {}
    void reset() override {}
    // There is no way to open this channel again, so a call means that the code under test gave it
    // up where it had to use it.
    void establish(IAS::CCard&) override { ADD_FAILURE() << "the outer channel was lost"; }
};

// The service runs for as long as the test does, and the pairs made in a test are gone before it
// ends.
class SymmetricAuthTest : public testing::Test {
private:
    test::PcscService m_service;
};

} // namespace

TEST_F(SymmetricAuthTest, OpensChannelsToCardsOfAllKinds) {
    for (const Kind& kind : kKinds) {
        SCOPED_TRACE(kind.name);
        Pair pair(kind);
        // The refusal comes first, to prove that the later reads succeed because of the channel.
        EXPECT_EQ(StatusOf([&] { pair.ReadSecret(); }), 0x6982);
        pair.auth.establish(pair.card);
        // The refused read and the handshake went out in plain, so only what follows may be
        // checked for protection.
        pair.inserted.ClearLog();
        EXPECT_EQ(pair.ReadSecret(), kSecret);

        Auth other;
        pair.Prepare(other);
        // The state is saved after a read, when the counter has already moved on. The other object
        // has to continue from there, as the card still holds the same channel and no new
        // handshake takes place.
        other.restore(pair.auth.save());
        pair.card.setSecureMessageHandler(&other);
        EXPECT_EQ(pair.ReadSecret(), kSecret);
        EXPECT_FALSE(pair.HasSentPlainCommands());
    }
}

TEST_F(SymmetricAuthTest, OpensTheChannelWithinAnother) {
    for (const Kind& kind : {kTripleDes, kLongChallenges}) {
        SCOPED_TRACE(kind.name);
        Pair pair(kind);
        OuterChannel outer(*pair.device);
        pair.card.setSecureMessageHandler(&outer);
        pair.card.smon();

        pair.auth.establish(pair.card);
        EXPECT_EQ(pair.card.secureMessageHandler(), &pair.auth);
        EXPECT_EQ(pair.ReadSecret(), kSecret);
        // The log reaches back to before the handshake, so this shows that the handshake, too,
        // went through the outer channel.
        EXPECT_FALSE(pair.HasSentPlainCommands());
    }
}

// The record of a channel that a password opened, in the place of the own one.
TEST_F(SymmetricAuthTest, OpensItsOwnKindAfterItRestoredAnother) {
    for (const Kind& kind : {kTripleDes, kLongChallenges}) {
        SCOPED_TRACE(kind.name);
        Pair pair(kind);
        // The temporary object opens the channel on the card, and its record is all that remains
        // of it on this side.
        pair.auth.restore(OuterChannel(*pair.device).save());
        pair.card.setSecureMessageHandler(&pair.auth);
        pair.card.smon();
        EXPECT_EQ(pair.ReadSecret(), kSecret);

        const OuterChannel other(*pair.device); // so that the card loses this one
        EXPECT_EQ(pair.ReadSecret(), kSecret);
        // The restored record was of version 3. Once that channel is lost, the object has to
        // return to its own version and keys to open a new one.
        EXPECT_EQ(pair.auth.iasVersion(), Auth::Version2);
    }
}

TEST_F(SymmetricAuthTest, RefusesAnswersThatAreNotTheCardsNow) {
    for (const Kind& kind : kKinds) {
        for (const Fault fault : {Fault::WrongMac, Fault::StaleChallenge, Fault::ShortAnswer}) {
            SCOPED_TRACE(std::string(kind.name) + ", fault " +
                         std::to_string(static_cast<int>(fault)));
            if (kind.fault != Fault::None)
                continue;
            Pair pair(kind);
            pair.handshake->Misbehave(fault);
            // Here the channel isn't opened explicitly: with the handler set and switched on, the
            // read itself sets off the handshake.
            pair.card.setSecureMessageHandler(&pair.auth);
            pair.card.smon();
            EXPECT_EQ(FailureOf([&] { pair.ReadSecret(); }), VC::ExcMessageIntegrityError);
            EXPECT_FALSE(pair.auth.active());
            // The characters after the class byte are the instruction. The last one is the
            // authentication, so the read was not sent after the bad answer.
            EXPECT_EQ(pair.inserted.Log().back().substr(2, 2), "82"); // nothing came after it
        }
    }
}

TEST_F(SymmetricAuthTest, SpendsOneTryOfTheKeyOnly) {
    for (const Kind& kind : {kTripleDes, kLongChallenges}) {
        SCOPED_TRACE(kind.name);
        Pair pair(kind);
        // The key has the right length and only the wrong value, so the card does the comparison
        // and counts the try.
        const ByteVector wrong(0x77, static_cast<int>(kind.keySize));
        pair.auth.setSymmetricKey(5, wrong, wrong, pair.auth.sessionKeyAlg());
        pair.card.setSecureMessageHandler(&pair.auth);
        pair.card.smon();
        EXPECT_EQ(StatusOf([&] { pair.ReadSecret(); }), 0x6300);

        pair.inserted.ClearLog();
        // Switching on again must not lead to a second attempt. The object remembers the refusal,
        // which the first time came from the card as 6300, and now fails without sending a
        // command.
        pair.card.smon();
        EXPECT_EQ(FailureOf([&] { pair.ReadSecret(); }), VC::ExcNoAccess);
        EXPECT_TRUE(pair.inserted.Log().empty());
    }
}
