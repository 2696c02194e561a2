#include "Platform/dyn.h"
#include "Platform/program.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <string>

namespace {

TEST(Dyn, FindsTheDecoratedNameFirst) {
    void* library = nullptr;
    ASSERT_EQ(SYS_dyn_LoadLibrary(&library, TEST_MODULE), 0);
    const auto call = [&](const char* name) {
        void* address = &library;
        if (SYS_dyn_GetAddress(&library, &address, name) != 0)
            return address == nullptr ? -1 : -2;
        return reinterpret_cast<int (*)()>(address)();
    };
    EXPECT_EQ(call("plain"), 1);
    EXPECT_EQ(call("both"), 3);
    EXPECT_EQ(call("missing"), -1);
    EXPECT_EQ(call(std::string(255, 'x').c_str()), -1);
    EXPECT_EQ(SYS_dyn_CloseLibrary(&library), 0);
    EXPECT_EQ(library, nullptr);
    EXPECT_EQ(SYS_dyn_CloseLibrary(&library), -1);
    EXPECT_EQ(call("malloc"), -1) << "found without a library";
}

TEST(Dyn, LeavesTheSlotEmptyWhenLoadingFails) {
    void* library = &library;
    EXPECT_EQ(SYS_dyn_LoadLibrary(&library, "/nowhere/library.so"), -1);
    EXPECT_EQ(library, nullptr);
}

// Browsers fork their sandboxes without the C library's knowledge.
TEST(Program, KnowsItsProcessAfterEveryKindOfFork) {
    const auto plainFork = [] { return fork(); };
    const auto systemCall = [] {
        return static_cast<pid_t>(syscall(SYS_clone, SIGCHLD, nullptr, nullptr, nullptr, nullptr));
    };
    EXPECT_EQ(VC::ProcessId(), getpid());
    for (pid_t (*const forkOnce)() : {+plainFork, +systemCall}) {
        const pid_t child = forkOnce();
        if (child == 0)
            _exit(VC::ProcessId() == getpid() ? 0 : 1);
        int status = -1;
        EXPECT_EQ(waitpid(child, &status, 0), child);
        EXPECT_EQ(status, 0);
    }
    EXPECT_EQ(VC::ProcessId(), getpid());
}

} // namespace
