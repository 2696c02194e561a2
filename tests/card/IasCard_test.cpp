/*
 * Feeds command bytes to a simulated card in the same process and compares its answers, status
 * bytes included, with expected ones. The tables of exchanges run in order on one card, so a row
 * may depend on the file, PIN, key environment, chain or channel counter that earlier rows left
 * behind. Signatures, deciphered secrets and key pairs are checked against results calculated with
 * OpenSSL, and protected commands against fixed byte strings. A new card is taken where such
 * leftovers would disturb the outcome.
 */
#include "IasCard.h"
#include "OpenSsl.h"
#include "PaceHandshake.h"
#include "Tlv.h"

#include <gtest/gtest.h>
#include <openssl/ecdsa.h>
#include <openssl/rsa.h>

#include <stdexcept>
#include <vector>

using test::Append;
using test::Bytes;
using test::Encode;
using test::FromHex;
using test::IasCard;
using test::Key;
using test::SecureChannel;
using test::ToHex;

namespace {

// VERIFY for the PIN with reference 01 and the digits "1234" as bytes 31 to 34. Until it succeeds
// the keys of an issued card answer 6982, so tests that sign or decipher send it first.
constexpr const char* kVerify = "002000010431323334";

// The answer comes back as plain hex without spaces. Tables that group their expected bytes with
// spaces therefore pass them through FromHex and ToHex before comparing, while those that compare
// directly must write them without.
std::string Ask(IasCard& card, const std::string& command) {
    return ToHex(card.Process(FromHex(command)));
}

// A command with lengths of the short kind, and all of its answer.
Bytes Ask(IasCard& card, const std::string& header, const Bytes& data) {
    // A length of the short kind is one byte, hence 255. 256 bytes of data go out as 255 and 1,
    // and the cryptogram of 257 bytes in Deciphers as 255 and 2.
    constexpr std::size_t kMostData = 255;
    Bytes command = FromHex(header);
    std::size_t offset = 0;
    // The comparison is strict so that data of exactly 255 bytes stay in a single command and the
    // last command of a chain isn't left empty.
    for (; data.size() - offset > kMostData; offset += kMostData) {
        Bytes part = command;
        // The bit 0x10 of the class says that more parts follow. The card has to acknowledge such
        // a part with 9000 alone, and the real answer follows the last part, which goes without
        // the bit.
        part[0] |= 0x10;
        part.push_back(kMostData);
        part.insert(part.end(), &data[offset], &data[offset] + kMostData);
        EXPECT_EQ("9000", ToHex(card.Process(part)));
    }
    // Without data there must be no length byte either: four header bytes and a single 00 are read
    // as a command that just expects an answer.
    if (!data.empty())
        command.push_back(static_cast<std::uint8_t>(data.size() - offset));
    command.insert(command.end(), data.begin() + offset, data.end());
    // As expected length, 00 asks for up to 256 bytes; what doesn't fit is announced with 61xx and
    // fetched below.
    command.push_back(0);
    Bytes answer = card.Process(command);
    // 61xx says that xx more bytes wait. These two status bytes are cut off and GET RESPONSE
    // appends the next part, which brings a status of its own, so the loop ends with one status at
    // the end of the joined data.
    while (answer[answer.size() - 2] == 0x61) {
        const std::uint8_t left = answer.back();
        answer.resize(answer.size() - 2);
        Append(answer, card.Process({0x00, 0xc0, 0x00, 0x00, left}));
    }
    return answer;
}

// Needs an answer of at least two bytes. A status other than 9000 marks the test as failed but
// doesn't stop it; the last two bytes are removed all the same.
Bytes WithoutStatus(Bytes answer) {
    EXPECT_EQ("9000", ToHex({answer.end() - 2, answer.end()}));
    answer.resize(answer.size() - 2);
    return answer;
}

using Context = std::unique_ptr<EVP_PKEY_CTX, decltype(&EVP_PKEY_CTX_free)>;

// Takes the message itself, since OpenSSL hashes it here with the given digest. The signature is a
// copy because that of an EC key is rewritten below; a padding of 0 means that none is set, as EC
// keys have none.
bool IsSignature(const Key& key, const EVP_MD* digest, int padding, const std::string& message,
                 Bytes signature) {
    if (EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_EC) {
        // The card gives the two numbers of an ECDSA signature one after the other with equal
        // lengths, so 64 bytes are 32 and 32. OpenSSL verifies the DER form, which has to be built
        // first.
        const int half = static_cast<int>(signature.size() / 2);
        const std::unique_ptr<ECDSA_SIG, decltype(&ECDSA_SIG_free)> numbers(ECDSA_SIG_new(),
                                                                            ECDSA_SIG_free);
        // The signature object takes over both numbers and frees them with itself, so they must
        // not be freed here.
        ECDSA_SIG_set0(numbers.get(), BN_bin2bn(signature.data(), half, nullptr),
                       BN_bin2bn(signature.data() + half, half, nullptr));
        // With a null pointer i2d_ECDSA_SIG allocates the buffer itself, which is why it is copied
        // and then released with OPENSSL_free.
        unsigned char* der = nullptr;
        const int length = i2d_ECDSA_SIG(numbers.get(), &der);
        signature.assign(der, der + length);
        OPENSSL_free(der);
    }
    const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(),
                                                                          EVP_MD_CTX_free);
    // This context belongs to the digest context and goes away with it. It exists only after
    // EVP_DigestVerifyInit, so the padding can't be set earlier.
    EVP_PKEY_CTX* options = nullptr;
    EVP_DigestVerifyInit(context.get(), &options, digest, nullptr, key.get());
    if (padding != 0)
        EVP_PKEY_CTX_set_rsa_padding(options, padding);
    // Only 1 means a valid signature; a mismatch gives 0 and other errors may give negative
    // values, which would count as true if merely converted.
    return EVP_DigestVerify(context.get(), signature.data(), signature.size(),
                            reinterpret_cast<const unsigned char*>(message.data()),
                            message.size()) == 1;
}

} // namespace

