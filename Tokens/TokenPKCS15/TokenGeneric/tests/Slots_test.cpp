// Cards and readers that come and go while programs use the module.
#include "OthersConnection.h"
#include "SmallCards.h"
#include "Soon.h"
#include "TokenModule/extensions.h"
#include "TokenModule/token_module.h"

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <map>
#include <thread>

using namespace test;
using namespace std::chrono_literals;

namespace {

using Clock = std::chrono::steady_clock;

constexpr CK_MECHANISM kRsa = {CKM_SHA256_RSA_PKCS, nullptr, 0};

// Another program's card, however it answers.
class ForeignCard : public FileCard {
public:
    ForeignCard() : FileCard("3b0441424344") {}
};

// Slot numbers in this fixture are the library's, where the first reader's card is slot 1.
// ModuleTest below calls the module directly and counts from 0, so the same card is slot 0 there.
class SlotsTest : public SmallCardTest {
protected:
    // Takes whatever m_card holds at this moment, so a test that swaps cards sets m_card before
    // calling it. Call Pull first when a card is in: the assignment builds the new InsertedCard
    // before it destroys the old one.
    void Insert() { m_inserted = std::make_unique<InsertedCard>(m_card); }
    void Pull() { m_inserted.reset(); }

    bool HasCard(const std::string& serialNumber) const {
        CK_TOKEN_INFO info = {};
        // The serial number in CK_TOKEN_INFO is a fixed field of 16 characters with no terminating
        // null. Comparing with both ends given demands equal lengths, so a shorter string doesn't
        // match by its beginning.
        return m_library->C_GetTokenInfo(1, &info) == CKR_OK &&
               std::equal(std::begin(info.serialNumber), std::end(info.serialNumber),
                          serialNumber.begin(), serialNumber.end());
    }
    // 0 without a token.
    CK_SESSION_HANDLE Open(CK_SLOT_ID slot = 1) const {
        CK_SESSION_HANDLE session = 0;
        m_library->C_OpenSession(slot, CKF_SERIAL_SESSION, nullptr, nullptr, &session);
        return session;
    }
    // Whether the program has noticed that the card of that session went, and has one again.
    bool HasNewToken(CK_SESSION_HANDLE before, CK_SLOT_ID slot = 1) const {
        // A token alone proves nothing, as it may still be the old card that the module has not
        // yet missed. The old session must be dead first. A handle of 0 is invalid from the start,
        // so with it this waits just for a token.
        CK_SESSION_INFO info = {};
        return m_library->C_GetSessionInfo(before, &info) != CKR_OK && m_library.HasToken(slot);
    }
    void Use(CK_SLOT_ID slot = 1) const {
        const Session session(m_library, slot);
        session.LogIn("1234");
        EXPECT_FALSE(session.Sign(kRsa, session.Find(CKO_PRIVATE_KEY, "signing"), {1}).empty());
        // Closing a program's last session with a token also logs it out, so the next Use has to
        // give the PIN again.
        m_library->C_CloseSession(session);
    }
};

// The module without the library above it: its own slot numbers and events.
class ModuleTest : public SlotsTest {
protected:
    void SetUp() override { Start(); }
    // Expects a module that is running. A test that calls TearDown itself must call Start again
    // before it ends, or this last Finalize has nothing to end.
    void TearDown() override { EXPECT_EQ(TOK(m_module, Finalize)(nullptr), CKR_OK); }

