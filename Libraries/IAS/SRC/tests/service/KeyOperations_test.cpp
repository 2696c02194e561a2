// Signatures and deciphering, checked by OpenSSL.
#include "IAS/SRC/Objects/KeyOperations.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Card/OperationTable.h"
#include "IAS/SRC/Commands/BerTlv.h"
#include "IAS/SRC/Commands/ScuTerminal.h"
#include "IAS/SRC/Objects/KeyPlaces.h"
#include "OpenSsl.h"
#include "SigningCard.h"
#include "VectorOf.h"

#include <openssl/rsa.h>

namespace {

using IAS::CryptoOperation;
using IAS::CryptoParameters;
using IAS::CTransaction;
using IAS::Family;
using IAS::KeyInUse;
using IAS::OperationOf;
using IAS::VlmCard;
using test::Bytes;
using test::BytesOf;
using test::FailureOf;
using test::FromHex;
using test::IasCard;
using test::kHashes;
using test::VectorOf;
using VC::ByteVector;
using VC::CDigest;

// OpenSSL hashes the message itself, so a signature passes only if the hash, the padding and the
// key all agree. EVP_DigestVerify gives 1 for a match and 0 or a negative number otherwise, hence
// the comparison with 1.
bool IsSignature(const ByteVector& signature, const EVP_MD* hash, const Bytes& message,
                 int padding) {
    const test::Handle<EVP_MD_CTX> context(EVP_MD_CTX_new(), EVP_MD_CTX_free);
    // Belongs to the digest context once EVP_DigestVerifyInit has set it, so it must not be freed
    // here.
    EVP_PKEY_CTX* key = nullptr;
    EVP_DigestVerifyInit(context.get(), &key, hash, nullptr, test::TestRsaKey().get());
    EVP_PKEY_CTX_set_rsa_padding(key, padding);
    // Demands a salt exactly as long as the hash. A signature with a salt of another length fails.
    if (padding == RSA_PKCS1_PSS_PADDING)
        EVP_PKEY_CTX_set_rsa_pss_saltlen(key, RSA_PSS_SALTLEN_DIGEST);
    return EVP_DigestVerify(context.get(), signature.begin(),
                            static_cast<std::size_t>(signature.size()), message.data(),
                            message.size()) == 1;
}

// Uses the public half of the test key, so that only the card's private key can undo it. Without
// oaepHash the padding stays at OpenSSL's default for RSA, PKCS #1 v1.5.
ByteVector Enciphered(const Bytes& data, const EVP_MD* oaepHash) {
    const test::Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(test::TestRsaKey().get(), nullptr),
                                             EVP_PKEY_CTX_free);
    EVP_PKEY_encrypt_init(context.get());
    if (oaepHash != nullptr) {
        EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_OAEP_PADDING);
        EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), oaepHash);
    }
    // An RSA cryptogram is as long as the modulus, here 2048 / 8 = 256 bytes, so the result needs
    // no trimming to the returned length.
    Bytes result(256);
    std::size_t length = result.size();
    EXPECT_EQ(EVP_PKEY_encrypt(context.get(), result.data(), &length, data.data(), data.size()), 1);
    return VectorOf(result);
}

class KeyOperationsTest : public test::SigningCardTest {
protected:
    using SigningCardTest::SigningCardTest;

    // Filled by position, as in Ec below, so both depend on the order of the fields in KeyInUse.
    // Tests change single fields of the result afterwards, such as bits, protection or
    // asksEachTime.
    static KeyInUse Rsa(VlmCard& card, int cia = 0) {
        return {card, cia, IAS::RsaKeyType, IasCard::kRsaKey, 2048, IAS::scForbidden(), false, 1};
    }
    // The size in bits is that of the curve's order, where an RSA key gives the length of its
    // modulus.
    static KeyInUse Ec(VlmCard& card) {
        return {card,
                0,
                IAS::EcKeyType,
                IasCard::kEcKey,
                IAS::OrderSize("1 2 840 10045 3 1 7"),
                IAS::scForbidden(),
                false,
                1};
    }
};