// The order of the rows matters: the file selected last is the one read by b0, bytes written by d7
// are read back by the next row, and the parts of a long answer are fetched one after the other.
TEST(IasCard, AnswersTheCommandsOfItsKind) {
    // Some numbers: of 4096 bytes, reading 4 from 0ffe leaves 2, and writing 2 at 0fff would end
    // one byte past the file, hence 6a84. The environment's answer has 13 bytes: 8 are taken and
    // 6105 tells of 5, then 2 are taken and 6103 tells of 3. The unrelated command within a chain
    // gets 6883 and also discards the part already sent, so the remaining 800101 alone gives 6a80.
    constexpr const char* kExchanges[][2] = {
        // SELECT
        {"00a4040c0ae828bd080f0154455354", "9000"},
        {"00a402040244 01 00", "6216 80021000 820101 83024401 880108 8a0105 8c03030000 9000"},
        {"00a402040244 02 00", "6216 80020005 820101 83024402 880110 8a0105 8c03031111 9000"},
        {"00a402040244 03 00", "6216 80020005 820101 83024403 880118 8a0105 8c03034141 9000"},
        // READ BINARY: the end of the file is no warning
        {"00a4020c024401", "9000"},
        {"00b00ffe04", "f1f09000"},
        {"00b1000004 5402 0ffe 08", "5302f1f09000"},
        {"00b1440104 5402 0100 04", "530201009000"},
        {"00b1440103 5401 01 01", "6700"},
        {"00b1440204 5402 0000 04", "6982"},
        // UPDATE BINARY
        {"00d7440108 5402 0100 5302 aabb", "9000"},
        {"00b0010002", "aabb9000"},
        {"00d7440108 5402 0fff 5302 aabb", "6a84"},
        {"00d7440104 5402 0000", "6a80"},
        // GET DATA and PUT DATA
        {"00ca7f6600", "7f660b 0202ffff0202ffff020101 9000"},
        {"00cadf3000", "6a88"},
        {"00cb00ff05 a003830101 00", "a00a 830101 df210403000000 9000"},
        {"00cb00ff05 7b03800101 00", "7b03800101 a406950108830101 9000"},
        {"00cb00ff0a b603830101 7f49028200 00", "b603830101 7f49058203010001 9000"},
        {"00cb00ff0a b603830102 7f49020600 00", "b603830102 7f490a06082a8648ce3d030107 9000"},
        {"00cb00ff0a b603830102 7f49028200 00", "6a88"},
        {"00cb00ff05 b603830103 00", "6a88"},
        {"00cb00ff03 b60383 00", "6a80"},
        {"00db00ff0d b603830101 7f4905 8203000003", "9000"},
        {"00cb00ff0a b603830101 7f49028200 00", "b603830101 7f49058203000003 9000"},
        {"00cb3fff0a 4d087006bf8a0102a280 00", "7009 bf8a0105 a203 80010c 9000"},
        {"00db3fff0b 7009bf8a0105a20380018c", "9000"},
        {"00cb3fff0a 4d087006bf8a0102a280 00", "7009 bf8a0105 a203 80018c 9000"},
        {"00cb3fff0a 4d087006bf8a0202a280 00", "6a88"},
        // An answer longer than the terminal takes; without a length it takes none
        {"00cb00ff05 7b03800101 08", "7b03800101a406956105"},
        {"00c0000002", "01086103"},
        {"00c0000000", "8301019000"},
        {"00c0000000", "6985"},
        {"00cb00ff05 7b03800101", "610d"},
        // Chains
        {"10cb00ff02 7b03", "9000"},
        {"00cb00ff03 800101 00", "7b03800101 a406950108830101 9000"},
        {"10cb00ff02 7b03", "9000"},
        {"00ca7f6600", "6883"},
        {"00cb00ff03 800101 00", "6a80"},
        // Classes
        {"01b0000000", "6881"},
        {"08b0000000", "6882"},
        {"0cb0000000", "6988"},
        {"80b0000000", "6e00"},
    };
    const auto card = IasCard::Issued();
    // The object that the rows with 3fff read and replace. It is stored without its outer tag 70,
    // which the answers show around the 9 bytes. PUT DATA then turns 80010c into 80018c, and the
    // row after it reads that back.
    card->SetData("70", FromHex("bf8a0105a20380010c"));
    for (const auto& [command, answer] : kExchanges)
        EXPECT_EQ(ToHex(FromHex(answer)), Ask(*card, command)) << command;
}

