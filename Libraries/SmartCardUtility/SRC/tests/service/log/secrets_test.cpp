/*
 * Sends PINs, keys and a plaintext to test cards while the library logs as much as it can, then
 * searches the log files for them. The fixture writes the settings and starts the logger anew, the
 * tests make their traffic, and CheckFiles() reads what came of it. It also looks for a text that
 * may be logged, since an empty log would otherwise pass. The last test wants the opposite: a
 * message that has to appear when a key is held back.
 */
#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "FileCard.h"
#include "OpenSsl.h"
#include "PcscService.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Values/Apdu.h"
#include "SmartCardUtility/SRC/tests/service/OpenedUnit.h"
#include "TestLog.h"
#include "VectorOf.h"

#include <filesystem>
#include <memory>
#include <string>
#include <utility>
#include <vector>

using test::Bytes;

namespace {

// These have to be strings that can't turn up in a log by chance, such as in a path or a date, or
// the search would find them where nothing leaked.
const std::string kPin = "kqzw#j";
const std::string kNewPin = "VXNQ~p";
const std::string kUnblockingCode = "gWfY%uHJ";
const std::string kPlaintext = "Zj;tR!bQ&mK?xD_v";

// Deciphers everything to the plaintext, which it hands out in two answers.
class DecipheringCard : public test::FileCard {
    // 6108 means that eight more bytes are waiting. The first half has to be thrown together with
    // that status, and GET RESPONSE (c0) fetches the second, so the log is tested with a plaintext
    // that never passes in one piece.
    Bytes Execute(const Command& command) override {
        const auto half = kPlaintext.begin() + 8;
        if (command.ins == 0x2a)
            throw Failure{0x6108, {kPlaintext.begin(), half}};
        return command.ins == 0xc0 ? Bytes(half, kPlaintext.end()) : FileCard::Execute(command);
    }
};

class SecretsTest : public test::LogTest {
protected:
    SecretsTest() : LogTest("SCU") {}

    void SetUp() override {
        LogTest::SetUp();
        // Without a log there is nowhere to put the settings, and the test has nothing to examine.
        if (m_log == nullptr)
            return;
        // The settings must be written before Init(), or the logger would start without the file
        // named here and the count in CheckFiles() would be one short.
        test::WriteFile(m_log->Root() / "SCU/conf", "LogFile: " + m_log->Root() / "own" +
                                                        "\nLogLevel: VERBOSE\nLogByPid: true\n");
        SCU::Logger::GetLogger().Init();
    }

    // The shared log and the library's own have the text, and no file has a secret.
    void CheckFiles(const std::string& text, const std::vector<std::string>& secrets) const {
        int filesWithText = 0;
        for (const auto& file :
             std::filesystem::recursive_directory_iterator(m_log->Root().Path())) {
            if (!file.is_regular_file())
                continue;
            const std::string content = test::ReadFile(file.path());
            filesWithText += test::Shows(content, text);
            for (const std::string& secret : secrets)
                EXPECT_FALSE(test::Shows(content, secret, 6)) << file.path() << ": " << secret;
        }
        EXPECT_EQ(filesWithText, 2);
    }

    // As a member it is built with the fixture, ahead of SetUp(), which brings about that order.
    const test::PcscService m_service; // before the log: it changes the shared memory
};

} // namespace

TEST_F(SecretsTest, NoLogFileShowsThem) {
    const auto card = std::make_shared<DecipheringCard>();
    card->SetPin(1, kPin, kUnblockingCode);
    test::InsertedCard inserted(card);
    SCU::PCSCWrapperMicrosoft access;
    access.AttachByReader(test::PcscService::kReader, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T1);

    const auto send = [&](unsigned char instruction, unsigned char p1, unsigned char p2,
                          const std::string& data, int le = SCU::CommandApdu::kNoLe) {
        VC::ByteVector response;
        const VC::ByteVector bytes(reinterpret_cast<const unsigned char*>(data.data()),
                                   static_cast<long>(data.size()));
        // 258 is the longest short answer: 256 bytes of data and two of status.
        access.Transmit(SCU::CommandApdu(0, instruction, p1, p2, bytes, le).GetBytes(), response,
                        258);
        return SCU::ResponseApdu(response);
    };
    EXPECT_EQ(send(0x20, 0, 1, kPin).GetSw(), 0x9000);
    // A PIN that is refused must stay out of the log too. 63C2 says that two tries are left. The
    // change that follows still works, as it brings the right PIN along, and the unblocking then
    // restores kPin.
    EXPECT_EQ(send(0x20, 0, 1, kNewPin).GetSw(), 0x63C2);
    EXPECT_EQ(send(0x24, 0, 1, kPin + kNewPin).GetSw(), 0x9000);
    EXPECT_EQ(send(0x2C, 0, 1, kUnblockingCode + kPin).GetSw(), 0x9000);
    EXPECT_EQ(send(0x2A, 0x80, 0x86, "cryptogram", 0).GetSw(), 0x6108);
    EXPECT_EQ(send(0xC0, 0, 0, "", 8).GetDataLength(), 8);
    inserted.Pull();
    // With the card gone the command fails, and what is logged about the failure must not quote
    // its data either.
    EXPECT_THROW(send(0x20, 0, 1, kPin), VC::CardFrameworkException);

    CheckFiles("cryptogram", {kPin, kNewPin, kUnblockingCode, kPlaintext});
}

