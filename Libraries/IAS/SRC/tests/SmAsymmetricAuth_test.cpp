/*
 * Opens secure channels by RSA authentication between terminal objects and a simulated card, then
 * checks that they work or that a failure leaves none behind. A Pair builds both sides from one
 * Trust: the card gets its keys and its handshake, the terminal objects get the certificate chain,
 * the signer and the group, which they read from the card. Tests then disturb the card through
 * Misbehave() or its answers through onAnswer before they call establish(). The log of the
 * terminal shows how far the authentication came, so tests clear it once the Pair is built when
 * they count commands.
 */
#include "IAS/SRC/Channels/SmAsymmetricAuth.h"

#include "CardTerminal.h"
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Channels/Signature9796_2.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "RsaAuthentication.h"
#include "RsaPeer.h"
#include "StatusOf.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <utility>

namespace {

using IAS::CBerTlv;
using test::FailureOf;
using test::Key;
using test::RsaAuthentication;
using test::SecureChannel;
using test::StatusOf;
using test::VectorOf;
using Fault = RsaAuthentication::Fault;
using Version = IAS::CIasSecureMessaging::IasVersion;
using VC::ByteVector;

// Signs with the terminal's private key. The size of the representative comes from the key, so it
// always fills the raw operation exactly.
class Signer : public IAS::CSignature9796_2 {
public:
    explicit Signer(const Key& key) : CSignature9796_2(Scheme1, EVP_PKEY_get_size(key.get())) {
        test::RsaPeer(key.get()).GiveTo(m_key);
    }
    ByteVector signature() override { return m_key.PrivateEncryptRaw(toBeSigned()); }

private:
    IASSCU::CRsaCrypto m_key;
};

// Gets from the card what it needs to know of it.
class Auth : public IAS::CSmAsymmetricAuth {
public:
    // Needs the application selected and the card's data published, because the three values are
    // read from the card at once. The first argument is the reference that later commands use for
    // the group.
    void ReadGroup(IAS::CCard& card) {
        setDhParameters(1, Read(card, "A603830101 7F49028600"), Read(card, "A603830101 7F49028800"),
                        Read(card, "A603830101 7F49028700"));
    }
    void getIccRsaPublicKey(IAS::CCard& card, ByteVector& modulus, ByteVector& exponent) override {
        modulus = Read(card, "A403830103 7F49028100");
        exponent = Read(card, "A403830103 7F49028200");
    }

private:
    static ByteVector Read(IAS::CCard& card, const char* name) {
        const ByteVector answer = card.getData(true, 0x00, 0xFF, ByteVector(name));
        // Only the first object in the template is taken, so each name has to ask for a single
        // one.
        return CBerTlv::getSubTlv(0x7F49, answer).getSubTlvs().at(0).data();
    }
};

// One row of a test table. The members with defaults let a row stop after the number of
// certificates.
struct Trust {
    const char* name;
    int version;
    const char* group;
    const EVP_MD* digest;
    // Length of the chain from the issuer down to the key that signs. Pair has three keys for it,
    // and needs at least one certificate to have a signer.
    int certificates;
    SecureChannel::Cipher cipher = SecureChannel::Cipher::TripleDes; // of older versions
    Key otherIssuer = nullptr;                                       // whom the card doesn't know
    std::shared_ptr<test::Handshake> listener = nullptr;             // to what the card is told
};

// A terminal and a card that trust each other.
class Pair {
public:
    explicit Pair(const Trust& trust = {"", 2, "dh_1024_160", EVP_sha1(), 1}) {
        // Static, so the RSA keys are generated once and shared by all pairs. Tests must not
        // depend on a pair having keys of its own.
        static const Key issuer = test::NewRsaKey();
        static const Key keys[] = {test::NewRsaKey(), test::NewRsaKey(), test::NewRsaKey()};
        RsaAuthentication::Profile profile;
        profile.serialNumber = test::FromHex("a1a2a3a4a5a6a7a8");
        profile.cardKey = test::TestRsaKey();
        profile.issuer = issuer;
        profile.version = trust.version;
        profile.group = trust.group;
        profile.cipher = trust.cipher;
        handshake = std::make_shared<RsaAuthentication>(profile);
        handshake->Publish(*chip);
        if (trust.listener)
            chip->AddHandshake(trust.listener);
        // Added after the listener, which thus sees a command first and can let it pass.
        chip->AddHandshake(handshake);
        // Has to come before Prepare(), which reads the group from the card.
        card.select(0x04, 0x0C, ByteVector(test::IasCard::kApplication));

        // The chain starts at the issuer. With another issuer the certificates are sound in
        // themselves, but the card can't verify the first one.
        m_holder = {trust.otherIssuer ? trust.otherIssuer : issuer,
                    test::FromHex("c1c2c3c4c5c6c7c8"), trust.digest};
        for (int i = 0; i < trust.certificates; ++i)
            AddCertificate(keys[i], trust.digest);
        // Only `auth` is told of AES with keys of 16 bytes and a MAC of 8; `other` keeps its
        // defaults.
        if (trust.cipher == SecureChannel::Cipher::Aes) {
            auth.setSessKeyAlgo(Auth::Aes, 16);
            auth.setMacLength(8);
        }
        Prepare(auth, trust.version);
        Prepare(other, trust.version);
    }