// The status tells which check comes first. Without a key in the environment signing gives 6985
// even before the PIN is verified; with a key but no PIN it gives 6982, and with both but no
// digest 6985 again. Two bytes are no digest of the chosen algorithm, so they give 6a80.
TEST(IasCard, RefusesKeysOutOfTheirEnvironment) {
    constexpr const char* kExchanges[][2] = {
        {"002a9e9a00", "6985"},
        {"002241b603 840101", "6a80"},
        {"002241b606 800142 840103", "6a88"}, // no such key
        {"002241b606 800142 840102", "6a80"}, // the other kind
        {"002241b606 80011a 840101", "6a80"}, // the other use
        {"002241b606 800142 840101", "9000"},
        {"002a9e9a00", "6982"},
        {kVerify, "9000"},
        {"002a9e9a00", "6985"}, // nothing to sign
        {"002a9e9a02 0102 00", "6a80"},
        {"002a808602 8101 00", "6985"},
        {"002241b806 80011a 840101", "9000"},
        {"002a808602 8101 00", "6a80"},
        {"002a808602 0001 00", "6a80"},
        {"0022f302", "6a88"},
        {"0022f301", "9000"}, // an environment without keys that sign
        {"002a9e9a00", "6985"},
        {"0022f303", "9000"},
        {"002a9e9a02 0102 00", "6a80"},
        {"0088000002 0102 00", "6985"},
    };
    const auto card = IasCard::Issued();
    // Environment number 3 holds the same template that 002241b6 would set, algorithm 42 with key
    // 1, so that 0022f303 can restore it. Number 2 isn't there, which is what the 6a88 relies on.
    card->SetData("7b03800103", FromHex("b606800142840101"));
    for (const auto& [command, answer] : kExchanges)
        EXPECT_EQ(answer, Ask(*card, command)) << command;

    // The same command gave 6a80 for its two bytes in the table. With the PIN verified and the key
    // chosen, 6982 can now only come from the demand for a channel, which is therefore checked
    // before the data.
    Ask(*card, "0022f303");
    card->DemandChannelForKey(IasCard::kRsaKey);
    EXPECT_EQ("6982", Ask(*card, "002a9e9a02 0102 00"));
}

// Hands over a digest in up to three ways: within the signing command, beforehand as a whole under
// tag 90, and as an unfinished state with the rest of the message. Then the key signs once more
// through INTERNAL AUTHENTICATE.
TEST(IasCard, Signs) {
    // What a terminal has of a digest after 128 times "a", and the number of those bits.
    const std::string kSha1State = "0ba02949de712838689e76e5885bf88117ba34440000000000000400";
    const std::string kSha256State =
        "eac1afff7e2fe3745215a1576aea3c451df0539e97f91d40f96170a75b4dc7210000000000000400";
    const std::string kSha512State =
        "03bf7c6e55c11b040d48757f45285fdced46689bfc9026c0281701a1424c80f5ca31738befe6afee30f5fe8d4e"
        "41e2489379d57c74895af44b1e84ebc1bab8b000000000000000000000000000000400";
    // 128 bytes are two blocks of SHA-1 or SHA-256 and one of SHA-512, so hashing can pause
    // exactly there. The "bc" is what is left for the card; the states end in 0400, which is 1024
    // or 128 times 8 bits.
    const std::string message = std::string(128, 'a') + "bc";
    const struct {
        std::uint8_t algorithm;
        std::uint8_t key;
        const EVP_MD* digest;
        int padding;
        // Empty where the handover of an unfinished state isn't tried.
        std::string state;
    } kCases[] = {
        {0x12, IasCard::kRsaKey, EVP_sha1(), RSA_PKCS1_PADDING, kSha1State},
        {0x42, IasCard::kRsaKey, EVP_sha256(), RSA_PKCS1_PADDING, kSha256State},
        {0x55, IasCard::kRsaKey, EVP_sha384(), RSA_PKCS1_PSS_PADDING, ""},
        {0x65, IasCard::kRsaKey, EVP_sha512(), RSA_PKCS1_PSS_PADDING, kSha512State},
        {0x34, IasCard::kEcKey, EVP_sha224(), 0, ""},
        {0x44, IasCard::kEcKey, EVP_sha256(), 0, kSha256State},
    };
    const auto card = IasCard::Issued();
    Ask(*card, kVerify);
    for (const auto& test : kCases) {
        // Converted to int because a std::uint8_t would be printed as a character.
        SCOPED_TRACE(int(test.algorithm));
        const Key key = test.key == IasCard::kRsaKey ? test::TestRsaKey() : test::TestEcKey();
        const auto isSignature = [&](const Bytes& answer) {
            return IsSignature(key, test.digest, test.padding, message, WithoutStatus(answer));
        };
        Bytes digest(EVP_MD_get_size(test.digest));
        EVP_Digest(message.data(), message.size(), digest.data(), nullptr, test.digest, nullptr);
        const Bytes environment = {0x80, 1, test.algorithm, 0x84, 1, test.key};

        // The status is not looked at here. If the environment were refused, the signing after it
        // would fail in WithoutStatus or in the verification.
        Ask(*card, "002241b6", environment);
        EXPECT_TRUE(isSignature(Ask(*card, "002a9e9a", digest)));
        Ask(*card, "002a90a0", Encode(0x90, digest));
        // Without data the card signs the digest that the command before has left with it.
        EXPECT_TRUE(isSignature(Ask(*card, "002a9e9a", {})));
        if (!test.state.empty()) {
            // The state goes under tag 90 and the remaining bytes under 80, and the card finishes
            // the hash from them before it signs.
            Bytes begun = Encode(0x90, FromHex(test.state));
            Append(begun, Encode(0x80, {'b', 'c'}));
            Ask(*card, "002a90a0", begun);
            EXPECT_TRUE(isSignature(Ask(*card, "002a9e9a", {})));
        }
        // Authentication has an environment of its own, a4 instead of b6; the one set for signing
        // doesn't serve for instruction 88.
        Ask(*card, "002241a4", environment);
        EXPECT_TRUE(isSignature(Ask(*card, "00880000", digest)));
    }
}

