#include "IAS/SRC/Unused/PinPad.h"

#include "FakePinPad.h"
#include "IAS/SRC/Unused/Translator.h"

#include <gtest/gtest.h>

#include <stdexcept>

using IASSCU::CPinPad;
using namespace test;

namespace {

// What a reader is told to show as the message at that place.
std::string Message(const std::string& place, const std::string& language, std::string text) {
    const char length = static_cast<char>(text.size());
    return Hex("Vexaro Access Client") + Zeros(12) + place + language + Hex(length + text);
}

using PinPadTest = FakePinPad;

} // namespace

TEST_F(PinPadTest, KnowsWhatTheReaderCanDo) {
    const std::string all = kDirect + kMessages;
    const struct {
        int line;
        std::string features;
        std::string model;
        std::string name;
        std::string display;
        int minLength; // 0: no PIN pad
        int maxLength;
        std::size_t shown; // of a long text
    } cases[] = {
        {__LINE__, all, "", "Reader", "", 1, 8, 200},
        {__LINE__, kVerify + kMessages + kDisplay, "", "Reader", "", 0, 0, 0},
        {__LINE__, kVerify + "0704000000", "", "Reader", "", 0, 0, 0},
        {__LINE__, kVerify + "070300000007", "", "Reader", "", 0, 0, 0},
        {__LINE__, "ff0400000001" + all, "", "Reader", "", 1, 8, 200},
        {__LINE__, kDirect, kMemoryModel, "Reader", "", 4, 8, 16},
        {__LINE__, all + kDisplay, kMemoryModel + "00", "Reader", "14000100", 1, 16, 20},
        {__LINE__, all, kMemoryModel.substr(2), "Reader", "", 1, 8, 200},
        {__LINE__, all, "", kXiSign, "", 1, 12, 200},
        {__LINE__, all, "", kXiSign + std::string(200, 'x'), "", 1, 12, 200},
        {__LINE__, all, "", kXiSign.substr(0, 20), "", 1, 8, 200},
        {__LINE__, all + kDisplay, "", "Reader", "f0000200", 1, 8, 200},
        {__LINE__, all + kDisplay, "", "Reader", "00010200", 1, 8, 200},
        {__LINE__, all + kDisplay, "", "Reader", "140001", 1, 8, 200},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line);
        SetReader(each.features, each.model);
        m_answers[0x11] = each.display;
        m_name = each.name;
        EXPECT_EQ(CPinPad::isPinPad(1), each.minLength != 0);
        if (each.minLength == 0) {
            EXPECT_THROW(CPinPad(1), std::runtime_error);
            continue;
        }
        CPinPad pad(1);
        EXPECT_EQ(pad.minPinLength(), each.minLength);
        EXPECT_EQ(pad.maxPinLength(), each.maxLength);
        EXPECT_TRUE(pad.loadString(CPinPad::MessageIndex(1), std::string(250, 'x')));
        const std::string text = Hex(std::string(each.shown, 'x'));
        EXPECT_EQ(m_sent.back(), each.shown == 16
                                     ? "b2a002" + text
                                     : Message("00", "0409", std::string(each.shown, 'x')));
    }
}

TEST_F(PinPadTest, HandsTheCommandToTheReader) {
    m_answers[0x06] = m_answers[0x07] = "9000";
    CPinPad pad(1);

    auto verify = Command<CPinPad::VerifyPinTemplate>("0020008103ffffff");
    verify.pinOffset = 1;
    EXPECT_EQ(pad.verifyPin(verify), 0x9000);
    EXPECT_EQ(m_lastCode, 0x06U);
    EXPECT_EQ(m_sent.back(), "00008a0c000c0402010409"
                             "00000000"
                             "08000000"
                             "0020008103ffffff");

    pad.setLocale(0x0C07);
    auto change = Command<CPinPad::ChangePinTemplate>("0024018102ffff");
    change.newPinOffset = 0x11;
    EXPECT_EQ(pad.changePin(change), 0x9000);
    EXPECT_EQ(m_lastCode, 0x07U);
    EXPECT_EQ(m_sent.back(), "0000820c0000110c040102020c07"
                             "010200000000"
                             "07000000"
                             "0024018102ffff");

    auto replace = Command<CPinPad::ReplacePinTemplate>("00240081fa");
    replace.oldPinOffset = 0x02;
    replace.newPinOffset = 0xFF;
    EXPECT_EQ(pad.replacePin(replace), 0x9000);
    EXPECT_EQ(m_sent.back(), "0000820c0002ff0c040302030c07"
                             "000102000000"
                             "ff000000"
                             "00240081fa" +
                                 Zeros(250));

    m_sent.clear();
    verify.apdu[4] = change.apdu[4] = 251;
    replace.oldPinOffset = 0x100;
    EXPECT_THROW(pad.verifyPin(verify), std::overflow_error);
    EXPECT_THROW(pad.changePin(change), std::overflow_error);
    EXPECT_THROW(pad.replacePin(replace), std::overflow_error);
    EXPECT_TRUE(m_sent.empty());
}

