// Cards and readers that come and go while programs use the module.
#include "CardProgram.h"
#include "Handshake.h"
#include "OthersConnection.h"
#include "PaceHandshake.h"
#include "Soon.h"
#include "TokenModule/token_module.h"

#include <dlfcn.h>
#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <functional>
#include <future>
#include <iterator>
#include <set>
#include <thread>

using test::Becomes;
using test::CardProgramTest;
using test::ChildProcess;
using test::IasCard;
using test::OthersConnection;
using test::PcscService;
using test::Session;

using namespace std::chrono_literals;

// So many connections are refused, also to the libraries.
static std::atomic<int> g_refusals{0};
// Takes the place of the PC/SC function of this name for the whole process, for which the symbol
// must be visible outside the program. It lets a test make connections fail without a failing
// service.
extern "C" __attribute__((visibility("default"))) LONG
SCardConnect(SCARDCONTEXT context, LPCSTR reader, DWORD mode, DWORD protocols, LPSCARDHANDLE card,
             LPDWORD protocol) {
    // RTLD_NEXT looks behind this definition for the real function; a plain lookup could find this
    // one and recurse. Being static, the pointer is looked up once, also when several threads come
    // first.
    static const auto connect =
        reinterpret_cast<decltype(&SCardConnect)>(dlsym(RTLD_NEXT, "SCardConnect"));
    // With 5 refusals set, five calls get the error and the sixth reaches the service. The
    // comparison before the decrement leaves the counter alone at zero, so ordinary calls don't
    // count it down.
    return g_refusals > 0 && g_refusals-- > 0
               ? SCARD_E_READER_UNAVAILABLE
               : connect(context, reader, mode, protocols, card, protocol);
}

namespace {

using Clock = std::chrono::steady_clock;

// This mechanism does the hashing itself, so tests can hand over a few bytes instead of a digest.
constexpr CK_MECHANISM kRsa = {CKM_SHA256_RSA_PKCS, nullptr, 0};

// Has one entry per thread in /proc/self/task and one per open descriptor in /proc/self/fd, which
// is how a test finds what a stopped library has left behind.
std::ptrdiff_t CountFiles(const char* directory) {
    // The iterator has the directory open while it counts, so in /proc/self/fd it counts itself
    // too. Comparisons hold because that is so before and after.
    const std::filesystem::directory_iterator files(directory);
    return std::distance(begin(files), end(files));
}

// Another program's card, however it answers.
class ForeignCard : public test::FileCard {
public:
    // Adds no files or applications to the base class, so the module finds nothing of its own
    // here.
    ForeignCard() : FileCard("3b0441424344") {}
};

// Lets every command take its time.
class Slowness : public test::Handshake {
public:
    // The pause applies to each command, so opening a card takes this long times the number of
    // commands.
    explicit Slowness(std::chrono::milliseconds pause) : m_pause(pause) {}
    void Reset() override {}
    std::optional<test::FileCard::Answer> Execute(const test::FileCard::Command&) override {
        std::this_thread::sleep_for(m_pause);
        // No answer means that the card goes on and handles the command as usual; only time is
        // added.
        return std::nullopt;
    }

private:
    const std::chrono::milliseconds m_pause;
};

// Lets the first command after a reset take its time.
class SlowStart : public test::Handshake {
public:
    explicit SlowStart(std::chrono::milliseconds pause) : m_pause(pause) {}
    // Arms the pause again, so each insertion or reset is slow once.
    void Reset() override { m_hasStarted = false; }
    std::optional<test::FileCard::Answer> Execute(const test::FileCard::Command&) override {
        // The exchange sets the flag and gives its old value: after a reset the first command
        // reads false and sleeps, the second reads true and goes straight on.
        if (!std::exchange(m_hasStarted, true))
            std::this_thread::sleep_for(m_pause);
        return std::nullopt;
    }

private:
    const std::chrono::milliseconds m_pause;
    bool m_hasStarted = false;
};

// Works through the PKCS#11 library. The library isn't started here, because some tests pull the
// card or slow it down before the start.
class EventsTest : public CardProgramTest {
protected:
    using CardProgramTest::CardProgramTest;