// Each hash goes to the card both as finished bytes and as a CDigest, because Sign takes them by
// different ways. The lengths lie around the block sizes of the SHA family: nothing, less than a
// block, exactly one block of 64 or 128 bytes, and 300, which leaves 44 bytes after the last full
// block of either size.
TEST_F(KeyOperationsTest, SignsWithEveryHash) {
    const auto card = Open();
    const CTransaction transaction(*card);
    for (std::size_t i = 0; i < std::size(kHashes); ++i) {
        const auto& hash = kHashes[i];
        // The salt is as long as the hash, which IsSignature insists on.
        const CryptoParameters pss{hash.algorithm, CDigest::length(hash.algorithm)};
        for (const std::size_t length : {0, 3, 64, 128, 300}) {
            SCOPED_TRACE(std::to_string(i) + " " + std::to_string(length));
            const Bytes message(length, 0x5A);
            // The same hash twice: this one by the library under test, the next one by OpenSSL. A
            // mistake in the library's hashing therefore shows as a signature that does not
            // verify.
            const CDigest digest(hash.algorithm, VectorOf(message));
            const Bytes value = test::Digest(hash.peer(), message);
            // RsaPkcsSign pads what it is given without hashing, so the caller has to put the
            // prefix that names the hash in front of the value. The operations of
            // Family::Pkcs1Signature are given the digest alone.
            const Bytes info = test::Joined({FromHex(hash.infoPrefix), value});
            const auto isRsa = [&](const ByteVector& signature, int padding) {
                return IsSignature(signature, hash.peer(), message, padding);
            };
            const KeyInUse rsa = Rsa(*card);
            EXPECT_TRUE(
                isRsa(Sign(rsa, IAS::RsaPkcsSign, nullptr, VectorOf(info)), RSA_PKCS1_PADDING));
            EXPECT_TRUE(isRsa(
                Sign(rsa, OperationOf(Family::Pkcs1Signature, hash.algorithm), nullptr, digest),
                RSA_PKCS1_PADDING));
            const CryptoOperation pssOperation = OperationOf(Family::Pss, hash.algorithm);
            EXPECT_TRUE(
                isRsa(Sign(rsa, pssOperation, &pss, VectorOf(value)), RSA_PKCS1_PSS_PADDING));
            EXPECT_TRUE(isRsa(Sign(rsa, pssOperation, &pss, digest), RSA_PKCS1_PSS_PADDING));

            // The EC signature is checked against the finished hash, not the message, so nothing
            // is hashed a second time.
            const auto isEc = [&](const ByteVector& signature) {
                return test::CardAlgorithm(0x44).Verify(test::TestEcKey(), value,
                                                        BytesOf(signature));
            };
            EXPECT_TRUE(isEc(Sign(Ec(*card), IAS::Ecdsa, nullptr, VectorOf(value))));
            EXPECT_TRUE(
                isEc(Sign(Ec(*card), OperationOf(Family::Ecdsa, hash.algorithm), nullptr, digest)));
        }
    }
    // MD5 is signed outside the loop, in the two PKCS #1 ways only: as a digest for RsaPkcsMd5,
    // and as ready information for RsaPkcsSign, where the 16 bytes of the hash have to follow the
    // prefix.
    const Bytes message = {1, 2, 3};
    const CDigest md5(CDigest::MD5, VectorOf(message));
    ByteVector info("3020300C06082A864886F70D020505000410");
    info += md5;
    for (const ByteVector& signature : {Sign(Rsa(*card), IAS::RsaPkcsMd5, nullptr, md5),
                                        Sign(Rsa(*card), IAS::RsaPkcsSign, nullptr, info)})
        EXPECT_TRUE(IsSignature(signature, EVP_md5(), message, RSA_PKCS1_PADDING));
}