TEST_F(PinPadTest, AsksForAPinOnceAndTellsHowItEnded) {
    constexpr LONG kUnsignedMinusOne = 0xFFFFFFFF; // as the service passes it on
    const struct {
        int line;
        std::string name;
        LONG failure;
        std::string answer;
        LONG cardStatus;
        int verified;
        int changed;
        LONG lastStatus;
    } cases[] = {
        {__LINE__, "Reader", 0, "01029000", kReset, 0x9000, 0x9000, 0},
        {__LINE__, "Reader", 0, "63c2", 0, 0x63C2, 0x63C2, 0},
        {__LINE__, "Reader", 0, "6402", 0, 0x6B80, 0x6402, 0},
        {__LINE__, "Reader", 0, "90", SCARD_W_REMOVED_CARD, 0xFFFF, 0xFFFF, SCARD_W_REMOVED_CARD},
        {__LINE__, "Reader", 0, Zeros(256), 0, 0xFFFF, 0xFFFF, 0},
        {__LINE__, "Reader", kReset, "9000", kReset, 0xFFFF, 0xFFFF, kReset},
        {__LINE__, "Reader", kBroken, "9000", kReset, 0xFFFF, 0xFFFF, kReset},
        {__LINE__, "Reader", -1, "9000", 0, 0xFFFF, 0xFFFF, 0},
        {__LINE__, kXiSign, -1, "9000", 0, 0x6400, 0x6400, 0},
        {__LINE__, kXiSign, kUnsignedMinusOne, "9000", 0, 0x6400, 0x6400, 0},
        {__LINE__, kXiSign, kBroken, "9000", 0, 0xFFFF, 0xFFFF, 0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line);
        m_name = each.name;
        m_status = 0;
        CPinPad pad(1);
        m_answers[0x06] = m_answers[0x07] = each.answer;
        m_status = each.cardStatus;
        m_failure = each.failure;
        m_sent.clear();
        m_failures = each.failure != 0;
        EXPECT_EQ(pad.verifyPin(Command<CPinPad::VerifyPinTemplate>("0020008100")), each.verified);
        m_failures = each.failure != 0;
        EXPECT_EQ(pad.changePin(Command<CPinPad::ChangePinTemplate>("0024018100")), each.changed);
        EXPECT_EQ(pad.getSCardStatus(), each.lastStatus);
        EXPECT_EQ(m_sent.size(), 2U);
        EXPECT_EQ(m_reconnects, 0);
    }
}

TEST_F(PinPadTest, LoadsTextsAsTheReaderKeepsThem) {
    std::vector<std::string> texts = {"zero", "one", "", "a text of 18 chars"};
    texts.resize(12, "more");
    std::string memory = "b2a0004d4c" + Hex("one             ") + Hex(std::string(16, ' ')) +
                         Hex("a text of 18 cha");
    for (int i = 4; i <= 10; ++i)
        memory += Hex("more            ");

    for (const std::string& features : {kDirect, kDirect + kMessages + kDisplay}) {
        SetReader(features, kMemoryModel);
        CPinPad pad(1);
        m_sent.clear();
        EXPECT_TRUE(pad.loadStrings(texts));
        EXPECT_TRUE(pad.loadStrings({"zero"}));
        EXPECT_EQ(m_sent, (std::vector<std::string>{memory, "b2a0004d4c"}));
    }

    SetReader(kDirect, kMemoryModel);
    CPinPad withMemory(1);
    m_sent.clear();
    EXPECT_TRUE(withMemory.loadString(CPinPad::MessageIndex(3), "three"));
    EXPECT_FALSE(withMemory.loadString(CPinPad::MessageIndex(0), "zero"));
    EXPECT_FALSE(withMemory.loadString(CPinPad::MessageIndex(11), "eleven"));
    EXPECT_EQ(m_sent, std::vector<std::string>{"b2a022" + Hex("three           ")});

    SetReader(kDirect + kMessages);
    CPinPad ordinary(1);
    ordinary.setLocale(0x0C07);
    m_sent.clear();
    EXPECT_TRUE(ordinary.loadStrings({"zero", "", "two"}));
    EXPECT_FALSE(ordinary.loadString(CPinPad::MessageIndex(1), ""));
    EXPECT_FALSE(ordinary.loadString(CPinPad::MessageIndex(255), "too many"));
    EXPECT_EQ(m_sent, (std::vector<std::string>{Message("ff", "0c07", "zero"),
                                                Message("01", "0c07", "two")}));

    SetReader(kDirect);
    EXPECT_FALSE(CPinPad(1).loadStrings(texts));
}

TEST_F(PinPadTest, LoadsTextsAgainOnlyAfterAReset) {
    const struct {
        int line;
        int failures;
        LONG cardStatus;
        LONG reconnectResult;
        bool isLoaded;
        std::size_t calls;
    } cases[] = {
        {__LINE__, 1, kReset, 0, true, 3},
        {__LINE__, 2, kReset, 0, false, 2},
        {__LINE__, 1, kReset, kBroken, false, 1},
        {__LINE__, 1, 0, 0, false, 1},
    };
    CPinPad pad(1);
    for (const auto& each : cases) {
        SCOPED_TRACE(each.line);
        m_failures = each.failures;
        m_status = each.cardStatus;
        m_reconnectResult = each.reconnectResult;
        m_sent.clear();
        EXPECT_EQ(pad.loadStrings({"zero", "one"}), each.isLoaded);
        EXPECT_EQ(m_sent.size(), each.calls);
    }
}

TEST(Translator, KeepsToTheCallersBuffer) {
    char buffer[] = "........";
    SCU::CTranslator().TranslatedText("Enter User PIN", buffer, 6);
    EXPECT_EQ(std::string(buffer, 8), std::string("Enter\0..", 8));
}
