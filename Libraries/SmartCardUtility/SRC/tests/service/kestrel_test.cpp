// The only way to begin a digest and leave the rest to the card.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "OpenSsl.h"
#include "OpenedUnit.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "Tlv.h"
#include "VectorOf.h"

#include <openssl/core_names.h>
#include <openssl/sha.h>
#include <winscard.h>

#include <functional>
#include <string>
#include <vector>

using namespace test;

namespace {

using VC::ByteVector;

constexpr unsigned short kOk = 0x9000;
constexpr unsigned short kSignSha256 = 0x42;
constexpr unsigned short kDecrypt = 0x1A;
// SHA-256 compresses its input in blocks of 64 bytes, so a chaining value exists only at multiples
// of this length.
constexpr int kBlock = 64;

// The chaining value behind the first block, and how many bits that has.
ByteVector StateAfterBlock(const Bytes& message) {
    // The low-level context is needed because its words can be read halfway. SHA256_Final is left
    // out on purpose: it would add the padding and the length. The message must have at least
    // kBlock bytes, and after exactly that many the block is already compressed into h.
    SHA256_CTX context;
    SHA256_Init(&context);
    SHA256_Update(&context, message.data(), kBlock);
    Bytes state;
    // The words are numbers in the byte order of the host, so they are written out high byte
    // first: eight words of 4 bytes make 32.
    for (const SHA_LONG word : context.h)
        Append(state, BigEndian(word, sizeof word));
    return VectorOf(state);
}

// Verifies the PIN on m_unit before the test body runs. Most helpers are static and take the unit,
// so that a test can use them for a card in the second reader or from a child process.
class KestrelTest : public CardUnitTest {
protected:
    void SetUp() override {
        CardUnitTest::SetUp();
        // A skip in the base class only returns from its own SetUp, so without this question the
        // PIN would go to a unit that may not be open.
        if (!IsSkipped())
            EnterPin(m_unit);
    }

    static void EnterPin(CardUnit& unit) {
        SCU::ResponseApdu response;
        // The string is read as hex, so these are the four characters 1234.
        unit.Verify(KestrelCard::kPin, ByteVector("31323334"), response);
        ASSERT_EQ(response.GetSw(), kOk);
    }

    // Writes the pair to the card's empty place.
    static void Import(CardUnit& unit, const Key& key) {
        // The private key goes to the card as its five CRT numbers, one command for each, and the
        // public key follows in a last one. That makes six writes per import, which
        // WritesLongDataFromAnotherProcess counts on.
        const std::pair<CardUnit::KeyCRTElement, const char*> numbers[] = {
            {CardUnit::PrimeP, OSSL_PKEY_PARAM_RSA_FACTOR1},
            {CardUnit::PrimeQ, OSSL_PKEY_PARAM_RSA_FACTOR2},
            {CardUnit::CoefficientQInv, OSSL_PKEY_PARAM_RSA_COEFFICIENT1},
            {CardUnit::ExponentDP, OSSL_PKEY_PARAM_RSA_EXPONENT1},
            {CardUnit::ExponentDQ, OSSL_PKEY_PARAM_RSA_EXPONENT2},
        };
        SCU::ResponseApdu response;
        for (const auto& [element, name] : numbers) {
            unit.PutDataPrivateKeyDST_(KestrelCard::kEmptyKey, element,
                                       VectorOf(Parameter(key, name)), response);
            ASSERT_EQ(response.GetSw(), kOk) << name;
        }
        // The modulus gets a zero byte in front, as a signed big-endian number would have it.
        // Modulus() must still give it back without that byte, and another test writes it without
        // one, so both forms have to work.
        unit.PutDataPublicKeyDST_(KestrelCard::kEmptyKey,
                                  ByteVector("00") +=
                                  VectorOf(Parameter(key, OSSL_PKEY_PARAM_RSA_N)),
                                  VectorOf(Parameter(key, OSSL_PKEY_PARAM_RSA_E)), response);
        ASSERT_EQ(response.GetBytes(), ByteVector("9000"));
    }

    static Bytes Modulus(CardUnit& unit) {
        SCU::ResponseApdu response;
        unit.GetModulusPublicKey_(KestrelCard::kEmptyKey, response);
        // ASSERT_EQ can't be used in a function that returns a value, so after a failure the
        // caller still gets whatever data came.
        EXPECT_EQ(response.GetSw(), kOk);
        return BytesOf(response.GetData());
    }