    void Start() const {
        CK_VERSION version;
        EXPECT_EQ(TOK(m_module, Initialize)(&version), CKR_OK);
    }
    std::vector<CK_SLOT_ID> Slots(CK_BBOOL withToken = CK_FALSE) const {
        std::vector<CK_SLOT_ID> slots(15);
        // Goes in as the room in the array and comes back as the number of slots filled in, to
        // which the array is then cut.
        CK_ULONG count = slots.size();
        EXPECT_EQ(TOK(m_module, GetSlotList)(withToken, slots.data(), &count), CKR_OK);
        slots.resize(count);
        return slots;
    }
    DEVICE_STATUS Status(CK_SLOT_ID slot = 0) const {
        DEVICE_STATUS status = {};
        EXPECT_EQ(TOK(m_module, GetDeviceStatus)(slot, &status), CKR_OK);
        return status;
    }
    CK_RV Set(CK_ULONG parameter, CK_SLOT_ID slot = 0) const {
        return TOK(m_module, SetParam)(slot, parameter, 0, nullptr);
    }
    CK_RV LogIn(CK_SLOT_ID slot = 0) const {
        unsigned char pin[] = {'1', '2', '3', '4'};
        return TOK(m_module, Login)(slot, CKU_USER, pin, 4);
    }

    const LoadedLibrary m_module{SMALL_TOKEN_LIBRARY};
};

} // namespace

// ---- What programs see ----

TEST_F(SlotsTest, TellsOfEachCardOnce) {
    m_library.Start();
    m_library.Slots();
    // Takes out what starting and listing may have left, so that the later checks see just the
    // events of the cards moved here.
    m_library.Events();
    const std::vector<CK_SLOT_ID> one{1};
    Pull();
    EXPECT_TRUE(Becomes([&] { return !m_library.HasToken(); }));
    EXPECT_EQ(m_library.Events(), one);
    Insert();
    EXPECT_TRUE(Becomes([&] { return m_library.HasToken(); }));
    EXPECT_EQ(m_library.Events(), one);
    Pull();
    m_card = SmallCard("1112131415161718");
    Insert(); // before the program asks what happened
    EXPECT_TRUE(Becomes([&] { return HasCard("1112131415161718"); }));
    // Removal and insertion came without a question in between, yet slot 1 is told once, and the
    // next call has nothing left to tell.
    EXPECT_EQ(m_library.Events(), one);
    EXPECT_EQ(m_library.Events(), std::vector<CK_SLOT_ID>{});
    std::vector<CK_SLOT_ID> events;
    m_service.PlugReader();
    // Asking for events uses them up, so the poll keeps the answer that ended it; a further call
    // would come back empty.
    EXPECT_TRUE(Becomes([&] { return !(events = m_library.Events()).empty(); }));
    EXPECT_EQ(events, std::vector<CK_SLOT_ID>{3});
    m_service.UnplugReader();
    EXPECT_TRUE(Becomes([&] { return !(events = m_library.Events()).empty(); }));
    EXPECT_EQ(events, std::vector<CK_SLOT_ID>{3});
    EXPECT_EQ(m_library.Events(), std::vector<CK_SLOT_ID>{});
}

TEST_F(SlotsTest, NeedsNoSecondList) {
    // The cases run in this order on one running library, each starting from the card the one
    // before left in. The first needs the empty reader made by the Pull below, where Open gives 0.
    const struct {
        const char* name;
        std::function<void()> happens;
    } cases[] = {
        {"first card", [this] { Insert(); }},
        {"same card",
         [this] {
             Pull();
             Insert();
         }},
        {"other card",
         [this] {
             Pull();
             m_card = SmallCard("1112131415161718");
             Insert();
         }},
        {"service",
         [this] {
             m_service.Stop();
             m_service.Start();
         }},
    };
    Pull();
    m_library.Start();
    // The one list the program asks for, taken while the reader is empty. What comes later has to
    // be found through calls that name slot 1.
    m_library.Slots();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        const CK_SESSION_HANDLE before = Open();
        c.happens();
        EXPECT_TRUE(Becomes([&] { return HasNewToken(before); }));
        Use();
    }
}

TEST_F(SlotsTest, EndsAtAnyMoment) {
    std::atomic<bool> isOver{false};
    // Until the join, m_inserted belongs to this thread, so the rounds below must not call Pull or
    // Insert. Their checks don't return early either: leaving with the thread unjoined would end
    // the whole process.
    std::thread user([&] {
        while (!isOver) {
            Pull();
            Insert();
        }
    });
    Clock::duration longest{};
    for (int round = 0; round < 30; ++round) {
        m_library.Start();
        // Rounds 0, 3, 6 and so on end the library straight after its start, the others after a
        // list and an attempt at a session, which may meet an empty reader. The slowest end of the
        // 30 is what counts.
        if (round % 3 != 0) {
            m_library.Slots();
            Open();
        }
        const auto start = Clock::now();
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        longest = std::max(longest, Clock::now() - start);
    }
    isOver = true;
    user.join();
    EXPECT_LT(longest, test::kSoon);
}

