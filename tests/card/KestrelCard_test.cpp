#include "KestrelCard.h"
#include "OpenSsl.h"
#include "Tlv.h"

#include <gtest/gtest.h>
#include <openssl/rsa.h>

#include <string>

using test::Append;
using test::Bytes;
using test::Cipher;
using test::Encode;
using test::FromHex;
using test::Joined;
using test::KestrelCard;
using test::Slice;
using test::ToHex;
using test::ValueOf;

namespace {

constexpr const char* kVerify = "002000810431323334";

std::string Ask(KestrelCard& card, const std::string& command) {
    return ToHex(card.Process(FromHex(command)));
}

std::string SelectApplet(KestrelCard& card) {
    return Ask(card, "00a4040c0a" + KestrelCard::Applet());
}

// The other end of the channel.
class Terminal {
public:
    explicit Terminal(KestrelCard& card) : m_card(card) {}

    // The last status word.
    std::string Authenticate(const Bytes& chipNumber = FromHex("61230a0b0c0d4217")) {
        const Bytes a = FromHex("4041424344454647");
        const Bytes b = FromHex("48494a4b4c4d4e4f");
        const auto derive = [&](const char* number) {
            return Joined({Crypt({a, b}, FromHex(number)), Crypt({b, a}, FromHex(number))});
        };
        m_encryptionKey = derive("0102030405060708");
        m_macKey = derive("0807060504030201");
        EXPECT_EQ("9000", Ask(m_card, "002241a406 830101 950180"));
        const Bytes challenge = Slice(m_card.Process(FromHex("8084000008")), 0, 8);
        const Bytes own = FromHex("a0a1a2a3a4a5a6a7");
        const Bytes secret(32, 0x5c);
        Bytes cryptogram =
            test::Encrypt(Cipher::TripleDes, m_encryptionKey, Bytes(8),
                          Joined({own, Bytes(8, 0x77), challenge, chipNumber, secret}));
        m_counter = Bytes(8);
        Append(cryptogram, Mac(cryptogram));
        const Bytes answer = m_card.Process(Joined({FromHex("8082000048"), cryptogram, {0x48}}));
        if (answer.size() != 74)
            return ToHex(answer);
        const Bytes text =
            test::Decrypt(Cipher::TripleDes, m_encryptionKey, Bytes(8), Slice(answer, 0, 64));
        EXPECT_EQ(Joined({challenge, chipNumber, own, Bytes(8, 0x77)}), Slice(text, 0, 32));
        const bool isRight = Mac(Slice(answer, 0, 64)) == Slice(answer, 64, 8);
        Bytes shared = Slice(text, 32, 32);
        for (std::uint8_t& byte : shared)
            byte ^= 0x5c;
        m_encryptionKey = test::DeriveKey(shared, 1, EVP_sha1(), 16);
        m_macKey = test::DeriveKey(shared, 2, EVP_sha1(), 16);
        m_counter = Joined({Slice(challenge, 4, 4), Slice(own, 4, 4)});
        return isRight ? ToHex(Slice(answer, 72, 2)) : "wrong MAC";
    }

    // The data of a command as it is sent, its MAC included. What the MAC covers may differ.
    Bytes Protect(const std::string& header, const Bytes& objects, const Bytes& covered) {
        Count();
        const Bytes start = covered.empty() ? Bytes() : FromHex("80000000");
        return Joined({objects, Encode(0x8e, Mac(Joined({FromHex(header), start, covered})))});
    }
    Bytes Cryptogram(Bytes data) const {
        test::Pad(data, 8);
        const Bytes text = test::Encrypt(Cipher::TripleDes, m_encryptionKey, Bytes(8), data);
        return Encode(0x87, Joined({{1}, text}));
    }

    // The answer's data, in hexadecimal, and its status word.
    std::string Send(const std::string& header, const Bytes& objects, const Bytes& covered) {
        return Read(SendWhole(header, Protect(header, objects, covered)));
    }
    std::string Send(const std::string& header, const Bytes& objects) {
        return Send(header, objects, objects);
    }
    std::string Put(const Bytes& data) { return Send("0cdb00ff", Cryptogram(data)); }

