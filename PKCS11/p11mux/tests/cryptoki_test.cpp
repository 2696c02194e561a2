#include "p11mux/slots/cryptoki.h"

#include "TestModule.h"
#include "TestSupport.h"
#include "p11mux/base/internal_error.h"

#include <gtest/gtest.h>

#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace {

using Ids = std::vector<CK_SLOT_ID>;

class CryptokiTest : public testing::Test {
protected:
    // One PKCS#11 call.
    template <typename... Parameters, typename... Arguments>
    CK_RV Call(CK_RV (Cryptoki::*operation)(Parameters...), Arguments... arguments) {
        CallLock call("test");
        if constexpr (sizeof...(Parameters) > sizeof...(Arguments))
            return (m_cryptoki.*operation)(call, arguments...);
        else
            return (m_cryptoki.*operation)(arguments...);
    }

    CK_RV Initialize(void* args = nullptr) { return Call(&Cryptoki::Initialize, args); }
    CK_RV Finalize() { return Call(&Cryptoki::Finalize, nullptr); }

    Ids List(CK_BBOOL tokenPresent = CK_FALSE) {
        Ids ids(Cryptoki::kMaxSlots);
        CK_ULONG count = ids.size();
        EXPECT_EQ(Call(&Cryptoki::GetSlotList, tokenPresent, ids.data(), &count), CKR_OK);
        ids.resize(count);
        return ids;
    }

    // The slot of the event, or 0 for none.
    CK_SLOT_ID NextEvent(CK_FLAGS flags = CKF_DONT_BLOCK) {
        CK_SLOT_ID slot = 0;
        const CK_RV rv = Call(&Cryptoki::WaitForSlotEvent, flags, &slot, nullptr);
        EXPECT_EQ(rv, slot == 0 ? CKR_NO_EVENT : CKR_OK);
        return slot;
    }

    CK_SESSION_HANDLE Open(CK_SLOT_ID slot) {
        CK_SESSION_HANDLE session = 0;
        EXPECT_EQ(
            Call(&Cryptoki::OpenSession, slot, CKF_SERIAL_SESSION, nullptr, nullptr, &session),
            CKR_OK);
        return session;
    }

    CK_RV SessionInfo(CK_SESSION_HANDLE session, CK_SESSION_INFO* info) {
        return Call(&Cryptoki::GetSessionInfo, session, info);
    }

    std::string DescriptionOf(CK_SLOT_ID slot) {
        CK_SLOT_INFO info = {};
        EXPECT_EQ(Call(&Cryptoki::GetSlotInfo, slot, &info), CKR_OK);
        const std::string text(std::begin(info.slotDescription), std::end(info.slotDescription));
        return text.substr(0, text.find_last_not_of(' ') + 1);
    }

    void SetPeriod(int period) {
        test::WriteFile(m_root / "p11mux/conf",
                        "CheckSlotFrequency: " + std::to_string(period) + "\n");
    }

    // Starts a blocking wait, and returns when it polls.
    std::future<CK_RV> StartWait(CK_SLOT_ID* slot) {
        std::promise<void> start;
        const std::future<void> hasStarted = start.get_future();
        auto result =
            std::async(std::launch::async, [this, slot, start = std::move(start)]() mutable {
                CallLock call("wait", CallLock::kWaiting);
                start.set_value();
                return m_cryptoki.WaitForSlotEvent(call, 0, slot, nullptr);
            });
        hasStarted.wait();
        const CallLock call("test"); // which the wait gives up when it polls
        return result;
    }

    test::TempDir m_root;
    test::ScopedEnv m_env{"VC_PATH", m_root.Path()};
    test::TestModule m_module{m_root.Path()};
    std::unique_ptr<Cryptoki> m_owned = std::make_unique<Cryptoki>();
    Cryptoki& m_cryptoki = *m_owned;
};