// RSA cryptograms are made here with the public key and must come back as the secret. For EC both
// sides derive a shared secret, each from its own private key and the other's public key, and the
// results must be equal.
TEST(IasCard, Deciphers) {
    const auto card = IasCard::Issued();
    Ask(*card, kVerify);
    const Bytes secret = {1, 2, 3};
    const struct {
        std::uint8_t algorithm;
        int padding;
    } kCases[] = {{0x1a, RSA_PKCS1_PADDING}, {0x4d, RSA_PKCS1_OAEP_PADDING}};
    for (const auto& [algorithm, padding] : kCases) {
        // The context holds its own reference to the key, so it doesn't depend on how long the Key
        // returned here lives.
        const Context context(EVP_PKEY_CTX_new(test::TestRsaKey().get(), nullptr),
                              EVP_PKEY_CTX_free);
        EVP_PKEY_encrypt_init(context.get());
        EVP_PKEY_CTX_set_rsa_padding(context.get(), padding);
        // OpenSSL would otherwise use SHA-1 for OAEP, and the card couldn't remove the padding for
        // this algorithm.
        if (padding == RSA_PKCS1_OAEP_PADDING)
            EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), EVP_sha256());
        // One leading byte 81 and 256 bytes of cryptogram. Encryption writes from index 1 on, so
        // the 81 in front stays; the length tells OpenSSL how much room there is.
        Bytes cryptogram(257, 0x81);
        std::size_t length = 256;
        EVP_PKEY_encrypt(context.get(), &cryptogram[1], &length, secret.data(), secret.size());
        Ask(*card, "002241b8", {0x80, 1, algorithm, 0x84, 1, IasCard::kRsaKey});
        EXPECT_EQ(secret, WithoutStatus(Ask(*card, "002a8086", cryptogram)));
    }

    const Key other = test::NewEcKey();
    unsigned char* point = nullptr;
    const std::size_t length = EVP_PKEY_get1_encoded_public_key(other.get(), &point);
    // Here the leading byte is 0, followed by the encoded point of the other side.
    Bytes data(1);
    Append(data, {point, point + length});
    OPENSSL_free(point);
    const Context context(EVP_PKEY_CTX_new(other.get(), nullptr), EVP_PKEY_CTX_free);
    Bytes shared(32);
    std::size_t sharedLength = shared.size();
    EVP_PKEY_derive_init(context.get());
    EVP_PKEY_derive_set_peer(context.get(), test::TestEcKey().get());
    EVP_PKEY_derive(context.get(), shared.data(), &sharedLength);
    Ask(*card, "002241b8", {0x80, 1, 0x0b, 0x84, 1, IasCard::kEcKey});
    EXPECT_EQ(shared, WithoutStatus(Ask(*card, "002a8086", data)));
}