    // Where something has happened up to now.
    std::set<CK_SLOT_ID> Events() const {
        // The set folds repeated events of a slot into one, so a removal and an insertion in slot
        // 1 give just 1. Tests also call this and drop the result, to be rid of what came earlier.
        const std::vector<CK_SLOT_ID> slots = m_library.Events();
        return {slots.begin(), slots.end()};
    }
    // Holds for read-write sessions only; a read-only one has another state after the login and
    // would give false.
    bool IsUserKnown(const Session& session) const {
        CK_SESSION_INFO info = {};
        EXPECT_EQ(m_library->C_GetSessionInfo(session, &info), CKR_OK);
        return info.state == CKS_RW_USER_FUNCTIONS;
    }
    // Looks the key up at each call, so a handle from before a card change isn't used by mistake.
    // An empty result means that no signature came.
    test::Bytes Sign(const Session& session) const {
        return session.Sign(kRsa, session.Find(CKO_PRIVATE_KEY, "RSA key"), {1, 2, 3});
    }
};

// Takes type and name from the same word, so they can't differ: TOK(Login) looks up "TOK_Login"
// with the type of TOK_Login. It needs a member m_module where it is used.
#define TOK(function) m_module.Find<decltype(TOK_##function)>("TOK_" #function)

// The module without the library above it: its own slot numbers and events.
class ModuleTest : public CardProgramTest {
protected:
    using CardProgramTest::CardProgramTest;

    // Also called in the middle of a test, to start the module again after a Finalize.
    void SetUp() override {
        CK_VERSION version;
        EXPECT_EQ(TOK(Initialize)(&version), CKR_OK);
    }
    // Expects success, so a test that finalizes the module must start it again before it ends.
    void TearDown() override { EXPECT_EQ(TOK(Finalize)(nullptr), CKR_OK); }

    std::vector<CK_SLOT_ID> Slots(CK_BBOOL withToken = CK_FALSE) const {
        std::vector<CK_SLOT_ID> slots(20);
        // Goes in as the room in the vector and comes back as the number of slots.
        CK_ULONG count = slots.size();
        CK_RV rv = CKR_CARD_BUSY;
        // A busy card is a passing answer here: the question is repeated until another one comes
        // or the time is up. In the second case the check below fails.
        EXPECT_TRUE(Becomes([&] {
            rv = TOK(GetSlotList)(withToken, slots.data(), &count);
            return rv != CKR_CARD_BUSY;
        }));
        EXPECT_EQ(rv, CKR_OK);
        slots.resize(count);
        return slots;
    }
    // Asking uses the event up: LastEvent tells of a change once and is zero afterwards. A test
    // that needs the events must keep what each call gives.
    DEVICE_STATUS Status(CK_SLOT_ID slot) const {
        DEVICE_STATUS status = {};
        EXPECT_EQ(TOK(GetDeviceStatus)(slot, &status), CKR_OK);
        return status;
    }
    std::string ReadersMaker() const {
        CK_SLOT_INFO info = {};
        EXPECT_EQ(TOK(GetSlotInfo)(1, &info, nullptr), CKR_OK);
        // The field has a fixed length, is padded with blanks and has no terminating zero, so the
        // string is made from the whole array.
        return {std::begin(info.manufacturerID), std::end(info.manufacturerID)};
    }
    // Compares the order of the slots as well as their numbers, and asks again until they match or
    // the time is up.
    bool AwaitSlots(const std::vector<CK_SLOT_ID>& expected, CK_BBOOL withToken = CK_FALSE) const {
        return Becomes([&] { return Slots(withToken) == expected; });
    }