TEST_F(CryptokiTest, InitializeTakesArgumentsOfCommonPrograms) {
    const CK_CREATEMUTEX create = [](void**) { return CK_RV{CKR_OK}; };
    const CK_DESTROYMUTEX other = [](void*) { return CK_RV{CKR_OK}; };
    char parameters[] = "parameters";
    const struct {
        CK_C_INITIALIZE_ARGS args;
        CK_RV expected;
    } cases[] = {
        {{nullptr, nullptr, nullptr, nullptr, 0, nullptr}, CKR_OK},
        {{nullptr, nullptr, nullptr, nullptr, CKF_OS_LOCKING_OK, nullptr}, CKR_OK},
        {{create, other, other, other, CKF_OS_LOCKING_OK | CKF_LIBRARY_CANT_CREATE_OS_THREADS,
          nullptr},
         CKR_OK},
        {{create, other, other, other, 0, nullptr}, CKR_CANT_LOCK},
        {{create, nullptr, nullptr, nullptr, CKF_OS_LOCKING_OK, nullptr}, CKR_ARGUMENTS_BAD},
        {{nullptr, other, other, other, 0, nullptr}, CKR_ARGUMENTS_BAD},
        {{nullptr, nullptr, nullptr, nullptr, CKF_OS_LOCKING_OK, parameters}, CKR_ARGUMENTS_BAD},
    };
    for (const auto& [args, expected] : cases) {
        SCOPED_TRACE(&args - &cases[0].args);
        CK_C_INITIALIZE_ARGS copy = args;
        EXPECT_EQ(Initialize(&copy), expected);
        EXPECT_EQ(Finalize(), expected == CKR_OK ? CKR_OK : CKR_CRYPTOKI_NOT_INITIALIZED);
    }
}

TEST_F(CryptokiTest, AnswersOnlyWhileInitialized) {
    CK_INFO info;
    CK_ULONG count = 0;
    CK_SESSION_INFO session;
    const auto expectAll = [&](CK_RV general, CK_RV ofSession) {
        EXPECT_EQ(Call(&Cryptoki::GetInfo, &info), general);
        EXPECT_EQ(Call(&Cryptoki::GetSlotList, CK_FALSE, nullptr, &count), general);
        EXPECT_EQ(SessionInfo(0x11, &session), ofSession);
    };
    expectAll(CKR_CRYPTOKI_NOT_INITIALIZED, CKR_CRYPTOKI_NOT_INITIALIZED);
    EXPECT_EQ(Finalize(), CKR_CRYPTOKI_NOT_INITIALIZED);

    ASSERT_EQ(Initialize(), CKR_OK);
    EXPECT_EQ(Initialize(), CKR_CRYPTOKI_ALREADY_INITIALIZED);
    expectAll(CKR_OK, CKR_SESSION_HANDLE_INVALID);
    EXPECT_EQ(std::string(std::begin(info.manufacturerID), std::end(info.manufacturerID)),
              "Pellmar                         ");

    Open(List().at(0));
    ASSERT_EQ(Finalize(), CKR_OK);
    expectAll(CKR_CRYPTOKI_NOT_INITIALIZED, CKR_CRYPTOKI_NOT_INITIALIZED);
}

TEST_F(CryptokiTest, EndsUninitializedWhenAModuleFails) {
    ASSERT_EQ(Initialize(), CKR_OK);
    Open(List().at(0));
    m_module.Answer("TOK_Finalize", CKR_DEVICE_ERROR);
    EXPECT_EQ(Finalize(), CKR_DEVICE_ERROR);

    m_module.Answer("TOK_Finalize", CKR_OK);
    ASSERT_EQ(Initialize(), CKR_OK);
    EXPECT_EQ(List(), Ids{1});
    EXPECT_EQ(Finalize(), CKR_OK);
}

