#include "SmartCardUtility/SRC/Readers/SCUFactory.h"

#include "FakeSCard.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <future>
#include <map>
#include <mutex>
#include <thread>

namespace {

using SCU::ContextStore;
using SCU::SCUFactory;
using SCU::SharedContext;
using std::chrono::milliseconds;
using StatusList = std::list<SCUFactory::PCSCStatus>;

constexpr unsigned long kEmpty = SCARD_STATE_EMPTY;
constexpr unsigned long kCard = SCARD_STATE_PRESENT;
constexpr unsigned long kOneEvent = 0x10000; // the service counts how often a card came or went
constexpr std::chrono::seconds kPatience(20);

// Readers that the test plugs, fills and empties.
class HubTest : public testing::Test {
protected:
    HubTest() {
        test::WriteFile(m_settings / "SCU/conf", "PCSCPoolingTimeout: 20\n");
        test::g_scard.ListReaders = [this](SCARDCONTEXT, LPCSTR, LPSTR names, DWORD* length) {
            return ListReaders(names, *length);
        };
        test::g_scard.GetStatusChange = [this](SCARDCONTEXT, DWORD timeout,
                                               SCARD_READERSTATE* states, DWORD count) {
            std::unique_lock hold(m_mutex);
            LONG code = SCARD_E_TIMEOUT;
            m_waits += timeout > 0;
            m_change.notify_all();
            m_change.wait_for(hold, milliseconds(timeout), [&] {
                code = Compare(states, count);
                return code != SCARD_E_TIMEOUT;
            });
            return code;
        };
    }
    ~HubTest() override { SCUFactory::Stop(); }

    void Change(const std::function<void()>& change) {
        const std::lock_guard hold(m_mutex);
        change();
        m_change.notify_all();
    }
    void Set(const std::string& reader, unsigned long state) {
        Change([&] { m_readers[reader] = state; });
    }
    void Fail(LONG code) {
        Change([&] { m_failure = code; });
    }

    int Waits() {
        const std::lock_guard hold(m_mutex);
        return m_waits;
    }
    // Returns once that many waits for a change have begun in all.
    void AwaitWaits(int count) {
        std::unique_lock hold(m_mutex);
        EXPECT_TRUE(m_change.wait_for(hold, kPatience, [&] { return m_waits >= count; }));
    }

    // The shared context of the reader, used as a card unit does.
    static SharedContext& Open(const std::string& reader) {
        SharedContext& context = ContextStore::GetContext(ContextStore::CreateContext(reader));
        context.SetState(SCU::State_Connected);
        return context;
    }
    static bool IsOpen(const SharedContext& context) { return context.GetState() != 0; }
    static bool Ends(const SharedContext& context) {
        const auto end = std::chrono::steady_clock::now() + kPatience;
        while (IsOpen(context) && std::chrono::steady_clock::now() < end)
            std::this_thread::sleep_for(milliseconds(1));
        return !IsOpen(context);
    }

    const std::string m_reader = "Reader " + std::to_string(getpid());
    const std::string m_other = m_reader + " too";

    std::map<std::string, unsigned long> m_readers;

private:
    LONG ListReaders(char* names, DWORD& length) {
        const std::lock_guard hold(m_mutex);
        std::string text;
        for (const auto& [name, state] : m_readers)
            text.append(name).push_back('\0');
        text.push_back('\0');
        const DWORD capacity = std::exchange(length, text.size());
        if (m_failure != 0 || m_readers.empty())
            return m_failure != 0 ? m_failure : SCARD_E_NO_READERS_AVAILABLE;
        if (capacity < text.size())
            return SCARD_E_INSUFFICIENT_BUFFER;
        std::copy(text.begin(), text.end(), names);
        return SCARD_S_SUCCESS;
    }

    LONG Compare(SCARD_READERSTATE* states, DWORD count) const {
        LONG code = m_failure != 0 ? m_failure : SCARD_E_TIMEOUT;
        for (DWORD i = 0; i < count && m_failure == 0; ++i) {
            const auto reader = m_readers.find(states[i].szReader);
            if (reader == m_readers.end())
                return SCARD_E_UNKNOWN_READER;
            states[i].dwEventState = reader->second;
            if (states[i].dwCurrentState == reader->second)
                continue;
            states[i].dwEventState |= SCARD_STATE_CHANGED;
            code = SCARD_S_SUCCESS;
        }
        return code;
    }

