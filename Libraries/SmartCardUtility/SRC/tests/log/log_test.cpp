/*
 * Drives the trace macro and the logger with a text file as output and reads that file back to see
 * what arrived. The fixture supplies the log, whose levels a test can change through the settings
 * file or, while running, through SetLevel. The last test shuts the logger down for the whole
 * process.
 */
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include "SmartCardUtility/SRC/Runtime/ThreadSynchronize.h"
#include "TestLog.h"

namespace {

using SCU::Logger;

class LogTest : public test::LogTest {
protected:
    LogTest() : test::LogTest("SCU") {}

    void SetLevels(const std::string& levels) {
        test::WriteFile(m_log->Settings(), "Output.Type.TextFile: 1\nOutput.Location: " +
                                               m_log->Root() / "log" + "\n" + levels);
    }
};

// The name of this function is part of the expected log text, so renaming it breaks the pattern
// below.
void TraceEveryLevel() {
    SCU_TRACE(VERBOSE, "verbose");
    SCU_TRACE(DEBUG, "debug " << 1);
    // The percent sign must come out unchanged, which shows that the text is not used as a format
    // string.
    SCU_TRACE(INFO, "100%s");
    SCU_TRACE(WARNING, "warning");
    SCU_TRACE(ERROR, "error");
}

TEST_F(LogTest, WritesEachTraceWithItsPlace) {
    TraceEveryLevel();
    // A trace is expected twice: from Log.cpp with the text beside the place, then from
    // log_test.cpp with the text on the next line.
    const auto text = [](const char* place, const std::string& line) {
        return "*\\[Log.cpp@*(" + std::string(place) + "())\\] " + line +
               "\n*\\[log_test.cpp@*(TraceEveryLevel())\\] \n" + line + "\n";
    };
    EXPECT_TRUE(
        test::Matches(m_log->Text(), text("Debug", "debug 1") + text("Info", "100%s") +
                                         text("Warning", "WARNING\tTraceEveryLevel:\twarning") +
                                         text("Error", "ERROR\tTraceEveryLevel:\terror") + "*"));
    // Needs its own check, since the pattern's leading * would also accept a verbose line.
    EXPECT_EQ(m_log->Text().find("verbose"), std::string::npos);
}

TEST_F(LogTest, BuildsNoTextForALevelThatIsOff) {
    SetLevels("Log.Level.ERROR: 1\n");
    int built = 0;
    // The increment counts how often the macro evaluates its argument.
    SCU_TRACE(DEBUG, ++built);
    SCU_TRACE(WARNING, ++built);
    EXPECT_EQ(built, 0);
    SCU_TRACE(ERROR, ++built);
    EXPECT_EQ(built, 1);
    // Takes effect over the settings: INFO stays off, while WARNING now raises the count from 1 to
    // 2.
    Logger::GetLogger().SetLevel(Logger::LEVEL_WARNING);
    SCU_TRACE(INFO, ++built);
    EXPECT_EQ(built, 1);
    SCU_TRACE(WARNING, ++built);
    EXPECT_EQ(built, 2);
}

TEST_F(LogTest, EndsForGood) {
    SCU::ThreadSynchronize synchronize;
    const SCU::ThreadLock outer(synchronize);
    // Proves that taking a lock is logged; otherwise the silence of the inner lock would show
    // nothing.
    EXPECT_NE(m_log->Text().find("OK sync lock:0x"), std::string::npos);
    Logger::Finalize();
    Logger::Finalize();
    const std::string before = m_log->Text();
    // Locks again in the same thread while outer still holds, so the lock has to be recursive.
    const SCU::ThreadLock inner(synchronize);
    TraceEveryLevel();
    Logger::GetLogger().SetLevel(Logger::LEVEL_VERBOSE);
    Logger::GetLogger().Log(Logger::LEVEL_ERROR, "late");
    EXPECT_FALSE(SCU::IsLogActivated());
    EXPECT_EQ(m_log->Text(), before);
}

} // namespace