TEST_F(CryptokiTest, ListsReadersWithAndWithoutCards) {
    m_module.SetSlots({{"Reader A", "", ""}, {"Reader B", "App", "1"}, {"Reader C", "", "2"}});
    ASSERT_EQ(Initialize(), CKR_OK);
    CK_ULONG count = 0;
    EXPECT_EQ(Call(&Cryptoki::GetSlotList, CK_TRUE, nullptr, &count), CKR_OK);
    EXPECT_EQ(count, 2U);
    CK_SLOT_INFO info;
    EXPECT_EQ(Call(&Cryptoki::GetSlotInfo, 1, &info), CKR_OK); // although nothing is listed yet

    EXPECT_EQ(List(CK_TRUE), (Ids{2, 3}));
    EXPECT_EQ(List(), (Ids{1, 2, 3}));
    EXPECT_EQ(DescriptionOf(2), "Reader B - App");
    CK_SLOT_ID slots[2] = {};
    EXPECT_EQ(Call(&Cryptoki::GetSlotList, CK_FALSE, slots, &count), CKR_BUFFER_TOO_SMALL);
    EXPECT_EQ(count, 3U);
    EXPECT_EQ(slots[0], 0U);
    EXPECT_EQ(Call(&Cryptoki::GetSlotList, CK_FALSE, slots, nullptr), CKR_ARGUMENTS_BAD);
}

TEST_F(CryptokiTest, KeepsSlotIdsWhenReadersComeAndGo) {
    m_module.SetSlots({{"Reader A", "", ""}, {"Reader B", "", ""}, {"Reader C", "", "1"}});
    ASSERT_EQ(Initialize(), CKR_OK);
    EXPECT_EQ(List(), (Ids{1, 2, 3}));
    EXPECT_EQ(DescriptionOf(3), "Reader C");

    // The module numbers its slots anew.
    m_module.SetSlots({{"Reader B", "", ""}, {"Reader C", "", ""}});
    EXPECT_EQ(List(), (Ids{2, 3}));
    EXPECT_EQ(DescriptionOf(3), "Reader C");

    m_module.SetSlots({{"Reader C", "", ""}, {"Reader D", "", ""}, {"Reader B", "", ""}});
    EXPECT_EQ(List(), (Ids{1, 2, 3}));
    EXPECT_EQ(DescriptionOf(1), "Reader D");
    EXPECT_EQ(DescriptionOf(3), "Reader C");
}

TEST_F(CryptokiTest, KeepsSessionsWhenOtherReadersChange) {
    m_module.SetSlots({{"Reader", "", "1"}, {"Reader", "", "2"}});
    ASSERT_EQ(Initialize(), CKR_OK);
    List();
    const CK_SESSION_HANDLE session = Open(2);
    m_module.SetSlots({{"Other reader", "", ""}, {"Reader", "", "2"}});
    EXPECT_EQ(List(CK_TRUE), Ids{2});
    EXPECT_EQ(Call(&Cryptoki::NotSupported, session), CKR_FUNCTION_NOT_SUPPORTED);
}

TEST_F(CryptokiTest, LeavesOutOnlySlotsForWhichThereIsNoNumber) {
    m_module.SetSlots({{"Reader", "", "1"}});
    ASSERT_EQ(Initialize(), CKR_OK);
    const CK_SESSION_HANDLE session = Open(1);
    std::vector<test::TestModule::Slot> readers = {{"Reader", "", "1"}};
    while (readers.size() <= Cryptoki::kMaxSlots)
        readers.push_back({"Reader " + std::to_string(readers.size()), "", ""});
    m_module.SetSlots(readers);
    EXPECT_EQ(List().size(), Cryptoki::kMaxSlots);
    EXPECT_EQ(Call(&Cryptoki::NotSupported, session), CKR_FUNCTION_NOT_SUPPORTED);
}

