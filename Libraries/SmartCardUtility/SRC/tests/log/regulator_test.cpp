/*
 * Switches the check for the started service off by configuration, then expects it to succeed and
 * to log the reason a single time.
 */
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoftRegulator.h"
#include "TestLog.h"

namespace {

class RegulatorLog : public test::LogTest {
protected:
    RegulatorLog() : LogTest("SCU") {}
};

TEST_F(RegulatorLog, TellsOnceThatNobodyWaitsForTheService) {
    using Regulator = SCU::PCSCWrapperMicrosoftRegulator;
    test::WriteFile(m_log->Root() / "SCU/conf", "PCSCCheckIfStarted: false\n");
    EXPECT_TRUE(Regulator::CheckPCSCStartedEvent(500, true));
    const std::string text = m_log->Text();
    EXPECT_TRUE(test::Matches(text, "*CheckPCSCStartedEvent disable by configuration.*"));
    // Different arguments must change neither the result nor the log.
    EXPECT_TRUE(Regulator::CheckPCSCStartedEvent(-1, false));
    EXPECT_EQ(m_log->Text(), text);
}

} // namespace