    const test::LoadedLibrary m_module{IAS_TOKEN_LIBRARY};
};

class TwoApplications : public ModuleTest {
protected:
    // Card is static because it runs before the base class, and thus the fixture, exists.
    TwoApplications() : ModuleTest(Card()) {}
    static std::shared_ptr<IasCard> Card() {
        test::CardInformation information;
        information.hasSecondApplication = true;
        return IssuedCard(information);
    }
    // The PIN comes as a copy because the module takes a pointer to bytes that aren't const; the
    // copy lives until the call returns.
    CK_RV LogIn(CK_SLOT_ID slot, std::string pin) const {
        return TOK(Login)(slot, CKU_USER, reinterpret_cast<CK_BYTE*>(pin.data()), pin.size());
    }
};

// The password's window opens, and nobody answers.
class GuardedCard : public EventsTest {
protected:
    GuardedCard() : EventsTest(Card()) {
        // A script stands in for the program that shows the window. At its first start mkdir
        // succeeds and it exits. At the second mkdir fails because the directory exists, so it
        // makes the window file and sleeps. Through exec the sleep has the script's process, and
        // ending that process ends it too.
        const std::string prompter = m_settings / "bin/PinPrompter";
        test::WriteFile(m_settings / "libconf", "usr: " + m_settings.Path() + "\n");
        // First it is asked for translations, and has none.
        test::WriteFile(prompter, "#!/bin/sh\nmkdir " + m_window + "s" +
                                      " 2>/dev/null && exit\ntouch " + m_window +
                                      "\nexec sleep 100\n");
        // Without the right to execute, the script couldn't be started and the window file
        // wouldn't appear.
        chmod(prompter.c_str(), 0755);
    }
    // PACE guards this card with a CAN that the tests don't enter, so it stays closed until it is
    // pulled or the program ends.
    static std::shared_ptr<IasCard> Card() {
        auto card = IasCard::Issued(IasCard::Interface::Contactless);
        test::CardInformation().PutOn(*card);
        test::PaceHandshake::Guard(*card, {{test::PaceHandshake::kCan, "123456"}});
        return card;
    }
    // The file stays once it is made, so a later call in the same test returns at once, also in
    // another process.
    bool AwaitWindow() const {
        return Becomes([this] { return std::filesystem::exists(m_window); });
    }

    // Initialized before the constructor's body runs, which writes this path into the script.
    const std::string m_window = m_settings / "window";
};

} // namespace

// ---- The card ----

TEST_F(EventsTest, PulledCardsTakeTheirUserWithThem) {
    m_library.Start();
    m_library.Slots();
    // Drops the events of the start, so that the first round sees only its own.
    Events();
    // First the same card comes back after the program has noticed its absence, then another card
    // comes too fast for that. In both cases the user must be gone.
    for (const bool isOther : {false, true}) {
        SCOPED_TRACE(isOther);
        const Session before(m_library);
        before.LogIn(kPin);
        CK_MECHANISM mechanism = kRsa;
        const CK_OBJECT_HANDLE key = before.Find(CKO_PRIVATE_KEY, "RSA key");
        // The signature is begun before the card goes and finished after one is back, where it
        // must fail.
        EXPECT_EQ(m_library->C_SignInit(before, &mechanism, key), CKR_OK);

        Pull();
        if (isOther) {
            m_card = IssuedCard(); // so quickly that the program doesn't look meanwhile
        } else {
            EXPECT_TRUE(Becomes([this] { return !m_library.HasToken(); }));
            EXPECT_EQ(Events(), std::set<CK_SLOT_ID>{1});
        }
        Insert();
        std::set<CK_SLOT_ID> events;
        // An event can be told before the card is open again, so both are awaited. The events are
        // kept from the pass in which both hold.
        EXPECT_TRUE(Becomes([&] {
            events = Events();
            return !events.empty() && m_library.HasToken();
        }));
        EXPECT_EQ(events, std::set<CK_SLOT_ID>{1});

        CK_BYTE data[256] = {};
        CK_ULONG length = sizeof data;
        EXPECT_NE(m_library->C_Sign(before, data, 3, data, &length), CKR_OK);
        // The result isn't checked, as the session may have ended with the card.
        m_library->C_CloseSession(before);
        const Session session(m_library);
        EXPECT_FALSE(IsUserKnown(session));
        EXPECT_EQ(session.Find(CKO_DATA, "Private data"), 0U);
        // C_Sign writes to the length, so it must hold the buffer's size again before the next
        // call.
        length = sizeof data;
        const CK_OBJECT_HANDLE hidden = session.Find(CKO_PRIVATE_KEY, "RSA key");
        // It doesn't matter which of the two calls refuses, but without a login no signature may
        // come.
        EXPECT_TRUE(m_library->C_SignInit(session, &mechanism, hidden) != CKR_OK ||
                    m_library->C_Sign(session, data, 3, data, &length) != CKR_OK);
        session.LogIn(kPin);
        EXPECT_FALSE(Sign(session).empty());
        // Closing the last session also ends the login, so the next round can log in afresh.
        m_library->C_CloseAllSessions(1);
        Events();
    }
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
}

