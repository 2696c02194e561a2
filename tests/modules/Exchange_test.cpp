// Cards that come, go and change places while a program is open. Each has a PIN of its own.
#include "ModulesProgram.h"
#include "NssKey.h"
#include "OthersConnection.h"
#include "Stop.h"

#include <signal.h>

#include <chrono>
#include <functional>
#include <thread>

using namespace test;

namespace {

// The session or the object was one of a card that has gone.
bool IsGone(CK_RV rv) {
    return rv == CKR_SESSION_HANDLE_INVALID || rv == CKR_DEVICE_REMOVED;
}

class ExchangeTest : public ModulesProgram, public testing::WithParamInterface<const char*> {
protected:
    static constexpr const char* kReader = PcscService::kReader;
    static constexpr const char* kSecondReader = PcscService::kSecondReader;
    static constexpr const char* kPluggedReader = PcscService::kPluggedReader;

    void Start(const std::string& settings = "") {
        Configure("MergeMode: " + std::string(GetParam()) + "\n" + settings);
        m_library.Start();
    }
    // Pulls the cards, too.
    void End() {
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        for (Card* const card : {&m_ias, &m_p15, &m_otherIas, &m_otherP15})
            card->Pull();
    }

    // Each way that a card can be followed by another one.
    void ForEachPair(const std::function<void(Card&, Card&)>& play) {
        for (Card* const first : {&m_ias, &m_p15})
            for (Card* const next : {&m_otherIas, &m_otherP15}) {
                SCOPED_TRACE(std::string(first->key) + ", then " + next->key);
                play(*first, *next);
                End();
            }
    }

    // How many cards it sees when it only asks for their number.
    CK_ULONG CountCards() const {
        CK_ULONG count = 0;
        EXPECT_EQ(m_library->C_GetSlotList(CK_TRUE, nullptr, &count), CKR_OK);
        return count;
    }

    // Whether it is there for one of the modules, which see for themselves.
    bool HasPluggedReader() const {
        const std::vector<CK_SLOT_ID> slots = m_library.Slots();
        return std::any_of(slots.begin(), slots.end(), [&](CK_SLOT_ID slot) {
            CK_SLOT_INFO info = {};
            m_library->C_GetSlotInfo(slot, &info);
            const std::string reader = kPluggedReader;
            return std::equal(reader.begin(), reader.end(), info.slotDescription);
        });
    }

    // Nobody plugs a reader in again before a busy machine has seen that it was gone. A program that
    // doesn't look can't tell when that is.
    void AwaitUnplugged(bool looks) const {
        if (looks)
            EXPECT_TRUE(Becomes([&] { return !HasPluggedReader(); }));
        else
            std::this_thread::sleep_for(std::chrono::seconds(2));
    }

    void StartBrowser() {
        Configure("MergeMode: " + std::string(GetParam()) + "\n");
        ASSERT_TRUE(StartNssWith(P11MUX_LIBRARY));
    }
    static std::string NameOf(const Card& card) {
        return "Test card:" + std::string(card.certificate);
    }

    // Whether it got a PIN that isn't its own.
    static bool HasWrongPin(const Card& card) {
        const std::vector<std::string> log = card.inserted->Log();
        return std::any_of(log.begin(), log.end(), [&](const std::string& line) {
            constexpr std::size_t kQuestion = 10; // digits of one that asks for the tries left
            const std::size_t answer = line.find(" -> 63c");
            return line.find("0020") == 0 && answer != std::string::npos && answer > kQuestion;
        });
    }

    Card m_ias = Card::Ias(1, "1111");
    Card m_p15 = Card::P15(2, "2222");
    Card m_otherIas = Card::Ias(3, "3333");
    Card m_otherP15 = Card::P15(4, "4444");
};

INSTANTIATE_TEST_SUITE_P(, ExchangeTest, testing::Values("NoMerge", "VirtualMerge", "RealMerge"),
                         [](const auto& mode) { return std::string(mode.param); });

} // namespace

// ---- PINs ----

