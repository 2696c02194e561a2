/*
 * Runs device authentication between an emulated card and the terminal's keys in a test
 * installation. MakeDeviceAuth picks an entry of the card's list for which keys are installed and
 * returns a key reference and a channel; the channel then does the handshake in establish, or when
 * a command needs it. Opened holds both sides for one test: handshakes are added to the chip, the
 * application is selected, and then Make is called. The costly keys are shared by the suite
 * through s_known, while the last two tests run without any installed keys.
 */
#include "IAS/SRC/Applet/DeviceAuth.h"

#include "CardTerminal.h"
#include "CoreLib/tests/FailureOf.h"
#include "EcAuthentication.h"
#include "IAS/SRC/Applet/DeviceAuthEntry.h"
#include "IAS/SRC/Applet/ISmDualAuth.h"
#include "IAS/SRC/Channels/HandshakeParts.h"
#include "Installation.h"
#include "PaceHandshake.h"
#include "RsaAuthentication.h"
#include "Tlv.h"

#include <gtest/gtest.h>

#include <memory>
#include <utility>

namespace {

using IAS::CBerTlv;
using IAS::VlmDeviceAuth;
using test::Bytes;
using test::EcAuthentication;
using test::FailureOf;
using test::IasCard;
using test::Key;
using test::RsaAuthentication;
using test::VectorOf;
using VC::ByteVector;

// Both sides of the symmetric handshake get these two numbers, from Make and from AddSymmetric.
// The certificates name the terminal by IAS::ifdSn() instead.
const char kSerialNumber[] = "0102030405060708";
const char kIccSerialNumber[] = "A1A2A3A4A5A6A7A8";
const char kRsaIssuer[] = "C1C2C3C4C5C6C7C8";
const char kEcIssuer[] = "5445535443413031"; // of all certificates that the test card makes

// Knows the CAN.
class User : public IAS::IPasswordEntry {
public:
    // Enters the digits 123456, the CAN that the contactless tests set on the chip. A refusal ends
    // in an exception, as there is no other password to try.
    void takeTurn(IAS::IPasswordVerifier& verifier, const Use& use) override {
        use([&](IAS::IPasswordVerifier::Type type) {
            if (!verifier.verifyPassword(type, ByteVector("313233343536")))
                throw VC::CardFrameworkException(VC::ExcCancelledByUser);
        });
    }
};

// ---- The card's list ----

ByteVector Entry(const char* algorithm, unsigned char keyReference) {
    // The type of the second argument decides between a symmetric key and a certificate. A literal
    // 0 would fit both overloads equally well and not compile.
    VlmDeviceAuth entry;
    entry.setAlgorithm(algorithm);
    entry.setSymmetricRef(keyReference);
    return entry.encode();
}

ByteVector Entry(const char* algorithm, const char* issuer) {
    VlmDeviceAuth entry;
    entry.setAlgorithm(algorithm);
    // The card's key has the number 3, under which TrustsNoOtherCard puts other public keys on the
    // chip.
    entry.setAsymmetricRef({1, 3, 2, ByteVector(issuer)});
    return entry.encode();
}

// The reference is the number at the end of an installed key's name: 1 leads to v4_3des_1, and 2
// in Aes256 to v4_aes256_2. No key is installed for 9.
ByteVector TripleDes(unsigned char keyReference = 1) {
    return Entry("1 2 840 113549 3 7", keyReference);
}
ByteVector Aes256() {
    return Entry("2 16 840 1 101 3 4 1 42", 2);
}
ByteVector Rsa(const char* issuer = kRsaIssuer) {
    return Entry("1 3 36 7 2 1 2", issuer);
}
ByteVector Ec(const char* issuer = kEcIssuer) {
    return Entry("1 3 132 1 12", issuer);
}

// ---- A machine and a card that know each other ----

// Made once: the keys take long.
struct Everything {
    // The keys declared below are made before this body runs, so the issuers can already sign
    // here.
    Everything() {
        installation.AddKey("v4_3des_1", Bytes(16, 0x31));
        installation.AddKey("v4_aes256_2", Bytes(32, 0x32));
        const Bytes terminal = test::BytesOf(IAS::ifdSn());
        const Key rsaKey = test::NewRsaKey();
        const test::RsaCertificate certificate = test::MakeRsaCertificate(
            {rsaKey, terminal, EVP_sha1()}, {rsaIssuer, test::FromHex(kRsaIssuer), EVP_sha1()});
        installation.AddCredentials("terminal_1024", rsaKey, certificate.sent, certificate.fields);
        // Makes the card's key a trusted one. The channel refuses a card that shows a different
        // key.
        installation.AddCredentials("card_1024", rsaCardKey);
        const Key ecKey = test::NewEcKey();
        const ByteVector ecCertificate =
            VectorOf(test::MakeTerminalCertificate(ecKey, terminal, ecIssuer));
        // Stores the contents of the certificate without its outer element, so that body and
        // signature stand side by side.
        installation.AddCredentials("terminal_p256", ecKey,
                                    test::BytesOf(CBerTlv(ecCertificate).data()));
        installation.AddCredentials("card_p256", ecCardKey);
    }