TEST_F(SlotsTest, StartsWhenThereAreThreadsAgain) {
    pthread_attr_t usual;
    pthread_attr_t impossible;
    pthread_getattr_default_np(&usual);
    pthread_attr_init(&impossible);
    // A stack of 2^50 bytes is more than a process can map, so creating a thread with the default
    // attributes fails. The default holds for the whole process and must be put back before
    // anything else needs a thread.
    pthread_attr_setstacksize(&impossible, std::size_t{1} << 50);
    pthread_setattr_default_np(&impossible);
    EXPECT_NE(m_library->C_Initialize(nullptr), CKR_OK); // the leak checker sees what stays
    pthread_setattr_default_np(&usual);
    m_library.Start();
    m_library.Slots();
    Use();
}

// ---- Applications ----

TEST_F(SlotsTest, EachApplicationHasASlot) {
    m_installation.Configure("Applications: 3\n");
    m_library.Start();
    EXPECT_EQ(m_library.Slots().size(), 4U);
    // Three applications on the first card take slots 1 to 3, and the second reader has the fourth
    // slot. The handles start at 0, so round 0 just waits for tokens, while later rounds also wait
    // for the sessions opened before the pull to die.
    std::map<CK_SLOT_ID, CK_SESSION_HANDLE> sessions{{1, 0}, {2, 0}, {3, 0}};
    for (int round = 0; round < 3; ++round) {
        for (auto& [slot, session] : sessions) {
            SCOPED_TRACE(std::to_string(round) + "/" + std::to_string(slot));
            EXPECT_TRUE(
                Becomes([&, slot = slot, before = session] { return HasNewToken(before, slot); }));
            Use(slot);
        }
        for (auto& [slot, session] : sessions)
            session = Open(slot);
        Pull();
        // Round 1 gives the module time to notice the empty reader, which shrinks to a single
        // slot: 1 + 1 = 2, then 3 + 1 = 4 again. The other rounds put the card back at once.
        if (round == 1) {
            EXPECT_TRUE(Becomes([&] { return m_library.Slots().size() == 2; }));
        }
        Insert();
        if (round == 1) {
            EXPECT_TRUE(Becomes([&] { return m_library.Slots().size() == 4; }));
        }
    }
}

TEST_F(SlotsTest, TakesAsManyApplicationsAsThereIsRoomFor) {
    m_installation.Configure("Applications: 20\n");
    m_library.Start();
    const std::vector<CK_SLOT_ID> slots = m_library.Slots();
    EXPECT_EQ(slots.size(), 15U);
    // The last slot must work and not merely be listed, although 20 applications were asked for
    // and 15 slots were given.
    Use(15);
}

TEST_F(ModuleTest, ListsDontDisturbUsers) {
    m_installation.Configure("Applications: 2\n");
    EXPECT_EQ(Slots(), (std::vector<CK_SLOT_ID>{0, 1, 2}));
    Pull();
    Insert();
    AwaitNewCard(m_module, 1);
    EXPECT_EQ(LogIn(1), CKR_OK);
    // Clearing after the login leaves the log to the calls that follow: a list and a status must
    // send the card no command and must keep the login.
    m_inserted->ClearLog();
    EXPECT_EQ(Slots(), (std::vector<CK_SLOT_ID>{0, 1, 2}));
    EXPECT_TRUE(Status(1).bUserLogged);
    EXPECT_EQ(m_inserted->Log(), std::vector<std::string>{});
}

// ---- Cards of others ----