TEST_P(ExchangeTest, NoPinReachesAnotherCard) {
    // The program may look at its slots meanwhile, and has a session all the time.
    const auto look = [&](CK_SLOT_ID slot, CK_ULONG cards) {
        EXPECT_TRUE(Becomes([&] { return CountCards() == cards; }));
        CK_TOKEN_INFO info = {};
        m_library->C_GetTokenInfo(slot, &info);
    };
    const auto changeReaders = [&](Card& first, Card& next, const auto& see) {
        first.Pull();
        see(1);
        next.Pull();
        see(0);
        next.Insert(first.reader);
        see(1);
        first.Insert(kSecondReader);
        see(2);
    };
    const auto changeWhileUnplugged = [&](Card& first, Card& next, const auto& see, bool looks) {
        m_service.UnplugReader();
        see(1);
        AwaitUnplugged(looks);
        next.Pull();
        first.Pull();
        next.Insert(kPluggedReader);
        first.Insert(kSecondReader);
        m_service.PlugReader();
        see(2);
    };
    const struct {
        const char* name;
        const char* settings;
        bool isUnplugged;
        bool looks;
    } cases[] = {
        {"pulled", "", false, false},
        {"pulled while the program looks", "DeviceStatusTimeoutMs: 2000\n", false, true},
        {"unplugged", "DeviceStatusTimeoutMs: 60000\n", true, false},
        {"unplugged while the program looks", "", true, true},
    };
    m_service.PlugReader();
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        ForEachPair([&](Card& first, Card& next) {
            first.Insert(kPluggedReader);
            next.Insert(kSecondReader);
            Start(c.settings);
            const CK_SLOT_ID slot = SlotOf(first);
            const Session session(m_library, slot);
            const auto lookIf = [&](CK_ULONG cards) {
                if (c.looks)
                    look(slot, cards);
            };
            if (c.isUnplugged)
                changeWhileUnplugged(first, next, lookIf, c.looks);
            else
                changeReaders(first, next, lookIf);
            EXPECT_NE(LogIn(session, first.pin), CKR_OK);
            EXPECT_FALSE(HasWrongPin(first));
            EXPECT_FALSE(HasWrongPin(next));
            for (const Card* const card : {&first, &next}) {
                // After such a fast change the service may take a card that is in use for one that
                // isn't, and turn it off. That ends with the next connection.
                const OthersConnection connection(SCARD_SHARE_SHARED, card->reader);
                Use(*card, SlotOf(*card));
            }
        });
    }
}

// ---- Handles ----

TEST_P(ExchangeTest, HandlesEndWithTheirCard) {
    for (const char* const reader : {kReader, kPluggedReader}) {
        SCOPED_TRACE(reader);
        ForEachPair([&](Card& first, Card& next) {
            m_service.PlugReader();
            first.Insert(reader);
            Start();
            const Session before(m_library, SlotOf(first));
            before.LogIn(first.pin);
            const CK_OBJECT_HANDLE key = before.Find(CKO_PRIVATE_KEY, first.key);
            EXPECT_EQ(Sign(before, key), CKR_OK);

            first.Pull();
            if (reader == kPluggedReader)
                m_service.UnplugReader();
            next.Insert(reader);
            m_service.PlugReader();
            const Session session(m_library, SlotOf(next));
            session.LogIn(next.pin);
            const CK_OBJECT_HANDLE nextKey = session.Find(CKO_PRIVATE_KEY, next.key);
            EXPECT_EQ(Sign(session, key), CKR_KEY_HANDLE_INVALID);
            EXPECT_TRUE(IsGone(Sign(before, nextKey)));
            m_library->C_CloseSession(before);
            EXPECT_EQ(Sign(session, nextKey), CKR_OK);
        });
    }
}

// ---- Cards that a program hasn't seen yet ----

TEST_P(ExchangeTest, OpenProgramsFindTheNextCard) {
    for (Card* const first : {static_cast<Card*>(nullptr), &m_ias, &m_p15})
        for (Card* const next : {&m_otherIas, &m_otherP15}) {
            SCOPED_TRACE((first != nullptr ? first->key : "None") + std::string(", then ") +
                         next->key);
            if (first != nullptr)
                first->Insert(kReader);
            Start();
            const std::vector<CK_SLOT_ID> slots = m_library.Slots(); // once for all
            for (Card* const card : {first, next}) {
                if (card == nullptr)
                    continue;
                if (card == next)
                    card->Insert(kReader);
                CK_SLOT_ID slot = 0;
                ASSERT_TRUE(Becomes([&] { return (slot = Find(*card, slots)) != 0; }));
                Use(*card, slot);
                card->Pull();
            }
            End();
        }
}