    // Kept beside the installation because the tests hand the same keys to the chip: the card's to
    // prove itself, the issuer's to check the terminal's certificate.
    const Key rsaIssuer = test::NewRsaKey();
    const Key rsaCardKey = test::NewRsaKey();
    const Key ecIssuer = test::NewEcKey();
    const Key ecCardKey = test::NewEcKey();
    test::Installation installation;
};

class DeviceAuthTest : public testing::Test {
protected:
    // Leaves the pointer null where no store can be signed, which is what SetUp looks at.
    static void SetUpTestSuite() {
        if (test::CanSignStores())
            s_known = new Everything;
    }
    // Clears the pointer as well, so that a repeated run of the suite starts from null.
    static void TearDownTestSuite() { delete std::exchange(s_known, nullptr); }
    void SetUp() override {
        if (s_known == nullptr)
            GTEST_SKIP() << "the private key belongs to somebody else";
    }

    static inline const Everything* s_known = nullptr;
};

// A card in a terminal, with the program's side of the connection. Handshakes must be on the chip
// before the channel is established, and Select comes before Make.
struct Opened {
    explicit Opened(std::shared_ptr<IasCard> inserted = IasCard::Issued(),
                    bool isContactless = false)
        : chip(std::move(inserted)),
          selector(std::make_shared<IAS::VlmAppletSelector>(card, isContactless, user)) {}

    void Select() {
        selector->selectAid({ByteVector(IasCard::Applet().c_str())});
        card.selectDF(ByteVector(IasCard::kApplication), ByteVector(), nullptr);
    }

    // first is the index of the preferred entry, counted from 0. The list is passed as a function
    // that holds its own copy, so it stays valid after entries is gone.
    IAS::DeviceAuth Make(const ByteVector& entries, int first = 0) {
        return IAS::MakeDeviceAuth({card, selector, [=] { return entries; }, first,
                                    ByteVector(kSerialNumber),
                                    [] { return ByteVector(kIccSerialNumber); }});
    }

    // Size and byte have to repeat the installed key, 16 times 31 for reference 1 or 32 times 32
    // for reference 2, or the two sides won't agree.
    void AddSymmetric(unsigned char reference, int size, unsigned char byte) {
        chip->AddHandshake(test::CardKey(reference, Bytes(static_cast<std::size_t>(size), byte),
                                         test::FromHex(kSerialNumber),
                                         test::FromHex(kIccSerialNumber)));
    }
    // Of RSA or of elliptic curves.
    template <typename Authentication>
    void AddCertified(const Key& cardKey, const Key& issuer) {
        typename Authentication::Profile profile;
        profile.serialNumber = test::FromHex(kIccSerialNumber);
        profile.cardKey = cardKey;
        profile.issuer = issuer;
        const auto handshake = std::make_shared<Authentication>(profile);
        handshake->Publish(*chip);
        chip->AddHandshake(handshake);
    }

