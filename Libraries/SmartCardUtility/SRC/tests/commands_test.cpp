#include "SmartCardUtility/SRC/CardUnit/BCS_Iso7816.h"

#include "SmartCardUtility/SRC/CardUnit/SmartCardCommFilter.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <gtest/gtest.h>

#include <functional>
#include <memory>
#include <string>
#include <vector>

using SCU::BCS_Iso7816;
using SCU::ResponseApdu;
using VC::ByteVector;

namespace {

// Takes the place of the card.
class Recorder : public SCU::SmartCardCommFilter {
public:
    Recorder() : SmartCardCommFilter(nullptr) {}

    void LockCardAccess() override { ++locks; }
    void UnlockCardAccess() override { --locks; }

    int locks = 0;
    int unlocked = 0; // commands that others may come between
    std::vector<std::string> commands;
    std::vector<ResponseApdu> answers; // then only successes

protected:
    void SendCommandAPDUFilterMode(SCU::CommandApdu& command, ResponseApdu& response) override {
        const std::size_t i = commands.size();
        unlocked += locks == 0 ? 1 : 0;
        commands.push_back(command.ToString());
        response = i < answers.size() ? answers[i] : ResponseApdu({}, 0x9000);
    }
};

class CommandsTest : public testing::Test {
protected:
    CommandsTest() { m_commands.SetSmartCardComm(std::unique_ptr<Recorder>(m_card)); }

    Recorder* const m_card = new Recorder;
    BCS_Iso7816 m_commands;
    ResponseApdu m_response;
};

const ByteVector kNone;
const ByteVector kData("A1A2");

} // namespace