// The service counts from 0, which is the number of a card that was there before, and by itself
// reports no other number to those who know that one.
TEST_P(ExchangeTest, StoppedProgramsSeeTheNextCardAndKeepNothingForIt) {
    const auto play = [this](Card& first, Card& next) {
        m_service.UnplugReader();
        first.Insert(kPluggedReader);
        m_service.PlugReader();
        const auto run = [&](bool isLoggedIn, const ChildProcess::Parent& parent) {
            Start();
            const Session session(m_library, SlotOf(first));
            if (isLoggedIn)
                session.LogIn(first.pin);
            const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, first.key);
            parent.Report('r');
            parent.Wait();
            EXPECT_NE(isLoggedIn ? Sign(session, key) : LogIn(session, first.pin), CKR_OK);
            Use(next, SlotOf(next));
            EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
            return HasFailure() ? 1 : 0;
        };
        ChildProcess user([&](const auto& parent) { return run(true, parent); });
        ChildProcess other([&](const auto& parent) { return run(false, parent); });
        for (ChildProcess* const program : {&user, &other}) {
            ASSERT_EQ(program->Next(), 'r');
            Stop(*program);
        }
        first.Pull();
        next.Insert(kPluggedReader);
        std::this_thread::sleep_for(std::chrono::seconds(1)); // nobody is faster
        for (ChildProcess* const program : {&user, &other}) {
            kill(program->Pid(), SIGCONT);
            program->Tell();
        }
        EXPECT_EQ(user.Join(), 0);
        EXPECT_EQ(other.Join(), 0);
        EXPECT_FALSE(HasWrongPin(next));
        next.Pull();
    };
    for (Card* const first : {&m_ias, &m_p15})
        for (Card* const next : {&m_otherIas, &m_otherP15}) {
            SCOPED_TRACE(std::string(first->key) + ", then " + next->key);
            play(*first, *next);
        }
}

// The service counts the cards that are put into a reader, and not one that comes with it.
TEST_P(ExchangeTest, ReadersComeBackWithAnotherCard) {
    ForEachPair([&](Card& first, Card& next) {
        m_service.UnplugReader();
        first.Insert(kPluggedReader);
        m_service.PlugReader();
        Start();
        Use(first, SlotOf(first));
        m_service.UnplugReader();
        first.Pull();
        AwaitUnplugged(true);
        next.Insert(kPluggedReader);
        m_service.PlugReader();
        Use(next, SlotOf(next));
    });
}

// ---- Browsers, which have the slots that there were at their start ----

TEST_P(ExchangeTest, BrowsersUseEachCardAndKeepNoKey) {
    StartBrowser();
    std::vector<NssKey> kept;
    for (Card* const card : {&m_p15, &m_otherP15, &m_ias, &m_otherIas}) {
        SCOPED_TRACE(card->key);
        card->Insert(kReader);
        const auto find = [&] { return NssKey(NameOf(*card), [card] { return card->pin; }); };
        ASSERT_TRUE(Becomes([&] { return find().Sign() == std::string("signed"); }));
        for (const NssKey& other : kept)
            EXPECT_STRNE(other.Sign(), "signed");
        kept.push_back(find());
        EXPECT_STREQ(kept.back().Sign(), "signed");
        EXPECT_FALSE(HasWrongPin(*card));
        card->Pull();
    }
    kept.clear();
    EndNss();
}

// They repeat a login that fails because of its session.
TEST_P(ExchangeTest, BrowsersGiveNoPinToACardThatComesWhileTheUserTypesIt) {
    for (const auto& [first, next] :
         {std::pair(&m_ias, &m_otherIas), std::pair(&m_p15, &m_otherP15)}) {
        SCOPED_TRACE(first->key);
        first->Insert(kReader);
        StartBrowser();
        const std::vector<CK_SLOT_ID> slots = m_library.Slots();
        NssKey(NameOf(*first), [&, card = first, other = next]() -> std::string {
            if (!card->inserted)
                return "";
            card->Pull();
            other->Insert(kReader);
            EXPECT_TRUE(Becomes([&] { return Find(*other, slots) != 0; }));
            return card->pin;
        });
        EXPECT_FALSE(first->inserted) << "nobody asks for the PIN";
        EXPECT_FALSE(HasWrongPin(*next));
        EndNss();
        next->Pull();
    }
}
