#include "IAS/SRC/Commands/CiaCard.h"

#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/Commands/FileControlParameters.h"
#include "IAS/SRC/tests/ScriptedTerminal.h"
#include "IAS/SRC/tests/TestChannel.h"

#include <gtest/gtest.h>

namespace {

using IAS::CCiaCard;
using IAS::CFileControlParameters;
using test::FailureOf;
using test::ScriptedTerminal;
using VC::ByteVector;
using Texts = ScriptedTerminal::Texts;

const ByteVector kNone;
const ByteVector kAid("A000000001");
const char kSelectAid[] = "00A4040C A000000001 256";

struct Step {
    enum What { DF, EF, ParametersOfDF, ParametersOfEF, Reselect, Begin, Reset } what;
    ByteVector aid;
    const char* path;
    std::deque<std::string> answers;
    Texts sent;
    std::string failure = "";
};

class CiaCardTest : public testing::Test {
protected:
    void Run(const std::vector<Step>& steps) {
        for (size_t i = 0; i < steps.size(); ++i) {
            SCOPED_TRACE("step " + std::to_string(i));
            const Step& step = steps[i];
            terminal.answers = step.answers;
            EXPECT_EQ(FailureOf([&] { Do(step); }), step.failure);
            EXPECT_EQ(terminal.Sent(), step.sent);
        }
    }

    void Do(const Step& step) {
        const ByteVector path(step.path);
        switch (step.what) {
        case Step::DF:
            return card.selectDF(step.aid, path, nullptr);
        case Step::EF:
            return card.selectEF(step.aid, path, nullptr);
        case Step::ParametersOfDF:
            return card.selectDF(step.aid, path, &fcp);
        case Step::ParametersOfEF:
            return card.selectEF(step.aid, path, &fcp);
        case Step::Reselect:
            return card.reselectCurrent();
        case Step::Begin:
            return card.onBeginTransaction();
        case Step::Reset:
            return card.reset();
        }
    }

