/*
 * Checks that CallLock lets one call in at a time, among threads and among processes, and that a
 * call waiting for a card lets others through. The tests hold a lock in the main thread while a
 * second thread or a child process asks for one, and watch through atomics when it gets in. Two of
 * them set the lock's timeout in a sem.cnf of their own, found through VC_SYSTEM_PATH, so their
 * sleeping times have to fit the seconds written there.
 */
#include "p11mux/base/call_lock.h"

#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <atomic>
#include <chrono>
#include <optional>
#include <thread>

namespace {

using namespace std::chrono_literals;

// The machine's lock is lost after a second here.
TEST(CallLock, KeepsThreadsApartHoweverLongACallTakes) {
    const test::TempDir root;
    test::WriteFile(root / "sem.cnf", "TimeOutDelay : 1\n");
    const test::ScopedEnv environment("VC_SYSTEM_PATH", root.Path());
    // Only this thread and those it starts later move to the new namespace, so this has to come
    // before the second thread.
    unshare(CLONE_NEWIPC); // where it's allowed, keeps the machine's other programs out of it

    std::atomic<bool> hasEntered{false};
    std::optional<CallLock> first("first");
    std::thread other([&] {
        const CallLock second("second");
        hasEntered = true;
    });
    // Longer than the timeout of one second, so the other thread would be in by now if only the
    // machine's lock kept it out.
    std::this_thread::sleep_for(1500ms);
    EXPECT_FALSE(hasEntered);
    first.reset();
    other.join();
    EXPECT_TRUE(hasEntered);
}

TEST(CallLock, IsLeftToOtherProcessesWhileACardIsBusy) {
    const test::TempDir root;
    const test::ScopedEnv environment("VC_SYSTEM_PATH", root.Path());
    unshare(CLONE_NEWIPC);
    // The child waits to be told, so it asks for the lock only once the parent surely has it.
    test::ChildProcess other([](const auto& parent) {
        parent.Wait();
        const CallLock call("other");
        return 0;
    });
    const CallLock call("call");
    other.Tell();
    CardWait wait(&call);
    std::atomic<bool> isThrough{false};
    // Join blocks, so it has a thread of its own while this one keeps offering the lock.
    std::thread watch([&] { isThrough = other.Join() == 0; });
    // Ends when the child has come through or when the wait runs out of patience; only the first
    // lets the test pass.
    while (!isThrough && wait.LetOthersCall()) {
    }
    watch.join();
    EXPECT_TRUE(isThrough);
}

// Another program may use it again, for longer than one waits for a hopeless card.
TEST(CallLock, HasPatienceAgainOnceTheCardWasFree) {
    const test::TempDir root;
    test::WriteFile(root / "sem.cnf", "TimeOutDelay : 3\n");
    const test::ScopedEnv environment("VC_SYSTEM_PATH", root.Path());
    unshare(CLONE_NEWIPC);
    // Only its address is used. All three waits share it, so what one has learned about the card
    // counts for the next.
    const int function = 0;
    const auto wait = [&](std::chrono::milliseconds time) {
        const CallLock call("call");
        const auto end = std::chrono::steady_clock::now() + time;
        CardWait card(&function);
        while (std::chrono::steady_clock::now() < end) {
            // Out of patience before the time was up, and End isn't called, as the card was never
            // free.
            if (!card.LetOthersCall())
                return false;
        }
        card.End();
        return true;
    };
    // Gives up long before the minute is over. The wait of 0 ms then skips the loop and only
    // reports the card as free, after which 1800 ms are granted again.
    EXPECT_FALSE(wait(1min));
    EXPECT_TRUE(wait(0ms));
    EXPECT_TRUE(wait(1800ms));
}

TEST(CallLock, LetsOtherCallsRunWhileItSleeps) {
    CallLock call("call", CallLock::kWaiting);
    std::atomic<int> seen{0};
    std::thread other([&] {
        const CallLock second("second");
        // Stays 0 until the thread is in; then 2 means that it saw the sleeping call, and 1 that
        // it didn't.
        seen = AreOthersWaiting() ? 2 : 1;
    });
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(seen, 0);
    call.BeginWait();
    // The call that waits doesn't count itself.
    EXPECT_FALSE(AreOthersWaiting());
    call.State().unlock();
    other.join();
    // Taken back before the call ends, as it was held when the wait began.
    call.State().lock();
    EXPECT_EQ(seen, 2);
}

} // namespace