TEST_F(ModuleTest, TellsEachEventOnce) {
    EXPECT_EQ(Slots(), (std::vector<CK_SLOT_ID>{1, 2}));
    std::vector<CK_ULONG> events;
    // Collects events while it waits, because each look at the status takes the event away.
    const auto await = [&](bool isPresent) {
        return Becomes([&] {
            const DEVICE_STATUS status = Status(1);
            if (status.LastEvent != 0)
                events.push_back(status.LastEvent);
            return (status.bTokenPresent != CK_FALSE) == isPresent;
        });
    };
    EXPECT_TRUE(await(true));
    const std::string before = ReadersMaker();
    Pull();
    EXPECT_TRUE(await(false));
    // The second wait finds the card already gone and must not add a second removal to the list.
    EXPECT_TRUE(await(false));
    EXPECT_EQ(ReadersMaker(), before) << "the library would take it for another reader";
    Insert();
    EXPECT_TRUE(await(true));
    // A card that isn't ours leaves the removal to tell of.
    Pull();
    m_inserted = std::make_unique<test::InsertedCard>(std::make_shared<ForeignCard>());
    // Gives the module time to look at the foreign card before it is asked. The removal must then
    // still be told, although a card is in the reader.
    std::this_thread::sleep_for(200ms);
    EXPECT_TRUE(await(false));
    EXPECT_EQ(events, (std::vector<CK_ULONG>{CKF_EVENT_CARD_INSERTION, CKF_EVENT_CARD_REMOVAL,
                                             CKF_EVENT_CARD_INSERTION, CKF_EVENT_CARD_REMOVAL}));
}

TEST_F(ModuleTest, LooksAtOthersCardsOnce) {
    const test::InsertedCard foreign(std::make_shared<ForeignCard>(), PcscService::kSecondReader);
    EXPECT_EQ(Slots(CK_TRUE), std::vector<CK_SLOT_ID>{1});
    for (int i = 0; i < 3; ++i) {
        EXPECT_FALSE(Status(2).bTokenPresent);
        CK_TOKEN_INFO info;
        EXPECT_NE(TOK(GetTokenInfo)(2, &info, nullptr), CKR_OK);
    }
    // However often it is asked, the module turns this card down without sending it a single
    // command.
    EXPECT_EQ(foreign.Log(), std::vector<std::string>{});
}

TEST_F(ModuleTest, OpensACardWhenAnotherProgramGivesItBack) {
    {
        // An exclusive connection keeps others out. It ends with this block, and the module must
        // then find the card without a new insertion.
        const OthersConnection other(SCARD_SHARE_EXCLUSIVE);
        EXPECT_EQ(Slots(CK_TRUE), std::vector<CK_SLOT_ID>{});
    }
    EXPECT_TRUE(AwaitSlots({1}, CK_TRUE));
}