// OpenSSL enciphers and the card deciphers, so both sides must agree on the padding. The secret of
// three bytes also shows that the padding is removed, since the cryptogram has 256 bytes.
TEST_F(KeyOperationsTest, DeciphersAndAgrees) {
    const auto card = Open();
    const CTransaction transaction(*card);
    const Bytes secret = {7, 7, 7};
    EXPECT_EQ(Decipher(Rsa(*card), IAS::RsaPkcsDecrypt, nullptr, Enciphered(secret, nullptr)),
              VectorOf(secret));
    for (std::size_t i = 0; i < std::size(kHashes); ++i) {
        // The hash in the parameters has to be the one of the operation, and the cryptogram is
        // made with it as well.
        const CryptoParameters oaep{kHashes[i].algorithm};
        EXPECT_EQ(Decipher(Rsa(*card), OperationOf(Family::Oaep, kHashes[i].algorithm), &oaep,
                           Enciphered(secret, kHashes[i].peer())),
                  VectorOf(secret))
            << i;
    }
    // The parameters are left at their defaults and accepted with RsaOaepSha1. What fails is the
    // padding, made with SHA-512 but opened with SHA-1, and it is reported as an invalid
    // cryptogram.
    const CryptoParameters oaep;
    EXPECT_EQ(FailureOf([&] {
                  Decipher(Rsa(*card), IAS::RsaOaepSha1, &oaep, Enciphered(secret, EVP_sha512()));
              }),
              VC::ExcCiphertextInvalid);

    // Each side uses its own private key and the other's public point: the card its EC key and the
    // peer's point, OpenSSL the reverse. Both must reach the same secret.
    const test::Key peer = test::NewEcKey();
    EXPECT_EQ(Decipher(Ec(*card), IAS::EcdhDerive, nullptr, VectorOf(test::PointOf(peer))),
              VectorOf(test::SharedSecret(peer, test::TestEcKey())));
    // The value comes first and the count second: 65 bytes of 04. That has the form of an
    // uncompressed point on this curve, 1 + 32 + 32 bytes, but its coordinates are arbitrary.
    EXPECT_EQ(
        FailureOf([&] { Decipher(Ec(*card), IAS::EcdhDerive, nullptr, ByteVector(0x04, 65)); }),
        "IsoException");
}