    // Extends the chain by one: the holder so far signs the new certificate, then the new holder
    // takes its place. With three keys, the issuer signs for keys[0], that for keys[1] and that
    // for keys[2], which ends up as the signer. The former signer is destroyed, so the terminal
    // objects need Prepare() afterwards.
    void AddCertificate(const Key& key, const EVP_MD* digest) {
        const test::RsaHolder holder{key, test::FromHex("b1b2b3b4b5b6b7b8"), digest};
        const test::RsaCertificate made = test::MakeRsaCertificate(holder, m_holder);
        certificates.emplace_back(VectorOf(made.fields), VectorOf(made.sent));
        m_holder = holder;
        m_signer = std::make_unique<Signer>(key);
    }

    // Also called again by tests that have changed `certificates`, because the terminal object
    // works with the list it was given here.
    void Prepare(Auth& terminalSide, int version) {
        terminalSide.setFlags(0x1F);
        terminalSide.setIasVersion(static_cast<Version>(version));
        // The same serial number as in the certificates that AddCertificate() makes.
        terminalSide.setSnIfd(ByteVector("B1B2B3B4B5B6B7B8"));
        terminalSide.ReadGroup(card);
        // A digest of 20 bytes stands for SHA-1 and any other for SHA-256, so a Trust may use only
        // these two.
        const auto digest =
            EVP_MD_get_size(m_holder.digest) == 20 ? VC::CDigest::SHA1 : VC::CDigest::SHA256;
        terminalSide.setIfdParameters(2, digest, certificates, m_signer.get());
        terminalSide.setIccParameters(3);
    }