TEST_F(ModuleTest, StartsAndEndsDuringAnEndlessTransaction) {
    {
        const OthersConnection other(SCARD_SHARE_SHARED);
        // Nobody ends this transaction before the block does. A Finalize or Initialize that waited
        // for the card would hang here.
        ASSERT_EQ(SCardBeginTransaction(other.card), 0);
        EXPECT_EQ(Slots(CK_TRUE), std::vector<CK_SLOT_ID>{});
        EXPECT_EQ(TOK(Finalize)(nullptr), CKR_OK);
        SetUp();
    }
    EXPECT_TRUE(AwaitSlots({1}, CK_TRUE));
}

TEST_F(ModuleTest, NamesTheReadersMakerWhileOthersUseTheCard) {
    EXPECT_EQ(Slots(CK_TRUE), std::vector<CK_SLOT_ID>{1});
    const OthersConnection other(SCARD_SHARE_SHARED);
    ASSERT_EQ(SCardBeginTransaction(other.card), 0);
    // The name must come although the card is locked, so it can't depend on a transaction with the
    // card.
    EXPECT_EQ(ReadersMaker().substr(0, 8), "Virtual ");
}

TEST_F(TwoApplications, HaveASlotEach) {
    // The second application gets slot 2 and the empty second reader moves to 3. When the card is
    // pulled only slot 2 goes, and the reader keeps its 3.
    EXPECT_EQ(Slots(), (std::vector<CK_SLOT_ID>{1, 2, 3}));
    EXPECT_EQ(Slots(CK_TRUE), (std::vector<CK_SLOT_ID>{1, 2}));
    EXPECT_EQ(LogIn(1, "1234"), CKR_OK);
    EXPECT_EQ(LogIn(2, "4321"), CKR_OK);
    Pull();
    EXPECT_TRUE(AwaitSlots({1, 3}));
    m_card = IssuedCard();
    Insert();
    EXPECT_TRUE(AwaitSlots({1}, CK_TRUE));
    Pull();
    m_card = Card();
    Insert();
    EXPECT_TRUE(AwaitSlots({1, 2}, CK_TRUE));
    // Both were logged in before the card was pulled; the same kind of card in the same slots must
    // not inherit that.
    EXPECT_FALSE(Status(1).bUserLogged);
    EXPECT_FALSE(Status(2).bUserLogged);
}

// ---- Readers and their service ----

TEST_F(ModuleTest, ReadersKeepTheirNumbers) {
    const std::vector<CK_SLOT_ID> fixed{1, 2};
    m_service.Stop();
    EXPECT_EQ(Slots(), std::vector<CK_SLOT_ID>{});
    m_service.Start();
    EXPECT_TRUE(AwaitSlots(fixed));
    EXPECT_TRUE(AwaitSlots({1}, CK_TRUE));
    // The second round shows that the number is used again: a reader plugged in anew is 3, not 4.
    for (int i = 0; i < 2; ++i) {
        m_service.PlugReader();
        EXPECT_TRUE(AwaitSlots({1, 2, 3}));
        m_service.UnplugReader();
        EXPECT_TRUE(AwaitSlots(fixed));
    }
    m_service.Stop();
    EXPECT_TRUE(AwaitSlots({}));
    m_service.Start();
    EXPECT_TRUE(AwaitSlots({1}, CK_TRUE));
}

// ---- The end ----

