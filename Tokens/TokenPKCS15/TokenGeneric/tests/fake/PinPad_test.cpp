#include "TokenPKCS15/TokenGeneric/Classes/PinPad.h"

#include "FakePinPad.h"
#include "OwnMachine.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"

namespace {

using namespace test;

using Version = PinPad::Version;

constexpr DWORD kVendorFirmware = kWriteMemory; // the same code, with another question
constexpr unsigned long kKeyboardVerify = 0x312028;

class ConnectedCard : public CardObject {
public:
    ConnectedCard() {
        GetPCSCSmartCardComm().GetPCSCWrapper().AttachByHandle(7, 0, SCARD_SHARE_SHARED,
                                                               SCARD_PROTOCOL_T1, false, true);
    }
};

class TokenPinPad : public FakePinPad {
protected:
    void SetAnswers(const std::string& features, const std::string& model,
                    const std::string& firmware) {
        SetReader(features, Hex(model));
        m_answers[kVendorFirmware] = Hex(firmware);
        m_answers[0x0A] = "";
    }

    const OwnMachine m_machine;
    const TempDir m_settings;
    const ScopedEnv m_path{"VC_SYSTEM_PATH", m_settings.Path()};
    ConnectedCard m_card;
    PinPad m_pinPad;
};

TEST_F(TokenPinPad, KnowsTheKindsOfReaders) {
    const std::string kNoPinPad = "0c040000000c";
    const struct {
        std::string features;
        const char* model;
        const char* firmware;
        bool isThere;
        Version version;
        int bufferLength;
        unsigned long verify;
    } cases[] = {
        {kDirect, "VexTwRC2-V2.00-GL08", "", true, Version::ShortPins, 16, 6},
        {kDirect, "VexTwRC2-V2.00-GL09", "", true, Version::LongPins, 32, 6},
        {kDirect, "VexTwRC2-V2.00-GL", "", true, Version::ShortPins, 16, 6},
        {kDirect, "VexTwRC2-V2.00-G", "", true, Version::Unknown, -1, 6},
        {kDirect, "VexTwRC2-V2.10-GL", "", true, Version::LongPins, 32, 6},
        {kDirect, "VexTwTP2-V2.10-GL", "", true, Version::LongPins, 32, 6},
        {kDirect, "VexKB12-V", "", true, Version::LongPins, -1, 6},
        {kDirect, "", "", true, Version::Unknown, -1, 6},
        {kModify, "", "", true, Version::Unknown, -1, 0},
        {"010400000001020400000002", "", "", true, Version::Unknown, -1, 0},
        {"030400000003040400000004", "", "", true, Version::Unknown, -1, 0},
        // Half of what is needed.
        {"010400000001", "", "", false, Version::Unknown, -1, 0},
        {"010400000001040400000004", "", "", false, Version::Unknown, -1, 0},
        {kNoPinPad, "VexTwRC2-V2.00-GL08", "VexTwRC2-V2.00-GL08", false, Version::Unknown, -1, 0},
        {"010400000001", "", "VexKB12-V1", true, Version::Keyboard, -1, kKeyboardVerify},
        {"", "", "VexKB12-V", true, Version::Keyboard, -1, kKeyboardVerify},
        {"", "", "VexKB12-", false, Version::Unknown, -1, 0},
        // Broken lists: what is whole counts.
        {"06", "", "", false, Version::Unknown, -1, 0},
        {"0604000000", "", "", false, Version::Unknown, -1, 0},
        {"0603000006", "", "", false, Version::Unknown, -1, 0},
        {"0600" + kModify + "06ff00000006", "", "", true, Version::Unknown, -1, 0},
        {"0c050000000c00" + kVerify, "", "", true, Version::Unknown, -1, 6},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.features + " " + c.model + " " + c.firmware);
        SetAnswers(c.features, c.model, c.firmware);
        PinPad pinPad;
        EXPECT_EQ(pinPad.IsThere(&m_card), c.isThere);
        EXPECT_EQ(pinPad.GetVersion(), c.version);
        EXPECT_EQ(pinPad.BufferLength(), c.bufferLength);
        EXPECT_EQ(pinPad.GetFeatures().verifyDirect, c.isThere ? c.verify : 0);
    }
}

