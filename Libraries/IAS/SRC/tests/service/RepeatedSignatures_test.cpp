// A key that signs again takes fewer commands, whatever other programs do to the card meanwhile.
#include "IAS/SRC/Objects/KeyOperations.h"

#include "IAS/SRC/Card/OperationTable.h"
#include "IAS/SRC/Commands/ScuTerminal.h"
#include "OpenSsl.h"
#include "SigningCard.h"
#include "VectorOf.h"

#include <openssl/rsa.h>

namespace {

using IAS::CryptoOperation;
using IAS::CryptoParameters;
using IAS::CTransaction;
using IAS::IPrivateKey;
using IAS::VlmCard;
using test::Bytes;
using test::FromHex;
using test::IasCard;
using test::kHashes;
using test::VectorOf;
using VC::ByteVector;
using VC::CDigest;

// Instruction, P1 and P2 of each command in hex: SELECT, MANAGE SECURITY ENVIRONMENT to choose the
// key, then PERFORM SECURITY OPERATION twice, to give the hash and to get the signature.
const std::string kAll = "a4040c 2241b6 2a90a0 2a9e9a ";
// The short way leaves out the first two, which works only while the card still has the
// application and the key selected.
const std::string kFew = "2a90a0 2a9e9a ";

// A padding of 0 means an EC signature. The hash is not looked at then and may be null.
bool IsRight(const test::Key& key, const ByteVector& signature, const EVP_MD* hash,
             const Bytes& value, int padding) {
    if (padding == 0)
        return test::CardAlgorithm(0x44).Verify(key, value, test::BytesOf(signature));
    return test::IsRsaSignature(key, hash, value, test::BytesOf(signature), padding);
}

// Sign makes one checked signature and gives the commands it took, which the tests compare with
// kAll or kFew. What a card object remembers of its last signature is carried from one call to the
// next, so tests sign a few times before they count.
class RepeatedSignaturesTest : public test::SigningCardTest {
protected:
    using SigningCardTest::SigningCardTest;

    std::unique_ptr<VlmCard> OpenWithPin(bool isContactless = false) {
        auto card = Open(false, isContactless);
        // The card is given the address of a member, so it must not be used after the fixture is
        // gone.
        card->registerSecurityHandler(&m_pins);
        return card;
    }

    static std::shared_ptr<IPrivateKey> KeyOf(const VlmCard& card, const std::string& label) {
        for (const auto& key : card.enumPrivateKeys(0, IAS::ACCESS_PRIVATE))
            if (key->label() == label)
                return key;
        // Throws instead of giving null, so that a wrong label ends the test with its name.
        throw std::runtime_error("no " + label);
    }

    // In a transaction of its own, as programs do. Gives the commands that it took.
    std::string Sign(const VlmCard& card, const std::string& label = "RSA key") {
        // A new value each time: a signature left over from an earlier hash would not pass the
        // check below.
        const Bytes value(32, ++m_message);
        const bool isRsa = label == "RSA key";
        // Commands gives the log and empties it, so this call drops whatever came before.
        Commands();
        const CTransaction transaction(card);
        // For RsaPkcsSign the caller supplies the whole DigestInfo, prefix and hash; Ecdsa takes
        // the bare hash.
        const ByteVector signature =
            isRsa ? KeyOf(card, label)
                        ->signature(IAS::RsaPkcsSign, nullptr,
                                    VectorOf(test::Joined({FromHex(kHashes[2].infoPrefix), value})))
                  : KeyOf(card, label)->signature(IAS::Ecdsa, nullptr, VectorOf(value));
        EXPECT_TRUE(IsRight(isRsa ? test::TestRsaKey() : test::TestEcKey(), signature, EVP_sha256(),
                            value, isRsa ? RSA_PKCS1_PADDING : 0));
        return Commands();
    }

