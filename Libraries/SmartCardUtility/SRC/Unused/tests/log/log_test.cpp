#include "SmartCardUtility/SRC/Runtime/Log.h"

#include "FakeSCard.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "TestLog.h"

#include <atomic>
#include <chrono>
#include <stdexcept>
#include <thread>

namespace {

using SCU::Logger;

class MoreLogTest : public test::LogTest {
protected:
    MoreLogTest() : test::LogTest("SCU") {}
};

TEST_F(MoreLogTest, OwnFilesComeFromTheSettings) {
    const std::string file = m_log->Root() / "some.dir/own";
    test::WriteFile(file, "");
    test::WriteFile(m_log->Root() / "SCU/conf",
                    "LogFile: " + file +
                        ".log\nLogLevel: INFO\nLogByPid: true\nLogByThread: true\n");
    Logger& logger = Logger::GetLogger();
    logger.Init();
    logger.Log(Logger::LEVEL_DEBUG, "debug");
    logger.Log(Logger::LEVEL_INFO, "info");
    logger.Log(Logger::LEVEL_NONE, "none");
    EXPECT_EQ(test::ReadFile(file + "_pid" + std::to_string(getpid()) + ".log"), "info");
    EXPECT_EQ(test::ReadFile(file + "_thread-1.log"), "info");
    EXPECT_THROW(test::ReadFile(file + ".log"), std::runtime_error)
        << "goes to the shared log instead";
}

// Each state that the service tells of a reader, and the events that follow from it.
TEST_F(MoreLogTest, PollingRaisesAnEventForEachCard) {
    const struct {
        unsigned long state;
        const char* events;
    } steps[] = {
        {0x00012, "812 "},         // the reader is new
        {0x10022, "10022 "},       // a card comes
        {0x10122, ""},             // somebody uses it
        {0x30022, "30012 30022 "}, // it has gone, and one has come
        {0x40012, "40012 "},       // gone for good
    };
    std::atomic<std::size_t> step = 0;
    test::g_scard.ListReaders = [](SCARDCONTEXT, LPCSTR, LPSTR names, DWORD* length) -> LONG {
        const std::string text("reader\0", 8);
        const bool hasRoom = std::exchange(*length, text.size()) >= text.size();
        if (hasRoom)
            text.copy(names, text.size());
        return hasRoom ? SCARD_S_SUCCESS : SCARD_E_INSUFFICIENT_BUFFER;
    };
    test::g_scard.GetStatusChange = [&](SCARDCONTEXT, DWORD, SCARD_READERSTATE* state, DWORD) {
        if (step == std::size(steps)) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
            state->dwEventState = state->dwCurrentState;
            return SCARD_E_TIMEOUT;
        }
        state->dwEventState = steps[step++].state;
        return SCARD_S_SUCCESS;
    };
    SCU::SCUFactory::Start();
    while (step < std::size(steps))
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    SCU::SCUFactory::Stop();

    std::string expected;
    for (const auto& [state, events] : steps)
        expected += events;
    const std::string text = m_log->Text();
    std::string events;
    std::size_t place = 0;
    while ((place = text.find("(RaisePCSCStatusEvent())", place)) != std::string::npos) {
        place = text.find("(0x", place) + 3;
        events += text.substr(place, text.find(')', place) - place) + " ";
    }
    EXPECT_EQ(events, expected);
}

} // namespace