// Fills a container for each kind of key part by part, then lets the card make new pairs in them.
// A container signs only once all its parts are there and fit together.
TEST(IasCard, TakesAndMakesKeyPairs) {
    constexpr std::uint8_t kRsa = 3;
    constexpr std::uint8_t kEc = 4;
    const auto card = IasCard::Issued();
    // The key given here doesn't become usable in the container: signing with it still answers
    // 6a88 after the PIN. The same holds for the EC container.
    card->AddKeyContainer(kRsa, test::TestRsaKey(), IasCard::kPin);
    card->AddKeyContainer(kEc, test::TestEcKey(), IasCard::kPin);
    // Sends one element of a key. 84 stands for the private half in 7f48 and 83 for the public
    // half in 7f49; put(0x84, 3, 0x92, {1}) sends b603840103 7f4803920101.
    const auto put = [&](std::uint8_t half, std::uint8_t reference, std::uint32_t tag,
                         const Bytes& value) {
        Bytes data = Encode(0xb6, {half, 1, reference});
        Append(data, Encode(half == 0x84 ? 0x7f48 : 0x7f49, Encode(tag, value)));
        return ToHex(Ask(*card, "00db00ff", data));
    };
    // If the environment is refused, its status is returned in place of a signature, so callers
    // can compare with 6a88 in either case. The 32 bytes of 5a serve as a SHA-256 digest.
    const auto sign = [&](std::uint8_t reference, std::uint8_t algorithm) {
        const Bytes answer = Ask(*card, "002241b6", {0x80, 1, algorithm, 0x84, 1, reference});
        return answer == FromHex("9000") ? Ask(*card, "002a9e9a", Bytes(32, 0x5a)) : answer;
    };
    // The length 80 in the request asks for all that 7f49 contains. The reference in front is
    // dropped, so the result can be compared with PublicKeyObjects.
    const auto publicKey = [&](std::uint8_t reference) {
        const Bytes answer =
            WithoutStatus(Ask(*card, "00cb00ff", {0xb6, 3, 0x83, 1, reference, 0x7f, 0x49, 0x80}));
        return test::ValueOf(0x7f49, answer);
    };
    const auto number = [](const Key& key, const char* name) { return test::Parameter(key, name); };

    // Changing a key needs the PIN as well, so this comes before VERIFY.
    EXPECT_EQ("6982", put(0x84, kRsa, 0x92, {1}));
    Ask(*card, kVerify);
    EXPECT_EQ("6a88", ToHex(sign(kRsa, 0x42)));
    EXPECT_EQ("6985", Ask(*card, "00460203"));

    const Key rsa = test::LoadKey("made-3.pem");
    const struct {
        std::uint8_t half;
        std::uint8_t tag;
        const char* name;
    } kParts[] = {{0x84, 0x92, "rsa-factor1"},
                  {0x84, 0x93, "rsa-factor2"},
                  {0x84, 0x94, "rsa-coefficient1"},
                  {0x84, 0x95, "rsa-exponent1"},
                  {0x84, 0x96, "rsa-exponent2"},
                  {0x83, 0x81, "n"},
                  {0x83, 0x82, "e"}};
    // Before each of the seven parts the key must still be unusable. The private half alone is
    // thus not enough: modulus and exponent must be there too.
    for (const auto& [half, tag, name] : kParts) {
        EXPECT_EQ("6a88", ToHex(sign(kRsa, 0x42)));
        EXPECT_EQ("9000", put(half, kRsa, tag, number(rsa, name)));
    }
    // Signatures with PKCS #1 v1.5 padding have no random part, so the bytes can be compared
    // directly. Those of EC keys differ each time and are verified instead.
    EXPECT_EQ(test::CardAlgorithm(0x42).Sign(rsa, Bytes(32, 0x5a)),
              WithoutStatus(sign(kRsa, 0x42)));
    EXPECT_EQ(test::PublicKeyObjects(rsa), publicKey(kRsa));
    // The data carry the public exponent 010001. The pair that the card then has is the one in
    // made-1.pem, which makes the outcome predictable, and it replaces the key put in before.
    EXPECT_EQ("9000", Ask(*card, "0046020308 7f4905 8203010001"));
    const Key made = test::LoadKey("made-1.pem");
    EXPECT_EQ(test::CardAlgorithm(0x42).Sign(made, Bytes(32, 0x5a)),
              WithoutStatus(sign(kRsa, 0x42)));
    EXPECT_EQ(test::PublicKeyObjects(made), publicKey(kRsa));

    const Bytes curve = FromHex("2a8648ce3d030107");
    const Key ec = test::TestEcKey();
    const Bytes point = test::ValueOf(0x86, test::PublicKeyObjects(ec));
    EXPECT_EQ("6a80", put(0x84, kEc, 0x06, FromHex("2b81040022"))); // a longer one
    // Both halves accept the curve by its object identifier and refuse the tag 85, which belongs
    // to neither.
    for (const std::uint8_t half : {0x84, 0x83}) {
        EXPECT_EQ("9000", put(half, kEc, 0x06, curve));
        EXPECT_EQ("6a80", put(half, kEc, 0x85, Bytes(32, 1)));
    }
    // The private number 1 doesn't belong to this point. Each part is accepted by itself, but the
    // container counts as having no key until the right number replaces it; the point needn't be
    // sent again.
    EXPECT_EQ("9000", put(0x84, kEc, 0x90, Bytes(32, 1)));
    EXPECT_EQ("9000", put(0x83, kEc, 0x86, point));
    EXPECT_EQ("6a88", ToHex(sign(kEc, 0x44)));
    EXPECT_EQ("9000", put(0x84, kEc, 0x90, number(ec, "priv")));
    const auto isSignature = [&](const Key& key) {
        return test::CardAlgorithm(0x44).Verify(key, Bytes(32, 0x5a),
                                                WithoutStatus(sign(kEc, 0x44)));
    };
    EXPECT_TRUE(isSignature(ec));
    // From here on the old public key must no longer verify, and the card must tell another point
    // than before.
    EXPECT_EQ("9000", Ask(*card, "00460204"));
    EXPECT_FALSE(isSignature(ec));
    EXPECT_NE(point, test::ValueOf(0x86, publicKey(kEc)));
}

