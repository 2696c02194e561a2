#include "p11mux/base/call_lock.h"

#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sched.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace {

using namespace std::chrono_literals;

// The machine's lock is lost after a second here.
TEST(CallLock, KeepsThreadsApartHoweverLongACallTakes) {
    const test::TempDir root;
    test::WriteFile(root / "sem.cnf", "TimeOutDelay : 1\n");
    const test::ScopedEnv environment("VC_SYSTEM_PATH", root.Path());
    unshare(CLONE_NEWIPC); // where it's allowed, keeps the machine's other programs out of it

    std::atomic<bool> hasEntered{false};
    CallLock first("first");
    std::thread other([&] {
        const CallLock second("second");
        hasEntered = true;
    });
    std::this_thread::sleep_for(1500ms);
    EXPECT_FALSE(hasEntered);
    first.Release();
    other.join();
    first.Retake();
    EXPECT_TRUE(hasEntered);
}

TEST(CallLock, LetsTheStateBeSeenWhileItWaits) {
    CallLock call("call");
    std::atomic<int> seen{0};
    std::thread other([&] {
        const auto state = HoldState();
        seen = 1;
    });
    std::this_thread::sleep_for(50ms);
    EXPECT_EQ(seen, 0);
    call.State().unlock();
    other.join();
    call.State().lock();
    EXPECT_EQ(seen, 1);
}

} // namespace
