// An IAS card in one reader and a PKCS #15 card in the other, for a program that loads both
// modules.
#include "ModulesProgram.h"
#include "OthersConnection.h"

#include <sys/sem.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <thread>

using namespace test;
using namespace std::chrono_literals;

// As when the system has no locks left, also for the libraries.
static bool g_areLocksRefused = false;
// Defined in the test program with default visibility, this is found before the C library's own
// semget, also by libraries that are loaded later. It goes to the kernel through syscall, since a
// call to semget would come back here.
extern "C" __attribute__((visibility("default"))) int semget(key_t key, int count,
                                                             int flags) noexcept {
    errno = ENOSPC;
    return g_areLocksRefused ? -1 : static_cast<int>(syscall(SYS_semget, key, count, flags));
}

namespace {

// What Kestrel cards are tried with before all else.
constexpr const char* kCorvane = "a0000001444d554c544f53";

class ModulesTest : public ModulesProgram, public testing::WithParamInterface<const char*> {
protected:
    ModulesTest() { Configure("MergeMode: " + std::string(GetParam()) + "\n"); }

    // Those through which the program finds the card's certificate.
    std::vector<CK_SLOT_ID> SlotsOf(const Card& card) const {
        std::vector<CK_SLOT_ID> slots;
        for (const CK_SLOT_ID slot : m_library.Slots()) {
            CK_TOKEN_INFO token;
            if (m_library->C_GetTokenInfo(slot, &token) != CKR_OK)
                continue;
            const Session session(m_library, slot);
            // Zero is no valid handle in PKCS #11, so it stands for a certificate that wasn't
            // found.
            if (session.Find(CKO_CERTIFICATE, card.certificate) != 0)
                slots.push_back(slot);
            m_library->C_CloseSession(session);
        }
        return slots;
    }

    bool HasSlots(const Card& card, std::size_t count) const {
        return Becomes([&] { return SlotsOf(card).size() == count; });
    }

    void LogInAndSign(const Card& card) const {
        // at(0) throws when no slot shows the certificate, which fails the test instead of signing
        // with another card.
        const Session session(m_library, SlotsOf(card).at(0));
        session.LogIn("1234");
        Sign(card, session);
    }

    static void Sign(const Card& card, const Session& session) {
        // A key of 2048 bits gives signatures of 2048 / 8 = 256 bytes.
        const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, card.key);
        EXPECT_EQ(session.Sign({CKM_RSA_PKCS, nullptr, 0}, key, {'m', 'e'}).size(), 256U);
    }

    Card m_ias = Card::Ias();
    Card m_p15 = Card::P15();
};

INSTANTIATE_TEST_SUITE_P(, ModulesTest, testing::Values("NoMerge", "VirtualMerge", "RealMerge"),
                         [](const auto& mode) { return std::string(mode.param); });

// Another program has one of the cards for itself, and may be stopped in the midst of that.
class BusyCardTest : public ModulesTest {
protected:
    // Lives as long as a test wants the card taken: PC/SC lets no other connection reach a card
    // during a transaction.
    struct Transaction : OthersConnection {
        explicit Transaction(const Card& busy) : OthersConnection(SCARD_SHARE_SHARED, busy.reader) {
            EXPECT_EQ(SCardBeginTransaction(card), 0);
        }
    };

    void SetUp() override {
        m_ias.Insert();
        m_p15.Insert();
    }
};

INSTANTIATE_TEST_SUITE_P(, BusyCardTest, testing::Values("RealMerge"));

} // namespace

TEST_P(ModulesTest, EachUsesItsOwnCard) {
    m_ias.Insert();
    m_p15.Insert();
    m_library.Start();
    // Both logins are made before the second loop, which gives no PIN: it can sign only while each
    // card still has its user.
    for (Card* const card : {&m_ias, &m_p15}) {
        ASSERT_EQ(SlotsOf(*card).size(), 1U) << card->key;
        LogInAndSign(*card);
    }
    // Neither has lost its user to the other module.
    for (Card* const card : {&m_ias, &m_p15})
        Sign(*card, Session(m_library, SlotsOf(*card).at(0)));
    EXPECT_FALSE(m_ias.WasAskedFor(m_p15.applet));
    EXPECT_FALSE(m_p15.WasAskedFor(m_ias.applet));
}

TEST_P(ModulesTest, OneCardNeedsNoOther) {
    m_p15.Insert();
    m_library.Start();
    ASSERT_TRUE(HasSlots(m_p15, 1));
    LogInAndSign(m_p15);
    // The cards change while the library runs, so it has to notice the coming of one and the going
    // of the other without a new start.
    m_p15.inserted.reset();
    m_ias.Insert();
    ASSERT_TRUE(HasSlots(m_ias, 1));
    EXPECT_TRUE(HasSlots(m_p15, 0));
    LogInAndSign(m_ias);
}