TEST_F(CryptokiTest, ReadersThatComeBackGetTheirNumbers) {
    m_module.SetSlots({{"Reader A", "", ""}, {"Reader B", "", ""}});
    ASSERT_EQ(Initialize(), CKR_OK);
    EXPECT_EQ(List(), (Ids{1, 2}));
    EXPECT_EQ(NextEvent(), 0U);
    m_module.SetSlots({});
    EXPECT_EQ(List(), Ids());
    m_module.SetSlots({{"Reader C", "", ""}, {"Reader B", "", ""}});
    EXPECT_EQ(List(), (Ids{1, 2}));
    EXPECT_EQ(DescriptionOf(2), "Reader B");
    EXPECT_EQ((std::set{NextEvent(), NextEvent()}), (std::set<CK_SLOT_ID>{1, 2}));

    m_module.SetSlots({{"Reader B", "App 1", "1"}, {"Reader B", "App 2", "1"}});
    EXPECT_EQ(List(), (Ids{2, 3}));
    m_module.SetSlots({{"Reader B", "", ""}, {"Reader C", "", ""}});
    EXPECT_EQ(List(), (Ids{1, 2}));
}

// Programs such as browsers list the slots once, or ask just for their number.
TEST_F(CryptokiTest, SlotFollowsTheCardToItsModule) {
    test::TestModule other(m_root.Path(), "other");
    const auto put = [&](const std::string& card, const std::string& othersCard) {
        m_module.SetSlots({{"Reader A", "", ""}, {"Reader B", "", card}});
        other.SetSlots({{"Reader B", "", othersCard}, {"Reader A", "", ""}});
    };
    put("", "");
    ASSERT_EQ(Initialize(), CKR_OK);
    ASSERT_EQ(List().size(), 2U);
    const CK_SLOT_ID slot = DescriptionOf(1) == "Reader B" ? 1 : 2;
    EXPECT_EQ(NextEvent(), 0U);

    CK_SESSION_HANDLE before = 0;
    for (const std::string card : {"1", "2", "1"}) {
        SCOPED_TRACE(card);
        put("", "");
        put(card == "1" ? card : "", card == "2" ? card : "");
        CK_TOKEN_INFO token;
        ASSERT_EQ(Call(&Cryptoki::GetTokenInfo, slot, &token), CKR_OK);
        EXPECT_EQ(token.serialNumber[0], card[0]);
        const CK_SESSION_HANDLE session = Open(slot);
        EXPECT_EQ(Call(&Cryptoki::NotSupported, before), CKR_SESSION_HANDLE_INVALID);
        EXPECT_EQ(Call(&Cryptoki::NotSupported, session), CKR_FUNCTION_NOT_SUPPORTED);
        EXPECT_EQ(NextEvent(), slot);
        before = session;
    }
}

// Whoever listed the slots before any card was there knows only the reader's own number.
TEST_F(CryptokiTest, EachCardIsAtItsReadersOwnNumber) {
    test::TestModule other(m_root.Path(), "other");
    const std::vector<test::TestModule::Slot> none = {{"Reader", "", ""}};
    const std::vector<test::TestModule::Slot> one = {{"Reader", "", "1"}};
    const std::vector<test::TestModule::Slot> two = {{"Reader", "App 1", "1"},
                                                     {"Reader", "App 2", "1"}};
    const auto put = [&](const auto& slots, const auto& othersSlots) {
        m_module.SetSlots(slots);
        other.SetSlots(othersSlots);
        return List(CK_TRUE);
    };
    ASSERT_EQ(Initialize(), CKR_OK);
    put(none, none);
    for (int round = 0; round < 2; ++round) {
        EXPECT_EQ(put(none, two), (Ids{1, 2}));
        EXPECT_EQ(put(one, none), Ids{1});
        EXPECT_EQ(put(none, one), Ids{1});
        EXPECT_EQ(put(two, none), (Ids{1, 2}));
        EXPECT_EQ(put(none, one), Ids{1});
        EXPECT_EQ(put(one, none), Ids{1});
    }
}