// Follows one card through its refusals: first the CSD opens the applet, then the transport PIN
// opens the master file. File 2f00 is found only while the applet is selected; the other applet
// hides it, and selecting the application by name brings the applet back.
TEST(IasCard, LetsTerminalsSelectItsApplet) {
    const std::string selection = "00a4040c0a" + IasCard::Applet();
    // Eight zero bytes and the ten of the name make 18, which is the 12 in 6c12 when the length
    // asked for is wrong.
    const std::string applet = std::string(16, '0') + IasCard::Applet() + "9000";
    const std::pair<std::string, std::string> kExchanges[] = {
        {"00a6000000", "6a88"},
        {"00a4040c0ae828bd080f0154455354", "6985"},
        {"00a4020c022f00", "6a82"},
        {"00a4040000", "6f0f 820138 83023f00 8a0105 8c03030000 9000"},
        {"80320000021234", "6300"},
        {selection, "6985"},
        {"80320000021235", "9000"},
        {selection, "9000"},
        {"00a6000000", "6c12"},
        {"00a6000012", applet},
        {"00a4000c023f00", "6d00"},
        {"0020001108 3132333400000000", "9000"},
        {"00a4000c023f00", "9000"},
        {"00a4020c022f00", "9000"},
        {"00a6000012", applet},
        {"00a4040c0a" + IasCard::OtherApplet(), "9000"},
        {"00a4020c022f00", "6a82"},
        {"00ca7f6600", "6d00"},
        {"00a4040c0ae828bd080f0154455354", "9000"},
        {"00a6000012", applet},
    };
    const auto card = IasCard::Issued();
    card->DemandCsd(FromHex("1235"));
    // The length is given because a string made from the literal alone would end at the first zero
    // byte. The table sends the same eight bytes, four digits and four zeros.
    card->SetTransportPin(std::string("1234\0\0\0\0", 8));
    for (const auto& [command, answer] : kExchanges)
        EXPECT_EQ(ToHex(FromHex(answer)), Ask(*card, command)) << command;
}

// The first card shows that the application is refused without a channel while file 011c can still
// be read. The second has no such guard, so that the condition of a single file comes to light.
TEST(IasCard, WantsChannelsWithoutContacts) {
    constexpr const char* kExchanges[][2] = {
        {"00a4040c0ae828bd080f0154455354", "6982"},
        {"00a4000c02011c", "9000"},
        {"00b0000001", "319000"},
    };
    const auto card = IasCard::Issued(IasCard::Interface::Contactless);
    test::PaceHandshake::Guard(*card, {{test::PaceHandshake::kCan, "123456"}});
    for (const auto& [command, answer] : kExchanges)
        EXPECT_EQ(answer, Ask(*card, command)) << command;

    // The PIN is verified, yet reading 4402 gives 6982, since without contacts a channel is wanted
    // too. SELECT tells both sets of conditions: 1111 under 8c and, for this interface, d1d1 under
    // 9c.
    const auto open = IasCard::Issued(IasCard::Interface::Contactless);
    Ask(*open, kVerify);
    EXPECT_EQ(ToHex(FromHex("621b 80020005 820101 83024402 880110 8a0105 8c03031111 9c0303d1d1"
                            "9000")),
              Ask(*open, "00a4080404 5015440200"));
    EXPECT_EQ("6982", Ask(*open, "00b0000001"));
}

TEST(IasCard, TakesExtendedLengths) {
    const auto card = IasCard::Issued();
    const Bytes content = card->File("50154401");
    Ask(*card, "00a4080c0450154401");
    // Three zero bytes are an extended expected length that asks for as much as possible, so all
    // 4096 bytes come in one answer, where a short length would end at 256.
    EXPECT_EQ(content, WithoutStatus(card->Process(FromHex("00b00000000000"))));
    // The zero after the header marks an extended length and 0200 is 512, the number of bytes
    // appended next.
    Bytes update = FromHex("00d60000000200");
    update.resize(update.size() + 0x200, 0xaa);
    EXPECT_EQ("9000", ToHex(card->Process(update)));
    EXPECT_EQ(Bytes(0x200, 0xaa), WithoutStatus(card->Process(FromHex("00b00000000200"))));
}

// ---- Channels ----

