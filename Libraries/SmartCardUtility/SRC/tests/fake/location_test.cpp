#include "FakeSCard.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapperMicrosoftRegulator.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/ProcessCache.h"
#include "TestSupport.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstring>
#include <functional>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;
using Status = SCU::PCSCWrapper::PCSCStatus;

constexpr auto kValidity = 400ms;

class Location : public testing::Test {
protected:
    // Every reader has a card of type A.
    Location() {
        test::WriteFile(m_root / "atr.cnf", "Card: A\nATR: 3B00\nATRMASK: FFFF\n"
                                            "Card: B\nATR: 3B01\nATRMASK: FFFF\n");
        test::g_scard.GetStatusChange = [this](SCARDCONTEXT, DWORD, SCARD_READERSTATE* states,
                                               DWORD) -> LONG {
            ++m_queries;
            states->dwEventState = m_state;
            states->cbAtr = 2;
            std::memcpy(states->rgbAtr, "\x3B\x00", 2);
            return m_result;
        };
    }

    static Status Locate(SCU::PCSCWrapper& access, const SCU::StringList& names,
                         const std::string& reader = "R") {
        Status status;
        status.strReader = reader;
        access.LocateCards(names, status);
        return status;
    }

    // Runs the steps until a busy machine let them end before an answer grew old.
    void Quickly(const std::function<void(const std::string& reader)>& steps) {
        for (int attempt = 0; attempt < 100; ++attempt) {
            m_queries = 0;
            const auto start = std::chrono::steady_clock::now();
            steps("R" + std::to_string(attempt));
            if (std::chrono::steady_clock::now() - start < kValidity)
                return;
        }
        FAIL() << "the machine is too busy";
    }

    test::TempDir m_root;
    test::ScopedEnv m_environment{"VC_PATH", m_root.Path()};
    DWORD m_state = SCARD_STATE_PRESENT | 0x50000;
    LONG m_result = SCARD_S_SUCCESS;
    std::atomic<int> m_queries = 0;
};

TEST_F(Location, MarksPresentCardsOfTheNamedTypes) {
    SCU::PCSCWrapperMicrosoft access;
    const Status found = Locate(access, {"B", "A"});
    EXPECT_EQ(found.strReader, "R");
    EXPECT_EQ(found.dwState, SCARD_STATE_PRESENT | SCARD_STATE_ATRMATCH | 0x50000u);
    EXPECT_EQ(found.bufAtr.ToString(), "3B 00 ");
    EXPECT_EQ(Locate(access, {"B"}).dwState, m_state);
    m_state = SCARD_STATE_EMPTY;
    EXPECT_EQ(Locate(access, {"A"}).dwState, m_state);
}

TEST_F(Location, NamesTheConnectedCard) {
    test::g_scard.Status = [](SCARDHANDLE, LPSTR reader, DWORD* readerLength, DWORD*, DWORD*,
                              BYTE* atr, DWORD* atrLength) -> LONG {
        if (reader != nullptr)
            *reader = '\0';
        *readerLength = 1;
        if (atr != nullptr)
            std::memcpy(atr, "\x3B\x01\xAA", 3);
        *atrLength = 3;
        return SCARD_S_SUCCESS;
    };
    SCU::PCSCWrapperMicrosoft access;
    EXPECT_EQ(access.GetSmartCardName(), "B");
    test::WriteFile(m_root / "atr.cnf", "");
    EXPECT_EQ(access.GetSmartCardName(), "");
    const test::ScopedEnv elsewhere("VC_PATH", m_root / "missing");
    try {
        access.GetSmartCardName();
        FAIL();
    } catch (const SCU::PCSCException& e) {
        EXPECT_EQ(e.GetReturnCode(), 0x80100001);
    }
}

TEST_F(Location, YoungAnswersServeAllObjectsForTheSameNames) {
    std::vector<int> queries;
    Quickly([&](const std::string& reader) {
        queries.clear();
        SCU::PCSCWrapperMicrosoftRegulator one, other;
        const auto locate = [&](SCU::PCSCWrapper& access, const std::string& name,
                                const std::string& where) {
            const bool matches =
                (Locate(access, {name}, where).dwState & SCARD_STATE_ATRMATCH) != 0;
            EXPECT_EQ(matches, name == "A");
            queries.push_back(m_queries);
        };
        locate(one, "A", reader);
        locate(one, "A", reader + "second");
        locate(other, "A", reader);
        locate(one, "A", reader + "second");
        locate(other, "B", reader);
        locate(one, "A", reader);
    });
    EXPECT_EQ(queries, (std::vector<int>{1, 2, 2, 2, 3, 4}));
}