    // The order of these members matters: the terminal is made from the chip, the card from the
    // terminal, and the selector from the card and the user.
    std::shared_ptr<IasCard> chip;
    test::CardTerminal terminal{chip};
    IAS::CCiaCard card{terminal};
    User user;
    std::shared_ptr<IAS::VlmAppletSelector> selector;
};

// What names the terminal's keys in an environment of the card.
constexpr char kTripleDesKey[] = "830101";
// The last byte is the key reference of the entry, here that of Aes256.
constexpr char kAesKey[] = "830102";
// With certificates the terminal is named by a role of seven bytes instead of a key number.
constexpr char kRsaRole[] = "5F4C0701010101010101";
constexpr char kEcRole[] = "5F4C0754455354494644";

// The chip gets the one handshake that the expected entry needs, so a wrong choice would also fail
// in establish.
TEST_F(DeviceAuthTest, TakesTheFirstEntryWithKeys) {
    // Each of these has to be passed over: an empty element, one that isn't a sequence, an entry
    // without a key reference, an unsuitable algorithm, a key that isn't installed, and two
    // issuers whose credentials are of the other kind.
    const ByteVector unusable =
        IAS::Joined(ByteVector("0000"), ByteVector("0401FF"), ByteVector("3003060129"),
                    Entry("1 2 840 113549 3 8", 1), TripleDes(9), Rsa(kEcIssuer), Ec(kRsaIssuer));
    // The preferred entry wins if its keys are there; otherwise the search takes the first usable
    // one. An element cut short does no harm behind a usable entry: 30820100 announces 256 bytes
    // and has none. A list without entries stands for triple DES with key 1.
    const struct {
        const char* name;
        ByteVector entries;
        int first;
        const char* keyReference;
    } cases[] = {
        {"triple DES", TripleDes(), 0, kTripleDesKey},
        {"AES", Aes256(), 0, kAesKey},
        {"RSA", Rsa(), 0, kRsaRole},
        {"elliptic curve", Ec(), 0, kEcRole},
        {"behind unusable ones", IAS::Joined(unusable, Ec(), TripleDes()), 0, kEcRole},
        {"in front of a cut one", IAS::Joined(Rsa(), ByteVector("30820100")), 0, kRsaRole},
        {"the preferred one", IAS::Joined(Ec(), Rsa(), Aes256()), 2, kAesKey},
        {"no keys for the preferred one", IAS::Joined(Ec(), Aes256(), TripleDes(9)), 2, kEcRole},
        {"a preferred one that isn't there", IAS::Joined(Rsa(), Ec()), 2, kRsaRole},
        {"no list", ByteVector(), 0, kTripleDesKey},
        {"an empty list", ByteVector("0000FFFF"), 0, kTripleDesKey},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Opened opened;
        // Compares addresses, not characters, so a case has to name one of these constants and not
        // a literal with the same digits.
        if (c.keyReference == kRsaRole)
            opened.AddCertified<RsaAuthentication>(s_known->rsaCardKey, s_known->rsaIssuer);
        else if (c.keyReference == kEcRole)
            opened.AddCertified<EcAuthentication>(s_known->ecCardKey, s_known->ecIssuer);
        else if (c.keyReference == kTripleDesKey)
            opened.AddSymmetric(1, 16, 0x31);
        else
            opened.AddSymmetric(2, 32, 0x32);
        opened.Select();
        IAS::DeviceAuth made = opened.Make(c.entries, c.first);
        // Built from the same entries but not established here; ExpectChannel takes it as the
        // counterpart of the first.
        IAS::DeviceAuth other = opened.Make(c.entries, c.first);
        EXPECT_EQ(made.keyReference.octet(), ByteVector(c.keyReference));
        // Choosing the keys doesn't open the channel yet; that is left to establish.
        EXPECT_FALSE(made.channel->active());
        made.channel->establish(opened.card);
        test::ExpectChannel(opened.terminal, opened.card, *made.channel, *other.channel);
    }
}

// The card has proved that it trusts this terminal.
TEST_F(DeviceAuthTest, TrustsNoOtherCard) {
    // New keys that no store lists, so a card showing them must be refused even though the
    // handshake itself could succeed.
    const Key foreignRsa = test::NewRsaKey();
    const Key foreignEc = test::NewEcKey();
    const Bytes own = test::PublicKeyObjects(s_known->rsaCardKey);
    const Bytes modulus = test::Encode(0x81, test::ValueOf(0x81, own));
    // Combines the trusted modulus with an exponent of choice. 0000010001 is the same number as
    // 010001 and must pass, while 03 must not, nor a key without an exponent.
    const auto exponent = [&](const char* digits) {
        return test::Joined({modulus, test::Encode(0x82, test::FromHex(digits))});
    };
    // Replaces the first byte of the trusted point. 04 leaves it as it was, and 02 claims a
    // compressed point although both coordinates are still there.
    const auto point = [&](const char* start) {
        Bytes bytes = test::ValueOf(0x86, test::PublicKeyObjects(s_known->ecCardKey));
        bytes.front() = test::FromHex(start).front();
        return test::Joined(
            {test::Encode(0x06, test::FromHex("2A8648CE3D030107")), test::Encode(0x86, bytes)});
    };
    const struct {
        const char* name;
        bool isRsa;
        Bytes publicKey;
        const char* failure;
    } cases[] = {
        {"RSA", true, own, ""},
        {"zeros in front", true, exponent("0000010001"), ""},
        {"another exponent", true, exponent("03"), VC::ExcFunctionNotAllowed},
        {"no exponent", true, modulus, VC::ExcFunctionNotAllowed},
        {"another RSA key", true, test::PublicKeyObjects(foreignRsa), VC::ExcFunctionNotAllowed},
        {"elliptic curve", false, point("04"), ""},
        {"a compressed point", false, point("02"), VC::ExcFunctionNotAllowed},
        {"another curve's key", false, test::PublicKeyObjects(foreignEc),
         VC::ExcFunctionNotAllowed},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Opened opened;
        if (c.isRsa)
            opened.AddCertified<RsaAuthentication>(s_known->rsaCardKey, s_known->rsaIssuer);
        else
            opened.AddCertified<EcAuthentication>(s_known->ecCardKey, s_known->ecIssuer);
        // Comes after AddCertified, so that this key is the one the card shows in the end.
        opened.chip->SetPublicKey(0xA4, 3, c.publicKey);
        opened.Select();
        const IAS::DeviceAuth made = opened.Make(c.isRsa ? Rsa() : Ec());
        EXPECT_EQ(FailureOf([&] { made.channel->establish(opened.card); }), c.failure);
        EXPECT_EQ(opened.card.sm(), *c.failure == '\0');
        EXPECT_EQ(made.channel->active(), *c.failure == '\0');
        // The channel stays the card's handler even after a refusal, when it isn't active.
        EXPECT_EQ(opened.card.secureMessageHandler(), made.channel.get());
    }
}

TEST_F(DeviceAuthTest, BringsTheCardBackToItsApplication) {
    Opened opened;
    opened.AddSymmetric(2, 32, 0x32);
    opened.Select();
    const IAS::DeviceAuth made = opened.Make(Aes256());
    // The log has class and instruction of each command as four digits. 8082 is an authentication,
    // and A4 at the end a selection, whatever its class.
    const auto authentications = [&] {
        const auto& log = opened.terminal.log;
        return std::count(log.begin(), log.end(), "8082");
    };
    const auto selections = [&] {
        const auto& log = opened.terminal.log;
        return std::count_if(log.begin(), log.end(),
                             [](const auto& c) { return c.substr(2) == "A4"; });
    };
    // Drops the commands of Select, so that the counts are those of establish: one handshake, and
    // no selection, because the card is still in its application.
    opened.terminal.log.clear();
    made.channel->establish(opened.card);
    EXPECT_EQ(authentications(), 1);
    EXPECT_EQ(selections(), 0);

    // As another program does.
    opened.chip->Process(test::FromHex("00A4040010" + IasCard::OtherApplet()));
    // The other applet was selected directly on the chip, so the card object knows nothing of it.
    // Reading has to find out, return to the application and open the channel again to get its
    // five bytes.
    EXPECT_EQ(opened.card.readBinary(static_cast<unsigned short>(0x4403), 0, 5).size(), 5);
}

// Over the contactless interface the password's channel comes first, and this one within it.
TEST_F(DeviceAuthTest, OpensAgainBehindAPassword) {
    Opened opened(IasCard::Issued(IasCard::Interface::Contactless), true);
    test::PaceHandshake::Guard(*opened.chip, {{test::PaceHandshake::kCan, "123456"}});
    opened.AddSymmetric(2, 32, 0x32);
    // After the reset the card starts out guarded, and Select has to deal with the password first.
    opened.chip->Reset();
    opened.Select();
    const IAS::DeviceAuth made = opened.Make(Aes256());
    // The cast to a reference throws if the channel can't work together with that of a password.
    dynamic_cast<IAS::ISmDualAuth&>(*made.channel).establishNoAuth(opened.card);
    // The chip forgets both channels each time. In the first round the program isn't told and
    // learns it from the failing command; in the second its channel has been reset too. Reading
    // must work either way, with the same handler afterwards.
    for (const bool isKnown : {false, true}) {
        SCOPED_TRACE(isKnown);
        opened.chip->Reset();
        if (isKnown)
            made.channel->reset();
        EXPECT_EQ(opened.card.readBinary(static_cast<unsigned short>(0x4403), 0, 5).size(), 5);
        EXPECT_EQ(opened.card.secureMessageHandler(), made.channel.get());
    }
}

TEST(DeviceAuthWithoutKeysTest, SaysSoAndAsksNothingOfTheCard) {
    const test::TempDir empty;
    // Points the search for keys to an empty directory. The variable is restored before the
    // directory goes, since locals are destroyed in reverse order.
    const test::ScopedEnv environment("VC_SYSTEM_PATH", empty.Path());
    Opened opened;
    opened.Select();
    opened.terminal.log.clear();
    // Three proper entries, but no keys for them. The result still has a channel, one without a
    // key reference or a state to save, and finding this out costs no command.
    const IAS::DeviceAuth made = opened.Make(IAS::Joined(TripleDes(), Rsa(), Ec()));
    EXPECT_TRUE(opened.terminal.log.empty());
    EXPECT_TRUE(made.keyReference.isNull());
    EXPECT_TRUE(made.channel->save().empty());
    EXPECT_EQ(FailureOf([&] {
                  dynamic_cast<IAS::ISmDualAuth&>(*made.channel).establishNoAuth(opened.card);
              }),
              VC::ExcNoAccess);

    // The command that needs it fails, and the next one works.
    opened.card.setSecureMessageHandler(made.channel.get());
    // With secure messaging switched on, the next command asks the channel for protection that it
    // can't give.
    opened.card.smon();
    const auto read = [&] { opened.card.readBinary(static_cast<unsigned short>(0x4401), 0, 5); };
    EXPECT_EQ(FailureOf(read), VC::ExcNoAccess);
    // The failure has switched secure messaging off, so the second read goes out in plain, which
    // is enough for this file.
    EXPECT_FALSE(opened.card.sm());
    EXPECT_EQ(FailureOf(read), "");
}

TEST(DeviceAuthWithoutKeysTest, GoesOnWithTheChannelOfAPassword) {
    const test::TempDir empty;
    const test::ScopedEnv environment("VC_SYSTEM_PATH", empty.Path());
    Opened opened(IasCard::Issued(IasCard::Interface::Contactless), true);
    test::PaceHandshake::Guard(*opened.chip, {{test::PaceHandshake::kCan, "123456"}});
    opened.chip->Reset();
    opened.Select();
    const IAS::DeviceAuth made = opened.Make(ByteVector());
    const IAS::DeviceAuth other = opened.Make(ByteVector());
    // Hands the state of the password's channel, already open, to the new one, which goes on from
    // there without a handshake of its own.
    made.channel->restore(
        dynamic_cast<IAS::CIasSecureMessaging&>(*opened.card.secureMessageHandler()).save());
    opened.card.setSecureMessageHandler(made.channel.get());
    test::ExpectChannel(opened.terminal, opened.card, *made.channel, *other.channel);

    // After a reset the saved state is worthless. Without device keys establish must open the
    // password's channel anew and carry on with that alone.
    opened.chip->Reset();
    opened.card.setSecureMessageHandler(made.channel.get());
    made.channel->establish(opened.card);
    test::ExpectChannel(opened.terminal, opened.card, *made.channel, *other.channel);
}

} // namespace