    std::shared_ptr<test::IasCard> chip = test::IasCard::Issued();
    std::shared_ptr<RsaAuthentication> handshake;
    // The terminal is built from the chip and the card object from the terminal, so these members
    // have to stay in this order.
    test::CardTerminal terminal{chip};
    IAS::CCard card{terminal};
    std::vector<Auth::Certificate> certificates;
    Auth auth;
    Auth other;

private:
    test::RsaHolder m_holder{};
    // Owned here; the terminal objects get only the pointer and must not sign after the Pair is
    // gone.
    std::unique_ptr<Signer> m_signer;
};

TEST(SmAsymmetricAuthTest, OpensChannels) {
    const Trust cases[] = {
        {"triple DES", 2, "dh_1024_160", EVP_sha1(), 1},
        {"AES", 2, "dh_2048_256", EVP_sha256(), 1},
        {"a chain", 2, "modp_2048", EVP_sha256(), 3},
        {"version 1", 1, "dh_1024_160", EVP_sha1(), 1},
        {"version 1, AES", 1, "dh_1024_160", EVP_sha1(), 1, SecureChannel::Cipher::Aes},
        {"version 0, a chain", 0, "dh_2048_256", EVP_sha256(), 2},
    };
    for (const Trust& trust : cases) {
        SCOPED_TRACE(trust.name);
        Pair pair(trust);
        pair.auth.establish(pair.card);
        // The protection that Prepare() asked for is still complete, whatever version and cipher
        // were used.
        EXPECT_EQ(pair.auth.flags() & 0x1F, 0x1F);
        test::ExpectChannel(pair.terminal, pair.card, pair.auth, pair.other);
    }
}

// Cuts out the ten bytes before the status word: an answer of 16 bytes keeps its first four and
// the last two. Answers of 12 bytes or fewer have no room for data besides a MAC and stay as they
// are.
void DropMac(test::Bytes& answer) {
    constexpr std::ptrdiff_t kMacAndStatus = 10 + 2;
    if (answer.size() > kMacAndStatus)
        answer.erase(answer.end() - kMacAndStatus, answer.end() - 2);
}

TEST(SmAsymmetricAuthTest, RefusesCardsThatDontProveTheirKey) {
    const struct {
        const char* name;
        Fault fault;
        // For the public value of one byte, 127 of the 128 bytes before the status word are set to
        // zero, from end - 130 up to end - 3, and only the last one stays.
        std::function<void(test::Bytes&)> change; // the answer to the last command
        const char* failure;
        // Class and instruction of the command after which nothing more may be sent.
        const char* lastCommand;
    } cases[] = {
        {"wrong signature", Fault::WrongSignature, {}, VC::ExcMessageIntegrityError, "8C88"},
        {"stale challenge", Fault::StaleChallenge, {}, VC::ExcMessageIntegrityError, "8C88"},
        {"no serial number", Fault::ShortAnswer, {}, VC::ExcMessageIntegrityError, "8C88"},
        {"dropped MAC", Fault::None, DropMac, VC::ExcMessageIntegrityError, "0C22"},
        {"short challenge", Fault::None, [](auto& answer) { answer.erase(answer.begin()); },
         VC::ExcFail, "8084"},
        {"public value of one byte", Fault::None,
         [](auto& answer) { std::fill(answer.end() - 130, answer.end() - 3, 0); }, VC::ExcFail,
         "00CB"},
        {"lost channel", Fault::None,
         [isLost = false](auto& answer) mutable {
             // Only the first answer is replaced. A repeated command would succeed, so the
             // expected failure also shows that the authentication isn't quietly continued.
             if (!std::exchange(isLost, true))
                 answer = {0x69, 0x88};
         },
         "IsoException", "0C22"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Pair pair;
        pair.handshake->Misbehave(c.fault);
        pair.terminal.onAnswer = [&](const auto&, test::Bytes& answer) {
            // The command is already in the log when its answer passes here, so the last entry is
            // the one being answered.
            if (c.change && pair.terminal.log.back() == c.lastCommand)
                c.change(answer);
        };
        EXPECT_EQ(FailureOf([&] { pair.auth.establish(pair.card); }), c.failure);
        test::ExpectNoChannel(pair.terminal, pair.card, pair.auth, c.lastCommand);
    }
}

// Notes what the terminal says of the channel's protection.
class Announcements : public test::Handshake {
public:
    void Reset() override {}
    std::optional<test::FileCard::Answer> Execute(const test::FileCard::Command& command) override {
        // Parameters and data are joined to one word for each announcement, so the text also shows
        // their order.
        if (command.ins == 0x22 && (command.p2 == 0xB4 || command.p2 == 0xB8))
            text += test::ToHex({command.p1, command.p2}) + test::ToHex(command.data) + " ";
        // Without an answer from here the card goes on to the real handshake, which has to see the
        // same command.
        return std::nullopt;
    }

    std::string text;
};

TEST(SmAsymmetricAuthTest, TellsOlderCardsWhatTheChannelProtects) {
    // The flags 0x01 and 0x04 become 0x10 and 0x20 in the announcement with B4, and 0x02 and 0x08
    // become the same two bits in the one with B8. So 0x06 gives 10 for B8 and 20 for B4. An
    // announcement without any bit isn't sent, as 0x05, 0x08 and 0x00 show.
    const struct {
        int flags;
        const char* announcements;
    } cases[] = {
        {0x0F, "41b8950130830100800100 41b4950130830100800100 "},
        {0x06, "41b8950110830100800100 41b4950120830100800100 "},
        {0x05, "41b4950130830100800100 "},
        {0x08, "41b8950120830100800100 "},
        {0x00, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.flags);
        const auto announced = std::make_shared<Announcements>();
        Pair pair({"", 1, "dh_1024_160", EVP_sha1(), 1, {}, nullptr, announced});
        // Replaces the 0x1F from Prepare(), so it has to stand between the making of the Pair and
        // establish().
        pair.auth.setFlags(c.flags);
        pair.auth.establish(pair.card);
        EXPECT_EQ(announced->text, c.announcements);
    }
}

// Leading zeros: the secret has one, or the card's public value.
TEST(SmAsymmetricAuthTest, TakesNewKeysForShortNumbers) {
    // For the secret the card itself brings about the zero. For the public value the first of its
    // 128 bytes is overwritten on the way to the terminal.
    for (const bool isPublic : {false, true}) {
        SCOPED_TRACE(isPublic);
        Pair pair;
        pair.handshake->Misbehave(isPublic ? Fault::None : Fault::ShortSecret);
        int exchanges = 0;
        pair.terminal.log.clear();
        pair.terminal.onAnswer = [&](const auto& command, test::Bytes& answer) {
            // Counts only the unprotected reads of this instruction, which are those before the
            // channel is open.
            if (command.ins != 0xCB || pair.card.sm())
                return;
            ++exchanges;
            // Only the first exchange is spoilt, so that the second can succeed.
            if (isPublic && exchanges == 1)
                answer[answer.size() - 2 - 128] = 0;
        };
        pair.auth.establish(pair.card);
        // At least two, not exactly two: random numbers can begin with a zero byte by themselves
        // and cost another exchange.
        EXPECT_GE(exchanges, 2);
        test::ExpectChannel(pair.terminal, pair.card, pair.auth, pair.other);
    }
}

TEST(SmAsymmetricAuthTest, RefusesCertificates) {
    // The reference has 12 bytes here and 11 in the first case. The unknown algorithm differs from
    // the known one only in its last byte.
    const ByteVector holder("5F200CC1C2C3C4C5C6C7C8C9CACBCC");
    const ByteVector algorithm("06062B2407020102");
    // Wraps two encoded objects in a certificate template. An empty second one adds nothing, which
    // makes the cases where an object is missing.
    const auto fields = [](const ByteVector& first, const ByteVector& second) {
        CBerTlv certificate(0x7F21, ByteVector());
        certificate << first << second;
        return certificate.octet();
    };
    const struct {
        const char* name;
        ByteVector fields;
    } cases[] = {
        {"short reference", fields(ByteVector("5F200BC1C2C3C4C5C6C7C8C9CACB"), algorithm)},
        {"no reference", fields(algorithm, ByteVector())},
        {"unknown algorithm", fields(holder, ByteVector("06062B2407020103"))},
        {"no algorithm", fields(holder, ByteVector())},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Pair pair;
        // Only the fields that the terminal itself reads are changed, not what it would send to
        // the card. The refusal is thus the terminal's own.
        pair.certificates[0].first = c.fields;
        pair.Prepare(pair.auth, 2);
        EXPECT_EQ(FailureOf([&] { pair.auth.establish(pair.card); }), VC::ExcIllegalParameter);
        EXPECT_FALSE(pair.card.sm());
    }
}

TEST(SmAsymmetricAuthTest, EndsWhenTheCardKnowsAnotherIssuer) {
    Pair pair({"", 2, "dh_1024_160", EVP_sha1(), 1, {}, test::NewRsaKey()});
    EXPECT_NE(StatusOf([&] { pair.auth.establish(pair.card); }), 0x9000);
    // The last command is the one that presents the certificate; the terminal doesn't go on to
    // prove its key.
    test::ExpectNoChannel(pair.terminal, pair.card, pair.auth, "002A");
}

TEST(SmAsymmetricAuthTest, OpensAChannelWithinAnother) {
    Pair pair;
    pair.auth.establish(pair.card);
    pair.other.restore(test::OtherRecord());
    pair.terminal.log.clear();
    pair.other.establish(pair.card);
    // The whole second authentication went through the first channel, also its reads and its
    // certificate.
    EXPECT_EQ(pair.terminal.PlainCommands(), 0);
    test::ExpectChannel(pair.terminal, pair.card, pair.other, pair.auth);
}

TEST(SmAsymmetricAuthTest, SaysNothingWithoutItsParameters) {
    Pair pair;
    // Nine bytes, where the serial numbers of the other tests have eight.
    pair.auth.setSnIfd(ByteVector("B1B2B3B4B5B6B7B8B9"));
    pair.terminal.log.clear();
    EXPECT_EQ(FailureOf([&] { pair.auth.establish(pair.card); }), VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { Auth().establish(pair.card); }), VC::ExcIllegalParameter);
    // Parameters are checked before the first command, both a wrong one and those never set, so
    // the card's state can't be changed by a call that has to fail.
    EXPECT_TRUE(pair.terminal.log.empty());
}

} // namespace