TEST_F(CommandsTest, HaveTheirBytes) {
    using B = BCS_Iso7816;
    using R = ResponseApdu;
    constexpr auto kShort = [](int number) { return static_cast<unsigned short>(number); };
    constexpr auto kByte = [](int number) { return static_cast<unsigned char>(number); };
    const struct {
        std::function<void(B&, R&)> send;
        const char* command;
    } cases[] = {
        {[&](B& b, R& r) { b.ReadBinary_(0x1234, 0x10, r); }, "00 B0 12 34 10 "},
        {[&](B& b, R& r) { b.ReadBinary_(0, 0, r); }, "00 B0 00 00 00 "},
        {[&](B& b, R& r) { b.ReadBinary_(kByte(2), kByte(3), 256, r); }, "00 B0 82 03 00 "},
        {[&](B& b, R& r) { b.UpdateBinary_(0x1234, kData, r); }, "00 D6 12 34 02 A1 A2 "},
        {[&](B& b, R& r) { b.UpdateBinary_(2, 3, kData, r); }, "00 D6 82 03 02 A1 A2 "},
        {[&](B& b, R& r) { b.EraseBinary_(0x10, 0x20, r); }, "00 0E 00 10 02 00 30 "},
        {[&](B& b, R& r) { b.EraseBinary_(0x10, 0, r); }, "00 0E 00 10 "},
        {[&](B& b, R& r) { b.EraseBinary_(2, 0x10, 0x20, r); }, "00 0E 82 10 02 00 30 "},
        {[&](B& b, R& r) { b.ReadRecord_(kShort(0x14), kShort(3), 8, r); }, "00 B2 03 14 08 "},
        {[&](B& b, R& r) { b.ReadRecord_(kShort(3), kByte(2), 0, r); }, "00 B2 03 14 00 "},
        {[&](B& b, R& r) { b.WriteRecord_(0x14, 3, kData, r); }, "00 D2 03 14 02 A1 A2 "},
        {[&](B& b, R& r) { b.AppendRecord_(0x10, kData, r); }, "00 E2 00 10 02 A1 A2 "},
        {[&](B& b, R& r) { b.UpdateRecord_(0x14, 3, kData, r); }, "00 DC 03 14 02 A1 A2 "},
        {[&](B& b, R& r) { b.GetData_(0xDF30, 8, r); }, "00 CA DF 30 "},
        {[&](B& b, R& r) { b.PutData_(0xDF30, kData, r); }, "00 DA DF 30 02 A1 A2 "},
        {[&](B& b, R& r) { b.SelectMF_(r); }, "00 A4 00 0C 02 3F 00 "},
        {[&](B& b, R& r) { b.SelectFileByPathFromRoot_(kData, r); }, "00 A4 08 0C 02 A1 A2 "},
        {[&](B& b, R& r) { b.SelectFileByPathFromRootReplyFCI_(kData, r); },
         "00 A4 08 00 02 A1 A2 "},
        {[&](B& b, R& r) { b.SelectDFByName_("AB", r); }, "00 A4 04 0C 02 41 42 "},
        {[&](B& b, R& r) { b.Verify_(0x81, kData, r); }, "00 20 00 81 02 A1 A2 "},
        {[&](B& b, R& r) { b.Verify_(0x81, kNone, r); }, "00 20 00 81 00 "},
        {[&](B& b, R& r) { b.VerifyDO_(0x81, kData, r); }, "00 21 00 81 02 A1 A2 "},
        {[&](B& b, R& r) { b.VerifyDO_(0x81, kNone, r); }, "00 21 00 81 00 "},
        {[&](B& b, R& r) { b.ChangeReferenceData_(0x81, kData, ByteVector("B1"), r); },
         "00 24 00 81 03 A1 A2 B1 "},
        {[&](B& b, R& r) { b.ResetRetryCounter_(0x81, kData, r); }, "00 2C 01 81 02 A1 A2 "},
        {[&](B& b, R& r) {
             b.ResetRetryCounter_(B::CodeAndNewValue, 0x81, kData, ByteVector("B1"), r);
         },
         "00 2C 00 81 03 A1 A2 B1 "},
        {[&](B& b, R& r) { b.InternalAuthenticate_(5, kData, 8, r); }, "00 88 00 05 02 A1 A2 08 "},
        {[&](B& b, R& r) { b.ExternalAuthenticate_(0x81, kData, r); }, "00 82 00 00 03 81 A1 A2 "},
        {[&](B& b, R& r) { b.MutualAuthenticate_(kData, r); }, "80 82 00 00 02 A1 A2 02 "},
        {[&](B& b, R& r) { b.GetChallenge_(8, r); }, "80 84 00 00 08 "},
        {[&](B& b, R& r) { b.GetResponse_(0x10, r); }, "00 C0 00 00 10 "},
        {[&](B& b, R& r) { b.ManageChannel_(B::CloseChannel, 2, r); }, "00 70 80 02 "},
        {[&](B& b, R& r) { b.MSE_Restore_(3, r); }, "00 22 73 03 "},
        {[&](B& b, R& r) { b.MSE_SetDigitalSignatureTemplate_(0x112, 5, r); },
         "00 22 41 B6 06 80 01 12 84 01 05 "},
        {[&](B& b, R& r) { b.MSE_SetConfidentialityTemplate_(0x12, 5, r); },
         "00 22 41 B8 06 80 01 12 84 01 05 "},
        {[&](B& b, R& r) { b.MSE_SetSymKeyAuthenticationTemplate_(5, r); },
         "00 22 41 A4 06 83 01 05 95 01 80 "},
        {[&](B& b, R& r) {
             b.PerformSecurityOperation_(B::DigitalSignature, B::DigitalSignatureInput, kData, 0,
                                         r);
         },
         "00 2A 9E 9A 02 A1 A2 00 "},
        {[&](B& b, R& r) { b.CreateFile_(kData, r); }, "00 E0 00 00 02 A1 A2 "},
        {[&](B& b, R& r) {
             b.DeactivateFile_(SCU::SelectByPathFromMF, SCU::ReturnNothing, kData, r);
         },
         "00 04 08 0C 02 A1 A2 "},
        {[&](B& b, R& r) {
             b.ActivateFile_(SCU::SelectByPathFromMF, SCU::ReturnNothing, kData, r);
         },
         "00 44 08 0C 02 A1 A2 "},
    };
    for (const auto& c : cases) {
        m_card->commands.clear();
        c.send(m_commands, m_response);
        EXPECT_EQ(m_card->commands, std::vector<std::string>{c.command});
        EXPECT_EQ(m_response.GetSw(), 0x9000);
    }
}

TEST_F(CommandsTest, NameTheirLogicalChannel) {
    m_commands.SetLogicalChannel(2);
    EXPECT_THROW(m_commands.SetLogicalChannel(4), VC::CardServiceException);
    EXPECT_THROW(m_commands.SetLogicalChannel(-1), VC::CardServiceException);
    EXPECT_EQ(m_commands.GetLogicalChannel(), 2);
    m_commands.GetResponse_(0x10, m_response);
    m_commands.GetChallenge_(8, m_response);
    m_commands.MutualAuthenticate_(kData, m_response);
    EXPECT_EQ(m_card->commands, (std::vector<std::string>{"02 C0 00 00 10 ", "82 84 00 00 08 ",
                                                          "80 82 00 00 02 A1 A2 02 "}));
}

