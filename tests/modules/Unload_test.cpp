// Programs that leave without a word.
#include "CutStep.h"
#include "ModulesProgram.h"
#include "TokenModule/token_module.h"

#include <chrono>
#include <cstdlib>
#include <functional>
#include <memory>
#include <thread>

using namespace test;

namespace {

// Loads one library, and begins to use its card.
struct User {
    // P11MUX_LIBRARY offers its functions through the PKCS #11 function list, the token libraries
    // offer TOK functions by name. count goes in as the room in slots, 15, and comes back as the
    // number of slots found.
    explicit User(const std::string& path) : library(path) {
        CK_ULONG count = 15;
        CK_SLOT_ID slots[15];
        if (path == P11MUX_LIBRARY) {
            CK_FUNCTION_LIST* functions = nullptr;
            library.Find<decltype(C_GetFunctionList)>("C_GetFunctionList")(&functions);
            EXPECT_EQ(functions->C_Initialize(nullptr), CKR_OK);
            EXPECT_EQ(functions->C_GetSlotList(CK_TRUE, slots, &count), CKR_OK);
            return;
        }
        CK_VERSION version = {};
        EXPECT_EQ(library.Find<decltype(TOK_Initialize)>("TOK_Initialize")(&version), CKR_OK);
        EXPECT_EQ(
            library.Find<decltype(TOK_GetSlotList)>("TOK_GetSlotList")(CK_TRUE, slots, &count),
            CKR_OK);
    }
    // Its destructor calls dlclose with no C_Finalize before it, which is how these programs
    // leave.
    LoadedLibrary library;
};

bool IsLoaded(const std::string& path) {
    return ReadFile("/proc/self/maps").find(path) != std::string::npos;
}

class UnloadTest : public testing::TestWithParam<const char*> {
protected:
    UnloadTest() {
        m_ias.Insert();
        m_p15.Insert();
    }

    // A process in which threads of the library may meet events of its cards.
    void Run(const std::function<int(const ChildProcess::Parent&)>& program) {
        // The cards are pulled only after the child's 'l', so that the removals fall into the
        // state it reported. A crash would show as a negative result, -11 for a segmentation
        // fault.
        ChildProcess child(program);
        EXPECT_EQ(child.Next(), 'l');
        m_ias.Pull();
        m_p15.Pull();
        child.Tell();
        EXPECT_EQ(child.Join(), 0);
    }

    // Comes before the installations, which are built with its path: members are initialized in
    // the order of their declaration.
    const TempDir m_settings;
    const IasInstallation m_iasInstallation{m_settings.Path(), IAS_TOKEN_LIBRARY};
    const P15Installation m_p15Installation{m_settings.Path(), P15_TOKEN_LIBRARY};
    PcscService m_service;
    Card m_ias = Card::Ias();
    Card m_p15 = Card::P15();
};

INSTANTIATE_TEST_SUITE_P(, UnloadTest,
                         testing::Values(IAS_TOKEN_LIBRARY, P15_TOKEN_LIBRARY, P11MUX_LIBRARY));

} // namespace

TEST_P(UnloadTest, EndsTheLibrarysThreads) {
    Run([](const ChildProcess::Parent& parent) {
        auto user = std::make_unique<User>(GetParam());
        // fork copies only the calling thread, so unloading here must not wait for the library's
        // others. The parent's copy stays loaded.
        ChildProcess forked([&](const ChildProcess::Parent&) { // which has none of them
            user.reset();
            return 0;
        });
        EXPECT_EQ(forked.Join(), 0);
        user.reset();
        EXPECT_FALSE(IsLoaded(GetParam()));
        parent.Report('l');
        parent.Wait();
        // Time for a thread left behind to meet the removal and run into code that is gone.
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        return HasFailure() ? 1 : 0;
    });
}

// The leak checker takes what running threads hold for lost.
bool g_endsWithThreads = false;
// LeakSanitizer asks this before its check at the exit; until the flag is set, leaks are still
// reported. The flag is set in forked children, so the test process keeps its check.
extern "C" __attribute__((visibility("default"))) int __lsan_is_turned_off() {
    return g_endsWithThreads;
}

// Static objects end in the opposite order of their beginnings: this one outlives the library's.
TEST_P(UnloadTest, MayComeAtTheExit) {
    Run([](const ChildProcess::Parent& parent) {
        static std::unique_ptr<User> user;
        user = std::make_unique<User>(GetParam());
        parent.Report('l');
        parent.Wait();
        g_endsWithThreads = true;
        // exit runs the destructors of static objects, that of user among them; a mere return
        // would end in _exit, which skips them. The return below gives the lambda its type.
        std::exit(HasFailure() ? 1 : 0);
        return 1;
    });
}

// Other threads are in the midst of calls, and make new ones.
class ExitTest : public UnloadTest {};
INSTANTIATE_TEST_SUITE_P(, ExitTest, testing::Values(P11MUX_LIBRARY));

TEST_P(ExitTest, WaitsForRunningCalls) {
    // With steps of 1, the exit comes after 0, 10, 20 and so on up to 110 ms; with steps of 4,
    // after 0, 40 and 80 ms.
    for (int round = 0; round < 12; round += test::kCutStep) {
        ChildProcess child([&](const ChildProcess::Parent&) {
            // Never deleted, so the library is still loaded when exit runs while the threads call
            // it.
            static User* const user = new User(GetParam());
            CK_FUNCTION_LIST* functions = nullptr;
            user->library.Find<decltype(C_GetFunctionList)>("C_GetFunctionList")(&functions);
            const auto call = [functions] {
                for (CK_SLOT_ID slot = 0;; slot = (slot + 1) % 4) {
                    CK_SESSION_HANDLE session = 0;
                    CK_UTF8CHAR pin[] = "1234";
                    functions->C_OpenSession(slot, CKF_SERIAL_SESSION, nullptr, nullptr, &session);
                    functions->C_Login(session, CKU_USER, pin, 4);
                    functions->C_CloseAllSessions(slot);
                }
            };
            for (int i = 0; i < 3; ++i)
                std::thread(call).detach();
            std::this_thread::sleep_for(std::chrono::milliseconds(10 * round));
            g_endsWithThreads = true;
            std::exit(0);
            return 1;
        });
        EXPECT_EQ(child.Join(), 0);
    }
}