// Every combination has to be refused from its parameters alone. A check that came after the PIN
// or the selection of the key would leave commands in the log and fail the last line.
TEST_F(KeyOperationsTest, RefusesWhatDoesNotFitBeforeAnythingIsSent) {
    const auto card = Open();
    const CTransaction transaction(*card);
    // Empties the log of what opening the card has sent, so that the last check sees only what
    // follows.
    Commands();
    const KeyInUse rsa = Rsa(*card);
    const KeyInUse ec = Ec(*card);
    KeyInUse tooLong = rsa;
    // 4104 bits are 513 bytes, one more than a key of 4096 bits has.
    tooLong.bits = 4104;
    // Only the first of these fits RsaPssSha256. The next has a salt of 20 bytes instead of 32,
    // the third another hash, and the last a label, which is refused for signing and deciphering
    // alike.
    const CryptoParameters pss{CDigest::SHA256, 32};
    const CryptoParameters otherSalt{CDigest::SHA256, 20};
    const CryptoParameters otherMask{CDigest::SHA1, 32};
    const CryptoParameters labelled{CDigest::SHA1, 0, ByteVector("01")};
    const ByteVector hash(0x5A, 32);
    // With its prefix of 18 bytes it has 50 in all. It thus serves twice: as information on a hash
    // that is not supported, and as data that is too long where a hash of 32 bytes is due.
    const ByteVector unknownInfo = // of MD2, and long enough
        VectorOf(test::Joined({FromHex("3030300c06082a864886f70d020205000420"), Bytes(32)}));
    // The rows hold references, so the keys and data above must outlive the table. Plain bytes are
    // refused for RsaPkcsSha256 and EcdsaSha256, which want a CDigest, but not for RsaPssSha256,
    // where only their length is at fault.
    const struct {
        const KeyInUse& key;
        CryptoOperation operation;
        const CryptoParameters* parameters;
        const ByteVector& data;
        const char* failure;
    } kSignatures[] = {
        {rsa, IAS::RsaPkcsSign, &pss, hash, VC::ExcIllegalParameter},
        {rsa, IAS::RsaPkcsSha256, nullptr, hash, VC::ExcIllegalParameter},
        {rsa, IAS::RsaPss, nullptr, hash, VC::ExcIllegalParameter},
        {rsa, IAS::RsaPssSha256, nullptr, hash, VC::ExcIllegalParameter},
        {rsa, IAS::RsaPssSha256, &otherSalt, hash, VC::ExcIllegalParameter},
        {rsa, IAS::RsaPssSha256, &otherMask, hash, VC::ExcIllegalParameter},
        {rsa, IAS::RsaPssSha256, &pss, unknownInfo, VC::ExcWrongDataLength},
        {rsa, IAS::RsaOaepSha1, &labelled, hash, VC::ExcIllegalParameter},
        {rsa, IAS::Ecdsa, nullptr, hash, VC::ExcIllegalParameter},
        {rsa, IAS::RsaPkcsSign, nullptr, unknownInfo, VC::ExcNotImplemented},
        {tooLong, IAS::RsaPkcsSign, nullptr, hash, VC::ExcFail},
        {ec, IAS::Ecdsa, &pss, hash, VC::ExcIllegalParameter},
        {ec, IAS::Ecdsa, nullptr, unknownInfo, VC::ExcIllegalParameter},
        {ec, IAS::EcdsaSha256, nullptr, hash, VC::ExcIllegalParameter},
        {ec, IAS::RsaPkcsSign, nullptr, hash, VC::ExcIllegalParameter},
    };
    // A failure prints the index of the row, counted from 0.
    for (const auto& each : kSignatures)
        EXPECT_EQ(FailureOf([&] { Sign(each.key, each.operation, each.parameters, each.data); }),
                  each.failure)
            << &each - kSignatures;

    // As a digest, SHA-1 must match the hash of the operation. Plain Ecdsa refuses it too, since
    // it takes a finished hash as bytes.
    const CDigest sha1(CDigest::SHA1);
    const CryptoParameters sha1Mask{CDigest::SHA1};
    // The first tuple fixes the type for the rows in braces, and its cast makes the third member a
    // pointer to parameters instead of a nullptr_t. The lambda names its captures one by one
    // because structured bindings cannot be captured by default before C++20.
    for (const auto& [key, operation, parameters] :
         {std::tuple(&rsa, IAS::RsaPkcsMd5, (const CryptoParameters*)nullptr),
          {&rsa, IAS::RsaPkcsSha256, nullptr},
          {&rsa, IAS::RsaOaepSha1, &sha1Mask},
          {&ec, IAS::EcdsaSha256, nullptr},
          {&ec, IAS::Ecdsa, nullptr}})
        EXPECT_EQ(FailureOf([&, key = key, operation = operation, parameters = parameters] {
                      Sign(*key, operation, parameters, sha1);
                  }),
                  VC::ExcIllegalParameter)
            << operation;
    // Deciphering refuses an operation for signing, a label, and an RSA operation with an EC key.
    for (const auto& [key, operation, parameters] :
         {std::tuple(&rsa, IAS::RsaPkcsSign, (const CryptoParameters*)nullptr),
          {&rsa, IAS::RsaOaepSha1, &labelled},
          {&ec, IAS::RsaPkcsDecrypt, nullptr}})
        EXPECT_EQ(FailureOf([&, key = key, operation = operation, parameters = parameters] {
                      Decipher(*key, operation, parameters, hash);
                  }),
                  VC::ExcIllegalParameter)
            << operation;
    EXPECT_EQ(Commands(), "");
}