    std::string Read(const Bytes& answer) {
        const std::string status = ToHex(Slice(answer, answer.size() - 2, 2));
        const Bytes data = Slice(answer, 0, answer.size() - 2);
        if (data.empty())
            return "bare " + status;
        const Bytes mac = ValueOf(0x8e, data);
        if (mac.empty())
            return "without MAC " + ToHex(ValueOf(0x81, data)) + status;
        Count();
        if (mac != Mac(Slice(data, 0, data.size() - 10)))
            return "wrong MAC";
        return ToHex(ValueOf(0x81, data)) + status;
    }

    // In parts of 200 bytes when it's too long for one command.
    Bytes SendWhole(const std::string& header, const Bytes& data) const {
        Bytes command = FromHex(header);
        std::size_t start = 0;
        if (data.size() > 255) {
            start = 200;
            command[0] |= 0x10;
            EXPECT_EQ("9000",
                      ToHex(m_card.Process(Joined({command, {200}, Slice(data, 0, start)}))));
            command[0] &= 0xef;
        }
        const Bytes rest = Slice(data, start, data.size());
        command.push_back(static_cast<std::uint8_t>(rest.size()));
        Bytes answer = m_card.Process(Joined({command, rest}));
        while (answer[answer.size() - 2] == 0x61) {
            const Bytes more = m_card.Process({0, 0xc0, 0, 0, answer.back()});
            answer.resize(answer.size() - 2);
            Append(answer, more);
        }
        return answer;
    }

private:
    static Bytes Crypt(std::pair<Bytes, Bytes> keys, const Bytes& block) {
        return test::Encrypt(Cipher::TripleDes, Joined({keys.first, keys.second}), Bytes(8), block);
    }
    void Count() {
        for (auto byte = m_counter.rbegin(); ++*byte == 0;)
            ++byte;
    }
    Bytes Mac(const Bytes& data) const {
        Bytes covered = Joined({m_counter, data});
        test::Pad(covered, 8);
        return test::Mac(Cipher::TripleDes, m_macKey, covered);
    }

    KestrelCard& m_card;
    Bytes m_encryptionKey;
    Bytes m_macKey;
    Bytes m_counter;
};

} // namespace

TEST(KestrelCard, AnswersTheCommandsOfItsKind) {
    const std::string number = "61230a0b0c0d4217";
    const std::string production =
        "9f7f2a" + std::string(20, '1') + number + std::string(48, '1') + "9000";
    const std::string exchanges[][2] = {
        // The card manager
        {"00ca9f7f2d", "6e00"},
        {"80ca9f7f2d", production},
        {"80cadf3000", "6d00"},
        {"00a4080c020001", "6a82"},
        {"00a400000ba0000001444d554c544f53", "6a82"},
        {"00a4040c0a" + KestrelCard::Applet(), "9000"},
        {"00ca9f7f2d", production},
        {"00cadf30", "df300476322e309000"},
        // SELECT, and what it says of sizes and conditions
        {"00a40800 02 0001", "6f10 81020008 820101 83020001 8c0303ff00 9000"},
        {"00b0000008", "01020304050607089000"},
        {"00d6000001aa", "6982"},
        {"00a40800 04 50154402", "6f10 81020005 820101 83024402 8c03031111 9000"},
        {"00b0000005", "6982"},
        {kVerify, "9000"},
        {"00b0000005", "01020304059000"},
        // ERASE BINARY
        {"000e0001 02 0003", "9000"},
        {"00b0000005", "01000004059000"},
        {"000e0004", "9000"},
        {"00b0000005", "01000004009000"},
        {"000e0003 02 0002", "6a80"},
        // PINs
        {"002000810431323335", "63c2"},
        {"00cb00ff10 a00e8301818c80df2180df2780df2880", "a0108301818c0403000000df2104020000009000"},
        // Only through the channel
        {"00a40800 04 50154403", "6f10 81020005 820101 83024403 8c03034141 9000"},
        {"00b0000005", "6982"},
        {"00db00ff05 b603830102", "6982"},
        {"0046020205 7f490282 00", "6982"},
        {"0cb00000 0a 8e080000000000000000", "6982"},
        {"00b0000000000005", "6700"},
        {"00a4040c00", "9000"},
        {"0cb00000 0a 8e080000000000000000", "6e00"},
    };
    const auto card = KestrelCard::Issued();
    for (const auto& [command, answer] : exchanges)
        EXPECT_EQ(ToHex(FromHex(answer)), Ask(*card, command)) << command;
}