namespace {

const std::string kEncryptionKey = "979ec13b1cbfe9dcd01ab0fed307eae5";
const std::string kMacKey = "f1cb1f1fb5adf208806b89dc579dc1f8";
const std::string kCounter = "887022120c06c226";

// With keys that a card of either cipher takes.
SecureChannel Channel(const SecureChannel::Dialect& dialect) {
    // The counter is as long as a block of the cipher, 16 bytes for AES and 8 for 3-DES. The one
    // for AES ends in ffff, so that its first step must carry into the bytes before.
    const bool isAes = dialect.cipher == SecureChannel::Cipher::Aes;
    return {dialect, FromHex(kEncryptionKey), FromHex(kMacKey),
            FromHex(isAes ? "0000000000000000000000000000ffff" : kCounter)};
}

// The file of the published example for travel documents.
std::shared_ptr<IasCard> TravelDocument() {
    auto card = std::make_shared<IasCard>();
    card->AddFile("011e", FromHex("60145f0104303130365f36063034303030305c026175"));
    card->DemandChannel("011e");
    return card;
}

// 21 bytes of data, hence the length 15: the encrypted file number under 87 takes 11 and the
// checksum under 8e takes 10.
constexpr const char* kProtectedSelection =
    "0ca4020c158709016375432908c044f68e08bf8b92d635ff24f800";

} // namespace

// SELECT, READ BINARY, the same with an odd instruction, and a PIN that isn't there. The first ones
// are the published example; the others were calculated with the openssl command.
TEST(SecureChannel, SpeaksEachDialect) {
    const std::vector<std::pair<std::string, std::string>> kSelectionAndReading = {
        {kProtectedSelection, "990290008e08fa855a5d4c50a8ed9000"},
        {"0cb000000d9701048e08ed6705417e96ba5500",
         "8709019ff0ec34f9922651990290008e08ad55cc17140b2ded9000"},
    };
    const std::vector<std::pair<std::string, std::string>> kAes = {
        {"0ca4020c1d871101e93427902869680d72b53daa0c0c655c8e085782b97ddfecbc0400",
         "990290008e080ad3cf31ea0c00ed9000"},
        {"0cb000000d9701048e08095e1b9c25e12b0700",
         "8711018d7cc6fca6c18856b015cc7d6f674998990290008e0848a0ab0ade7954529000"},
        {"0cb1011e1f85100e51f8fb767804cc3c28c87deba840429701068e084a99eb6d21420fa100",
         "8510629ad3aa8244035fb85513a0521d518a990290008e0829a0a4b9241f96b99000"},
        {"0c2000010a8e083acee6be76aa983200", "99026a888e08c8c50479aefb0c846a88"},
    };
    // Two keys of 16 bytes joined give 32 for AES with 256 bits. A counter full of ff wraps around
    // to zero at its first step.
    const SecureChannel longKeys(SecureChannel::kVersion3Aes, FromHex(kEncryptionKey + kMacKey),
                                 FromHex(kMacKey + kEncryptionKey), Bytes(16, 0xff));
    // The dialects differ mostly in the odd instruction. Versions 2 and 3 with 3-DES send the same
    // cryptogram 3d7a6ee9b9653cdb, but version 2 puts it under 87 with a leading 01 and no 97,
    // version 3 under 85 with 97.
    const struct {
        const char* name;
        SecureChannel channel;
        std::vector<std::pair<std::string, std::string>> exchanges;
    } kCases[] = {
        {"version 3, 3-DES",
         Channel(SecureChannel::kVersion3TripleDes),
         {kSelectionAndReading[0],
          kSelectionAndReading[1],
          {"0cb1011e1785083d7a6ee9b9653cdb9701068e083d1e906d84732d5a00",
           "8508d7c33690553d4ad7990290008e0877dbac19b4bc4db59000"},
          {"0c2000010a8e08525093d270810a6d00", "99026a888e08e109fefcc40187fa6a88"}}},
        {"version 2, 3-DES",
         Channel(SecureChannel::kVersion2TripleDes),
         {kSelectionAndReading[0],
          kSelectionAndReading[1],
          {"0cb1011e158709013d7a6ee9b9653cdb8e08d68429debf171ef900",
           "8719011c842725875e231be2f41dfd0ccb9f2ca447dbd9104373eb990290008e087a0c9374dc7963f3900"
           "0"},
          {"0c2000010a8e0800b23d3c537aa0d900", "99026a888e08e109fefcc40187fa6a88"}}},
        {"version 3, AES", Channel(SecureChannel::kVersion3Aes), kAes},
        {"version 2, AES", Channel(SecureChannel::kVersion2Aes), kAes},
        {"version 0, AES",
         Channel(SecureChannel::kVersion0Aes),
         {{"0ca4020c1d8711016edb360d237b49aab6415fa895d68f388e085ed8f723b655812000",
           "990290008e080ad3cf31ea0c00ed9000"},
          {"0cb1011e20871101e10dd35a9d90a6435fe4c40da09be41d9701068e088e46323a5b7e133800",
           "871101d5876dd23d6e0fc8ca70928cf9177ae0990290008e084438e938c5a5ea769000"}}},
        // The selection comes in two parts, each of them protected.
        {"version 1, 3-DES",
         Channel(SecureChannel::kVersion1TripleDes),
         {{"1ca4020c15870901e86b97260eee9a6d8e088524dc575c2dc3ca00",
           "990290008e08fa855a5d4c50a8ed9000"},
          {"0ca4020c158709012aca4a0498ad23798e08e7540e7a22967bbc00",
           "990290008e081ff51109ce35e84b9000"},
          {"0cb1011e1785083a5e93b2d29b79459701068e08c01b3606d63084e600",
           "85083deb9f8413d9fa70990290008e083475f6be8bdb70129000"}}},
        {"version 3, AES with 256 bits",
         longKeys,
         {{"0ca4020c1d8711010a6f0f202de0a3c15bbe726c6b7c43888e08010e829e3bc51d6600",
           "990290008e08eb1e3d52fd88d53e9000"},
          {"0cb000000d9701048e085b63344b3f83413400",
           "8711017ff1baedef919764971b747129098fcf990290008e08a846c1fbae4d24c79000"}}},
    };
    // A new card and channel for each dialect. The counter moves on with the exchanges, so the
    // rows can't be reordered, and one that fails makes those after it fail too.
    for (const auto& test : kCases) {
        const auto card = TravelDocument();
        card->OpenChannel(test.channel);
        for (const auto& [command, answer] : test.exchanges)
            EXPECT_EQ(answer, Ask(*card, command)) << test.name;
    }
}