TEST_F(ModuleTest, FindsACardWhenAnotherProgramGivesItBack) {
    {
        const OthersConnection other(SCARD_SHARE_EXCLUSIVE);
        EXPECT_EQ(Slots(), (std::vector<CK_SLOT_ID>{0, 1}));
        EXPECT_FALSE(Status().bTokenPresent);
    }
    // There is no waiting here: the first question after the other program lets go must already
    // find the card.
    EXPECT_TRUE(Status().bTokenPresent);
    EXPECT_EQ(LogIn(), CKR_OK);
    Pull();
    EXPECT_TRUE(Becomes([&] { return Status().LastEvent == CKF_EVENT_CARD_REMOVAL; }));
    Insert();
    const OthersConnection other(SCARD_SHARE_EXCLUSIVE);
    EXPECT_TRUE(Becomes([&] { return Status().LastEvent == CKF_EVENT_CARD_INSERTION; }));
}

TEST_F(ModuleTest, DoesntWaitForThoseWhoUseItsCard) {
    Slots();
    // Declared before the connection so that it is destroyed after it. If the calls did wait for
    // the transaction, leaving the test would first close the connection and free them, and the
    // future's destructor could then join them, giving a failure instead of a hang.
    std::future<void> calls;
    const OthersConnection other(SCARD_SHARE_SHARED);
    ASSERT_EQ(SCardBeginTransaction(other.card), 0);
    calls = std::async(std::launch::async, [this] {
        EXPECT_EQ(Slots(CK_TRUE), std::vector<CK_SLOT_ID>{0});
        EXPECT_TRUE(Status().bTokenPresent);
        TearDown();
        Start();
    });
    EXPECT_EQ(calls.wait_for(test::kSoon), std::future_status::ready);
}

TEST_F(ModuleTest, LooksAtOthersCardsOnce) {
    const InsertedCard foreign(std::make_shared<ForeignCard>(), PcscService::kSecondReader);
    EXPECT_TRUE(Becomes([&] { return Slots(CK_TRUE).size() == 2; }));
    EXPECT_FALSE(Status(1).bTokenPresent);
    // Counted after the first Status, since that look may cost commands. Three more rounds of
    // list, status and refused login must add none.
    const auto commands = foreign.Log().size();
    for (int i = 0; i < 3; ++i) {
        Slots();
        EXPECT_FALSE(Status(1).bTokenPresent);
        EXPECT_NE(LogIn(1), CKR_OK);
    }
    EXPECT_EQ(foreign.Log().size(), commands);
    EXPECT_EQ(LogIn(0), CKR_OK);
}

TEST_F(ModuleTest, NeverGivesAPinToAnotherCard) {
    Slots();
    Pull();
    Insert();
    EXPECT_TRUE(Becomes([&] {
        const bool isLoggedIn = LogIn() == CKR_OK;
        Status(); // the module may have seen only the removal by then
        return isLoggedIn;
    })) << "the same one";
    Pull();
    m_card = SmallCard("1112131415161718", "9999");
    Insert();
    EXPECT_NE(LogIn(), CKR_OK);
    // A refused login proves little, because a card with another PIN would refuse 1234 as well.
    // The log shows whether the PIN was sent at all.
    for (const std::string& command : m_inserted->Log())
        EXPECT_NE(command.substr(0, 4), "0020") << command;
}

TEST_F(ModuleTest, LetsOthersHaveTheCardUntilItsDialogEnds) {
    const std::string window = m_installation.AddPrompter();
    Slots();
    // Without a PIN the call stays in the dialog, so it runs in a thread of its own. Meanwhile
    // another program must get its transaction, and pulling the card must end the dialog with an
    // error.
    std::future<CK_RV> login = std::async(
        std::launch::async, [this] { return TOK(m_module, Login)(0, CKU_USER, nullptr, 0); });
    EXPECT_TRUE(Becomes([&] { return std::filesystem::exists(window); }));
    const auto use = std::async(std::launch::async, [] {
        const OthersConnection other(SCARD_SHARE_SHARED);
        EXPECT_EQ(SCardBeginTransaction(other.card), 0);
    });
    EXPECT_EQ(use.wait_for(test::kSoon), std::future_status::ready);
    Pull();
    EXPECT_EQ(login.wait_for(test::kSoon), std::future_status::ready);
    EXPECT_NE(login.get(), CKR_OK);
}

