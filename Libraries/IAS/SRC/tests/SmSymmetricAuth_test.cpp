/*
 * Checks the derivation of channel keys and the opening of a symmetric secure channel. The first
 * tests recompute each derived key with OpenSSL, so the expected values don't come from the code
 * under test. The others run establish against a scripted terminal that plays queued card answers
 * and records commands, then compare the commands, the failure and the state left behind. Sent()
 * hands over the record and empties it, so a second call shows only what came since.
 */
#include "IAS/SRC/Channels/SmSymmetricAuth.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Commands/Card.h"
#include "ScriptedTerminal.h"
#include "StatusOf.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

namespace {

using Auth = IAS::CSmSymmetricAuth;
using test::FailureOf;
using test::Hex;
using test::StatusOf;
using VC::ByteVector;

// Gives 11, 22, 33 and so on, cut to a byte: the 15th is FF, the 16th (0x110) is 10. No byte
// repeats within 32, so misplaced parts of a key show up.
ByteVector Numbers(int n) {
    ByteVector bytes = ByteVector::WithRoom(n);
    for (int i = 1; i <= n; ++i)
        bytes.Append(static_cast<unsigned char>(i * 0x11));
    return bytes;
}

// ---- One card's keys ----

std::string TripleDes(const ByteVector& key, const char* block) {
    // The update alone turns the 8 bytes into 8 bytes. The final step is left out because it would
    // append a block of padding.
    unsigned char result[16];
    int length = 0;
    EVP_CIPHER_CTX* const context = EVP_CIPHER_CTX_new();
    EVP_EncryptInit_ex(context, EVP_des_ede_ecb(), nullptr, key.begin(), nullptr);
    EVP_EncryptUpdate(context, result, &length, ByteVector(block).begin(), 8);
    EVP_CIPHER_CTX_free(context);
    return Hex({result, length});
}

// The key's length picks the cipher: 16 bytes give AES-128-CBC. Exactly 16 bytes of the block are
// read, so it needs 32 hex digits.
std::string Cmac(const ByteVector& key, const char* block) {
    const std::string name = "AES-" + std::to_string(8 * key.size()) + "-CBC";
    unsigned char mac[16];
    std::size_t length = 0;
    EVP_Q_mac(nullptr, "CMAC", nullptr, name.c_str(), nullptr, key.begin(),
              static_cast<std::size_t>(key.size()), ByteVector(block).begin(), 16, mac, 16,
              &length);
    return Hex({mac, static_cast<int>(length)});
}

// An exception from the derivation leaves through this constructor, which the test of refused
// arguments relies on.
struct Keys {
    Keys(Auth::DiversifyMethod method, const ByteVector& master, const char* data) {
        Auth::diverifyKeys(method, master, ByteVector(data), mac, encryption);
    }