// As it is installed, for who has IAS cards only.
TEST_P(ModulesTest, ModuleWithoutCardsOfItsOwnLeavesOthersAlone) {
    const std::string unit = m_settings / "SCU/SCUKestrelV2/";
    std::filesystem::remove_all(unit + "SupportedAIDs/" + m_p15.applet);
    WriteFile(unit + "SupportedSmartCards/conf", "");
    m_ias.Insert();
    m_library.Start();
    LogInAndSign(m_ias);
    EXPECT_FALSE(m_ias.WasAskedFor(kCorvane));
}

// Another user can use up all locks that the system has.
TEST_P(ModulesTest, CardWithoutLocksIsNoMissingCard) {
    for (Card* const card : {&m_ias, &m_p15}) {
        SCOPED_TRACE(card->key);
        card->Insert();
        g_areLocksRefused = true;
        m_library.Start();
        CK_ULONG count = 0;
        CK_SESSION_HANDLE session = 0;
        const auto list = [&] { return m_library->C_GetSlotList(CK_TRUE, nullptr, &count); };
        // An empty list with CKR_OK would tell the program that there is no card; the error says
        // that the question couldn't be answered.
        EXPECT_EQ(list(), CKR_HOST_MEMORY);
        // The slot has to be known beforehand, as no list can be had now: 1 for the IAS card, 2
        // for the other.
        const CK_SLOT_ID slot = card == &m_ias ? 1 : 2;
        EXPECT_EQ(m_library->C_OpenSession(slot, CKF_SERIAL_SESSION, nullptr, nullptr, &session),
                  CKR_HOST_MEMORY);
        // Taken back before the ASSERT below, which may leave the test and would else keep the
        // refusal for the tests that follow.
        g_areLocksRefused = false;
        ASSERT_TRUE(Becomes([&] { return list() == CKR_OK; }));
        LogInAndSign(*card);
        m_library->C_Finalize(nullptr);
        card->inserted.reset();
    }
}

TEST_P(BusyCardTest, StopsNobodyWithAnother) {
    const std::pair<Card*, Card*> cases[] = {{&m_ias, &m_p15}, {&m_p15, &m_ias}};
    for (const auto& [busy, free] : cases) {
        SCOPED_TRACE(busy->key);
        // A structured binding can't be captured as such in C++17, hence the copy of the pointer.
        // The child is forked before this process starts the library, and starts it for itself.
        ChildProcess waiting([&, card = busy](const ChildProcess::Parent& parent) {
            m_library.Start();
            const Session session(m_library, SlotsOf(*card).at(0));
            session.LogIn("1234");
            parent.Report('l');
            parent.Wait();
            Sign(*card, session);
            // Failed expectations of the child stay in its own memory, so its exit status has to
            // carry them.
            return HasFailure() ? 1 : 0;
        });
        ASSERT_EQ(waiting.Next(), 'l');
        {
            // The child gets 200 ms to begin its signature and meet this transaction. Meanwhile
            // this process must start the library, see both slots and use the free card, while the
            // busy one shows no certificate. The end of the block frees the card, which the child
            // needs before Join can return.
            const Transaction other(*busy);
            waiting.Tell();
            std::this_thread::sleep_for(200ms);
            const auto start = std::chrono::steady_clock::now();
            m_library.Start();
            EXPECT_EQ(m_library.Slots().size(), 2U);
            LogInAndSign(*free);
            EXPECT_TRUE(HasSlots(*busy, 0));
            EXPECT_LT(std::chrono::steady_clock::now() - start, 15s) << "half of a lock's time-out";
        }
        EXPECT_EQ(waiting.Join(), 0);
        EXPECT_TRUE(HasSlots(*busy, 1));
        m_library->C_Finalize(nullptr);
    }
}

TEST_P(BusyCardTest, IsWaitedForAsLongAsALock) {
    WriteFile(std::string(std::getenv("VC_SYSTEM_PATH")) + "/sem.cnf", "TimeOutDelay : 1\n");
    m_library.Unload();
    m_library.Load(); // reads it once
    m_library.Start();
    for (const Card* const card : {&m_ias, &m_p15}) {
        SCOPED_TRACE(card->key);
        const Session session(m_library, SlotsOf(*card).at(0));
        session.LogIn("1234");
        const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, card->key);
        CK_MECHANISM mechanism = {CKM_RSA_PKCS, nullptr, 0};
        {
            const Transaction other(*card);
            // Fails while the other connection has the card. No operation is begun then, so the
            // Sign below can start anew in the same session, without a second login.
            const CK_RV rv = m_library->C_SignInit(session, &mechanism, key);
            EXPECT_TRUE(rv == CKR_DEVICE_ERROR || rv == CKR_FUNCTION_FAILED) << rv;
        }
        EXPECT_EQ(session.Sign(mechanism, key, {'m', 'e'}).size(), 256U) << "still logged in";
    }
}
