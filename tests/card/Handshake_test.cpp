/*
 * Plays the terminal's side of two protocols, PACE and a mutual authentication with elliptic
 * curves, against the card's side, and checks status words, tokens and opened channels. Ask hands
 * commands straight to the handshake object, so no secure messaging takes place and a flag alone
 * says whether a command counts as come by a channel. RunPace does a run on top of Ask, and its
 * last status word shows how the card counts wrong passwords. The steps of a test build on the
 * state that earlier ones left in the card, so their order matters.
 */
#include "Ciphers.h"
#include "EcAuthentication.h"
#include "EcCurve.h"
#include "IasCard.h"
#include "PaceHandshake.h"
#include "Tlv.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <string>

using test::Append;
using test::Bytes;
using test::EcAuthentication;
using test::EcCurve;
using test::Encode;
using test::FromHex;
using test::Handshake;
using test::MakeTerminalCertificate;
using test::PaceHandshake;
using test::ToHex;
using test::ValueOf;

using Cipher = PaceHandshake::Cipher;

namespace {

// A command without the channel that it would come through.
test::FileCard::Answer Ask(Handshake& handshake, const std::string& header, const Bytes& data,
                           bool isInChannel = false) {
    const Bytes bytes = FromHex(header);
    // Without an answer the handshake leaves the command to the card. That becomes 6d00 here, so a
    // test sees a status word for it, too.
    return handshake.Execute({bytes[0], bytes[1], bytes[2], bytes[3], data, 256, isInChannel})
        .value_or(test::FileCard::Answer{0x6d00});
}

// Runs PACE with AES-128, the generic mapping and brainpoolP256r1. The last status word.
unsigned RunPace(PaceHandshake& card, std::uint8_t reference, const std::string& password,
                 bool isInChannel = false) {
    const Bytes protocol = FromHex("04007f00070202040202");
    const EcCurve curve("brainpoolP256r1");
    const Bytes factor = curve.RandomFactor();
    const auto step = [&](const char* cla, const Bytes& object) {
        const auto answer =
            Ask(card, std::string(cla) + "860000", Encode(0x7c, object), isInChannel);
        return std::pair(answer.status, answer.status == 0x9000
                                            ? test::ReadTlvs(ValueOf(0x7c, answer.data))[0].value
                                            : Bytes());
    };
    // Each side authenticates the other's public key: the terminal sends the token over the card's
    // point and expects the one over its own. Only the first 8 bytes of the MAC are used.
    const auto token = [&](const Bytes& macKey, const Bytes& publicKey) {
        Bytes objects = Encode(0x06, protocol);
        Append(objects, Encode(0x86, publicKey));
        Bytes mac = test::Mac(test::Cipher::Aes, macKey, Encode(0x7f49, objects));
        mac.resize(8);
        return mac;
    };

    Bytes environment = Encode(0x80, protocol);
    Append(environment, Encode(0x83, {reference}));
    Append(environment, Encode(0x84, {13}));
    Ask(card, "0022c1a4", environment, isInChannel);
    const auto [status, cryptogram] = step("10", {});
    // A refusal leaves no nonce to decrypt, so the run ends with its status word.
    if (status != 0x9000)
        return status;
    // A wrong password isn't noticed here. It gives another nonce, thus another generator and
    // other keys, and the card finds out by the token at the end.
    const Bytes key =
        PaceHandshake::DeriveKey(Cipher::Aes128, {password.begin(), password.end()}, 3);
    const Bytes nonce = test::Decrypt(test::Cipher::Aes, key, Bytes(16), cryptogram);
    const Bytes mapping =
        step("10", Encode(0x81, curve.Multiply(curve.Generator(), factor))).second;
    // The nonce times the generator, plus a point that both sides can compute, as each multiplies
    // the other's point by its own secret.
    const Bytes generator =
        curve.Add(curve.Multiply(curve.Generator(), nonce), curve.Multiply(mapping, factor));
    const Bytes own = curve.Multiply(generator, factor);
    const Bytes other = step("10", Encode(0x83, own)).second;
    const Bytes macKey =
        PaceHandshake::DeriveKey(Cipher::Aes128, test::XOf(curve.Multiply(other, factor)), 2);
    // Class 00 ends the chain that the steps with class 10 began.
    const auto [end, cardToken] = step("00", Encode(0x85, token(macKey, other)));
    // After a failure cardToken is empty and differs from the 8 expected bytes, so both
    // comparisons hold only if status, token and channel agree. TakeChannel also removes the
    // channel, so none is left over for the next run.
    EXPECT_EQ(end == 0x9000, cardToken == token(macKey, own));
    EXPECT_EQ(end == 0x9000, card.TakeChannel().has_value());
    return end;
}

} // namespace

TEST(PaceHandshake, ComputesThePublishedExample) {
    const std::string mrz = "T22000129364081251010318";
    // EVP_Digest doesn't check the size of its buffer, which needs the 20 bytes of a SHA-1 digest.
    Bytes password(20);
    EVP_Digest(mrz.data(), mrz.size(), password.data(), nullptr, EVP_sha1(), nullptr);
    const Bytes key = PaceHandshake::DeriveKey(Cipher::Aes128, password, 3);
    EXPECT_EQ("89ded1b26624ec1e634c1989302849dd", ToHex(key));
    EXPECT_EQ("3f00c4d39d153f2b2a214a078d899b22",
              ToHex(test::Decrypt(test::Cipher::Aes, key, Bytes(16),
                                  FromHex("95a3a016522ee98d01e76cb6b98b42c3"))));

    const Bytes generator = PaceHandshake::IntegratedGenerator(
        "brainpoolP256r1", Cipher::Aes128, FromHex("2923be84e16cd6ae529049f1f1bbe9eb"),
        FromHex("5dd4cbfc96f5453b130d890a1cdbae32"));
    EXPECT_EQ("8e82d31559ed0fde92a4d0498add3c23baba94fb77691e31e90aea77fb17d427",
              ToHex(test::XOf(generator)));
}