    ScriptedTerminal terminal;
    CCiaCard card{terminal};
    CFileControlParameters fcp;
};

TEST_F(CiaCardTest, SendsNothingForWhatIsSelected) {
    Run({{Step::DF, kAid, "", {}, {kSelectAid}},
         {Step::DF, kAid, "", {}, {}},
         {Step::Begin, kNone, "", {}, {}},
         {Step::DF, kAid, "5015", {}, {kSelectAid, "00A4010C 5015 256"}},
         {Step::EF, kAid, "50154401", {}, {"00A4020C 4401 256"}},
         {Step::EF, kAid, "50154401", {}, {}},
         {Step::EF, kAid, "50154402", {}, {"00A4020C 4402 256"}},
         {Step::DF, kAid, "5015", {}, {}},
         {Step::EF, kNone, "2F02", {}, {"00A4000C 3F00 256", "00A4020C 2F02 256"}},
         {Step::EF, kAid, "3F002F02", {}, {}},
         {Step::Reset, kNone, "", {}, {"reset"}},
         {Step::DF, kNone, "", {}, {}}});
}

TEST_F(CiaCardTest, GivesParameters) {
    Run({{Step::ParametersOfDF,
          kAid,
          "5015",
          {"9000", "6204830250159000"},
          {kSelectAid, "00A40104 5015 256"}}});
    EXPECT_EQ(fcp.fileIdentifier(), ByteVector("5015"));
    Run({{Step::ParametersOfEF, kAid, "50154401", {"6204830244019000"}, {"00A40204 4401 256"}}});
}

TEST_F(CiaCardTest, ForgetsWhatTheCardRefused) {
    // The folder: whoever goes on below it must not hit the one above.
    Run({{Step::DF, kAid, "5015", {"9000", "6A82"}, {kSelectAid, "00A4010C 5015 256"}},
         {Step::EF, kAid, "50154401", {}, {kSelectAid, "00A4090C 50154401 256"}},
         {Step::EF, kAid, "50154402", {"6A82"}, {"00A4020C 4402 256"}, "IsoException"},
         {Step::EF, kAid, "50154401", {}, {kSelectAid, "00A4090C 50154401 256"}},
         {Step::DF, kAid, "501544", {}, {}, VC::ExcIllegalParameter}});
}

TEST_F(CiaCardTest, LearnsHowTheRootIsSelected) {
    Run({{Step::DF, kNone, "", {"6A86"}, {"00A4000C 3F00 256", "00A4010C 3F00 256"}},
         {Step::Begin, kNone, "", {}, {}},
         {Step::DF, kNone, "", {}, {"00A4010C 3F00 256"}}});
    card = CCiaCard(terminal);
    Run({{Step::DF,
          kNone,
          "",
          {"6A86", "6A82"},
          {"00A4000C 3F00 256", "00A4010C 3F00 256", "reset"}},
         {Step::Begin, kNone, "", {}, {}},
         {Step::EF, kNone, "2F02", {}, {"reset", "00A4020C 2F02 256"}}});
}

TEST_F(CiaCardTest, LearnsHowFoldersAreSelected) {
    Run({{Step::ParametersOfDF,
          kAid,
          "5015",
          {"9000", "6A86"},
          {kSelectAid, "00A40104 5015 256", "00A40004 5015 256"}},
         {Step::DF, kAid, "5016", {}, {kSelectAid, "00A4000C 5016 256"}},
         {Step::DF, kAid, "50165017", {}, {kSelectAid, "00A4090C 50165017 256"}},
         {Step::DF,
          kNone,
          "3F0050165017",
          {"6A82"},
          {"00A4000C 3F00 256", "reset", "00A4000C 3F00 256", "00A4080C 50165017 256"}}});
}

TEST_F(CiaCardTest, LearnsHowPathsAreSelected) {
    const Step::What ef = Step::EF;
    const Step begin{Step::Begin, kNone, "", {}, {}};
    // Within an application a path from the root would name another file.
    Run({{ef, kNone, "50154401", {}, {"00A4000C 3F00 256", "00A4090C 50154401 256"}},
         {ef, kNone, "3F0050164401", {}, {"00A4080C 50164401 256"}},
         {ef, kNone, "50154401", {}, {"00A4000C 3F00 256", "00A4080C 50154401 256"}},
         {ef, kAid, "50154401", {}, {kSelectAid, "00A4090C 50154401 256"}}});
    card = CCiaCard(terminal);
    const Texts fromHere{"00A4000C 3F00 256", "00A4090C 2F02 256"};
    Run({{ef,
          kNone,
          "3F002F02",
          {"6A86", "9000", "6A82"},
          {"00A4080C 2F02 256", fromHere[0], fromHere[1]},
          "IsoException"},
         {ef, kNone, "3F002F02", {"6A86"}, {"00A4080C 2F02 256", fromHere[0], fromHere[1]}},
         begin,
         {ef, kNone, "3F002F02", {}, fromHere},
         {ef, kNone, "3F00", {}, {}, VC::ExcIllegalParameter}});
}

TEST_F(CiaCardTest, SelectsAgainWhatTheCardLost) {
    Run({{Step::Reselect, kNone, "", {}, {}},
         {Step::EF, kAid, "4401", {}, {kSelectAid, "00A4020C 4401 256"}},
         {Step::Reselect, kNone, "", {}, {kSelectAid, "00A4020C 4401 256"}},
         {Step::DF, kNone, "5015", {}, {"00A4000C 3F00 256", "00A4010C 5015 256"}},
         {Step::Reselect, kNone, "", {}, {"00A4000C 3F00 256", "00A4010C 5015 256"}},
         {Step::DF, kNone, "5015", {}, {}},
         {Step::DF, kNone, "", {}, {"00A4000C 3F00 256"}},
         {Step::Reselect, kNone, "", {}, {"00A4000C 3F00 256"}}});
}

TEST_F(CiaCardTest, GoesOnInTheSameApplicationWhenTheChannelIsOpenedBetween) {
    const ByteVector other("A000000002");
    test::TestChannel channel;
    channel.onOpened = [&] { card.reselectCurrent(); };
    Run({{Step::EF, other, "4401", {}, {"00A4040C A000000002 256", "00A4020C 4401 256"}}});
    card.setSecureMessageHandler(&channel);
    card.smon();
    Run({{Step::EF,
          kAid,
          "4402",
          {"9000", "6988"},
          {"0CA4040C EEA000000001 256", "0CA4020C EE4402 256", "00840000 8", kSelectAid,
           "0CA4020C EE4402 256"}}});
}

} // namespace