    // Whether the card signs the message with that pair, whoever makes the digest.
    void ExpectSignatures(const Key& key) {
        // 130 bytes are two blocks of 64 and 2 more. When the first block is hashed here, 66 bytes
        // remain for the card: one whole block and a rest that needs padding.
        const Bytes message(130, 'a');
        const Bytes digest = Digest(EVP_sha256(), message);
        const std::function<void(SCU::ResponseApdu&)> hashes[] = {
            [&](auto& response) { m_unit.PSO_Hash_(VectorOf(message), response); },
            [&](auto& response) {
                // The padding of SHA-256 ends with the length of the whole message in bits, so the
                // card has to be told what went before its part: 0x200 is 512, or 64 times 8.
                m_unit.PSO_Hash_(VectorOf(Slice(message, kBlock, message.size())),
                                 StateAfterBlock(message), ByteVector("0000000000000200"),
                                 response);
            },
            [&](auto& response) { m_unit.PSO_HashExtern_(VectorOf(digest), response); },
        };
        for (const auto& hash : hashes) {
            SCU::ResponseApdu response;
            // The order matters: this chooses algorithm and key, the hash step leaves a digest in
            // the card, and the signature command, which is given no data, uses both. The template
            // is set again for each way of hashing, so no way depends on the one before.
            m_unit.MSE_SetDigitalSignatureTemplate(kSignSha256, KestrelCard::kEmptyKey, response);
            EXPECT_EQ(response.GetSw(), kOk);
            hash(response);
            EXPECT_EQ(response.GetSw(), kOk);
            m_unit.PSO_ComputeDigitalSignature_(response);
            EXPECT_EQ(response.GetSw(), kOk);
            EXPECT_TRUE(IsRsaSignature(key, EVP_sha256(), digest, BytesOf(response.GetData())));
        }
    }

    static void ExpectDeciphers(CardUnit& unit, std::uint8_t reference, const Key& key) {
        // PKCS #1 v1.5 encryption needs at least 11 bytes beside the text. A key of 1024 bits has
        // 128 bytes, so the lengths tried below are 1 and 117, the largest that fits.
        constexpr int kPadding = 11;
        for (const int level : {0, 1, 2}) {
            SCOPED_TRACE(std::to_string(reference) + " " + std::to_string(level));
            unit.SetSecurityLevel(level);
            for (const int length : {1, EVP_PKEY_get_size(key.get()) - kPadding}) {
                const Bytes text(length, 0x5A);
                SCU::ResponseApdu response;
                unit.MSE_SetConfidentialityTemplate(kDecrypt, reference, response);
                EXPECT_EQ(response.GetSw(), kOk);
                unit.PSO_Decipher(VectorOf(EncryptFor(key, text)), response);
                EXPECT_EQ(response.GetSw(), kOk);
                EXPECT_EQ(BytesOf(response.GetData()), text);
            }
        }
    }
};

} // namespace

TEST_F(KestrelTest, SignsWithWrittenAndNewKeys) {
    // Each round overwrites the same place twice, first by import and then by generation. Reading
    // the modulus back after each step shows that the signatures belong to the new pair and not to
    // one left from before.
    for (const int level : {0, 1, 2}) {
        SCOPED_TRACE(level);
        m_unit.SetSecurityLevel(level);
        const Key written = LoadKey("made-3.pem");
        Import(m_unit, written);
        EXPECT_EQ(Modulus(m_unit), Parameter(written, OSSL_PKEY_PARAM_RSA_N));
        ExpectSignatures(written);

        SCU::ResponseApdu response;
        m_unit.GeneratePublicKeyPair_(KestrelCard::kEmptyKey, ByteVector("010001"), response);
        ASSERT_EQ(response.GetSw(), kOk);
        // The pair that the card generates is known beforehand: the first round, at level 0, must
        // give made-1, the next made-2, the last made-3. The count therefore runs over the whole
        // test, and another generation added here would shift it.
        const Key made = LoadKey("made-" + std::to_string(level + 1) + ".pem");
        EXPECT_EQ(BytesOf(response.GetData()), Parameter(made, OSSL_PKEY_PARAM_RSA_N));
        EXPECT_EQ(Modulus(m_unit), Parameter(made, OSSL_PKEY_PARAM_RSA_N));
        ExpectSignatures(made);
    }
    EXPECT_EQ(Count("8082"), 1); // one channel for all of that
}

TEST_F(KestrelTest, Deciphers) {
    constexpr std::uint8_t kShortKey = 3;
    constexpr std::uint8_t kLongKey = 4; // gives more than one answer holds
    // The sizes choose the path. With 1024 bits the cryptogram has 128 bytes and fits a short
    // command. With 3072 bits it has 384, more than the 255 a short command holds, and the longest
    // text is 384 - 11 = 373 bytes, more than the 256 of a short answer.
    const std::pair<std::uint8_t, Key> keys[] = {{kShortKey, NewRsaKey(1024)},
                                                 {KestrelCard::kRsaKey, TestRsaKey()},
                                                 {kLongKey, NewRsaKey(3072)}};
    // The cards get all keys before the first use, with the PIN that SetUp has already verified as
    // the one that guards them.
    for (const auto& [reference, key] : keys)
        m_card->AddKey(reference, key, KestrelCard::kPin);
    for (const auto& [reference, key] : keys)
        ExpectDeciphers(m_unit, reference, key);
}