TEST_F(CryptokiTest, CardStaysWithTheModuleThroughWhichItIsUsed) {
    test::TestModule other(m_root.Path(), "other");
    const std::vector<test::TestModule::Slot> slots = {{"Reader", "", "1"}};
    m_module.SetSlots(slots);
    other.SetSlots(slots);
    for (const auto& [busy, next] : {std::pair(&m_module, &other), std::pair(&other, &m_module)}) {
        ASSERT_EQ(Initialize(), CKR_OK);
        busy->Answer("TOK_GetTokenInfo", CKR_DEVICE_ERROR);
        next->Answer("TOK_GetTokenInfo", CKR_OK);
        List();
        const CK_SESSION_HANDLE session = Open(1);
        busy->Answer("TOK_GetTokenInfo", CKR_OK);
        next->Answer("TOK_GetTokenInfo", CKR_DEVICE_ERROR);
        List();
        EXPECT_EQ(Call(&Cryptoki::NotSupported, session), CKR_FUNCTION_NOT_SUPPORTED);
        Finalize();
    }
}

// Also when all that the program has asked for since is the number of slots.
TEST_F(CryptokiTest, SessionsStayWithTheirReaderAndCard) {
    m_module.SetSlots({{"Reader A", "", "1"}, {"Reader B", "", "2"}});
    ASSERT_EQ(Initialize(), CKR_OK);
    CK_SESSION_HANDLE sessions[] = {Open(1), Open(2)};
    const auto expectOpen = [&](bool isFirst, bool isSecond) {
        CK_ULONG count = 0;
        EXPECT_EQ(Call(&Cryptoki::GetSlotList, CK_TRUE, nullptr, &count), CKR_OK);
        EXPECT_EQ(Call(&Cryptoki::NotSupported, sessions[0]) == CKR_FUNCTION_NOT_SUPPORTED,
                  isFirst);
        EXPECT_EQ(Call(&Cryptoki::NotSupported, sessions[1]) == CKR_FUNCTION_NOT_SUPPORTED,
                  isSecond);
    };
    expectOpen(true, true);
    // The module has found another application on the first card.
    m_module.SetSlots(
        {{"Reader A", "App 1", "1"}, {"Reader B", "", "2"}, {"Reader A", "App 2", "3"}});
    expectOpen(true, true);
    m_module.SetSlots({{"Reader C", "", "1"}, {"Reader B", "", "2"}});
    expectOpen(false, true);
    m_module.SetSlots({{"Reader A", "", "2"}, {"Reader B", "", "1"}});
    expectOpen(false, false);
}

TEST_F(CryptokiTest, SessionsAndPinsAreForTheCardThatIsThereNow) {
    test::WriteFile(m_root / "p11mux/conf", "DeviceStatusTimeoutMs: 3600000\n");
    m_module.SetSlots({{"Reader", "", "1"}});
    ASSERT_EQ(Initialize(), CKR_OK);
    CK_UTF8CHAR pin[] = "123456";
    const std::function<CK_RV(CK_SESSION_HANDLE)> calls[] = {
        [&](auto session) { return Call(&Cryptoki::Login, session, CKU_USER, pin, 6); },
        [&](auto session) { return Call(&Cryptoki::SetPIN, session, pin, 6, pin, 6); },
        [&](auto session) { return Call(&Cryptoki::InitPIN, session, pin, 6); },
    };
    int card = 1;
    for (const auto& call : calls) {
        const CK_SESSION_HANDLE session = Open(1);
        EXPECT_NE(call(session), CKR_DEVICE_REMOVED);
        EXPECT_EQ(call(0), CKR_SESSION_HANDLE_INVALID);
        m_module.SetSlots({{"Reader", "", std::to_string(++card)}});
        EXPECT_EQ(call(session), CKR_DEVICE_REMOVED);
        m_module.SetSlots({{"Reader", "", ""}});
        EXPECT_EQ(call(session), CKR_DEVICE_REMOVED);
        Call(&Cryptoki::CloseSession, session);
        EXPECT_EQ(call(0), CKR_DEVICE_REMOVED);
        m_module.SetSlots({{"Reader", "", std::to_string(card)}});
    }
    m_module.Answer("TOK_Login", CKR_SLOT_ID_INVALID); // the reader has just gone
    EXPECT_EQ(calls[0](Open(1)), CKR_DEVICE_REMOVED);
}

