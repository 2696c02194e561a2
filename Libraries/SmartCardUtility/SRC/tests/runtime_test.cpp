/*
 * Checks the small building blocks under the card code, each on its own: settings, named locks,
 * shared memory, string lists, error codes and time counters. Locks and memory blocks are visible
 * to other processes, so their names contain the process id to keep parallel runs apart. Tables of
 * cases hold the edge values, and a failed case prints its input where the message would not show
 * it.
 */
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/Config.h"
#include "SmartCardUtility/SRC/Runtime/PerfCounter.h"
#include "SmartCardUtility/SRC/SharedState/SharedMemory.h"
#include "SmartCardUtility/SRC/SharedState/Synchronize.h"
#include "SmartCardUtility/SRC/Values/StringList.h"

#include "CoreLib/tests/FailureOf.h"
#include "Platform/semaphore.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sys/sem.h>
#include <unistd.h>
#include <winscard.h>

#include <cstring>
#include <thread>

namespace {

using SCU::Config;
using SCU::SharedMemory;
using test::FailureOf;

TEST(Config, ReadsEachSettingAnew) {
    const test::TempDir root;
    const test::ScopedEnv environment("VC_PATH", root.Path());
    // Only the exact word "false" turns the cache off. Numbers follow C notation, so 0x100 is 256
    // and 010 is 8, and reading stops at the first foreign character, so 12abc is 12. A negative
    // size falls back to 640, but text without a number gives 0 and not the default. The offset
    // keeps its low 16 bits: 0x10002 becomes 2.
    const struct {
        const char* line;
        long (*read)();
        long expected;
    } cases[] = {
        {"", [] { return long{Config::CacheEnabled()}; }, true},
        {"CacheEnabled: False", [] { return long{Config::CacheEnabled()}; }, true},
        {"CacheEnabled: false", [] { return long{Config::CacheEnabled()}; }, false},
        {"", [] { return long{Config::CacheSize()}; }, 640},
        {"CacheSize: 0x100", [] { return long{Config::CacheSize()}; }, 256},
        {"CacheSize: 010", [] { return long{Config::CacheSize()}; }, 8},
        {"CacheSize: 12abc", [] { return long{Config::CacheSize()}; }, 12},
        {"CacheSize: -5", [] { return long{Config::CacheSize()}; }, 640},
        {"", [] { return long{Config::CacheCounterLength(32)}; }, 32},
        {"CacheCounterLength: abc", [] { return long{Config::CacheCounterLength(32)}; }, 0},
        {"CacheCounterOffset: 0x10002", [] { return long{Config::CacheCounterOffset(7)}; }, 2},
    };
    // Has to run before the loop writes the first settings file.
    EXPECT_EQ(Config::CacheCounterPath("00 02"), "00 02") << "no file at all";
    for (const auto& [line, read, expected] : cases) {
        // Rewrites the file in the same process, so a value remembered from an earlier row would
        // fail the next one.
        test::WriteFile(root / "SCU/conf", line + std::string("\n"));
        EXPECT_EQ(read(), expected) << line;
    }
    // Values are cut to 255 characters.
    test::WriteFile(root / "SCU/conf", "CacheCounterPath: " + std::string(300, 'x'));
    EXPECT_EQ(Config::CacheCounterPath(""), std::string(255, 'x'));
}

TEST(Synchronize, GuardHoldsTheNamedLock) {
    const std::string name = "synchronize test " + std::to_string(getpid());
    // Opens the same semaphore by its name to watch it from outside: 1 means free, 0 means held.
    const int semaphore = SYS_SemaphoreInit(name.c_str());
    const SCU::Synchronize synchronize(name);
    {
        const SCU::Lock hold(synchronize);
        EXPECT_EQ(semctl(semaphore, 0, GETVAL), 0);
    }
    EXPECT_EQ(semctl(semaphore, 0, GETVAL), 1);
    synchronize.Lock();
    // Gives up this thread's ownership without freeing the semaphore, so that another thread can
    // unlock it.
    synchronize.HandOver();
    std::thread([&] { synchronize.Unlock(); }).join();
    EXPECT_EQ(semctl(semaphore, 0, GETVAL), 1);
    // Nothing is held any more, so both calls must fail and must not raise the count above 1.
    EXPECT_EQ(FailureOf([&] { synchronize.HandOver(); }), "Semaphore unlocking error.");
    EXPECT_EQ(FailureOf([&] { synchronize.Unlock(); }), "Semaphore unlocking error.");
    EXPECT_EQ(FailureOf([] { SCU::Synchronize(""); }), "Unable to initialize semaphore.");
    // System V semaphores outlive their process, so the test removes its own.
    semctl(semaphore, 0, IPC_RMID);
}

TEST(SharedMemory, LastsUntilTheLastOneLeaves) {
    const std::string name = "SharedMemory test " + std::to_string(getpid());
    SharedMemory first(name, 100);
    ASSERT_TRUE(first.IsOpen());
    EXPECT_EQ(*first[99], 0);
    *first[99] = 7;
    {
        // Asks for 5000 bytes but joins the existing block, whose length stays as it is.
        const SharedMemory second(name, 5000);
        EXPECT_EQ(second.GetLength(), first.GetLength()) << "the block is as long as it was made";
        EXPECT_EQ(*second[99], 7);
        // The index just past the end and a negative one give a null pointer, not an exception.
        EXPECT_EQ(second[second.GetLength()], nullptr);
        EXPECT_EQ(second[-1], nullptr);
        // The name must survive this, as second is still connected; it goes when second leaves its
        // scope.
        first.Disconnect();
        EXPECT_TRUE(SharedMemory::IsExist(name));
    }
    EXPECT_FALSE(SharedMemory::IsExist(name));
    EXPECT_EQ(FailureOf([&] { first.GetBuffer(0); }), "Shared memory is not opened.");
    EXPECT_FALSE(SharedMemory(name, -1).IsOpen());
}

TEST(StringList, ReadsAndWritesMultiStrings) {
    using namespace std::string_literals;
    // An empty string ends the list, so "more" after the double zero is dropped and a leading zero
    // means no strings at all. A missing terminator is added on writing. The s suffix keeps the
    // zeros inside the literals.
    const struct {
        std::string text;
        std::string written;
    } cases[] = {
        {"", "\0"s},
        {"\0b\0"s, "\0"s},
        {"reader 1\0reader 2\0\0more"s, "reader 1\0reader 2\0\0"s},
        {"unterminated", "unterminated\0\0"s},
        {std::string(300, 'x'), std::string(300, 'x') + "\0\0"s},
    };
    for (const auto& [text, written] : cases) {
        SCU::StringList list;
        list.AddMultiString(text);
        EXPECT_EQ(list.ToMultiString(), written);
        // The count is one past the last valid index, and for an empty list it is 0.
        EXPECT_EQ(FailureOf([&] { list.GetString(list.GetCount()); }), "Index out of bound.");
        EXPECT_EQ(FailureOf([&] { list.GetString(-1); }), "Index out of bound.");
    }
}

TEST(SCardCommException, KindFollowsFromTheCode) {
    const struct {
        long code;
        const char* message;
    } cases[] = {
        {SCARD_E_NO_SERVICE, "PCSCResetException. Error code = 0x8010001D"},
        {SCARD_E_SERVICE_STOPPED, "PCSCResetException. Error code = 0x8010001E"},
        {SCARD_W_UNPOWERED_CARD, "PCSCResetException. Error code = 0x80100067"},
        {SCARD_W_RESET_CARD, "PCSCResetException. Error code = 0x80100068"},
        {SCARD_W_REMOVED_CARD, "PCSCException. Error code = 0x80100069"},
        {-1, "PCSCException. Error code = 0xFFFFFFFF"},
    };
    EXPECT_NO_THROW(SCU::ThrowIfFailed(0));
    for (const auto& [code, message] : cases) {
        try {
            SCU::ThrowIfFailed(code);
            ADD_FAILURE() << message;
        } catch (const SCU::PCSCException& e) {
            EXPECT_STREQ(e.GetDebugMessage(), message);
            EXPECT_EQ(e.GetReturnCode(), code);
            // The code is read back from the message as 32 bits, so -1 returns as 0xFFFFFFFF.
            EXPECT_EQ(e.GetErrorCodeFromDebugMessage(), static_cast<unsigned>(code));
            EXPECT_EQ(dynamic_cast<const SCU::PCSCResetException*>(&e) != nullptr,
                      std::strstr(message, "Reset") != nullptr);
        }
    }
}

TEST(PerfMonitor, AddsUpWhatWasMeasured) {
    using SCU::PerfMonitor;
    const SCU::PerfCounter on(true);
    const SCU::PerfCounter off(false);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    PerfMonitor::Add(PerfMonitor::Apdus, on);
    EXPECT_GE(PerfMonitor::Query(PerfMonitor::Apdus), 20);
    // The counter is still running, so the second measurement also has at least 20 ms. Together
    // that is 0.04, as Total is in seconds.
    PerfMonitor::Add(PerfMonitor::Apdus, on);
    EXPECT_GE(PerfMonitor::Total(PerfMonitor::Apdus), 0.04);
    PerfMonitor::Add(PerfMonitor::Apdus, off);
    // Query gives the latest measurement, not the sum, and a counter that is off measures 0.
    EXPECT_EQ(PerfMonitor::Query(PerfMonitor::Apdus), 0);
    EXPECT_EQ(PerfMonitor::Query(PerfMonitor::Operations), 0);
}

} // namespace