// Commands are written as instruction, P1 and P2 in hex. A signature takes three: 22 sets the
// security environment, 2A 90 A0 hands over the hash, and 2A 9E 9A has it signed.
TEST_F(KeyOperationsTest, TakeFewCommandsAfterTheFirst) {
    const std::string kSignature = "2241b6 2a90a0 2a9e9a ";
    const std::string kSelect = "a4040c ";
    test::CarefulHandler handler;
    const auto card = Open(false);
    card->registerSecurityHandler(&handler);
    KeyInUse key = Ec(*card);
    // Returns what was sent since the log was last read, and empties it. Calls that ignore the
    // result therefore still clear the way for the next comparison.
    const auto sign = [&] {
        Sign(key, IAS::Ecdsa, nullptr, ByteVector(0x5A, 32));
        return Commands();
    };
    {
        const CTransaction transaction(*card);
        // The first signature may take more commands, for the PIN among others, so they are not
        // compared.
        sign();
        EXPECT_EQ(sign(), kSignature);
    }
    {
        // Others may have gone elsewhere on the card meanwhile.
        const CTransaction transaction(*card);
        // A new transaction costs one selection, but the PIN verified in the last one still
        // counts.
        EXPECT_EQ(sign(), kSelect + kSignature);
        EXPECT_EQ(handler.timesVerified, 1);
    }
    const CTransaction transaction(*card);
    // VERIFY with P1 = FF takes back the verified state on the card. The next signature has to
    // notice this and ask the handler again, which makes two verifications.
    card->ciaCard().verify(0xFF, IasCard::kPin, ByteVector(), false); // as others may do
    sign();
    EXPECT_EQ(handler.timesVerified, 2);
    // The PIN is now verified before the signature although the card still holds it as verified:
    // 20 00 01 comes first.
    key.asksEachTime = true;
    EXPECT_EQ(sign(), "200001 " + kSignature);
}

// The answer is forged with status 9000, so only its length can give it away. An ECDSA signature
// on this curve has 64 bytes, which makes both 0 and 65 wrong.
TEST_F(KeyOperationsTest, TakesNoAnswerOfAnImpossibleLength) {
    const auto card = Open();
    const CTransaction transaction(*card);
    for (const std::size_t length : {0, 65}) {
        m_interference->Set([&](const auto& command) {
            // P1 = 90 hands over the hash and returns no result, so that command is spared, as are
            // those that prepare the key.
            const bool isResult = command.ins == 0x2a && command.p1 != 0x90;
            return isResult ? std::optional(test::FileCard::Answer{0x9000, Bytes(length, 1)})
                            : std::nullopt;
        });
        EXPECT_EQ(FailureOf([&] { Sign(Ec(*card), IAS::Ecdsa, nullptr, ByteVector(1, 32)); }),
                  VC::ExcFail)
            << length;
        // An agreed secret is refused only when empty; 65 bytes are taken as they come. The point
        // itself does not matter, since the answer is forged.
        EXPECT_EQ(
            FailureOf([&] { Decipher(Ec(*card), IAS::EcdhDerive, nullptr, ByteVector(4, 65)); }),
            length == 0 ? VC::ExcFail : "");
    }
}