TEST(KestrelCard, ProtectsCommands) {
    const auto card = KestrelCard::Issued();
    SelectApplet(*card);
    Terminal terminal(*card);
    ASSERT_EQ("9000", terminal.Authenticate());

    const Bytes pin = FromHex("31323334");
    const Bytes session = FromHex("7b03800101");
    EXPECT_EQ("63c3", terminal.Send("0c200081", FromHex("8100")));
    EXPECT_EQ("9000", terminal.Send("0c200081", terminal.Cryptogram(pin)));
    EXPECT_EQ("9000", Ask(*card, "00a4080c0450154403"));
    EXPECT_EQ("01029000", terminal.Send("0cb00000", FromHex("970102")));
    EXPECT_EQ("7b03800101a4069501088301819000", terminal.Send("0ccb00ff", Encode(0x81, session)));
    // The MAC covers more than the length that is sent.
    const Bytes data = terminal.Cryptogram(session);
    EXPECT_EQ("7b03800101a4069501088301819000",
              terminal.Send("0ccb00ff", Joined({data, FromHex("970120")}),
                            Joined({data, FromHex("97012c")})));
    EXPECT_EQ("9000", terminal.Send("0c0e0000", FromHex("8100")));
    EXPECT_EQ("00009000", terminal.Send("0cb00000", FromHex("970102")));

    card->SpoilNextAnswer();
    EXPECT_EQ("wrong MAC", terminal.Send("0cb00000", FromHex("970102")));
    EXPECT_EQ("00009000", terminal.Send("0cb00000", FromHex("970102")));
    EXPECT_EQ("bare 6982", terminal.Send("0cb00000", FromHex("970102"), FromHex("970103")));
    EXPECT_FALSE(card->HasChannel());
    EXPECT_EQ("9000", terminal.Authenticate());
    EXPECT_EQ("9000", SelectApplet(*card));
    EXPECT_FALSE(card->HasChannel());
}

TEST(KestrelCard, RefusesTerminals) {
    const auto card = KestrelCard::Issued();
    SelectApplet(*card);
    Terminal terminal(*card);
    card->RefuseAuthentication(0x6985);
    EXPECT_EQ("6985", terminal.Authenticate());
    card->RefuseAuthentication(0x9000);
    EXPECT_EQ("63c2", terminal.Authenticate(Bytes(8)));
    card->SetChipNumber(Bytes(8), false);
    EXPECT_EQ(88u, Ask(*card, "00ca9f7f2d").size());
    EXPECT_EQ("9000", terminal.Authenticate(Bytes(8)));
    card->Misbehave(test::SymmetricAuthentication::Fault::WrongMac);
    EXPECT_EQ("wrong MAC", terminal.Authenticate(Bytes(8)));
    EXPECT_EQ("6a88", Ask(*card, "002241a406 830102 950180"));
}

