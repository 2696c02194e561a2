#include "IAS/SRC/Channels/SmPaceAuth.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/tests/ScriptedTerminal.h"
#include "IAS/SRC/tests/StatusOf.h"

#include <gtest/gtest.h>

#include <deque>
#include <string>
#include <vector>

namespace {

using IAS::CSmPaceAuth;
using test::FailureOf;
using test::ScriptedTerminal;
using test::StatusOf;
using VC::ByteVector;

// ECDH, generic mapping, AES-128 on brainpoolP256r1.
constexpr const char* kCardAccess = "31143012060A04007F0007020204020202010202010D9000";
constexpr const char* kSelect = "00A4000C 011C 256";

// What the card says to the commands that read EF.CardAccess, and then.
std::deque<std::string> AfterCardAccess(const std::deque<std::string>& answers) {
    std::deque<std::string> all{"9000", kCardAccess, "6B00"};
    all.insert(all.end(), answers.begin(), answers.end());
    return all;
}

TEST(SmPaceAuthTest, FindsPasswordsThatTheCardTakes) {
    const struct {
        std::deque<std::string> answers; // to MRZ, CAN and PIN
        int support;
    } cases[] = {{{"9000", "9000", "9000"}, 1 + 2 + 4}, {{"9000", "9000", "63C1"}, 1 + 2 + 8},
                 {{"6A88", "6A88", "63C1"}, 0},         {{"6A88", "9000", "63C3"}, 2 + 4},
                 {{"6A88", "9000", "63C0"}, 2},         {{"63C3", "63C3", "6A88"}, 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.support);
        ScriptedTerminal terminal;
        terminal.answers = AfterCardAccess(c.answers);
        IAS::CCard card(terminal);
        int support = 0;
        CSmPaceAuth().getPaceSupport(card, support);
        EXPECT_EQ(support, c.support);
        EXPECT_EQ(terminal.Sent().size(), 6U);
    }
}

TEST(SmPaceAuthTest, AsksAnewWhatTheCardCanDo) {
    const std::string announce =
        "0022C1A4 800A04007F000702020402028301028401" + std::string("0D 0");
    const struct {
        const char* refusal;
        std::vector<std::string> sent;
    } cases[] = {
        {"6A88", {announce}},
        {"6999", {announce, kSelect, "00B00000 256", "00B00016 256", announce}},
        {"6D00", {announce, kSelect, "00B00000 256", "00B00016 256", announce}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.refusal);
        ScriptedTerminal terminal;
        terminal.answers = AfterCardAccess({});
        IAS::CCard card(terminal);
        CSmPaceAuth pace;
        pace.getPaceInfo(card);
        terminal.Sent();
        terminal.answers = AfterCardAccess({c.refusal});
        terminal.answers.push_front(c.refusal);
        EXPECT_NE(StatusOf([&] { pace.setupPace(card, CSmPaceAuth::Can); }), 0x9000);
        EXPECT_EQ(terminal.Sent(), c.sent);
    }
}

TEST(SmPaceAuthTest, ResetsTheCardThatRefusesCardAccess) {
    ScriptedTerminal terminal;
    terminal.otherwise = "6A82";
    IAS::CCard card(terminal);
    card.setProprietaryClass(true);
    CSmPaceAuth pace;
    EXPECT_EQ(StatusOf([&] { pace.getPaceInfo(card); }), 0x6A82);
    EXPECT_EQ(terminal.Sent(), (std::vector<std::string>{kSelect, "reset", kSelect}));
    EXPECT_TRUE(card.proprietaryClass());
}

TEST(SmPaceAuthTest, NeedsAPassword) {
    ScriptedTerminal terminal;
    IAS::CCard card(terminal);
    CSmPaceAuth pace;
    EXPECT_EQ(FailureOf([&] { pace.establish(card); }), VC::ExcFunctionNotAllowed);
    EXPECT_EQ(FailureOf([&] { pace.setPacePassword(CSmPaceAuth::Can, ByteVector(0)); }),
              VC::ExcIllegalParameter);
    EXPECT_EQ(FailureOf([&] { pace.setPacePassword(CSmPaceAuth::NoPassword, ByteVector("31")); }),
              VC::ExcIllegalParameter);
    EXPECT_TRUE(terminal.Sent().empty());
}

} // namespace