// Notes which PIN the user is asked for, and goes elsewhere on the card.
class AskingHandler : public IAS::ISecurityHandler {
public:
    // Notes the request first, so that cancelled ones are recorded too. It then leaves the other
    // application selected, so the caller must find its way back to its key before using it.
    bool establish(IAS::ICard& card, int cia, const IAS::CCioSecurityCondition&,
                   bool force) override {
        asked += card.isUsingSignPin() ? "signature PIN" : "PIN";
        asked += force ? " again, " : ", ";
        VC::Require(!isCancelled, VC::ExcCancelledByUser);
        // Goes to the application that does not belong to cia, 5016 for 0 and 5015 for the rest.
        card.selectDF(IAS::CCiaPath::ofFile(cia == 0 ? "3F005016" : "3F005015"), nullptr);
        card.ciaCard().verify(IasCard::kPin, ByteVector("31323334"));
        card.ciaCard().verify(test::CardInformation::kSecondPin, ByteVector("34333231"));
        return true;
    }

    // The requests in their order, each ending in a comma and a space.
    std::string asked;
    bool isCancelled = false;
};

class KeysWithPinsOfTheirOwnTest : public KeyOperationsTest {
protected:
    KeysWithPinsOfTheirOwnTest() : KeyOperationsTest(CardWithTwoApplications()) {}
};

// A key of the signature role needs the signature PIN, whichever PIN the card is set to use. The
// switch lasts for one operation and must be undone afterwards, even when the user cancels.
TEST_F(KeysWithPinsOfTheirOwnTest, AreUsedInTheirApplications) {
    AskingHandler handler;
    const auto card = Open(false);
    card->registerSecurityHandler(&handler);
    const CTransaction transaction(*card);
    // The hash of no data at all, which is why IsSignature gets an empty message.
    const ByteVector hash = CDigest(CDigest::SHA256);
    KeyInUse key = Rsa(*card);
    key.protection = IAS::kSignatureRole;
    const CryptoParameters pss{CDigest::SHA256, 32};
    EXPECT_TRUE(IsSignature(Sign(key, IAS::RsaPssSha256, &pss, hash), EVP_sha256(), {},
                            RSA_PKCS1_PSS_PADDING));
    const ByteVector cryptogram = Enciphered({7}, nullptr);
    Decipher(key, IAS::RsaPkcsDecrypt, nullptr, cryptogram);
    key.asksEachTime = true;
    Sign(key, IAS::RsaPkcsSha256, nullptr, CDigest(CDigest::SHA256));
    handler.isCancelled = true;
    EXPECT_EQ(FailureOf([&] { Sign(key, IAS::RsaPssSha256, &pss, hash); }), VC::ExcCancelledByUser);
    // The cancelled request left by an exception, and the setting must be back all the same.
    EXPECT_FALSE(card->isUsingSignPin());
    EXPECT_EQ(handler.asked,
              "signature PIN, signature PIN, signature PIN again, signature PIN again, ");

    // Whatever the program has chosen for itself.
    handler = {};
    // The reverse case: the program has chosen the signature PIN, but this key has the ordinary
    // protection. It asks for the ordinary PIN and leaves the program's choice as it was.
    card->setUseSignPin(true);
    Decipher(Rsa(*card), IAS::RsaPkcsDecrypt, nullptr, cryptogram);
    EXPECT_TRUE(card->isUsingSignPin());
    EXPECT_EQ(handler.asked, "PIN, ");
}

// ---- Beside other programs ----

class SharedCardTest : public KeyOperationsTest {
protected:
    SharedCardTest() : KeyOperationsTest(IssuedCard(Kind())) {}
    // Static because it is called for the argument of the base class, before any member exists.
    static test::CardInformation Kind() {
        test::CardInformation information;
        information.hasSecondApplication = information.hasSignaturePin = true;
        return information;
    }

    // The card gets the address of m_pins, so it must not be used after the fixture is gone.
    std::unique_ptr<VlmCard> OpenWithPin(bool isContactless = false) {
        auto card = Open(false, isContactless);
        card->registerSecurityHandler(&m_pins);
        return card;
    }

