#include "Platform/dyn.h"

#include <gtest/gtest.h>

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

} // namespace