    const test::TempDir m_settings;
    const test::ScopedEnv m_environment{"VC_PATH", m_settings.Path()};
    std::mutex m_mutex;
    std::condition_variable m_change;
    LONG m_failure = 0;
    int m_waits = 0;
};

TEST_F(HubTest, ContextEndsWithTheCard) {
    const std::function<void()> queries[] = {
        [this] {
            SCUFactory::PCSCStatus status;
            SCUFactory::GetReaderStatusChange(m_reader, status);
        },
        [this] {
            StatusList statuses{{m_reader}};
            EXPECT_TRUE(SCUFactory::GetReaderStatusChange(statuses, statuses, 0));
        },
    };
    for (const auto& query : queries) {
        const SharedContext& context = Open(m_reader);
        const SharedContext& other = Open(m_other);
        Set(m_reader, kCard | SCARD_STATE_INUSE);
        query();
        EXPECT_TRUE(IsOpen(context));
        Set(m_reader, kEmpty);
        query();
        EXPECT_FALSE(IsOpen(context));
        EXPECT_TRUE(IsOpen(other));
    }
}

TEST_F(HubTest, WaitTellsTimeOutFromFailure) {
    Set(m_reader, kEmpty);
    const SharedContext& context = Open(m_reader);
    const StatusList in{{m_reader, kEmpty}};
    StatusList out;
    EXPECT_FALSE(SCUFactory::GetReaderStatusChange(in, out, 1));
    EXPECT_EQ(out.size(), 1U);
    for (const LONG code : {SCARD_E_NO_SERVICE, SCARD_E_UNKNOWN_READER}) {
        Fail(code);
        try {
            SCUFactory::GetReaderStatusChange(in, out, 1);
            ADD_FAILURE() << code;
        } catch (const SCU::SCardCommException& e) {
            EXPECT_EQ(e.GetReturnCode(), code);
        }
    }
    EXPECT_TRUE(IsOpen(context)) << "nobody said anything about the card";
}

TEST_F(HubTest, OtherCallsGoOnDuringAWait) {
    Set(m_reader, kEmpty);
    auto wait = std::async(std::launch::async, [this] {
        StatusList out;
        return SCUFactory::GetReaderStatusChange({{m_reader, kEmpty}}, out, 60'000);
    });
    AwaitWaits(1);
    SCU::StringList readers;
    SCUFactory::GetReaderList(readers);
    EXPECT_TRUE(readers.ContainsString(m_reader));
    SCUFactory::PCSCStatus status;
    SCUFactory::GetReaderStatusChange(m_reader, status);
    Set(m_reader, kCard);
    EXPECT_TRUE(wait.get());
}

// As when the program exits while one of its threads is in a call.
TEST_F(HubTest, ReleaseLeavesAloneWhatOtherThreadsUse) {
    Set(m_reader, kCard);
    const SharedContext& context = Open(m_reader);
    std::promise<void> isInside;
    std::promise<void> isReleased;
    test::g_scard.GetStatusChange = [&](auto...) -> LONG {
        isInside.set_value();
        isReleased.get_future().wait();
        return SCARD_E_TIMEOUT;
    };
    auto call = std::async(std::launch::async, [this] {
        SCUFactory::PCSCStatus status;
        EXPECT_THROW(SCUFactory::GetReaderStatusChange(m_reader, status), SCU::SCardCommException);
    });
    isInside.get_future().wait();
    SCUFactory::releaseIt();
    isReleased.set_value();
    call.get();
    EXPECT_FALSE(IsOpen(context));
}

// The polling thread is in the middle of a call when the program forks.
TEST_F(HubTest, ForkedProcessStartsAnew) {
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

TEST_F(HubTest, DisablingReadersEndsTheContextsOfTheirCards) {
    Set(m_reader, kCard);
    Set(m_other, kCard);
    const SharedContext& context = Open(m_reader);
    const SharedContext& other = Open(m_other);
    SCUFactory::DisableAllReaders();
    EXPECT_FALSE(IsOpen(context));
    EXPECT_FALSE(IsOpen(other));
    Open(m_reader);
    SCUFactory::DisableAllReaders();
    SCUFactory::EnableAllReaders();
    EXPECT_TRUE(IsOpen(context));
    Fail(SCARD_E_NO_SERVICE);
    SCUFactory::DisableAllReaders();
    EXPECT_FALSE(SCUFactory::AreReadersEnabled());
}

TEST_F(HubTest, ReleaseIsHarmlessTwiceAndDuringPolling) {
    Set(m_reader, kCard);
    std::atomic<int> contexts = 0;
    test::g_scard.EstablishContext = [&](DWORD, LPCVOID, LPCVOID, SCARDCONTEXT* context) -> LONG {
        *context = ++contexts;
        return SCARD_S_SUCCESS;
    };
    test::g_scard.ReleaseContext = [&](SCARDCONTEXT) -> LONG {
        --contexts;
        return SCARD_S_SUCCESS;
    };
    SCU::StringList readers;
    SCUFactory::GetReaderList(readers);
    EXPECT_EQ(contexts, 0) << "to end a connection could hang when the program exits";
    SCUFactory::releaseIt();
    SCUFactory::releaseIt();
    SCUFactory::Start();
    AwaitWaits(1);
    SCUFactory::releaseIt();
    SCUFactory::Stop();
    EXPECT_EQ(contexts, 0);
}

TEST_F(HubTest, PollingNoticesEveryCardThatGoes) {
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