TEST_F(EventsTest, EndsAtAnyMoment) {
    std::atomic<bool> isOver{false};
    // One full run comes before counting, so that what the library loads or opens once for good is
    // in both counts.
    m_library.Start();
    Events();
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
    const auto threads = CountFiles("/proc/self/task");
    const auto descriptors = CountFiles("/proc/self/fd");

    // Pulls and inserts without pause, so that each round's end meets the card in another state.
    std::thread user([&] {
        while (!isOver) {
            Pull();
            Insert();
        }
    });
    Clock::duration shortest = 1min;
    Clock::duration longest{};
    int rounds = 0;
    // Under the sanitizers each takes long.
    for (const auto end = Clock::now() + 20s; rounds < 200 && Clock::now() < end; ++rounds) {
        m_library.Start();
        // Rounds 0, 4, 8 and so on end right after the start, the others after the slots have been
        // used.
        if (rounds % 4 != 0) {
            m_library.Slots();
            CK_SESSION_HANDLE session;
            // May fail, as the card can be gone at this moment; only the end matters.
            m_library->C_OpenSession(1, CKF_SERIAL_SESSION, nullptr, nullptr, &session);
        }
        const auto start = Clock::now();
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        const Clock::duration time = Clock::now() - start;
        shortest = std::min(shortest, time);
        longest = std::max(longest, time);
    }
    // Must come before the join, or the thread would go on forever.
    isOver = true;
    user.join();
    EXPECT_LT(shortest, 100ms);
    EXPECT_LT(longest, test::kSoon);
    // An ended thread may still be listed for a moment, so this count is awaited.
    EXPECT_TRUE(Becomes([&] { return CountFiles("/proc/self/task") <= threads; }));
    EXPECT_LE(CountFiles("/proc/self/fd"), descriptors);
}

TEST_F(EventsTest, CardIsTriedAgainWhenTheServiceFails) {
    // Pulled before the start, so that the refusals are set before the module first tries this
    // card.
    Pull();
    m_library.Start();
    // Two attempts use up four refusals, and the third loses its first protocol and succeeds with
    // the second.
    g_refusals = 5; // each attempt tries two protocols
    Insert();
    EXPECT_TRUE(Becomes([this] { return m_library.HasToken(1); }));
    EXPECT_EQ(g_refusals, 0);
}

// The leak checker takes what running threads hold for lost.
bool g_endsWithThreads = false;
// LeakSanitizer asks this hook at the end of the process and skips its check when the answer isn't
// zero.
extern "C" __attribute__((visibility("default"))) int __lsan_is_turned_off() {
    return g_endsWithThreads;
}

TEST_F(EventsTest, ProgramsEndWhileACardIsBeingOpened) {
    // With this pause the card is still being opened when the program ends.
    m_card->AddHandshake(std::make_shared<Slowness>(20ms));
    const auto finalize = [this] { EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK); };
    const struct {
        const char* name;
        std::function<void()> end;
    } cases[] = {
        {"exit",
         [] {
             // Set in the child only, so the parent's leak check stays on.
             g_endsWithThreads = true;
             std::exit(0);
         }},
        {"unloading",
         [&] {
             m_library.Unload();
             // A thread left running in the unloaded code would crash in this time, and the parent
             // would see it in the exit code.
             std::this_thread::sleep_for(500ms);
         }},
        {"another thread", [&] { std::thread(finalize).join(); }},
        {"a thread that waits",
         [&] {
             // Each event starts another wait, so just the end of the library gets this thread out
             // of its loop.
             std::thread wait([this] {
                 CK_RV rv = CKR_OK;
                 for (CK_SLOT_ID slot; rv == CKR_OK;)
                     rv = m_library->C_WaitForSlotEvent(0, &slot, nullptr);
                 EXPECT_EQ(rv, CKR_CRYPTOKI_NOT_INITIALIZED);
             });
             std::this_thread::sleep_for(50ms);
             finalize();
             wait.join();
         }},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ChildProcess child([&](const ChildProcess::Parent& parent) {
            m_library.Start();
            Events();
            parent.Report('s');
            parent.Wait();
            c.end();
            return HasFailure() ? 1 : 0;
        });
        // The child has started its library before the card is pulled and inserted, and is then
        // told at once to end.
        EXPECT_EQ(child.Next(), 's');
        Pull();
        Insert();
        child.Tell();
        EXPECT_EQ(child.Join(), 0);
    }
}