TEST_F(TokenPinPad, AsksOnceAndRefusesLongPinsAtEveryCall) {
    WriteFile(m_settings / "p11mux/conf", "Timeout1: 300\n");
    SetAnswers(kDirect + "0a040000000a", "VexTwRC2-V2.00-GL01", "");
    EXPECT_FALSE(m_pinPad.IsThere(nullptr));
    for (int call = 0; call < 3; ++call) {
        EXPECT_TRUE(m_pinPad.IsThere(&m_card));
        EXPECT_TRUE(m_pinPad.Takes(16));
        EXPECT_FALSE(m_pinPad.Takes(17));
    }
    EXPECT_EQ(m_sent, (std::vector<std::string>{"", Zeros(8), "84010700"}));
    EXPECT_EQ(m_pinPad.Timeouts(), (SCU::PinPadTimeouts{300 - 256, 0}));
}

TEST_F(TokenPinPad, AsksAgainOnlyAfterALostConnection) {
    SetAnswers(kDirect, "", "");
    m_failures = 2;
    m_status = SCARD_E_READER_UNAVAILABLE;
    EXPECT_FALSE(m_pinPad.IsThere(&m_card));
    m_status = 0;
    EXPECT_TRUE(m_pinPad.IsThere(&m_card));

    PinPad without;
    m_failures = 2;
    EXPECT_FALSE(without.IsThere(&m_card));
    m_sent.clear();
    EXPECT_FALSE(without.IsThere(&m_card));
    EXPECT_TRUE(m_sent.empty());
}

TEST_F(TokenPinPad, GivesTheReaderItsTexts) {
    using Action = PinPad::Action;
    const struct {
        Action action;
        const char* first[3];
    } cases[] = {
        {Action::VerifyUser, {"Enter User PIN", "New User PIN", "Confirm User PIN"}},
        {Action::VerifySo, {"Enter SO PIN", "New SO PIN", "Confirm SO PIN"}},
        {Action::ChangeUser, {"Enter User PIN", "New User PIN", "Confirm User PIN"}},
        {Action::ChangeSo, {"Enter SO PIN", "New SO PIN", "Confirm SO PIN"}},
        {Action::UnblockUser, {"Enter SO PIN", "New User PIN", "Confirm User PIN"}},
    };
    SetAnswers(kDirect + kMessages, "", "");
    EXPECT_FALSE(m_pinPad.setSpeMessage(m_card, Action::VerifyUser));
    ASSERT_TRUE(m_pinPad.IsThere(&m_card));
    for (const auto& c : cases) {
        std::vector<std::string> texts(std::begin(c.first), std::end(c.first));
        for (const char* const text : {"PIN OK", "Incorrect PIN", "Time Out", "* retries left",
                                       "Insert Card", "Card Error", "Locked card"})
            texts.emplace_back(text);
        std::vector<std::string> expected;
        for (const std::string& text : texts) {
            const auto place = static_cast<unsigned char>(expected.size());
            expected.push_back(Zeros(32) +
                               ToHex({place, 0, 0, static_cast<unsigned char>(text.size())}) +
                               Hex(text));
        }
        m_sent.clear();
        EXPECT_TRUE(m_pinPad.setSpeMessage(m_card, c.action));
        EXPECT_EQ(m_sent, expected);
        EXPECT_EQ(m_lastCode, 0x0CU);
    }
    m_sent.clear();
    m_failures = 1;
    EXPECT_FALSE(m_pinPad.setSpeMessage(m_card, Action::VerifyUser));
    EXPECT_EQ(m_sent.size(), 1U);
}

} // namespace
