#include "SmartCardUtility/SRC/tests/fake/HubTest.h"

#include <atomic>
#include <chrono>
#include <future>
#include <thread>

namespace {

using SCU::SCUFactory;
using SCU::SharedContext;
using test::kCard;
using test::kEmpty;

constexpr unsigned long kOneEvent = 0x10000; // the service counts how often a card came or went

class PollingTest : public test::HubTest {
protected:
    PollingTest() { test::WriteFile(m_settings / "SCU/conf", "PCSCPoolingTimeout: 20\n"); }
    ~PollingTest() override { SCUFactory::Stop(); }

    static bool Ends(const SharedContext& context) {
        const auto end = std::chrono::steady_clock::now() + kPatience;
        while (IsOpen(context) && std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        return !IsOpen(context);
    }
};

// The polling thread is in the middle of a call when the program forks.
TEST_F(PollingTest, ForkedProcessStartsAnew) {
    Set(m_reader, kCard);
    std::promise<void> isInside;
    std::promise<void> hasForked;
    std::atomic<int> calls = 0;
    const auto list = std::exchange(test::g_scard.ListReaders, [&](auto...) -> LONG {
        if (++calls == 1) {
            isInside.set_value();
            hasForked.get_future().wait();
        }
        return SCARD_E_NO_READERS_AVAILABLE;
    });
    SCUFactory::Start();
    isInside.get_future().wait();
    test::ChildProcess child([&](const auto&) {
        test::g_scard.ListReaders = list;
        SCUFactory::Stop();
        SCU::StringList readers;
        SCUFactory::GetReaderList(readers);
        SCUFactory::releaseIt();
        return readers.GetCount();
    });
    EXPECT_EQ(child.Join(), 1);
    hasForked.set_value();
    SCUFactory::Stop();
}

TEST_F(PollingTest, ReleaseMeanwhileIsHarmless) {
    Set(m_reader, kCard);
    SCUFactory::Start();
    AwaitWaits(1);
    SCUFactory::releaseIt();
    SCUFactory::Stop();
}

TEST_F(PollingTest, NoticesEveryCardThatGoes) {
    const std::function<void()> changes[] = {
        [this] { Set(m_reader, kEmpty | kOneEvent); },
        [this] { Set(m_reader, kCard | 2 * kOneEvent); }, // another one came at once
        [this] {                                          // one reader for another
            Change([this] {
                m_readers.erase(m_reader);
                m_readers[m_other] = kCard;
            });
        },
        [this] { Fail(SCARD_E_SERVICE_STOPPED); },
    };
    for (int i = 0; i < 20; ++i)
        Set("Unused reader " + std::to_string(i), kEmpty);
    for (const auto& change : changes) {
        Set(m_reader, kCard);
        SCUFactory::Start();
        const SharedContext& context = Open(m_reader);
        AwaitWaits(Waits() + 2);
        Set(m_reader, kCard | SCARD_STATE_INUSE);
        AwaitWaits(Waits() + 2);
        EXPECT_TRUE(IsOpen(context));
        change();
        EXPECT_TRUE(Ends(context));
        SCUFactory::Stop();
        Fail(0);
        Change([this] { m_readers.erase(m_other); });
    }
}

} // namespace