TEST_F(CryptokiTest, ReportsEachEventOnce) {
    m_module.SetSlots({{"Reader A", "", "1"}, {"Reader B", "", ""}});
    ASSERT_EQ(Initialize(), CKR_OK);
    for (int initialization = 0; initialization < 2; ++initialization) {
        SCOPED_TRACE(initialization);
        EXPECT_EQ(List(), (Ids{1, 2}));
        EXPECT_EQ(NextEvent(), 0U);
        List(CK_TRUE);
        List();
        EXPECT_EQ(NextEvent(), 0U);

        // A new reader with a card in it is one event.
        m_module.SetSlots({{"Reader B", "", "2"}, {"Reader C", "", "3"}});
        EXPECT_EQ(NextEvent(), 1U);
        EXPECT_EQ(NextEvent(), 2U);
        EXPECT_EQ(NextEvent(), 0U);

        // What nobody has asked for is forgotten with the initialisation.
        m_module.SetSlots({{"Reader A", "", "1"}, {"Reader B", "", ""}});
        List();
        ASSERT_EQ(Finalize(), CKR_OK);
        ASSERT_EQ(Initialize(), CKR_OK);
    }
}

TEST_F(CryptokiTest, ReadersThatGoAreOneEvent) {
    test::TestModule other(m_root.Path(), "other");
    const std::vector<test::TestModule::Slot> before = {{"Reader A", "", ""}};
    const std::vector<test::TestModule::Slot> both = {{"Reader A", "", ""}, {"Reader B", "", ""}};
    m_module.SetSlots(both);
    other.SetSlots(both);
    ASSERT_EQ(Initialize(), CKR_OK);
    List();
    EXPECT_EQ(NextEvent(), 0U);
    for (const char* const question : {"TOK_Open", "TOK_GetDeviceStatus"}) {
        SCOPED_TRACE(question);
        // It goes after it was listed, and not for all modules at once.
        m_module.Answer(question, CKR_SLOT_ID_INVALID);
        other.Answer(question, CKR_SLOT_ID_INVALID);
        EXPECT_EQ(NextEvent(), 0U);
        m_module.Answer(question, CKR_OK);
        other.Answer(question, CKR_OK);
        m_module.SetSlots(before);
        EXPECT_EQ(NextEvent(), 0U);
        other.SetSlots(before);
        EXPECT_EQ(NextEvent(), 2U);
        EXPECT_EQ(NextEvent(), 0U);

        // The program hasn't used it when it goes again.
        other.SetSlots(both);
        EXPECT_EQ(List(), (Ids{1, 2}));
        EXPECT_EQ(NextEvent(), 2U);
        other.SetSlots(before);
        EXPECT_EQ(NextEvent(), 2U);
        EXPECT_EQ(NextEvent(), 0U);
        m_module.SetSlots(both);
        other.SetSlots(both);
        EXPECT_EQ(NextEvent(), 2U);
    }
}

TEST_F(CryptokiTest, ReportsEventsBesideAFailingReader) {
    test::TestModule other(m_root.Path(), "other");
    m_module.SetSlots({{"Reader A", "", ""}});
    ASSERT_EQ(Initialize(), CKR_OK);
    EXPECT_EQ(NextEvent(), 0U);
    other.Answer("TOK_GetDeviceStatus", CKR_DEVICE_ERROR);
    m_module.SetSlots({{"Reader A", "", "1"}});
    EXPECT_NE(NextEvent(), 0U);
}

