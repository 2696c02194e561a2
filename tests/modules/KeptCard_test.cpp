// A card that somebody keeps for himself, beside programs that use another one.
#include "Halt.h"
#include "ModulesProgram.h"
#include "OthersConnection.h"
#include "Soon.h"
#include "Stop.h"

#include <signal.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <future>

using namespace test;

namespace {

// The kinds of the busy card and of the other one.
using Kinds = std::pair<const char*, const char*>;

class KeptCardTest : public ModulesProgram, public testing::WithParamInterface<Kinds> {
protected:
    KeptCardTest() {
        Configure("");
        // Who stops in the midst of a call keeps the others from theirs for a second.
        WriteFile(SystemPath() + "/sem.cnf", "TimeOutDelay : 1\n");
        m_library.Unload();
        m_library.Load(); // which reads it once
        m_busy.Insert(PcscService::kReader);
        m_card.Insert(PcscService::kSecondReader);
    }
    void SetUp() override {
        m_neighbour.emplace([this](const auto& parent) { return SignAgain(m_card, true, parent); });
        EXPECT_EQ(m_neighbour->Next(), 's');
    }

    static std::string SystemPath() { return std::getenv("VC_SYSTEM_PATH"); }

    // Without a question about the other card.
    CK_SLOT_ID SlotIn(const std::string& reader) const {
        CK_SLOT_ID found = 0;
        EXPECT_TRUE(Becomes([&] {
            for (const CK_SLOT_ID slot : m_library.Slots()) {
                CK_SLOT_INFO info = {};
                if (m_library->C_GetSlotInfo(slot, &info) == CKR_OK &&
                    (info.flags & CKF_TOKEN_PRESENT) != 0 &&
                    std::equal(reader.begin(), reader.end(), info.slotDescription))
                    found = slot;
            }
            return found != 0;
        }));
        return found;
    }

    // What programs do, from their first call to their last. The results are exit codes.
    int Run(const Card& card, const std::function<void(const Session&)>& work) const {
        m_library.Start();
        work(Session(m_library, SlotIn(card.reader)));
        EXPECT_EQ(m_library->C_Finalize(nullptr), CKR_OK);
        return HasFailure() ? 1 : 0;
    }
    int LogInAndSign(const Card& card) const {
        return Run(card, [&](const Session& session) {
            session.LogIn(card.pin);
            EXPECT_EQ(Sign(session, session.Find(CKO_PRIVATE_KEY, card.key)), CKR_OK);
        });
    }
    // Reports that it has signed, and does it again when it is told to.
    int SignAgain(const Card& card, bool isFree, const ChildProcess::Parent& parent) const {
        return Run(card, [&](const Session& session) {
            session.LogIn(card.pin);
            const CK_OBJECT_HANDLE key = session.Find(CKO_PRIVATE_KEY, card.key);
            EXPECT_EQ(Sign(session, key), CKR_OK);
            parent.Report('s');
            parent.Wait();
            EXPECT_EQ(Sign(session, key) == CKR_OK, isFree);
        });
    }

    // The keeper has the busy card until the end, or until somebody waits for it too long.
    static void ExpectEnd(const char* name, ChildProcess& program, ChildProcess& keeper) {
        std::future<int> end = std::async(std::launch::async, [&] { return program.Join(); });
        if (end.wait_for(kSoon) != std::future_status::ready) {
            ADD_FAILURE() << name << " waits for the busy card";
            keeper.Kill();
        }
        EXPECT_EQ(end.get(), 0) << name;
    }
    // Programs with the other card.
    void ExpectOthersGoOn(ChildProcess& keeper) {
        ChildProcess newcomer([this](const auto&) { return LogInAndSign(m_card); });
        m_neighbour->Tell();
        ExpectEnd("a program that was open", *m_neighbour, keeper);
        ExpectEnd("a program that starts", newcomer, keeper);
    }

    Card m_busy = NewCard(GetParam().first, 1);
    Card m_card = NewCard(GetParam().second, 2);
    std::optional<ChildProcess> m_neighbour; // works with m_card all the time

private:
    static Card NewCard(const std::string& kind, std::uint8_t number) {
        return kind == "Ias" ? Card::Ias(number) : Card::P15(number);
    }
};

// The other module has no window for a login.
class PinWindowTest : public KeptCardTest {};

std::string NameOf(const testing::TestParamInfo<Kinds>& kinds) {
    return std::string(kinds.param.first) + "Beside" + kinds.param.second;
}
INSTANTIATE_TEST_SUITE_P(, KeptCardTest,
                         testing::Values(Kinds("Ias", "Ias"), Kinds("Ias", "P15"),
                                         Kinds("P15", "Ias"), Kinds("P15", "P15")),
                         NameOf);
INSTANTIATE_TEST_SUITE_P(, PinWindowTest, testing::Values(Kinds("Ias", "Ias"), Kinds("Ias", "P15")),
                         NameOf);

} // namespace

TEST_P(KeptCardTest, IsInATransaction) {
    ChildProcess keeper([](const ChildProcess::Parent& parent) {
        const OthersConnection connection(SCARD_SHARE_SHARED);
        parent.Report(SCardBeginTransaction(connection.card) == 0 ? 't' : 'f');
        parent.Wait();
        return 0;
    });
    EXPECT_EQ(keeper.Next(), 't');
    ExpectOthersGoOn(keeper);
}

TEST_P(KeptCardTest, SignsForAStoppedProgram) {
    ChildProcess colleague([this](const auto& parent) { return SignAgain(m_busy, false, parent); });
    EXPECT_EQ(colleague.Next(), 's');
    const auto halt = std::make_shared<Halt>();
    m_busy.type->AddHandshake(halt);
    ChildProcess keeper([this](const auto&) { return LogInAndSign(m_busy); });
    halt->Await();
    Stop(keeper);
    halt->End();
    ExpectOthersGoOn(keeper);
    colleague.Tell();
    ExpectEnd("a program with the same card", colleague, keeper);
}

TEST_P(PinWindowTest, LeavesTheCardToOthers) {
    ChildProcess colleague([this](const auto& parent) { return SignAgain(m_busy, true, parent); });
    EXPECT_EQ(colleague.Next(), 's');
    // A window that nobody answers. First it is asked for translations, and has none.
    const std::string directory = SystemPath();
    const std::string window = directory + "/window";
    const std::string prompter = directory + "/bin/PinPrompter";
    WriteFile(directory + "/libconf", "usr: " + directory + "\n");
    WriteFile(m_settings / "SCU/SCUIasVellumV4/conf", "UseSoftPinEntry: 1\n");
    WriteFile(prompter, "#!/bin/sh\nmkdir " + window + "s 2>/dev/null && exit\ntouch " + window +
                            "\nwhile [ -e " + window + " ]; do sleep 0.1; done\n");
    chmod(prompter.c_str(), 0755);
    ChildProcess keeper([this](const auto&) {
        return Run(m_busy, [&](const Session& session) {
            m_library->C_Login(session, CKU_USER, nullptr, 0);
        });
    });
    EXPECT_TRUE(Becomes([&] { return std::filesystem::exists(window); }));
    ExpectOthersGoOn(keeper);
    colleague.Tell();
    ExpectEnd("a program with the same card", colleague, keeper);
}