TEST_F(CommandsTest, ReadAndUpdateInPieces) {
    const auto piece = [](unsigned char byte, int size) { return ByteVector(byte, size); };
    m_card->answers = {ResponseApdu(piece(1, 238), 0x9000), ResponseApdu(piece(2, 238), 0x9000),
                       ResponseApdu(piece(3, 24), 0x9000)};
    m_commands.ReadBinary_(0, 500, m_response);
    EXPECT_EQ(m_card->commands,
              (std::vector<std::string>{"00 B0 00 00 EE ", "00 B0 00 EE EE ", "00 B0 01 DC 18 "}));
    EXPECT_EQ(m_response.GetData(), (piece(1, 238) += piece(2, 238)) += piece(3, 24));
    EXPECT_EQ(m_response.GetSw(), 0x9000);

    m_card->commands.clear();
    m_card->answers[1] = ResponseApdu({}, 0x6B00);
    m_commands.ReadBinary_(0, 500, m_response);
    EXPECT_EQ(m_response.GetBytes(), piece(1, 238) += ByteVector("6B00"));
    EXPECT_EQ(m_card->commands.size(), 2U);

    m_card->commands.clear();
    m_card->answers = {ResponseApdu(piece(1, 100), 0x9000), ResponseApdu(piece(2, 200), 0x9000)};
    m_commands.ReadBinary_(0, 300, m_response);
    EXPECT_EQ(m_response.GetData(), piece(1, 100) += piece(2, 200));
    EXPECT_EQ(m_card->commands.back(), "00 B0 00 64 C8 ") << "where the short answer ended";

    m_card->commands.clear();
    m_card->answers = {ResponseApdu({}, 0x9000), ResponseApdu({}, 0x6581)};
    m_commands.UpdateBinary_(0x100, piece(1, 500), m_response);
    EXPECT_EQ(m_response.GetSw(), 0x6581);
    ASSERT_EQ(m_card->commands.size(), 2U);
    EXPECT_EQ(m_card->commands[0].substr(0, 18), "00 D6 01 00 EE 01 ");
    EXPECT_EQ(m_card->commands[1].substr(0, 18), "00 D6 01 EE EE 01 ");

    m_card->commands.clear();
    m_card->answers.clear();
    m_commands.UpdateBinary_(0x100, piece(1, 239), m_response);
    ASSERT_EQ(m_card->commands.size(), 2U);
    EXPECT_EQ(m_card->commands[1], "00 D6 01 EE 01 01 ");
    EXPECT_EQ(m_card->unlocked, 0);
    EXPECT_EQ(m_card->locks, 0);
}

TEST_F(CommandsTest, SendNothingThatCannotBeMeant) {
    using B = BCS_Iso7816;
    using R = ResponseApdu;
    const ByteVector tooLong(0xAA, 256);
    const ByteVector twoPieces(0xAA, 239);
    const std::function<void(B&, R&)> refused[] = {
        [&](B& b, R& r) { b.PutData_(0xDF30, tooLong, r); },
        [&](B& b, R& r) { b.ReadBinary_(0x8000, 1, r); },
        [&](B& b, R& r) { b.UpdateBinary_(0x7FFF, twoPieces, r); },
        [&](B& b, R& r) { b.EraseBinary_(0x8000, 1, r); },
    };
    for (const auto& send : refused)
        EXPECT_THROW(send(m_commands, m_response), VC::CardServiceException);

    const std::function<void(B&, R&)> notImplemented[] = {
        [&](B& b, R& r) { b.WriteBinary_(0, kData, r); },
        [&](B& b, R& r) { b.GeneratePublicKeyPair_(1, kData, r); },
        [&](B& b, R& r) { b.DeleteFile_(1, r); },
        [&](B& b, R& r) { b.TerminateDF_(r); },
        [&](B& b, R& r) { b.TerminateEF_(r); },
        [&](B& b, R& r) { b.TerminateCardUsage_(r); },
        [&](B& b, R&) { b.SearchBinary_(); },
        [&](B& b, R&) { b.SearchRecord_(); },
    };
    for (const auto& send : notImplemented)
        EXPECT_THROW(send(m_commands, m_response), SCU::NotImplementedException);

    m_commands.UpdateBinary_(0, kNone, m_response);
    EXPECT_EQ(m_card->commands, std::vector<std::string>());
    EXPECT_EQ(m_response.GetLength(), 0);

    BCS_Iso7816 withoutChain;
    EXPECT_THROW(withoutChain.SelectMF_(m_response), VC::CardServiceException);
    EXPECT_THROW(withoutChain.GetPCSCSmartCardComm(), VC::CardServiceException);
}