// The card may give up the channel at any time.
TEST_F(KestrelTest, OpensTheChannelAgainForLongCommands) {
    const Key key = LoadKey("made-3.pem");
    Import(m_unit, key);
    SCU::ResponseApdu response;
    // The class says that the command is protected, but the MAC in object 8E is eight zero bytes.
    // The card answers that by dropping the channel, and as the command goes out directly, the
    // unit doesn't notice and still believes in its old one.
    SCU::CommandApdu wrong(0x0C, 0xB0, 0, 0, ByteVector("8E08 0000000000000000"));
    m_unit.SendDirectPCSCAPDU_(wrong, response);
    EXPECT_FALSE(m_card->HasChannel());
    const auto write = [&] {
        m_unit.PutDataPublicKeyDST_(KestrelCard::kEmptyKey,
                                    VectorOf(Parameter(key, OSSL_PKEY_PARAM_RSA_N)),
                                    ByteVector("010001"), response);
        return response.GetSw();
    };
    // The first write runs into the lost channel, and its 6982 reaches the caller instead of being
    // repaired on the way. The second call then opens a new channel.
    EXPECT_EQ(write(), 0x6982);
    EXPECT_EQ(write(), kOk);
    // An answer whose MAC is wrong has no status to report, so this time the write throws. The one
    // after it must work again.
    m_card->SpoilNextAnswer();
    EXPECT_THROW(write(), VC::CardFrameworkException);
    EXPECT_EQ(write(), kOk);
    // One channel from before the wrong command, one after it and one after the spoiled answer.
    EXPECT_EQ(Count("8082"), 3);
}

TEST_F(KestrelTest, WritesLongDataFromAnotherProcess) {
    struct Way {
        KestrelCard::Model model;
        std::string start; // of the commands with the modulus
        int count;
    };
    // Both counts cover two imports, here and in the child. The usual model takes long data in
    // chained commands (bit 10 of the class), and one piece of c8 = 200 bytes belongs to each
    // import. The other takes extended lengths, which begin with 00, in all six writes of an
    // import: 2 times 6 is 12.
    const Way ways[] = {{KestrelCard::Model::Usual, "1cdb00ffc8", 2},
                        {KestrelCard::Model::Corvane, "0cdb00ff00", 12}};
    for (const auto& [model, start, count] : ways) {
        const InsertedCard inserted(KestrelCard::Issued(model), PcscService::kSecondReader);
        const Key key = LoadKey("made-3.pem");
        CardUnit unit;
        ASSERT_EQ(OpenUnit(unit, PcscService::kSecondReader), 1);
        EnterPin(unit);
        Import(unit, key);
        // The child enters no PIN, so its import works only with what this process has verified.
        // Selecting the applet again could end that, which is why the number of SELECT commands
        // must not grow until the end.
        const long selections = Count(inserted, "00a404");
        ChildProcess other([&](const auto&) {
            CardUnit own;
            OpenUnit(own, PcscService::kSecondReader);
            Import(own, key);
            // A failed check in the child is recorded only in the child, so it has to come out as
            // the exit code.
            return HasFailure() ? 1 : 0;
        });
        EXPECT_EQ(other.Join(), 0);
        EXPECT_EQ(Modulus(unit), Parameter(key, OSSL_PKEY_PARAM_RSA_N));
        EXPECT_EQ(Count(inserted, start), count);
        EXPECT_EQ(Count(inserted, "00a404"), selections);
        ExpectDeciphers(unit, KestrelCard::kEmptyKey, key);
    }
}

TEST_F(KestrelTest, KnowsCardsByTheirNumbers) {
    // A chip number of zeros tells nothing about the card, so the identifier must then be the
    // serial number. Otherwise it is the chip number, whether or not the card sends that with its
    // tag.
    const std::string blank(16, '0');
    const std::string serial = "0102030405060708";
    const std::string chip = "61230a0b0c0d4217";
    const struct {
        std::string number;
        bool hasTag;
        std::string identifier;
    } cases[] = {{chip, true, chip}, {chip, false, chip}, {blank, true, serial}};
    for (const auto& [number, hasTag, identifier] : cases) {
        const auto card = KestrelCard::Issued();
        card->SetChipNumber(FromHex(number), hasTag);
        const InsertedCard inserted(card, PcscService::kSecondReader);
        CardUnit unit;
        ASSERT_EQ(OpenUnit(unit, PcscService::kSecondReader), 1);
        EXPECT_EQ(ToHex(BytesOf(unit.GetCardSerialNumber())), serial);
        EXPECT_EQ(ToHex(BytesOf(unit.GetChipSerialNumber())), number);
        EXPECT_EQ(ToHex(BytesOf(unit.GetCardIdentifier_())), identifier);
        unit.Authenticate();
        EXPECT_TRUE(unit.IsAuthenticate());
    }
}