TEST_F(CryptokiTest, WaitLetsOtherCallsRunUntilAnEvent) {
    SetPeriod(0);
    m_module.SetSlots({{"Reader A", "", "1"}, {"Reader B", "", ""}});
    ASSERT_EQ(Initialize(), CKR_OK);
    List();
    CK_SLOT_ID slot = 0;
    std::future<CK_RV> wait = StartWait(&slot);
    const CK_SESSION_HANDLE session = Open(1);
    CK_SESSION_INFO info;
    EXPECT_EQ(SessionInfo(session, &info), CKR_OK);

    m_module.SetSlots({{"Reader A", "", "1"}, {"Reader B", "", "2"}});
    EXPECT_EQ(wait.get(), CKR_OK);
    EXPECT_EQ(slot, 2U);

    wait = StartWait(&slot);
    m_module.Answer("TOK_GetDeviceStatus", CKR_DEVICE_ERROR);
    EXPECT_EQ(wait.get(), CKR_DEVICE_ERROR);
}

TEST_F(CryptokiTest, WaitsEndAtOnceWithTheLibrary) {
    SetPeriod(60000);
    CK_SLOT_ID slots[2] = {};
    for (const bool isFinalized : {true, false}) {
        SCOPED_TRACE(isFinalized);
        ASSERT_EQ(Initialize(), CKR_OK);
        List();
        std::future<CK_RV> waits[] = {StartWait(&slots[0]), StartWait(&slots[1])};
        if (isFinalized)
            EXPECT_EQ(Finalize(), CKR_OK);
        else
            m_owned.reset();
        for (std::future<CK_RV>& wait : waits) {
            ASSERT_EQ(wait.wait_for(std::chrono::seconds(30)), std::future_status::ready);
            EXPECT_EQ(wait.get(), CKR_CRYPTOKI_NOT_INITIALIZED);
        }
    }
}

TEST_F(CryptokiTest, FindsTheSlotOfASession) {
    m_module.SetSlots({{"Reader A", "", "1"}, {"Reader B", "", "2"}});
    ASSERT_EQ(Initialize(), CKR_OK);
    List();
    const CK_SESSION_HANDLE session = Open(2);
    EXPECT_EQ(session, 0x12U);

    g_ulInternalError = kModuleNotLoaded;
    for (const CK_ULONG error : {CK_ULONG{kModuleNotLoaded}, CK_ULONG{0}}) {
        CK_SESSION_INFO info;
        ASSERT_EQ(SessionInfo(session, &info), CKR_OK);
        EXPECT_EQ(info.slotID, 2U);
        EXPECT_EQ(info.ulDeviceError, error);
    }
    EXPECT_EQ(Call(&Cryptoki::NotSupported, session), CKR_FUNCTION_NOT_SUPPORTED);

    CK_BYTE value[] = {1, 2, 3};
    CK_ULONG length = sizeof value;
    const CK_ULONG id = test::TestModule::kParameter;
    EXPECT_EQ(Call(&Cryptoki::VEX_SetSpecificParam, session, id, length, value), CKR_OK);
    EXPECT_EQ(Call(&Cryptoki::VEX_GetSpecificParam, 1, id, &length, nullptr), CKR_OK);
    EXPECT_EQ(length, 0U);
    EXPECT_EQ(Call(&Cryptoki::VEX_GetSpecificParam, 2, id, &length, nullptr), CKR_OK);
    EXPECT_EQ(length, sizeof value);
    EXPECT_EQ(Call(&Cryptoki::VEX_GetSpecificParam, 3, id, &length, value), CKR_SLOT_ID_INVALID);

    for (const CK_SESSION_HANDLE handle : {0UL, 0x10UL, 0x11UL, 0x13UL, 0x22UL, ~0UL}) {
        SCOPED_TRACE(handle);
        EXPECT_EQ(Call(&Cryptoki::NotSupported, handle), CKR_SESSION_HANDLE_INVALID);
        EXPECT_EQ(Call(&Cryptoki::CloseSession, handle), CKR_SESSION_HANDLE_INVALID);
    }
    EXPECT_EQ(Call(&Cryptoki::CloseAllSessions, 0), CKR_SLOT_ID_INVALID);
    EXPECT_EQ(Call(&Cryptoki::CloseSession, session), CKR_OK);
    EXPECT_EQ(Call(&Cryptoki::NotSupported, session), CKR_SESSION_HANDLE_INVALID);
}

} // namespace