TEST_F(Location, SeesANewCardAtOnce) {
    SCU::PCSCWrapperMicrosoftRegulator access;
    m_state = SCARD_STATE_EMPTY;
    EXPECT_EQ(Locate(access, {"A"}).dwState, m_state);
    m_state = SCARD_STATE_PRESENT;
    EXPECT_NE(Locate(access, {"A"}).dwState & SCARD_STATE_PRESENT, 0U);
}

TEST_F(Location, OldAnswersAreRenewed) {
    SCU::PCSCWrapperMicrosoftRegulator access;
    Locate(access, {"A"});
    std::this_thread::sleep_for(kValidity + 10ms);
    m_state = SCARD_STATE_EMPTY;
    EXPECT_EQ(Locate(access, {"A"}).dwState, m_state);
}

TEST_F(Location, FailedQueryKeepsTheLastAnswerAndGivesTheLockBack) {
    Quickly([&](const std::string& reader) {
        SCU::PCSCWrapperMicrosoftRegulator access;
        m_result = SCARD_S_SUCCESS;
        Locate(access, {"A"}, reader);
        m_result = SCARD_E_SERVICE_STOPPED;
        EXPECT_THROW(Locate(access, {"B"}, reader), SCU::PCSCResetException);
        EXPECT_THROW(Locate(access, {"A"}, reader + "new"), SCU::PCSCResetException);
        EXPECT_THROW(Locate(access, {"A"}, reader + "new"), SCU::PCSCResetException);
        m_result = SCARD_S_SUCCESS;
        Locate(access, {"A"}, reader);
    });
    EXPECT_EQ(m_queries, 4);
}

TEST_F(Location, OneQueryAtATime) {
    std::atomic<int> running = 0;
    std::atomic<bool> overlap = false;
    test::g_scard.GetStatusChange = [&](SCARDCONTEXT, DWORD, SCARD_READERSTATE*, DWORD) -> LONG {
        if (++running > 1)
            overlap = true;
        std::this_thread::sleep_for(50ms);
        --running;
        return SCARD_S_SUCCESS;
    };
    const auto locate = [](const char* reader) {
        SCU::PCSCWrapperMicrosoftRegulator access;
        Locate(access, {"A"}, reader);
    };
    std::thread other(locate, "S");
    locate("R");
    other.join();
    EXPECT_FALSE(overlap);
}

// A thread is in the midst of its first call, which reads a settings file, when the program forks.
TEST_F(Location, ForkedProcessDoesNotWaitForItsParentsThreads) {
    const test::ScopedEnv system("VC_SYSTEM_PATH", m_root.Path());
    for (const char* file : {"LOG", "sem.cnf"}) {
        const std::string path = m_root / file;
        ASSERT_EQ(mkfifo(path.c_str(), 0600), 0);
        std::thread call([] {
            SCU::PCSCWrapperMicrosoftRegulator access;
            Locate(access, {"A"});
        });
        const int writer = open(path.c_str(), O_WRONLY); // waits for the thread
        test::ChildProcess child([&](const auto&) {
            unlink(path.c_str());
            SCU::PCSCWrapperMicrosoftRegulator access;
            return (Locate(access, {"A"}).dwState & SCARD_STATE_ATRMATCH) != 0 ? 0 : 1;
        });
        EXPECT_EQ(child.Join(), 0) << file;
        close(writer);
        call.join();
    }
}

TEST(ProcessCache, FindsNothingWhileAnotherThreadUsesIt) {
    struct Value {
        Value() = default;
        Value(const Value& other) : onCopy(other.onCopy) {
            if (onCopy)
                onCopy();
        }
        std::function<void()> onCopy;
    };
    SCU::ProcessCache<Value> cache;
    Value value;
    bool isFound = true;
    value.onCopy = [&] { std::thread([&] { isFound = cache.Find("a").has_value(); }).join(); };
    cache.Store("a", value);
    EXPECT_FALSE(isFound);
    cache.Free();
}

} // namespace
