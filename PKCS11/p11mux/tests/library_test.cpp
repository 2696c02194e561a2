// The library as programs load it.
#include "OwnMachine.h"
#include "Platform/semaphore.h"
#include "Program.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <set>
#include <sstream>
#include <string>
#include <thread>

namespace {

using test::ProgramTest;

// Each EXPORT entry of the included list becomes its name as a string, in the order of that list.
// The order counts, since ListsItsFunctionsInOrder compares place by place.
constexpr const char* kNames[] = {
#define EXPORT(name, ...) #name,
#include "p11mux/calls/exported_functions.inc"
#undef EXPORT
    "C_VEX_LockUnlock",
};

class LoadedLibrary : public testing::Test {
protected:
    test::Library m_library;
};

TEST_F(LoadedLibrary, ExportsItsFunctionsOnly) {
    FILE* const nm =
        popen("nm --dynamic --defined-only --format=just-symbols '" P11MUX_LIBRARY "'", "r");
    ASSERT_NE(nm, nullptr);
    std::set<std::string> symbols;
    for (char line[256]; std::fgets(line, sizeof line, nm) != nullptr;)
        symbols.insert(std::string(line, std::strcspn(line, "\n")));
    // A status other than 0 tells a failed nm from a library with wrong exports.
    EXPECT_EQ(pclose(nm), 0);
    EXPECT_EQ(symbols, std::set<std::string>(std::begin(kNames), std::end(kNames)));
}

TEST_F(LoadedLibrary, ListsItsFunctionsInOrder) {
    EXPECT_EQ(m_library->version.major, 2);
    EXPECT_EQ(m_library->version.minor, 1);
    // Compared by member name, so this one doesn't depend on the copy below.
    EXPECT_EQ(reinterpret_cast<void*>(m_library->C_WaitForSlotEvent),
              m_library.Find<void>("C_WaitForSlotEvent"));
    void* pointers[std::size(kNames)];
    // The copy reads 71 pointers from C_Initialize onwards as if the members were an array. A name
    // added to the list would make it read further, so the count has to be changed by hand.
    static_assert(std::size(kNames) == 71);
    std::memcpy(pointers, &m_library->C_Initialize, sizeof pointers);
    for (std::size_t i = 0; i < std::size(kNames); ++i)
        EXPECT_EQ(pointers[i], m_library.Find<void>(kNames[i])) << kNames[i];
}

TEST_F(LoadedLibrary, AnswersWithoutBeingInitialized) {
    CK_INFO info;
    EXPECT_EQ(m_library->C_GetFunctionList(nullptr), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(m_library->C_GetInfo(&info), CKR_CRYPTOKI_NOT_INITIALIZED);
    EXPECT_EQ(m_library->C_Logout(17), CKR_CRYPTOKI_NOT_INITIALIZED);
    EXPECT_EQ(m_library->C_DigestKey(17, 1), CKR_CRYPTOKI_NOT_INITIALIZED);
    // This answer and the next come before any check for initialization, unlike those above.
    EXPECT_EQ(m_library->C_WrapKey(17, nullptr, 1, 1, nullptr, nullptr),
              CKR_FUNCTION_NOT_SUPPORTED);
    EXPECT_EQ(m_library->C_CancelFunction(17), CKR_FUNCTION_NOT_PARALLEL);
}

// Descriptors, and the files that are mapped.
std::set<std::string> ListBelongings() {
    std::set<std::string> belongings;
    for (const auto& descriptor : std::filesystem::directory_iterator("/proc/self/fd"))
        belongings.insert(descriptor.path());
    std::istringstream maps(test::ReadFile("/proc/self/maps"));
    // A mapping without a file has no slash, so find gives npos, which substr would reject by
    // throwing. Clamped to the line's length, it adds an empty string instead. A library mapped in
    // several pieces counts once in the set.
    for (std::string line; std::getline(maps, line);)
        belongings.insert(line.substr(std::min(line.find('/'), line.size())));
    return belongings;
}

long CountThreads() {
    const std::filesystem::directory_iterator threads("/proc/self/task");
    return std::distance(begin(threads), end(threads));
}

TEST(Unloading, LeavesNothingInTheProcess) {
    const test::TempDir root;
    const test::ScopedEnv environment("VC_PATH", root.Path());
    const test::TestModule module(root.Path());
    std::set<std::string> before;
    // The list after the first round is the measure, so what stays loaded from first use isn't
    // taken for a leak. Anything that grows with each further round is.
    for (int i = 0; i < 50; ++i) {
        test::Library library;
        library.Start();
        const test::Session session(library);
        // The thread may enter the call before or after C_Finalize; the same answer is due either
        // way. It is joined before Unload, so that none of its code is unmapped under it.
        std::thread wait([&] {
            CK_SLOT_ID slot = 0;
            EXPECT_EQ(library->C_WaitForSlotEvent(0, &slot, nullptr), CKR_CRYPTOKI_NOT_INITIALIZED);
        });
        EXPECT_EQ(library->C_Finalize(nullptr), CKR_OK);
        wait.join();
        library.Unload();
        if (i == 0)
            before = ListBelongings();
    }
    EXPECT_EQ(ListBelongings(), before);
    EXPECT_LE(CountThreads(), 2) << "the last wait may still be on its way out";
    // RTLD_NOLOAD gives a handle just for a library that is still resident, so null proves that it
    // is gone.
    EXPECT_EQ(dlopen(P11MUX_LIBRARY, RTLD_NOW | RTLD_NOLOAD), nullptr);
    test::ChildProcess child([](const test::ChildProcess::Parent&) { return 0; });
    EXPECT_EQ(child.Join(), 0) << "a fork still calls the library";
}

// A thread in a call that waits for an event, until the library ends it.
class Waiter {
public:
    // Returns when the thread sleeps somewhere in the call.
    explicit Waiter(const test::Library& library)
        : m_thread([this, wait = library->C_WaitForSlotEvent] {
              CK_SLOT_ID slot = 0;
              m_id = gettid();
              EXPECT_EQ(wait(0, &slot, nullptr), CKR_CRYPTOKI_NOT_INITIALIZED);
          }) {
        // Until m_id is set there is no status file to look at.
        while (m_id == 0 || !IsAsleep())
            std::this_thread::yield();
    }
    // Blocks until the call has returned, so the library must have ended the wait, or Cancel the
    // thread, by then.
    ~Waiter() { m_thread.join(); }
    void Cancel() { pthread_cancel(m_thread.native_handle()); }
    Waiter(const Waiter&) = delete;
    Waiter& operator=(const Waiter&) = delete;

private:
    bool IsAsleep() const {
        const std::string file = "/proc/self/task/" + std::to_string(m_id) + "/status";
        // The newline ties the match to the start of a line, and S is the kernel's letter for an
        // interruptible sleep.
        return test::ReadFile(file).find("\nState:\tS") != std::string::npos;
    }

    // Declared before m_thread, so that it is initialized before the thread starts. The other way
    // round, the 0 could overwrite the id and the constructor would spin for ever.
    std::atomic<pid_t> m_id{0};
    std::thread m_thread;
};

TEST(Unloading, EndsWaitsWhereverTheyAre) {
    const test::TempDir root;
    const test::ScopedEnv environment("VC_PATH", root.Path());
    test::TestModule module(root.Path());
    test::WriteFile(root / "p11mux/conf", "CheckSlotFrequency: 10\n");
    module.Delay("TOK_GetDeviceStatus", 5);
    for (int i = 0; i < 100; ++i) {
        SCOPED_TRACE(i);
        test::Library library;
        library.Start();
        library.Slots(); // whose appearance would end the first wait
        // The elements are built in place, so the address that each thread captured stays valid
        // though a Waiter can't be copied.
        const Waiter waiters[] = {Waiter(library), Waiter(library)};
        // Two rounds share each delay, one with C_Finalize and one without: rounds 0 and 1 sleep 0
        // µs, 2 and 3 sleep 300 µs, 98 and 99 sleep 14,700 µs.
        std::this_thread::sleep_for(std::chrono::microseconds(i / 2 * 300)); // asleep or polling
        if (i % 2 == 0) {
            EXPECT_EQ(library->C_Finalize(nullptr), CKR_OK);
        }
        // Waits end without what another process may have.
        const VC::SemaphoreHold machineLock(SYS_SemaphoreInit("SEM_P11MUX", SYS_SEM_ALL_USERS));
        // In odd rounds, unloading alone has to end the waits. The machine's lock is held
        // meanwhile, so needing it here would hang. It is released before the waiters are joined,
        // as locals are destroyed in reverse order.
        library.Unload();
    }
}

TEST(Unloading, FollowsACancelledWait) {
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "the sanitizer doesn't follow a thread that is cancelled";
#endif
    const test::TempDir root;
    const test::ScopedEnv environment("VC_PATH", root.Path());
    test::TestModule module(root.Path());
    test::WriteFile(root / "p11mux/conf", "CheckSlotFrequency: 10\n");
    for (int i = 0; i < 20; ++i) {
        test::Library library;
        library.Start();
        library.Slots();
        Waiter waiter(library);
        // Set after the waiter sleeps and reset at the end of the round, so that starting the
        // library isn't slowed.
        module.Delay("TOK_GetDeviceStatus", 2);
        // Moves the cancellation from 10,000 µs in the first round to 13,800 µs in the last, to
        // meet the wait at different points.
        std::this_thread::sleep_for(std::chrono::microseconds(10'000 + i * 200));
        waiter.Cancel();
        // With and without C_Finalize, the library must cope with a waiting thread that vanished
        // inside it.
        if (i % 2 == 0) {
            EXPECT_EQ(library->C_Finalize(nullptr), CKR_OK);
        }
        library.Unload();
        module.Delay("TOK_GetDeviceStatus", 0);
    }
}

std::set<std::string> ListSharedMemory() {
    std::set<std::string> objects;
    for (const auto& object : std::filesystem::directory_iterator("/dev/shm"))
        objects.insert(object.path());
    return objects;
}

TEST(Ending, LeavesNothingOnTheMachineAmidAWait) {
    const test::OwnMachine machine;
    SKIP_UNLESS_OWN(machine);
    const test::TempDir root;
    const test::ScopedEnv environment("VC_PATH", root.Path());
    const test::TestModule module(root.Path());
    const std::set<std::string> before = ListSharedMemory();
    for (const bool isInSignalHandler : {false, true}) {
        SCOPED_TRACE(isInSignalHandler);
        test::ChildProcess child([&](const test::ChildProcess::Parent&) -> int {
            const test::Library library;
            library.Start();
            const test::Session session(library);
            // Without an object of the library's there, finding none left over would prove
            // nothing.
            if (ListSharedMemory() == before)
                return 1;
            if (!isInSignalHandler) {
                const Waiter waiter(library);
                // std::exit doesn't unwind the stack, so waiter, session and library aren't
                // destroyed, and cleaning up is left to what runs at exit.
                std::exit(0);
            }
            std::signal(SIGALRM, [](int) { std::exit(0); });
            // Fires once, after 0.1 s, while the main thread itself is in the wait below.
            ualarm(100'000, 0);
            CK_SLOT_ID slot = 0;
            return static_cast<int>(library->C_WaitForSlotEvent(0, &slot, nullptr));
        });
        EXPECT_EQ(child.Join(), 0);
        EXPECT_EQ(ListSharedMemory(), before);
    }
}

TEST_F(ProgramTest, StartsAnewInTheChildOfAForkAmidCalls) {
    // With the lock on the machine taken, one call is stuck inside and the other waits for it.
    const int machineLock = SYS_SemaphoreInit("SEM_P11MUX", SYS_SEM_ALL_USERS);
    ASSERT_EQ(SYS_SemaphoreLock(machineLock), 0);
    CK_INFO info;
    const auto call = [&] {
        CK_INFO own;
        EXPECT_EQ(m_library->C_GetInfo(&own), CKR_OK);
    };
    std::thread running(call);
    std::thread waiting(call);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));

    // The child has just the forking thread. Locks that the two calls held at the fork have no
    // owner there to release them, so the library must start afresh.
    test::ChildProcess child([&](const test::ChildProcess::Parent&) {
        EXPECT_EQ(m_library->C_GetInfo(&info), CKR_CRYPTOKI_NOT_INITIALIZED);
        EXPECT_EQ(m_library->C_Initialize(nullptr), CKR_OK);
        EXPECT_EQ(m_library->C_GetInfo(&info), CKR_OK);
        EXPECT_EQ(m_library->C_Finalize(&info), CKR_OK); // which is ignored
        // Failures recorded in the child's memory don't reach the parent, so the exit code carries
        // them.
        return HasFailure() ? 1 : 0;
    });
    // Comes before the joins, since both calls need this lock to finish.
    SYS_SemaphoreUnLock(machineLock);
    running.join();
    waiting.join();
    EXPECT_EQ(child.Join(), 0);
}

TEST_F(ProgramTest, LetsASignalHandlerEndTheProgramAmidACall) {
    test::ChildProcess child([&](const test::ChildProcess::Parent&) -> int {
        m_library->C_Initialize(nullptr);
        std::signal(SIGALRM, [](int) { std::exit(0); });
        ualarm(100'000, 0);
        // The loop has no way out, so the child can end with 0 only through the handler.
        for (CK_SLOT_ID slot = 0;;)
            m_library->C_WaitForSlotEvent(0, &slot, nullptr);
    });
    EXPECT_EQ(child.Join(), 0);
}

} // namespace
