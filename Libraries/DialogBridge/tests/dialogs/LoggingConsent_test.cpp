/*
 * Checks when doLogging() asks the user for consent and what it remembers of the answer. A test
 * first gives the scripted prompter its lines through Answer(), then calls doLogging() here, in a
 * thread or in child processes, and finally looks at the prompter's record, the three flags of
 * State() or both. Answer() has to come first, because it also empties the record that IsAsked()
 * searches.
 */
#include "DialogBridge/Dialogs/LoggingConsent.h"

#include "DialogBridge/Dialogs/DialogFunctions.h"
#include "DialogBridge/Process/UserWait.h"
#include "OwnMachine.h"
#include "ScriptedPrompter.h"
#include "TestLog.h"

#include <future>

namespace {

constexpr char kQuestion[] = "MODALMSGPLAIN|4\n";

class LoggingConsentTest : public test::LogTest {
protected:
    LoggingConsentTest() : LogTest("SCU") {}

    void SetUp() override {
        SKIP_UNLESS_OWN(m_machine);
        LogTest::SetUp();
        if (m_log)
            LogConfigurator::SetUserConsent(false, false, false);
    }

    // The program translates first, and is then asked to show the question.
    void Answer(const std::string& word) {
        // The 200 milliseconds hold the question open after "client_ready" is recorded, so that a
        // second caller or the loss of the card can come in between. A run for the translation
        // ends at the first line, as that isn't "translate".
        m_prompter.Play("texts 2\naccept\nsleep 200\nword " + word + "\nfinish\n");
    }
    bool IsAsked() const { return m_prompter.Record().find(kQuestion) != std::string::npos; }

    // Enabled, consent, prompted.
    static std::string State() {
        return std::to_string(LogConfigurator::IsLogEnabled()) +
               std::to_string(LogConfigurator::GetUserConsent()) +
               std::to_string(LogConfigurator::IsUserPrompted());
    }

    test::OwnMachine m_machine; // the consent belongs to all processes
    test::ScriptedPrompter m_prompter;
};

TEST_F(LoggingConsentTest, AsksOncePerCard) {
    const struct {
        std::string word;
        std::string state;
    } cases[] = {{"ok_pressed", "111"}, {"canceled_user", "101"}, {"ok_pressed", "111"}};
    for (const auto& c : cases) {
        Answer(c.word);
        EXPECT_EQ(doLogging(), 0);
        EXPECT_TRUE(IsAsked());
        EXPECT_EQ(State(), c.state);
        // If the question came again, this answer would turn "111" into "101".
        Answer("canceled_user");
        EXPECT_EQ(doLogging(), 0);
        EXPECT_FALSE(IsAsked());
        EXPECT_EQ(State(), c.state);
        // Clears the third flag alone: "111" becomes "110", and the next round is asked again.
        setGDPRComplianceState(0);
        EXPECT_EQ(State(), c.state.substr(0, 2) + "0");
    }
    // From "110" a missing program leads to "101": no consent, yet counted as prompted, and no
    // error.
    std::filesystem::remove(m_prompter.Program());
    EXPECT_EQ(doLogging(), 0);
    EXPECT_EQ(State(), "101");
}

TEST_F(LoggingConsentTest, AsksInOneProcessOnly) {
    Answer("ok_pressed");
    const auto insertCard = [](const test::ChildProcess::Parent&) {
        return doLogging() == 0 && LogConfigurator::GetUserConsent() ? 0 : 1;
    };
    test::ChildProcess first(insertCard);
    test::ChildProcess second(insertCard);
    EXPECT_EQ(first.Join(), 0);
    EXPECT_EQ(second.Join(), 0);
    const std::string record = m_prompter.Record();
    EXPECT_NE(record.find(kQuestion), record.npos);
    // The first and the last place are the same only if the question was shown once.
    EXPECT_EQ(record.find(kQuestion), record.rfind(kQuestion));
}

// Whoever has called it may keep a lock that programs without logs want.
TEST_F(LoggingConsentTest, AnnouncesTheWaitForTheAnswerToAnotherProcess) {
    Answer("ok_pressed");
    test::ChildProcess first([](const test::ChildProcess::Parent&) { return doLogging(); });
    m_prompter.WaitForRecord("client_ready");
    // Static, because the listener captures nothing and couldn't reach an ordinary local variable.
    static bool isAnnounced = false;
    VC::SetUserWaitListener([] { isAnnounced = true; });
    EXPECT_EQ(doLogging(), 0);
    VC::SetUserWaitListener(nullptr);
    EXPECT_TRUE(isAnnounced);
    EXPECT_EQ(first.Join(), 0);
}

TEST_F(LoggingConsentTest, ForgetsTheAnswerWhenTheCardHasGone) {
    Answer("ok_pressed");
    std::future<int> inserted = std::async(std::launch::async, doLogging);
    m_prompter.WaitForRecord("client_ready");
    // Comes while the question is still open, so the "ok_pressed" that follows must set neither
    // consent nor prompted.
    setGDPRComplianceState(0);
    EXPECT_EQ(inserted.get(), 0);
    EXPECT_EQ(State(), "100");
}

TEST_F(LoggingConsentTest, AsksNothingWhenTheListSwitchesNothingOn) {
    test::WriteFile(m_log->Root() / "LOG/conf", test::SignedLogList("#Signature=@\nSCU: 0\n"));
    Answer("ok_pressed");
    EXPECT_EQ(doLogging(), 0);
    setGDPRComplianceState(1);
    EXPECT_FALSE(IsAsked());
    EXPECT_EQ(State(), "000");
}

} // namespace