// Here the finished protected command is cut into 10 and 11 bytes, and its checksum covers the
// whole, unlike in version 1, where each part is protected by itself. The 14 bytes of the answer
// are fetched as 8 and 6 with plain commands, which don't disturb the channel.
TEST(SecureChannel, GoesThroughChainsAndPartsOfAnswers) {
    const auto card = TravelDocument();
    card->OpenChannel(Channel(SecureChannel::kVersion3TripleDes));
    EXPECT_EQ("9000", Ask(*card, "1ca4020c0a 8709016375432908c044"));
    EXPECT_EQ("610e", Ask(*card, "0ca4020c0b f68e08bf8b92d635ff24f8"));
    EXPECT_EQ("990290008e08fa856106", Ask(*card, "00c0000008"));
    EXPECT_EQ("5a5d4c50a8ed9000", Ask(*card, "00c0000000"));
}

TEST(SecureChannel, EndsWithAWrongCommand) {
    const auto card = TravelDocument();
    const Bytes right = FromHex(kProtectedSelection);
    constexpr std::size_t kHeader = 5;
    // Flips a bit in every byte of the data, be it tag, length, cryptogram or checksum. The header
    // and the expected length at the end are left out.
    for (std::size_t i = kHeader; i + 1 < right.size(); ++i) {
        Bytes wrong = right;
        wrong[i] ^= 1;
        // Opened anew in each round because the wrong command before has ended the channel.
        card->OpenChannel(Channel(SecureChannel::kVersion3TripleDes));
        EXPECT_EQ("6988", ToHex(card->Process(wrong))) << i;
        EXPECT_FALSE(card->HasChannel()) << i;
    }
    card->OpenChannel(Channel(SecureChannel::kVersion3TripleDes));
    // This moves the counter on, so the same bytes carry a checksum that no longer fits. The
    // repetition also ends the channel, and the last attempt gets the same status for want of one.
    card->Process(right);
    EXPECT_EQ("6988", ToHex(card->Process(right))) << "again";
    EXPECT_EQ("6988", ToHex(card->Process(right))) << "without a channel";
}

TEST(SecureChannel, OutlastsSomePlainCommands) {
    const struct {
        const SecureChannel::Dialect& dialect;
        bool outlastsSelection;
        bool outlastsReading;
    } kCases[] = {
        {SecureChannel::kVersion1TripleDes, true, false},
        {SecureChannel::kVersion2TripleDes, true, true},
        {SecureChannel::kVersion2Aes, true, false},
        {SecureChannel::kVersion3TripleDes, false, false},
        {SecureChannel::kVersion3Aes, false, false},
    };
    const auto card = IasCard::Issued();
    for (const auto& test : kCases) {
        // Opened again before each plain command, since the one before may have ended it, and both
        // results must be seen separately.
        card->OpenChannel(Channel(test.dialect));
        EXPECT_EQ("9000", Ask(*card, std::string("00a4040c0a") + IasCard::kApplication));
        EXPECT_EQ(test.outlastsSelection, card->HasChannel());
        card->OpenChannel(Channel(test.dialect));
        // The high bit in 83 makes the rest a short file number, 3, which SELECT shows for 4403 as
        // 880118, that is 3 shifted by three bits. It is looked up in the application just
        // selected. Reading is refused in every dialect; just the fate of the channel differs.
        EXPECT_EQ("6982", Ask(*card, "00b0830000")) << "a file that demands a channel";
        EXPECT_EQ(test.outlastsReading, card->HasChannel());
    }
}