TEST(PaceHandshake, LetsTheCanGiveThePinItsLastTry) {
    PaceHandshake card({PaceHandshake::Protocol()});
    card.SetPassword(PaceHandshake::kCan, {'9', '8', '7'});
    card.SetPassword(PaceHandshake::kPin, {'1', '2', '3'});
    // A wrong CAN answers 6300, which tells no number, while a wrong PIN answers 63cX with X tries
    // left.
    EXPECT_EQ(0x6300u, RunPace(card, PaceHandshake::kCan, "980"));
    EXPECT_EQ(0x63c2u, RunPace(card, PaceHandshake::kPin, "120"));
    // Success sets the counter back to 3, so the next wrong PIN leaves 2 again and the one after
    // it 1.
    EXPECT_EQ(0x9000u, RunPace(card, PaceHandshake::kPin, "123"));
    EXPECT_EQ(0x63c2u, RunPace(card, PaceHandshake::kPin, "120"));
    EXPECT_EQ(0x63c1u, RunPace(card, PaceHandshake::kPin, "120"));
    // With one try left even the right PIN is refused until a run with the CAN has succeeded, and
    // then it must come through a channel. A channel alone, as here, or the CAN alone, as two
    // lines below, isn't enough.
    EXPECT_EQ(0x6985u, RunPace(card, PaceHandshake::kPin, "123", true));
    EXPECT_EQ(0x9000u, RunPace(card, PaceHandshake::kCan, "987"));
    EXPECT_EQ(0x6985u, RunPace(card, PaceHandshake::kPin, "123"));
    EXPECT_EQ(0x9000u, RunPace(card, PaceHandshake::kPin, "123", true));
    EXPECT_EQ(0x63c2u, RunPace(card, PaceHandshake::kPin, "120"));
}

// The terminal has another curve than the card, and its own digest with it.
TEST(EcAuthentication, BelievesOnlyTerminalsOfItsIssuer) {
    const test::Key terminal = test::NewEcKey("P-384");
    const test::Key issuer = test::NewEcKey("P-256");
    const Bytes serialNumber = FromHex("0102030405060708");
    EcAuthentication card({FromHex("1112131415161718"), test::TestEcKey(), issuer});
    const EcCurve curve("P-256");
    const auto status = [&](const std::string& header, const Bytes& data) {
        return Ask(card, header, data, true).status;
    };

    EXPECT_EQ(0x6a88, status("002241a4", FromHex("80014f 830109")));
    EXPECT_EQ(0x9000, status("002241a4", FromHex("80014f 830101")));
    // A fixed secret of 5 will do, since the proof below needs only the coordinates of the points
    // and no shared key.
    const Bytes ownPoint = curve.Multiply(curve.Generator(), {5});
    const Bytes cardPoint = ValueOf(
        0x85, ValueOf(0x7c, Ask(card, "00860000", Encode(0x7c, Encode(0x85, ownPoint))).data));
    EXPECT_TRUE(card.TakeChannel().has_value());

    const Bytes certificate = MakeTerminalCertificate(terminal, serialNumber, issuer);
    EXPECT_EQ(0x6985, status("002a00be", certificate));
    EXPECT_EQ(0x9000, status("002281b6", FromHex("830102 950180 800154")));
    // Signed with the terminal's own key instead of the issuer's.
    EXPECT_EQ(0x6300,
              status("002a00be", MakeTerminalCertificate(terminal, serialNumber, terminal)));
    // The card takes the certificate without its outer template as well as with it.
    EXPECT_EQ(0x9000, status("002a00be", ValueOf(0x7f21, certificate)));
    EXPECT_EQ(0x9000, status("002a00be", certificate));
    EXPECT_EQ(0x9000, status("002281a4", FromHex("8308 0102030405060708 950180")));

    // The signed message joins the points of this key agreement with a challenge that each call
    // requests anew, so a proof belongs to one session. The order of the parts is what the card
    // expects, too.
    const auto proof = [&](const test::Key& key) {
        Bytes message = test::XOf(ownPoint);
        for (const Bytes& part : {serialNumber, Ask(card, "80840000", {}, true).data,
                                  test::XOf(cardPoint), curve.Parameters()})
            Append(message, part);
        const test::CardAlgorithm algorithm(0x54);
        Bytes data = serialNumber;
        Append(data, algorithm.Sign(key, algorithm.Digest(message)));
        return data;
    };
    EXPECT_EQ(0x6300, status("00820000", proof(test::NewEcKey("P-384"))));
    EXPECT_EQ(0x6985, status("00880000", Bytes(8)));
    EXPECT_EQ(0x9000, status("00820000", proof(terminal)));
    EXPECT_EQ(0x9000, status("002241a4", FromHex("840103 950180")));
    EXPECT_EQ(72u, Ask(card, "00880000", Bytes(8), true).data.size());
    // TakeChannel has already handed out the first channel above, so this is a second one.
    EXPECT_TRUE(card.TakeChannel().has_value());
}
