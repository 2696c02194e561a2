#include "CoreLib/CardFrameworkException.h"
#include "FileCard.h"
#include "PcscService.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoft.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Values/Apdu.h"
#include "TestLog.h"

#include <filesystem>

using test::Bytes;

namespace {

const std::string kPin = "kqzw#j";
const std::string kNewPin = "VXNQ~p";
const std::string kUnblockingCode = "gWfY%uHJ";
const std::string kPlaintext = "Zj;tR!bQ&mK?xD_v";

// Deciphers everything to the plaintext, which it hands out in two answers.
class DecipheringCard : public test::FileCard {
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

    const test::PcscService m_service; // before the log: it changes the shared memory
};

} // namespace

TEST_F(SecretsTest, NoLogFileShowsThem) {
    test::WriteFile(m_log->Root() / "SCU/conf",
                    "LogFile: " + m_log->Root() / "own" + "\nLogLevel: VERBOSE\nLogByPid: true\n");
    SCU::Logger::GetLogger().Init();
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
        access.Transmit(SCU::CommandApdu(0, instruction, p1, p2, bytes, le).GetBytes(), response,
                        258);
        return SCU::ResponseApdu(response);
    };
    EXPECT_EQ(send(0x20, 0, 1, kPin).GetSw(), 0x9000);
    EXPECT_EQ(send(0x20, 0, 1, kNewPin).GetSw(), 0x63C2);
    EXPECT_EQ(send(0x24, 0, 1, kPin + kNewPin).GetSw(), 0x9000);
    EXPECT_EQ(send(0x2C, 0, 1, kUnblockingCode + kPin).GetSw(), 0x9000);
    EXPECT_EQ(send(0x2A, 0x80, 0x86, "cryptogram", 0).GetSw(), 0x6108);
    EXPECT_EQ(send(0xC0, 0, 0, "", 8).GetDataLength(), 8);
    inserted.Pull();
    EXPECT_THROW(send(0x20, 0, 1, kPin), VC::CardFrameworkException);

    int filesWithCommands = 0;
    for (const auto& file : std::filesystem::recursive_directory_iterator(m_log->Root().Path())) {
        if (!file.is_regular_file())
            continue;
        const std::string text = test::ReadFile(file.path());
        filesWithCommands += test::Shows(text, "cryptogram");
        for (const std::string& secret : {kPin, kNewPin, kUnblockingCode, kPlaintext})
            EXPECT_FALSE(test::Shows(text, secret)) << file.path() << ": " << secret;
    }
    EXPECT_EQ(filesWithCommands, 2);
}
