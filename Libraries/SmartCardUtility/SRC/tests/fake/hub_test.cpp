#include "SmartCardUtility/SRC/tests/fake/HubTest.h"

#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <atomic>
#include <future>
#include <list>

namespace {

using SCU::SCUFactory;
using SCU::SharedContext;
using test::HubTest;
using test::kCard;
using test::kEmpty;
using StatusList = std::list<SCUFactory::PCSCStatus>;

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

TEST_F(HubTest, ReleaseIsHarmlessTwice) {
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
    EXPECT_EQ(contexts, 0);
}

} // namespace