TEST(KestrelCard, TakesAndMakesKeyPairs) {
    const auto card = KestrelCard::Issued();
    SelectApplet(*card);
    Ask(*card, kVerify);
    Terminal terminal(*card);
    ASSERT_EQ("9000", terminal.Authenticate());
    const auto signature = [&] {
        EXPECT_EQ("9000", Ask(*card, "002241b606 800142 840102"));
        Ask(*card, "002a90a022 9020" + ToHex(Bytes(32, 0x5a)));
        return ToHex(card->Process(FromHex("002a9e9a00")));
    };
    const auto expected = [](const test::Key& key) {
        return ToHex(test::CardAlgorithm(0x42).Sign(key, Bytes(32, 0x5a))) + "9000";
    };

    const test::Key written = test::LoadKey("made-3.pem");
    const std::pair<std::uint8_t, const char*> parts[] = {{0x92, "rsa-factor1"},
                                                          {0x93, "rsa-factor2"},
                                                          {0x94, "rsa-coefficient1"},
                                                          {0x95, "rsa-exponent1"},
                                                          {0x96, "rsa-exponent2"}};
    for (const auto& [tag, name] : parts)
        EXPECT_EQ("9000", terminal.Put(Joined(
                              {FromHex("b603840102"),
                               Encode(0x7f48, Encode(tag, test::Parameter(written, name)))})));
    const Bytes publicKey = Encode(0x7f49, test::PublicKeyObjects(written));
    EXPECT_EQ("9000", terminal.Put(Joined({FromHex("b603830102"), publicKey})));
    EXPECT_EQ(expected(written), signature());

    const test::Key made = test::LoadKey("made-1.pem");
    EXPECT_EQ(ToHex(Encode(0x7f49, test::PublicKeyObjects(made))) + "9000",
              terminal.Send("0c460202", FromHex("8108 7f4905 8203010001")));
    EXPECT_EQ(expected(made), signature());

    const Bytes keys(16, 0x33);
    EXPECT_EQ("9000", terminal.Put(
                          Joined({FromHex("830101"), Encode(0xdf23, keys), Encode(0xdf24, keys)})));
    EXPECT_EQ("63c2", terminal.Authenticate());
}

TEST(KestrelCard, DigestsMessages) {
    const auto card = KestrelCard::Issued();
    SelectApplet(*card);
    Ask(*card, "002241b606 800142 840101");
    const Bytes message(130, 'a');
    const std::string block = ToHex(Bytes(64, 'a'));
    const std::string state =
        "eac1afff7e2fe3745215a1576aea3c451df0539e97f91d40f96170a75b4dc7210000000000000400";
    const Bytes digest = test::Digest(EVP_sha256(), message);
    const std::string expected =
        ToHex(test::CardAlgorithm(0x42).Sign(test::TestRsaKey(), digest)) + "9000";

    EXPECT_EQ("9000", Ask(*card, "002a908040" + block));
    EXPECT_EQ("9000", Ask(*card, "002a908040" + block));
    EXPECT_EQ("6982", Ask(*card, "002a9e9a00")) << "only this needs the PIN";
    Ask(*card, kVerify);
    for (const std::string& last : {std::string("04 80026161"), "2e 9028" + state + "80026161"}) {
        EXPECT_EQ("9000", Ask(*card, "002a90a0" + last));
        EXPECT_EQ(expected, Ask(*card, "002a9e9a00"));
    }
}

TEST(KestrelCard, DeciphersLongCryptograms) {
    const auto card = KestrelCard::Issued();
    SelectApplet(*card);
    Ask(*card, kVerify);
    Terminal terminal(*card);
    ASSERT_EQ("9000", terminal.Authenticate());
    const Bytes data = Joined({{0x81}, test::EncryptFor(test::TestRsaKey(), {1, 2, 3})});

    Ask(*card, "002241b806 80011a 840101");
    EXPECT_EQ("0102039000", ToHex(terminal.SendWhole("002a8086", data)));
    EXPECT_EQ("without MAC 0102039000", terminal.Send("0c2a8086", Encode(0x81, data)));
    EXPECT_EQ("9000", terminal.Send("0c200081", FromHex("8100")));
}

TEST(KestrelCard, CanBeCorvane) {
    const auto card = KestrelCard::Issued(KestrelCard::Model::Corvane);
    EXPECT_EQ("9000", Ask(*card, "00a400000ba0000001444d554c544f53"));
    EXPECT_EQ(ToHex(Bytes(127)) + "9000", Ask(*card, "800000007f"));
    EXPECT_EQ("9000", SelectApplet(*card));
    EXPECT_EQ("6d00", Ask(*card, "000000007f"));
    Ask(*card, "00a4080c0450154401");
    EXPECT_EQ("00019000", Ask(*card, "00b00000000002"));
}