TEST_F(SecretsTest, NorDoThoseOfACardUnit) {
    if (!test::CanSignStores())
        GTEST_SKIP() << "this build trusts only key stores of a deployment";
    using test::KestrelCard;
    const test::KestrelInstallation installation;
    const auto card = KestrelCard::Issued();
    card->SetPin(KestrelCard::kPin, kPin, kUnblockingCode);
    const test::InsertedCard inserted(card);
    test::CardUnit unit;
    ASSERT_EQ(test::OpenUnit(unit), 1);

    const auto bytes = [](const std::string& text) { return VC::AsByteVector(text); };
    const auto text = [](const VC::ByteVector& value) { return VC::AsString(value); };
    const VC::ByteVector cryptogram = test::VectorOf(
        test::EncryptFor(test::TestRsaKey(), {kPlaintext.begin(), kPlaintext.end()}));
    // Level 0 leaves the protection to the commands that insist on it, level 2 encrypts. Each
    // round changes the PIN and resets it to kPin, so the next one can begin with the same value.
    for (const int level : {0, 2}) {
        SCOPED_TRACE(level);
        unit.SetSecurityLevel(level);
        SCU::ResponseApdu response;
        unit.Verify(KestrelCard::kPin, bytes(kPin), response);
        EXPECT_EQ(response.GetSw(), 0x9000);
        unit.ChangeReferenceData(KestrelCard::kPin, bytes(kPin), bytes(kNewPin), response);
        EXPECT_EQ(response.GetSw(), 0x9000);
        unit.ResetRetryCounter(SCU::Iso7816_8::CodeAndNewValue, KestrelCard::kPin,
                               bytes(kUnblockingCode), bytes(kPin), response);
        EXPECT_EQ(response.GetSw(), 0x9000);
        // A command that the caller has put together goes another way through the library than
        // Verify(), and its PIN has to be hidden there as well.
        SCU::CommandApdu verify(0, 0x20, 0, KestrelCard::kPin, bytes(kPin));
        unit.SendCommandAPDU(verify, response);
        EXPECT_EQ(response.GetSw(), 0x9000);
        unit.MSE_SetConfidentialityTemplate(0x1A, KestrelCard::kRsaKey, response);
        unit.PSO_Decipher(cryptogram, response);
        EXPECT_EQ(text(response.GetData()), kPlaintext);
    }
    VC::ByteVector keyEnc;
    VC::ByteVector keyMac;
    unit.GetSecureMessageKeys(keyEnc, keyMac);
    // Two keys of 16 bytes. Were they empty, the search for them would prove nothing.
    EXPECT_EQ(keyEnc.size() + keyMac.size(), 32);
    const std::string newKey = "u/8R^w,Lq$2T=x;G";
    SCU::ResponseApdu response;
    unit.PutDataSecretKey_(1, bytes(newKey), bytes(newKey), response);
    EXPECT_EQ(response.GetSw(), 0x9000);

    const test::Bytes masterKey = test::FromHex(KestrelCard::kMasterKey);
    // The cryptogram may be logged, so it serves as the text that both logs must show.
    CheckFiles(text(cryptogram),
               {kPin, kNewPin, kUnblockingCode, kPlaintext, newKey, text(keyEnc), text(keyMac),
                text(unit.GetSessionKeyEnc_()), text(unit.GetSessionKeyMac_()),
                std::string(masterKey.begin(), masterKey.end())});
}

// What helps an administrator whose machines have a wrong one.
TEST_F(SecretsTest, ButTheLogTellsWhenAKeyIsNotSent) {
    if (!test::CanSignStores())
        GTEST_SKIP() << "this build trusts only key stores of a deployment";
    const test::KestrelInstallation installation;
    const auto card = test::KestrelCard::Issued();
    // The card now has another key than the installation, so the first authentication is refused.
    card->SetMasterKey(Bytes(16, 0x77));
    const test::InsertedCard inserted(card);
    test::CardUnit unit;
    ASSERT_EQ(test::OpenUnit(unit), 1);
    EXPECT_THROW(unit.Authenticate(), VC::CardFrameworkException);
    std::size_t end = 0;
    const auto tells = [&] {
        // Looks only at what was logged since the last call: exchange() hands back the old end for
        // substr() and stores the new one. An advice found once therefore can't satisfy a later
        // check.
        const std::string log = m_log->Text().substr(std::exchange(end, m_log->Text().size()));
        return log.find(VC::kRefusedKeyAdvice) != log.npos;
    };
    // At first the key was really sent, so there is nothing to explain yet. The second call holds
    // it back, and that is when the advice must come.
    EXPECT_FALSE(tells());
    EXPECT_THROW(unit.Authenticate(), VC::CardFrameworkException);
    EXPECT_TRUE(tells());
    unit.SetSecurityLevel(1);
    SCU::ResponseApdu response;
    // This needs the channel for its MAC. It doesn't throw, so the log is where somebody can learn
    // why nothing was sent.
    unit.Verify(test::KestrelCard::kPin, VC::ByteVector(), response);
    EXPECT_TRUE(tells());
}