TEST_F(ModuleTest, LeavesOutExcludedReaders) {
    TearDown();
    m_installation.Exclude(PcscService::kReader);
    Start();
    EXPECT_EQ(Slots(), std::vector<CK_SLOT_ID>{0});
    m_installation.Exclude(PcscService::kPluggedReader);
    m_service.PlugReader();
    // A reader that must stay out gives nothing to poll for, so the test allows a fixed time in
    // which it could wrongly appear.
    std::this_thread::sleep_for(300ms);
    EXPECT_EQ(Slots(), std::vector<CK_SLOT_ID>{0});
}

// ---- Locks ----

TEST_F(ModuleTest, KeepsOthersAwayWhileLocked) {
    m_installation.Configure("Applications: 2\n");
    Slots();
    // Four ways in which a lock ends. In each, the other program's transaction must still be
    // waiting after 200 ms, and must come through or fail soon after the lock is gone.
    const struct {
        const char* name;
        std::function<void()> end;
    } cases[] = {
        {"unlocked", [&] { EXPECT_EQ(Set(TOKPARAM_UNLOCK, 1), CKR_OK); }},
        {"other card",
         [&] {
             Pull();
             Insert();
             AwaitNewCard(m_module, 1);
             EXPECT_EQ(LogIn(1), CKR_OK);
         }},
        {"read anew", [&] { EXPECT_EQ(Set(TOKPARAM_RESUME, 0), CKR_OK); }},
        {"end",
         [&] {
             TearDown();
             Start();
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Slots();
        EXPECT_EQ(Set(TOKPARAM_LOCK, 1), CKR_OK);
        const OthersConnection other(SCARD_SHARE_SHARED);
        EXPECT_EQ(LogIn(1), CKR_OK);
        const std::future<void> wait = std::async(std::launch::async, [&] {
            if (SCardBeginTransaction(other.card) == 0)
                SCardEndTransaction(other.card, SCARD_LEAVE_CARD);
        });
        // The lock was set through slot 1, but slot 0 is another application on the same card. Its
        // login must work under the lock and must not release it.
        EXPECT_EQ(LogIn(0), CKR_OK);
        EXPECT_EQ(wait.wait_for(200ms), std::future_status::timeout);
        c.end();
        EXPECT_EQ(wait.wait_for(test::kSoon), std::future_status::ready);
    }
}

TEST_F(ModuleTest, OpensAgainWhatWasClosed) {
    Slots();
    // The second round shows that Close leaves the slot fit to be opened and logged in to again,
    // without a new list.
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(TOK(m_module, Open)(0), CKR_OK);
        EXPECT_EQ(LogIn(), CKR_OK);
        EXPECT_EQ(TOK(m_module, Close)(0), CKR_OK);
    }
}

TEST_F(ModuleTest, SuspendsAndResumes) {
    Slots();
    // Suspending hides the token and refuses logins until one of two things happens: a resume,
    // here through slot 1 although slot 0 was suspended, or a new start of the module.
    for (const bool isStartedAnew : {false, true}) {
        EXPECT_EQ(LogIn(), CKR_OK);
        EXPECT_EQ(Set(TOKPARAM_SUSPEND), CKR_OK);
        const DEVICE_STATUS status = Status();
        EXPECT_FALSE(status.bTokenPresent || status.bUserLogged);
        EXPECT_NE(LogIn(), CKR_OK);
        if (isStartedAnew) {
            TearDown();
            Start();
            Slots();
        } else {
            EXPECT_EQ(Set(TOKPARAM_RESUME, 1), CKR_OK) << "in whatever slot";
        }
        EXPECT_TRUE(Status().bTokenPresent);
        EXPECT_EQ(LogIn(), CKR_OK);
    }
}