    ByteVector mac;
    ByteVector encryption;
};

// The halves of each key are the data encrypted under the master key and under the master key with
// its halves swapped. The MAC key takes the data in reverse, 08 to 01.
TEST(SmSymmetricAuthTest, DiversifiesTripleDesKeys) {
    const ByteVector master("0123456789ABCDEF23456789ABCDEF01");
    const ByteVector swapped("23456789ABCDEF010123456789ABCDEF");
    const Keys keys(Auth::DiversifyTripleDes, master, "0102030405060708");
    EXPECT_EQ(Hex(keys.encryption),
              TripleDes(master, "0102030405060708") + TripleDes(swapped, "0102030405060708"));
    EXPECT_EQ(Hex(keys.mac),
              TripleDes(master, "0807060504030201") + TripleDes(swapped, "0807060504030201"));
}

TEST(SmSymmetricAuthTest, DiversifiesAesKeys) {
    // With twelve bytes, 01 to 0C, the encryption blocks are the first eight twice and the last
    // eight reversed twice. The first MAC block is all twelve reversed and then 05 to 08. With
    // eight bytes both MAC blocks are equal.
    const struct {
        const char* data;
        const char* encryption[2]; // the blocks that make the halves of the key
        const char* mac[2];
    } cases[] = {
        {"0102030405060708",
         {"01020304050607080102030405060708", "08070605040302010807060504030201"},
         {"08070605040302010102030405060708", "08070605040302010102030405060708"}},
        {"0102030405060708090A0B0C",
         {"01020304050607080102030405060708", "0C0B0A09080706050C0B0A0908070605"},
         {"0C0B0A09080706050403020105060708", "0C0B0A09080706050102030405060708"}},
    };
    for (const auto& c : cases) {
        for (const int size : {16, 24, 32}) {
            SCOPED_TRACE(std::string(c.data) + ", " + std::to_string(size));
            const ByteVector master = Numbers(size);
            // Two digits a byte: a 16-byte key keeps 32 digits, the first CMAC alone, a 24-byte
            // key one and a half, a 32-byte key both.
            const auto expected = [&](const char* const(&blocks)[2]) {
                return (Cmac(master, blocks[0]) + Cmac(master, blocks[1]))
                    .substr(0, static_cast<std::size_t>(2 * size));
            };
            const Keys keys(Auth::DiversifyAes, master, c.data);
            EXPECT_EQ(Hex(keys.encryption), expected(c.encryption));
            EXPECT_EQ(Hex(keys.mac), expected(c.mac));
        }
    }
}

TEST(SmSymmetricAuthTest, RefusesOtherMasterKeysAndData) {
    const struct {
        // An int, so that 2 can be passed as a method. Its key and data have lengths that both
        // methods accept above, so the method itself must be what is refused.
        int method;
        int keySize;
        const char* data;
    } cases[] = {{0, 24, "0102030405060708"},
                 {0, 16, "010203040506070809"},
                 {1, 8, "0102030405060708"},
                 {1, 16, "01020304050607"},
                 {2, 16, "0102030405060708"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        EXPECT_EQ(FailureOf([&] {
                      Keys(static_cast<Auth::DiversifyMethod>(c.method), Numbers(c.keySize),
                           c.data);
                  }),
                  VC::ExcIllegalParameter);
    }
}

// ---- The terminal's commands ----

class Terminal {
public:
    // Sets all that establish needs. The key reference 0x85 comes back in the expected commands as
    // 830185.
    Terminal(Auth::IasVersion version, Auth::SymmetricAlgorithm algorithm, int keySize = 16) {
        auth.setFlags(0x1F);
        auth.setIasVersion(version);
        auth.setSnIcc(ByteVector("A1A2A3A4A5A6A7A8A9"));
        auth.setSnIfd(ByteVector("B1B2B3B4B5B6B7B8"));
        auth.setSymmetricKey(0x85, Numbers(keySize), Numbers(keySize), algorithm);
    }

    test::ScriptedTerminal reader;
    // Built from the reader, which therefore has to be declared first.
    IAS::CCard card{reader};
    Auth auth;
};

using Texts = test::ScriptedTerminal::Texts;

// The challenge is too short, so that no try of the key is spent.
TEST(SmSymmetricAuthTest, TellsEachGenerationWhatItNeeds) {
    constexpr auto kDes = Auth::TripleDes;
    constexpr auto kAes = Auth::Aes;
    const char* const otherLength = "6C05";
    const char* const longChallenges = "7004DF3901019000";
    // Version0 goes on although its first command is refused with 6A86. Version1 takes the
    // algorithm from tag 80 of the answer: 8C is passed on, two bytes fall back to 0C, and 55 ends
    // the call before a key is chosen. Version2 with Aes first reads DFA5, repeating the request
    // with the length that 6C05 names; the cut-off answer DF still leads to an 8-byte challenge.
    // Version3 only asks for the challenge.
    const struct {
        Auth::IasVersion version;
        Auth::SymmetricAlgorithm algorithm;
        int keySize;
        int flags;
        std::deque<std::string> answers;
        Texts commands;
    } cases[] = {
        {Auth::Version0,
         kDes,
         16,
         0x0D,
         {"6A86", "9000", "9000", "9000"},
         {"002231B8 950120830100800100 0", "002241B8 950120830100800100 0",
          "002231B4 950130830100800100 0", "0022C1A4 9501C083018580011C 0", "00840000 8"}},
        {Auth::Version0, kDes, 16, 0x10, {"9000"}, {"0022C1A4 9501C083018580011C 0", "00840000 8"}},
        {Auth::Version1,
         kDes,
         16,
         0x1F,
         {"700ABF8A0506A20480028C8C9000", "9000"}, // not one byte
         {"00CB3FFF 4D087006BF8A0502A280 256", "0022C1A4 80010C830185 0", "00840000 8"}},
        {Auth::Version1,
         kDes,
         16,
         0x1F,
         {"7009BF8A0505A20380018C9000", "9000"},
         {"00CB3FFF 4D087006BF8A0502A280 256", "0022C1A4 80018C830185 0", "00840000 8"}},
        {Auth::Version1,
         kDes,
         16,
         0x1F,
         {"7009BF8A0505A2038001559000"}, // unknown
         {"00CB3FFF 4D087006BF8A0502A280 256"}},
        {Auth::Version2, kDes, 16, 0x1F, {"9000"}, {"002241A4 830185950180 0", "80840000 8"}},
        {Auth::Version2,
         kAes,
         16,
         0x1F,
         {otherLength, longChallenges, "9000"},
         {"00CADFA5 256", "00CADFA5 5", "002241A4 83018595018080018C 0", "80840000 16"}},
        {Auth::Version2,
         kAes,
         32,
         0x1F,
         {"7004DF3801019000", "9000"},
         {"00CADFA5 256", "002241A4 8301859501808001AC 0", "80840000 8"}},
        {Auth::Version2,
         kAes,
         24,
         0x1F,
         {"DF9000", "9000"},
         {"00CADFA5 256", "002241A4 83018595018080018C 0", "80840000 8"}},
        {Auth::Version3, kAes, 16, 0x1F, {}, {"00840000 8"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        Terminal terminal(c.version, c.algorithm, c.keySize);
        terminal.auth.setFlags(c.flags);
        terminal.card.useScheme2_32Bytes();
        terminal.reader.answers = c.answers;
        // Answers whatever comes after the queue is used up: seven bytes, where 8 or 16 were asked
        // for.
        terminal.reader.otherwise = "010203040506079000";
        EXPECT_EQ(FailureOf([&] { terminal.auth.establish(terminal.card); }), VC::ExcFail);
        EXPECT_EQ(terminal.reader.Sent(), c.commands);
        // Version2 sends its commands with class 80, and a failure must not leave that switched
        // on.
        EXPECT_FALSE(terminal.card.proprietaryClass());
        EXPECT_EQ(terminal.auth.flags() & 0x1F, c.flags);
    }
}

TEST(SmSymmetricAuthTest, NeverTriesAgainAfterARefusal) {
    // 697F and 6990 lie just outside 6980 to 698F, whose statuses are final. 6C48 names 72 bytes,
    // the length already asked for.
    const struct {
        const char* status;
        bool isFinal;
    } cases[] = {{"6300", true},  {"63C2", true},  {"6980", true},  {"6983", true}, {"698F", true},
                 {"6A80", false}, {"697F", false}, {"6990", false}, {"6C48", false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.status);
        Terminal terminal(Auth::Version2, Auth::TripleDes);
        terminal.reader.answers = {"9000", "01020304050607089000", c.status};
        const int status = StatusOf([&] { terminal.auth.establish(terminal.card); });
        EXPECT_EQ(status, std::stoi(c.status, nullptr, 16));
        EXPECT_EQ(terminal.reader.Sent().back(), "80820000 (72) 72");

        // After a final status the object itself refuses, before any command, so no further try of
        // the key is spent. After the others it sends commands again.
        const std::string failure = FailureOf([&] { terminal.auth.establish(terminal.card); });
        EXPECT_EQ(failure == VC::ExcNoAccess, c.isFinal);
        EXPECT_EQ(terminal.reader.Sent().empty(), c.isFinal);
        EXPECT_FALSE(terminal.auth.active());
    }
}

TEST(SmSymmetricAuthTest, SendsNothingWithoutKeysAndNames) {
    test::ScriptedTerminal reader;
    IAS::CCard card(reader);
    Auth auth;
    EXPECT_EQ(FailureOf([&] { auth.establish(card); }), VC::ExcFail);
    auth.setSymmetricKey(1, Numbers(16), Numbers(16), Auth::TripleDes);
    EXPECT_EQ(FailureOf([&] { auth.establish(card); }), VC::ExcIllegalParameter);

    // A MAC key of 8 bytes fails with a different text for each algorithm. The last case has sizes
    // that both accept, so only the algorithm 2 is wrong.
    const struct {
        int macSize;
        int encryptionSize;
        int algorithm;
        const char* failure;
    } wrongKeys[] = {{8, 16, Auth::TripleDes, VC::ExcIllegalParameter},
                     {16, 32, Auth::TripleDes, VC::ExcFail},
                     {8, 16, Auth::Aes, VC::ExcFail},
                     {16, 8, Auth::Aes, VC::ExcFail},
                     {16, 16, 2, VC::ExcIllegalParameter}};
    for (const auto& c : wrongKeys) {
        SCOPED_TRACE(&c - wrongKeys);
        EXPECT_EQ(FailureOf([&] {
                      auth.setSymmetricKey(1, Numbers(c.macSize), Numbers(c.encryptionSize),
                                           static_cast<Auth::SymmetricAlgorithm>(c.algorithm));
                  }),
                  c.failure);
    }
    EXPECT_TRUE(reader.Sent().empty());
}

} // namespace