TEST_F(EventsTest, AForkedProgramStartsAnew) {
    // The 400 ms cover the fork, which comes 150 ms after the insertion.
    m_card->AddHandshake(std::make_shared<SlowStart>(400ms));
    m_library.Start();
    const Session session(m_library);
    session.LogIn(kPin);
    EXPECT_FALSE(Sign(session).empty());
    Pull();
    Insert();
    // The card is being opened. A fork while the thread allocates stops the sanitizer's allocator.
    std::this_thread::sleep_for(150ms);
    ChildProcess child([this](const ChildProcess::Parent&) {
        // The child has the parent's memory but not its threads, so it must start the library
        // again and log in by itself.
        m_library.Start();
        const Session own(m_library);
        own.LogIn(kPin);
        EXPECT_FALSE(Sign(own).empty());
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(child.Join(), 0);
    m_library->C_CloseSession(session);
    // The fork must not disturb the parent: the opening it had begun still comes to its end.
    EXPECT_TRUE(Becomes([this] { return m_library.HasToken(); }));
    const Session next(m_library);
    next.LogIn(kPin);
    EXPECT_FALSE(Sign(next).empty());
    EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
}

// ---- Cards that ask for a password ----

// Programs that start together find it busy for a moment, and some list their tokens only once.
TEST_F(GuardedCard, IsWaitedForThoughItWasBusy) {
    const ChildProcess program([this](const ChildProcess::Parent& parent) {
        m_library.Start();
        parent.Report('s');
        parent.Wait();
        // Asks for its tokens just once, so this one call must outlast the busy moment and then
        // the window.
        parent.Report(m_library.HasToken() ? 't' : 'n');
        return 0;
    });
    ASSERT_EQ(program.Next(), 's');
    {
        const OthersConnection other(SCARD_SHARE_SHARED);
        EXPECT_EQ(SCardBeginTransaction(other.card), 0);
        program.Tell();
        std::this_thread::sleep_for(200ms);
    }
    EXPECT_TRUE(AwaitWindow());
    // Next blocks, so it runs in a thread of its own and the test can see that no answer comes for
    // two seconds. Pulling the card then ends the wait with 'n'.
    std::future<char> answer = std::async(std::launch::async, [&] { return program.Next(); });
    EXPECT_EQ(answer.wait_for(2s), std::future_status::timeout);
    Pull();
    EXPECT_EQ(answer.get(), 'n');
}

TEST_F(GuardedCard, IsNotWaitedForWhenItComesAfterTheStart) {
    Pull();
    m_library.Start();
    EXPECT_FALSE(m_library.HasToken());
    Insert();
    EXPECT_TRUE(AwaitWindow());
    // The window is open now, and the question must be answered without waiting for it.
    const auto start = Clock::now();
    EXPECT_FALSE(m_library.HasToken());
    EXPECT_LT(Clock::now() - start, test::kSoon);
}

TEST_F(GuardedCard, LeavesOtherSlotsAlone) {
    const test::InsertedCard other(IssuedCard(), PcscService::kSecondReader);
    // Both processes run this. Slot 1 waits for its password while slot 2 is used in full, and the
    // end must not wait for the window.
    const auto use = [&](const std::function<void()>& meanwhile) {
        m_library.Start();
        EXPECT_EQ(m_library.Slots().size(), 2U);
        EXPECT_TRUE(AwaitWindow());
        EXPECT_FALSE(m_library.HasToken(1));
        const Session session(m_library, 2);
        session.LogIn(kPin);
        EXPECT_FALSE(Sign(session).empty());
        meanwhile();
        const auto start = Clock::now();
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        EXPECT_LT(Clock::now() - start, test::kSoon);
    };
    // The second program waits until the first one's window is closed.
    ChildProcess first([&](const ChildProcess::Parent& parent) {
        use([&] {
            parent.Report('w');
            parent.Wait();
        });
        return HasFailure() ? 1 : 0;
    });
    EXPECT_EQ(first.Next(), 'w');
    // Runs while the first program still has its window open, as that one waits to be told.
    use([] {});
    first.Tell();
    EXPECT_EQ(first.Join(), 0);
}
