#include "OwnMachine.h"
#include "Platform/tests/support/TestLog.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"

#include <random>

namespace {

using SCU::ContextStore;
using SCU::SharedContext;
using VC::ByteVector;

struct ContextLogTest : test::LogTest {
    ContextLogTest() : LogTest("SCU") {}

    const test::OwnMachine m_machine;
};

TEST_F(ContextLogTest, TracesTheSessionButNoKeys) {
    const std::string reader = "Test reader " + std::to_string(std::random_device()());
    const std::string key = ContextStore::CreateContext(reader);
    SharedContext& context = ContextStore::GetContext(key);
    context.AddRefCount();
    context.SetState(SCU::State_Connected);
    context.SetSharedPath(ByteVector("5015"));
    context.SetSharedPath(ByteVector(""));
    context.SetSessionKeyEnc(ByteVector("A1A2A3A4A5A6A7A8A1A2A3A4A5A6A7A8"));
    context.SetSessionKeyMac(ByteVector("A1A2A3A4A5A6A7A8A1A2A3A4A5A6A7A8"));
    context.SetSSC(ByteVector("A1A2A3A4A5A6A7A8"));
    context.GetSessionKeyEnc();
    ContextStore::ReleaseContext(key);
    context.GetSSC();
    context.SetMutualAuthTryLeft(3);
    ContextStore::ReleaseContext("unknown");
    ContextStore::ReleaseAll();

    const std::string text = m_log->Text();
    EXPECT_TRUE(test::Matches(
        text,
        "*ContextMnger                 <- SYS_shm_exist(\"" + key +
            "\") = false\n*<- SYS_shm_create(\"" + key + "\")\n*<- CreateContext(\"" + key +
            "\") current ref count=0 isContextAlreadyExist: false\n"
            "*-> AddRefCount(\"" +
            key +
            "\") new ref count=1\n"
            "*-> SCUState = 0x1: ( State_Connected |)\n"
            "*-> GlobalPath = 50 15 \n*-> GlobalPath = undefined\n"
            "*-> ReleaseContext(\"" +
            key +
            "\") Last local Connection just closed (0)\n"
            "*SharedContext \"" +
            key +
            "\" : trying to use an invalid context T!!! "
            "(m_bIsValide:false m_pCxtAdrs:0x0 m_hCxtShm:0x0\n"
            "*\t\tTry to set MutualAuthTryLeft (=3) on an invalid context: W ( m_hCxtShm = 0x0 "
            "m_pCxtAdrs = 0x0 m_bIsValide= 0\n"
            "*ERROR\tReleaseContext:\tContext not found: unknown\n*"));
    EXPECT_EQ(text.find("A2 A3"), std::string::npos);
}

} // namespace
