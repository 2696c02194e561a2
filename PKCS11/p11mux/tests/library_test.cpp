// The library as programs load it.
#include "Platform/semaphore.h"
#include "TestModule.h"
#include "TestSupport.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <p11-kit/pkcs11.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <iterator>
#include <set>
#include <string>
#include <thread>
#include <utility>

namespace {

constexpr const char* kNames[] = {
#define EXPORT(name, ...) #name,
#include "p11mux/exported_functions.inc"
#undef EXPORT
    "C_VEX_LockUnlock",
};

class LoadedLibrary : public testing::Test {
protected:
    ~LoadedLibrary() override {
        if (m_library != nullptr)
            dlclose(m_library);
    }

    template <typename Function>
    Function* Find(const char* name) const {
        return reinterpret_cast<Function*>(dlsym(m_library, name));
    }

    CK_FUNCTION_LIST* Functions() const {
        CK_FUNCTION_LIST* functions = nullptr;
        EXPECT_EQ(Find<decltype(C_GetFunctionList)>("C_GetFunctionList")(&functions), CKR_OK);
        return functions;
    }

    void* m_library = dlopen(P11MUX_LIBRARY, RTLD_NOW);
};

TEST_F(LoadedLibrary, ExportsItsFunctionsOnly) {
    FILE* const nm =
        popen("nm --dynamic --defined-only --format=just-symbols " P11MUX_LIBRARY, "r");
    ASSERT_NE(nm, nullptr);
    std::set<std::string> symbols;
    for (char line[256]; std::fgets(line, sizeof line, nm) != nullptr;)
        symbols.insert(std::string(line, std::strcspn(line, "\n")));
    EXPECT_EQ(pclose(nm), 0);
    EXPECT_EQ(symbols, std::set<std::string>(std::begin(kNames), std::end(kNames)));
}

TEST_F(LoadedLibrary, ListsItsFunctionsInOrder) {
    const CK_FUNCTION_LIST* const list = Functions();
    EXPECT_EQ(list->version.major, 2);
    EXPECT_EQ(list->version.minor, 1);
    EXPECT_EQ(reinterpret_cast<void*>(list->C_WaitForSlotEvent), Find<void>("C_WaitForSlotEvent"));
    void* pointers[std::size(kNames)];
    static_assert(std::size(kNames) == 71);
    std::memcpy(pointers, &list->C_Initialize, sizeof pointers);
    for (std::size_t i = 0; i < std::size(kNames); ++i)
        EXPECT_EQ(pointers[i], Find<void>(kNames[i])) << kNames[i];
}

TEST_F(LoadedLibrary, AnswersWithoutBeingInitialized) {
    CK_FUNCTION_LIST* const list = Functions();
    CK_INFO info;
    EXPECT_EQ(list->C_GetFunctionList(nullptr), CKR_ARGUMENTS_BAD);
    EXPECT_EQ(list->C_GetInfo(&info), CKR_CRYPTOKI_NOT_INITIALIZED);
    EXPECT_EQ(list->C_Logout(17), CKR_CRYPTOKI_NOT_INITIALIZED);
    EXPECT_EQ(list->C_DigestKey(17, 1), CKR_CRYPTOKI_NOT_INITIALIZED);
    EXPECT_EQ(list->C_WrapKey(17, nullptr, 1, 1, nullptr, nullptr), CKR_FUNCTION_NOT_SUPPORTED);
    EXPECT_EQ(list->C_CancelFunction(17), CKR_FUNCTION_NOT_PARALLEL);
}

TEST_F(LoadedLibrary, LeavesTheProcessWhenClosed) {
    const auto countDescriptors = [] {
        const std::filesystem::directory_iterator descriptors("/proc/self/fd");
        return std::distance(begin(descriptors), end(descriptors));
    };
    const auto before = countDescriptors();
    CK_INFO info;
    std::thread([&] { Functions()->C_GetInfo(&info); }).join();
    dlclose(std::exchange(m_library, nullptr));
    EXPECT_EQ(dlopen(P11MUX_LIBRARY, RTLD_NOW | RTLD_NOLOAD), nullptr);
    EXPECT_EQ(countDescriptors(), before);
    test::ChildProcess child([](const test::ChildProcess::Parent&) { return 0; });
    EXPECT_EQ(child.Join(), 0) << "a fork still calls the library";
}

class InitializedLibrary : public LoadedLibrary {
protected:
    void SetUp() override { ASSERT_EQ(m_functions->C_Initialize(nullptr), CKR_OK); }
    void TearDown() override { EXPECT_EQ(m_functions->C_Finalize(nullptr), CKR_OK); }

    const test::TempDir m_root;
    const test::ScopedEnv m_environment{"VC_PATH", m_root.Path()};
    test::TestModule m_module{m_root.Path()};
    CK_FUNCTION_LIST* const m_functions = Functions();
};

TEST_F(InitializedLibrary, StartsAnewInTheChildOfAForkAmidCalls) {
    // With the lock on the machine taken, one call is stuck inside and the other waits for it.
    const int machineLock = SYS_SemaphoreInit("SEM_P11MUX");
    ASSERT_EQ(SYS_SemaphoreLock(machineLock), 0);
    CK_INFO info;
    const auto call = [&] {
        CK_INFO own;
        EXPECT_EQ(m_functions->C_GetInfo(&own), CKR_OK);
    };
    std::thread running(call);
    std::thread waiting(call);
    std::this_thread::sleep_for(std::chrono::milliseconds(100));

    test::ChildProcess child([&](const test::ChildProcess::Parent&) {
        EXPECT_EQ(m_functions->C_GetInfo(&info), CKR_CRYPTOKI_NOT_INITIALIZED);
        EXPECT_EQ(m_functions->C_Initialize(nullptr), CKR_OK);
        EXPECT_EQ(m_functions->C_GetInfo(&info), CKR_OK);
        EXPECT_EQ(m_functions->C_Finalize(&info), CKR_OK); // which is ignored
        return HasFailure() ? 1 : 0;
    });
    SYS_SemaphoreUnLock(machineLock);
    EXPECT_EQ(child.Join(), 0);
    running.join();
    waiting.join();
}

TEST_F(InitializedLibrary, LetsASignalHandlerEndTheProgramAmidACall) {
    test::ChildProcess child([&](const test::ChildProcess::Parent&) -> int {
        m_functions->C_Initialize(nullptr);
        std::signal(SIGALRM, [](int) { std::exit(0); });
        ualarm(100'000, 0);
        for (CK_SLOT_ID slot = 0;;)
            m_functions->C_WaitForSlotEvent(0, &slot, nullptr);
    });
    EXPECT_EQ(child.Join(), 0);
}

} // namespace