TEST_F(KestrelTest, TakesNamesFromTheSettings) {
    const std::string types = "SCU/SCUKestrelV2/SupportedSmartCards";
    SCU::PCSCWrapper::PCSCStatus status;
    // The mask has 26 digits for 13 bytes, with each bit set, so the whole ATR has to match. The
    // name ties the files together: the list of supported cards refers to this entry by it, and
    // the directory with the card's own settings bears it too.
    WriteFile(m_installation / "atr.cnf", std::string("Card: Kestrel V2\nATR: ") +
                                              KestrelCard::kAtr +
                                              "\nATRMASK: " + std::string(26, 'F') + "\n");
    WriteFile(m_installation / types + "/conf", "Card: Other\nCard: Kestrel V2\n");
    CardUnit::LocateCards_(PcscService::kReader, status);
    EXPECT_NE(status.dwState & SCARD_STATE_ATRMATCH, 0u);

    SCU::ResponseApdu response;
    WriteFile(m_installation / types + "/Kestrel V2/conf",
              "CardManagerAID: " + KestrelCard::CardManager() + "\n");
    m_inserted.ClearLog();
    m_unit.SelectCardManager_(response);
    EXPECT_EQ(response.GetSw(), kOk);
    EXPECT_EQ(Count("00a4040008" + KestrelCard::CardManager()), 1);

    SCU::AID applet;
    m_unit.SelectSupportedApplet_(applet);
    EXPECT_EQ(applet.ToString(), m_unit.GetAID_().ToString());
    // The version comes with its closing zero byte, so the expected string has five characters and
    // not four.
    EXPECT_EQ(m_unit.GetAppletVersion_(), std::string("v2.0") + '\0');
}

// Commands in pieces go past the filters that recover from it.
TEST_F(KestrelTest, SendsLongCommandsToACardThatWasReset) {
    // Without protection this would fit one short command: 240 bytes become 243 with tag 95, 246
    // with tag A4 and 251 with the five in front. Encryption pads them to 256, and with the MAC
    // they need more than one.
    Bytes data = FromHex("7b03800101");
    Append(data, Encode(0xa4, Encode(0x95, Bytes(240))));
    SCU::PCSCWrapperMicrosoft other;
    other.AttachByReader(PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1);
    for (const int level : {0, 1, 2}) {
        SCOPED_TRACE(level);
        m_unit.SetSecurityLevel(level);
        SCU::ResponseApdu response;
        // An exchange before the reset makes sure that the unit has a working connection to lose.
        // The reset comes through a second shared connection, so the unit learns of it only from
        // its next command.
        m_unit.GetDataBer_(0, VectorOf(FromHex("7b03800101")), response);
        EXPECT_EQ(response.GetSw(), kOk);
        m_inserted.ClearLog();
        other.WarmReset();
        m_unit.PutData(0, VectorOf(data), response);
        EXPECT_EQ(response.GetSw(), kOk);
    }
}

// A wrong card would count that somebody can't authenticate himself.
TEST_F(KestrelTest, OpensNoChannelBeforeItKnowsTheCard) {
    CardUnit unit;
    // The level asks for encryption before there is a card, so opening the unit would already have
    // a reason to authenticate. The count below shows that it waits until it is told to.
    unit.SetSecurityLevel(2);
    // Held by pointer so that the card can leave the reader in the middle of the test and make
    // room for the other one.
    auto inserted =
        std::make_unique<InsertedCard>(KestrelCard::Issued(), PcscService::kSecondReader);
    ASSERT_EQ(OpenUnit(unit, PcscService::kSecondReader), 1);
    EXPECT_EQ(Count(*inserted, "8082"), 0);
    unit.Authenticate();

    inserted.reset();
    const auto other = KestrelCard::Issued();
    other->SetChipNumber(FromHex("6123010203044217"));
    const InsertedCard otherInserted(other, PcscService::kSecondReader);
    SCU::ResponseApdu response;
    EXPECT_THROW(unit.GetDataBer_(0, ByteVector("7b03800101"), response), SCU::PCSCException);
    EXPECT_EQ(Count(otherInserted, "8082"), 0);
}