    test::CarefulHandler m_pins;
    std::uint8_t m_message = 0;
};

TEST_F(RepeatedSignaturesTest, TakeTwoCommandsInEveryOperation) {
    const auto card = OpenWithPin();
    const CTransaction transaction(*card);
    const auto rsa = KeyOf(*card, "RSA key");
    const auto ec = KeyOf(*card, "EC key");
    const auto repeat = [&](const auto& sign, const auto& isRight) {
        for (int i = 0; i < 3; ++i) {
            // Emptied before each signature, so the comparison after the loop sees only the third.
            // The first may take more, as the key or the algorithm has just changed.
            Commands();
            EXPECT_TRUE(isRight(sign()));
        }
        EXPECT_EQ(Commands(), kFew);
    };
    for (std::size_t i = 0; i < std::size(kHashes); ++i) {
        SCOPED_TRACE(i);
        const test::HashPeer& hash = kHashes[i];
        const Bytes message(100, static_cast<std::uint8_t>(i));
        // OpenSSL's own digest of the message, to check against, while the key is given the
        // CDigest made by the library under test.
        const Bytes value = test::Digest(hash.peer(), message);
        const CDigest digest(hash.algorithm, VectorOf(message));
        const CryptoParameters pss{hash.algorithm, CDigest::length(hash.algorithm)};
        const auto of = [&](IAS::Family family) {
            return IAS::OperationOf(family, hash.algorithm);
        };
        const auto isRsa = [&](int padding) {
            // The padding is copied because it is a parameter that ends with the outer call. The
            // references are to variables of this round, which outlive the use in repeat.
            return [&, padding](const ByteVector& signature) {
                return IsRight(test::TestRsaKey(), signature, hash.peer(), value, padding);
            };
        };
        const auto info = VectorOf(test::Joined({FromHex(hash.infoPrefix), value}));
        repeat([&] { return rsa->signature(IAS::RsaPkcsSign, nullptr, info); },
               isRsa(RSA_PKCS1_PADDING));
        repeat([&] { return rsa->signature(of(IAS::Family::Pkcs1Signature), nullptr, digest); },
               isRsa(RSA_PKCS1_PADDING));
        repeat([&] { return rsa->signature(of(IAS::Family::Pss), &pss, digest); },
               isRsa(RSA_PKCS1_PSS_PADDING));
        repeat([&] { return ec->signature(of(IAS::Family::Ecdsa), nullptr, digest); },
               [&](const ByteVector& signature) {
                   return IsRight(test::TestEcKey(), signature, nullptr, value, 0);
               });
    }
}

TEST_F(RepeatedSignaturesTest, GoThroughTheChannelOfAContactlessCard) {
    Exchange(GuardedCard());
    const auto card = OpenWithPin(true);
    for (int i = 0; i < 3; ++i)
        Sign(*card);
    EXPECT_EQ(Sign(*card), kFew);
    // A second connection to the same reader selects another applet, which takes the card away
    // from the channel that the first one set up.
    IAS::CScuTerminal other(test::PcscService::kReader);
    IAS::CCard(other).select(0x04, 0x0C, ByteVector(IasCard::OtherApplet().c_str()));
    m_inserted->ClearLog();
    const CTransaction transaction(*card);
    KeyOf(*card, "RSA key")->signature(IAS::RsaPkcsSign, nullptr, ByteVector(1, 20));
    for (const std::string& command : m_inserted->Log())
        EXPECT_NE(command.substr(0, 4), "002a");
    EXPECT_TRUE(card->ciaCard().sm());
}

TEST_F(RepeatedSignaturesTest, AreNotTriedForEverOnACardThatForgetsTheKey) {
    bool hasKey = false;
    // Lets one hash command through after each choice of a key and answers later ones with 6985,
    // conditions not satisfied. An empty result leaves the answer to the card. The exchange runs
    // only for hash commands, so others do not use up the key.
    m_interference->Set([&](const auto& command) -> std::optional<test::FileCard::Answer> {
        if (command.ins == 0x22)
            hasKey = true;
        if (command.ins != 0x2a || command.p1 != 0x90 || std::exchange(hasKey, false))
            return {};
        return test::FileCard::Answer{0x6985};
    });
    const auto card = OpenWithPin();
    for (int i = 0; i < 6; ++i)
        Sign(*card);
    // The short way would fail each time on such a card. After six signatures it must no longer be
    // tried: the log has exactly the full sequence, with no refused command in front.
    EXPECT_EQ(Sign(*card), kAll);
}

class SharedCardTest : public RepeatedSignaturesTest {
protected:
    SharedCardTest() : RepeatedSignaturesTest(CardWithTwoApplications()) {}
};

TEST_F(SharedCardTest, SignsRightWhateverOthersHaveDone) {
    const auto card = OpenWithPin();
    IAS::CScuTerminal terminal(test::PcscService::kReader);
    IAS::CCard other(terminal);
    // Selects the second application, gives its PIN and chooses key 02 with algorithm 42 there.
    // The card would then sign without complaint but with the wrong key, which only checking the
    // signature can show.
    const auto takeOtherKey = [&] { // with the same algorithm
        other.select(0x08, 0x0C, ByteVector("5016"));
        other.verify(test::CardInformation::kSecondPin, ByteVector("34333231"));
        other.manageSecurityEnvironment(0x41, 0xB6, ByteVector("800142840102"));
    };
    const struct {
        const char* what;
        std::function<void()> interfere;
    } kCases[] = {
        {"nothing", [] {}},
        {"other applet",
         [&] { other.select(0x04, 0x0C, ByteVector(IasCard::OtherApplet().c_str())); }},
        {"other application", [&] { other.select(0x08, 0x0C, ByteVector("5016")); }},
        {"other key", takeOtherKey},
        {"PIN forgotten", [&] { other.verify(0xFF, IasCard::kPin, ByteVector(), false); }},
        {"reset", [&] { terminal.reset(); }},
        {"other key of this program", [&] { Sign(*card, "EC key"); }},
        {"logout",
         [&] {
             const CTransaction transaction(*card);
             card->logout();
         }},
    };
    for (const auto& each : kCases) {
        SCOPED_TRACE(each.what);
        // Gets to the short way afresh for each case, so that the interference always meets a card
        // object that relies on what the card remembers.
        for (int i = 0; i < 3; ++i)
            Sign(*card);
        EXPECT_EQ(Sign(*card), kFew);
        each.interfere();
        // Only the signature is checked, inside Sign; how many commands it takes may differ from
        // case to case.
        Sign(*card);
    }
}

TEST_F(SharedCardTest, AsksAgainForKeysThatWantThat) {
    const auto card = Open();
    const CTransaction transaction(*card);
    // Either reason is enough alone: the first key asks each time under the ordinary role, the
    // second does not but has the signature role.
    for (const auto& [asksEachTime, protection] :
         {std::pair(true, IAS::kUserRole), {false, IAS::kSignatureRole}}) {
        // Kept over the three signatures of a case, so there is something to remember, and new for
        // the next. The key holds its address and must not outlive it.
        IAS::LastSignature last;
        const IAS::KeyInUse key = {
            *card, 0, IAS::RsaKeyType, IasCard::kRsaKey, 2048, {}, asksEachTime, protection, &last};
        for (int i = 0; i < 3; ++i) {
            Commands();
            IAS::Sign(key, IAS::RsaPkcsSign, nullptr, ByteVector(1, 20));
            // The key is chosen anew every time, the second and third included, so the short way
            // is never taken for such keys.
            EXPECT_NE(Commands().find("2241b6 "), std::string::npos);
        }
    }
}

} // namespace