    // In a transaction of its own, as programs do.
    static void SignWith(const VlmCard& card) {
        const CTransaction transaction(card);
        const Bytes message = {1, 2, 3};
        const CDigest digest(CDigest::SHA256, VectorOf(message));
        const auto key = card.enumPrivateKeys(0, IAS::ACCESS_PRIVATE).front();
        // A fatal failure leaves only this function; the test that called it goes on.
        ASSERT_EQ(key->label(), "RSA key");
        EXPECT_TRUE(IsSignature(key->signature(IAS::RsaPkcsSha256, nullptr, digest), EVP_sha256(),
                                message, RSA_PKCS1_PADDING));
    }

    test::CarefulHandler m_pins;
    // Another way to the same reader, past VlmCard, playing the other program. It must be declared
    // before m_other, which is built from it.
    IAS::CScuTerminal m_terminal{test::PcscService::kReader};
    IAS::CCard m_other{m_terminal};
};

// The first two signatures let the card object settle into what it remembers; the third has to
// cope with the interference. All cases share one card object, so each also starts from what the
// last one left behind.
TEST_F(SharedCardTest, SignsWithItsOwnKeyWhateverOthersHaveDone) {
    const auto card = OpenWithPin();
    const struct {
        const char* what;
        std::function<void()> interfere;
    } kCases[] = {
        {"nothing", [] {}},
        {"other applet",
         [&] { m_other.select(0x04, 0x0C, ByteVector(IasCard::OtherApplet().c_str())); }},
        {"other application", [&] { m_other.select(0x08, 0x0C, ByteVector("5016")); }},
        {"PIN forgotten", [&] { m_other.verify(0xFF, IasCard::kPin, ByteVector(), false); }},
        {"reset", [&] { m_terminal.reset(); }},
        {"logout",
         [&] {
             const CTransaction transaction(*card);
             card->logout();
         }},
    };
    for (const auto& each : kCases) {
        SCOPED_TRACE(each.what);
        SignWith(*card);
        SignWith(*card);
        each.interfere();
        SignWith(*card);
    }
}

// The other program verifies a PIN that is good for one signature. Signing with our own key in
// between must neither use it up nor reset it, so the other program signs at the end without
// verifying again.
TEST_F(SharedCardTest, LeavesOthersThePinOfTheirOneSignature) {
    const auto card = OpenWithPin();
    for (int i = 0; i < 3; ++i)
        SignWith(*card);
    // Tag 80 names the algorithm and tag 84 the key, whose reference is appended on the next line.
    ByteVector theirs("8001428401"); // with the same algorithm
    theirs.Append(test::CardInformation::kSignatureKey);
    m_other.select(0x08, 0x0C, ByteVector("5015"));
    m_other.manageSecurityEnvironment(0x41, 0xB6, theirs);
    m_other.verify(test::CardInformation::kSignaturePin, ByteVector("353637383930"));
    SignWith(*card);
    // Set a second time because our signature has put its own environment in place of the first.
    m_other.manageSecurityEnvironment(0x41, 0xB6, theirs);
    m_other.performSecurityOperation(0x90, 0xA0, IAS::CBerTlv(0x90, ByteVector(1, 32)));
    EXPECT_FALSE(m_other.performSecurityOperation(0x9E, 0x9A, ByteVector(), 0).empty());
}

TEST_F(SharedCardTest, SignsThroughTheChannelOfAContactlessCardOnly) {
    Exchange(GuardedCard());
    const auto card = OpenWithPin(true);
    SignWith(*card);
    // Selecting another applet from outside disturbs the channel, so the next signature has to
    // restore it before it sends anything of its own.
    IAS::CScuTerminal terminal(test::PcscService::kReader);
    IAS::CCard(terminal).select(0x04, 0x0C, ByteVector(IasCard::OtherApplet().c_str()));
    m_inserted->ClearLog();
    SignWith(*card);
    // Each entry begins with class and instruction. 002a would be a security operation sent with
    // the plain class 00, outside the channel.
    for (const std::string& command : m_inserted->Log())
        EXPECT_NE(command.substr(0, 4), "002a");
}

} // namespace
