#include "CoreLib/CardFrameworkException.h"
#include "OwnMachine.h"
#include "Platform/semaphore.h"
#include "Platform/shared_memory.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sched.h>
#include <sys/resource.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <fstream>
#include <memory>
#include <random>
#include <vector>

namespace {

using SCU::ContextStore;
using SCU::SharedContext;
using test::ChildProcess;
using VC::ByteVector;

constexpr uid_t kNobody = 65534;

bool CanOpen(const std::string& reader) {
    try {
        ContextStore::CreateContext(reader);
        return true;
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
}

class ContextTest : public testing::Test {
protected:
    ~ContextTest() override { ContextStore::ReleaseAll(); }

    SharedContext& Context() const { return ContextStore::GetContext(m_key); }
    // What a card unit does with the store when it opens its card.
    std::uint16_t Connect() const {
        ContextStore::CreateContext(m_reader);
        return Context().AddRefCount();
    }
    bool IsGone() const { return SYS_shm_exist(m_key.c_str()) == 0; }
    std::string Record() const {
        test::Bytes bytes(112);
        SYS_ShmHandle* const segment = SYS_shm_get(m_key.c_str());
        const bool isRead = SYS_shm_read(segment, 0, bytes.data(), 112) == 0;
        SYS_shm_delete(segment);
        return isRead ? test::ToHex(bytes) : "none";
    }

    const test::OwnMachine m_machine;
    const std::string m_reader = "Test reader " + std::to_string(std::random_device()()) + " 00 00";
    const std::string m_key = ContextStore::MakeUniqueId(m_reader);
};

TEST_F(ContextTest, RecordLayout) {
    EXPECT_EQ(m_key, "Shm_PTX50_SCU_Cxt_" + m_reader);
    EXPECT_EQ(ContextStore::CreateContext(m_reader), m_key);
    EXPECT_EQ(Record(), std::string(224, '0'));

    SharedContext& context = Context();
    context.AddRefCount();
    context.SetState(SCU::State_Connected | SCU::State_LastUpdateIncremented);
    context.SetCardSerialNumber(ByteVector("0102030405060708"));
    context.SetChipSerialNumber(ByteVector("1112131415161718"));
    context.SetCardIdentifier(ByteVector("2122232425262728"));
    context.SetAppletID(SCU::AID("A000000001"));
    context.SetSharedPath(ByteVector("5015"));
    context.SetSessionKeyEnc(ByteVector("303132333435363738393A3B3C3D3E3F"));
    context.SetSessionKeyMac(ByteVector("404142434445464748494A4B4C4D4E4F"));
    context.SetSSC(ByteVector("5152535455565758"));
    context.SetMutualAuthTryLeft(3);
    EXPECT_EQ(Record(), "0100000011000000"
                        "010203040506070811121314151617182122232425262728"
                        "a000000001" +
                            std::string(54, '0') +
                            "05"
                            "5015ffff02"
                            "303132333435363738393a3b3c3d3e3f404142434445464748494a4b4c4d4e4f"
                            "51525354555657580300");

    EXPECT_EQ(context.GetRefCount(), 1);
    EXPECT_EQ(context.GetState(), 0x11u);
    EXPECT_EQ(context.GetCardSerialNumber(), ByteVector("0102030405060708"));
    EXPECT_EQ(context.GetChipSerialNumber(), ByteVector("1112131415161718"));
    EXPECT_EQ(context.GetCardIdentifier(), ByteVector("2122232425262728"));
    EXPECT_EQ(context.GetAppletID(), ByteVector("A000000001"));
    EXPECT_EQ(context.GetSharedPath(), ByteVector("5015"));
    EXPECT_EQ(context.GetSessionKeyEnc(), ByteVector("303132333435363738393A3B3C3D3E3F"));
    EXPECT_EQ(context.GetSessionKeyMac(), ByteVector("404142434445464748494A4B4C4D4E4F"));
    EXPECT_EQ(context.GetSSC(), ByteVector("5152535455565758"));
    EXPECT_EQ(context.GetMutualAuthTryLeft(), 3);
}

TEST_F(ContextTest, ValuesThatDoNotFit) {
    Connect();
    SharedContext& context = Context();
    EXPECT_EQ(context.GetSharedPath(), ByteVector("00000000"));
    for (const auto& [stored, read] : std::vector<std::pair<const char*, const char*>>{
             {"3F005015", "3F005015"}, {"3F00501550", ""}, {"3FFF01", "3F"}, {"", ""}}) {
        context.SetSharedPath(ByteVector("01020304"));
        context.SetSharedPath(ByteVector(stored));
        EXPECT_EQ(context.GetSharedPath(), ByteVector(read)) << stored;
    }
    const unsigned char one = 1;
    context.SetAppletID(SCU::AID(ByteVector(one, 32)));
    EXPECT_EQ(context.GetAppletID(), ByteVector(one, 32));
    context.SetAppletID(SCU::AID(ByteVector(one, 33)));
    EXPECT_EQ(context.GetAppletID().size(), 0);
    context.SetSSC(ByteVector(one, 300));
    EXPECT_EQ(context.GetSSC(), ByteVector(one, 8));
    context.SetSSC(ByteVector("0203"));
    EXPECT_EQ(context.GetSSC(), ByteVector("0203000000000000"));

    // Another process may have written anything.
    SYS_ShmHandle* const segment = SYS_shm_get(m_key.c_str());
    static_cast<unsigned char*>(SYS_shm_open(segment))[64] = 0xFF;
    SYS_shm_delete(segment);
    EXPECT_EQ(context.GetAppletID().size(), 32);
}

TEST_F(ContextTest, ConnectionsOfOneProcess) {
    constexpr int kConnections = 300;
    for (int i = 1; i <= kConnections; ++i)
        EXPECT_EQ(Connect(), i);
    for (int i = 1; i < kConnections; ++i)
        ContextStore::ReleaseContext(m_key);
    EXPECT_EQ(Context().GetRefCount(), 1);
    ContextStore::ReleaseContext(m_key);
    EXPECT_TRUE(IsGone());
    ContextStore::ReleaseContext(m_key);
    ContextStore::ReleaseContext("unknown");

    EXPECT_EQ(Context().GetState(), 0u); // opens no connection
    EXPECT_EQ(Connect(), 1);
    ContextStore::ReleaseContext(m_key);
    EXPECT_TRUE(IsGone());
}

TEST_F(ContextTest, InvalidContexts) {
    EXPECT_EQ(&ContextStore::GetContext(""), &SharedContext::DefaultContext);
    ContextStore::InvalidateContext(m_key);
    EXPECT_TRUE(IsGone());

    SharedContext& context = Context();
    context.SetState(SCU::State_Connected);
    ContextStore::InvalidateContext(m_key);
    EXPECT_TRUE(IsGone());
    for (SharedContext* invalid : {&context, &SharedContext::DefaultContext}) {
        invalid->SetState(SCU::State_Connected);
        invalid->SetSSC(ByteVector("5152535455565758"));
        invalid->SetMutualAuthTryLeft(3);
        EXPECT_EQ(invalid->AddRefCount(), 0);
        EXPECT_EQ(invalid->GetState(), 0u);
        EXPECT_EQ(invalid->GetSSC().size(), 0);
        EXPECT_EQ(invalid->GetMutualAuthTryLeft(), 0);
    }
    EXPECT_EQ(&Context(), &context);
    EXPECT_EQ(context.GetSSC(), ByteVector("0000000000000000"));
}

TEST_F(ContextTest, WithoutSharedMemory) {
    ChildProcess process([this](const ChildProcess::Parent&) {
        const rlimit none{0, 0};
        setrlimit(RLIMIT_FSIZE, &none);
        signal(SIGXFSZ, SIG_IGN);
        if (&Context() != &SharedContext::DefaultContext)
            return 1;
        return CanOpen(m_reader) ? 2 : 0;
    });
    EXPECT_EQ(process.Join(), 0);
    EXPECT_EQ(Connect(), 1);
}

TEST_F(ContextTest, WithoutLock) {
    constexpr int kNotPossible = 77;
    ChildProcess process([this](const ChildProcess::Parent&) {
        Connect();
        SharedContext& context = Context();
        context.SetState(SCU::State_Connected);
        // The lock isn't there any more, nor can there be another one.
        if (unshare(CLONE_NEWIPC) != 0 ||
            !(std::ofstream("/proc/sys/kernel/sem") << "0 0 0 0" << std::flush))
            return kNotPossible;
        const std::string before = Record();
        context.SetState(SCU::State_Authenticated);
        ContextStore::LeaveAll();
        if (context.GetState() != 0 || Record() != before)
            return 1;
        if (CanOpen(m_reader))
            return 2;
        ContextStore::ReleaseAll();
        return IsGone() ? 0 : 3;
    });
    const int result = process.Join();
    if (result == kNotPossible)
        GTEST_SKIP() << "needs the right to make namespaces";
    EXPECT_EQ(result, 0);
}

TEST_F(ContextTest, ProcessesShareOneSession) {
    ChildProcess other([this](const ChildProcess::Parent& parent) {
        if (Connect() != 1)
            return 1;
        Context().SetSSC(ByteVector("5152535455565758"));
        parent.Report('c');
        parent.Wait();
        // The test has invalidated the context.
        const bool isWiped = Context().GetRefCount() == 0 && Context().GetState() == 0 &&
                             Context().GetSSC() == ByteVector("0000000000000000");
        ContextStore::ReleaseAll();
        return isWiped ? 0 : 2;
    });
    ASSERT_EQ(other.Next(), 'c');
    EXPECT_EQ(Connect(), 2);
    EXPECT_EQ(Context().GetSSC(), ByteVector("5152535455565758"));
    ContextStore::ReleaseContext(m_key);
    EXPECT_EQ(Connect(), 2) << "the other one's session was touched";
    Context().SetState(SCU::State_Authenticated);
    ContextStore::InvalidateContext(m_key);
    EXPECT_EQ(Record(), std::string(224, '0'));
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_TRUE(IsGone());
}

TEST_F(ContextTest, ConnectionsOfAnEndedSessionDoNotCountInTheNext) {
    Connect();
    const std::uint64_t ended = Context().GetSession();
    ChildProcess other([this](const ChildProcess::Parent& parent) {
        Connect();
        ContextStore::InvalidateContext(m_key);
        const bool isNew = Connect() == 1;
        parent.Report(isNew ? 'n' : 'o');
        parent.Wait();
        const bool isLeft = Context().GetRefCount() == 1;
        ContextStore::ReleaseAll();
        return isLeft ? 0 : 1;
    });
    ASSERT_EQ(other.Next(), 'n');
    EXPECT_EQ(Connect(), 2);
    ContextStore::ReleaseContext(m_key, ended);
    EXPECT_EQ(Context().GetRefCount(), 2);
    ContextStore::ReleaseContext(m_key, Context().GetSession());
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
}

TEST_F(ContextTest, NoUpdateIsLost) {
    constexpr int kRounds = 300;
    ContextStore::CreateContext(m_reader);
    const auto change = [this](SCU::SCUState own) {
        for (int i = 0; i < kRounds; ++i) {
            Connect();
            Context().ChangeState(~own, 0);
            if ((Context().GetState() & own) != 0)
                return 1;
            Context().ChangeState(~0u, own);
            if ((Context().GetState() & own) == 0)
                return 2;
        }
        return 0;
    };
    std::vector<std::unique_ptr<ChildProcess>> processes;
    for (const SCU::SCUState bit : {1u, 2u, 4u})
        processes.push_back(std::make_unique<ChildProcess>(
            [change, bit](const ChildProcess::Parent&) { return change(bit); }));
    for (const auto& process : processes)
        EXPECT_EQ(process->Join(), 0);
    EXPECT_EQ(Context().GetRefCount(), 3 * kRounds);
    EXPECT_EQ(Context().GetState(), 7u);
}

TEST_F(ContextTest, OtherUsersHaveTheirOwn) {
    SKIP_WITHOUT_ROOT();
    Connect();
    ChildProcess other(
        [this](const ChildProcess::Parent&) {
            const bool isApart = IsGone() && Connect() == 1;
            ContextStore::ReleaseAll();
            return isApart && IsGone() ? 0 : 1;
        },
        kNobody);
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(Context().GetRefCount(), 1);
}

TEST_F(ContextTest, KilledProcessDoesNotStopOthers) {
    ChildProcess killed([this](const ChildProcess::Parent& parent) {
        Connect();
        SYS_SemaphoreLock(SYS_SemaphoreInit("Sem_PTX50_SCU_ContextStore"));
        parent.Report('l');
        parent.Wait();
        return 0;
    });
    ASSERT_EQ(killed.Next(), 'l');
    killed.Kill();
    EXPECT_EQ(Connect(), 1);
    ContextStore::InvalidateContext(m_key);
    EXPECT_TRUE(IsGone()) << "the killed process still counts";
    EXPECT_EQ(Connect(), 1);
}

TEST_F(ContextTest, ReleaseAllLeavesNoKeys) {
    Connect();
    Context().SetSSC(ByteVector("5152535455565758"));
    ChildProcess other([this](const ChildProcess::Parent& parent) {
        Connect();
        Connect();
        Context().AddRefCount(); // a connection that was attached again
        ContextStore::ReleaseAll();
        parent.Report('r');
        parent.Wait();
        Connect();
        ContextStore::ReleaseContext(m_key);
        return 0;
    });
    ASSERT_EQ(other.Next(), 'r');
    EXPECT_EQ(Context().GetRefCount(), 1);
    EXPECT_EQ(Context().GetSSC(), ByteVector("5152535455565758"));

    SYS_ShmHandle* const observer = SYS_shm_get(m_key.c_str());
    ContextStore::ReleaseAll();
    EXPECT_EQ(Record(), std::string(224, '0'));
    SYS_shm_delete(observer);
    EXPECT_TRUE(IsGone());
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_TRUE(IsGone());
}

// As when the user logs out and in again, and programs run on.
TEST_F(ContextTest, ProcessesMeetAgainAfterItsRemoval) {
    Connect();
    Context().SetSSC(ByteVector("5152535455565758"));
    for (const std::string& file : test::SharedMemoryFiles())
        std::filesystem::remove(file);
    ChildProcess newer([this](const ChildProcess::Parent& parent) {
        const bool isNew = Connect() == 1;
        Context().SetAppletID(SCU::AID("A000000001"));
        parent.Report(isNew ? 'n' : 'o');
        parent.Wait();
        ContextStore::ReleaseAll();
        return 0;
    });
    ASSERT_EQ(newer.Next(), 'n');
    EXPECT_EQ(Context().GetAppletID(), ByteVector("A000000001"));
    EXPECT_EQ(Context().GetSSC(), ByteVector("0000000000000000"));
    EXPECT_EQ(Connect(), 2) << "the connection of before isn't one of this session";
    newer.Tell();
    EXPECT_EQ(newer.Join(), 0);
    EXPECT_EQ(Context().GetRefCount(), 1);
    ContextStore::ReleaseContext(m_key);
    EXPECT_TRUE(IsGone());
}

TEST_F(ContextTest, AnotherUsersUseOfTheCardIsNoticed) {
    SKIP_WITHOUT_ROOT();
    const auto remember = [this] {
        Context().SetState(SCU::State_Connected | SCU::State_Selected | SCU::State_Authenticated);
        Context().SetSharedPath(ByteVector("5015"));
        Context().SetSessionKeyEnc(ByteVector("303132333435363738393A3B3C3D3E3F"));
    };
    Connect();
    EXPECT_FALSE(Context().TakeCard());
    remember();
    EXPECT_TRUE(Context().TakeCard());
    ChildProcess same([this](const ChildProcess::Parent&) {
        Connect();
        const bool isUnchanged = Context().TakeCard();
        ContextStore::ReleaseAll();
        return isUnchanged ? 0 : 1;
    });
    EXPECT_EQ(same.Join(), 0) << "a process of the same user knows what this one did";
    EXPECT_TRUE(Context().TakeCard());
    EXPECT_EQ(Context().GetSharedPath(), ByteVector("5015"));

    ChildProcess other(
        [this](const ChildProcess::Parent& parent) {
            Connect();
            for (int use = 0; use < 4; ++use) {
                parent.Report(Context().TakeCard() ? 's' : 'd');
                parent.Wait();
            }
            ContextStore::ReleaseAll();
            return 0;
        },
        kNobody);
    ASSERT_EQ(other.Next(), 'd');
    EXPECT_FALSE(Context().TakeCard());
    EXPECT_EQ(Context().GetState(), SCU::State_Connected);
    EXPECT_EQ(Context().GetSharedPath().size(), 0);
    EXPECT_EQ(Context().GetSessionKeyEnc(), ByteVector(std::string(32, '0').c_str()));
    EXPECT_TRUE(Context().TakeCard());
    other.Tell();
    EXPECT_EQ(other.Next(), 'd');
    EXPECT_FALSE(Context().TakeCard());

    other.Tell();
    EXPECT_EQ(other.Next(), 'd');
    ASSERT_EQ(seteuid(kNobody), 0); // as login programs do for a while
    EXPECT_FALSE(Context().TakeCard());
    ASSERT_EQ(seteuid(0), 0);
    other.Tell();
    EXPECT_EQ(other.Next(), 'd') << "it doesn't know what this process did";
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    ContextStore::ReleaseContext(m_key);
}

// A login program that was the user when it opened the card, and isn't when that one logs out.
TEST_F(ContextTest, MemoryThatIsRemovedComesBackForTheUserOfNow) {
    SKIP_WITHOUT_ROOT();
    ASSERT_EQ(seteuid(kNobody), 0);
    Connect();
    ASSERT_EQ(seteuid(0), 0);
    for (const std::string& file : test::SharedMemoryFiles())
        std::filesystem::remove(file);
    ChildProcess other(
        [this](const ChildProcess::Parent& parent) {
            Connect();
            Context().TakeCard();
            parent.Report('t');
            parent.Wait();
            return Context().TakeCard() ? 1 : 0;
        },
        kNobody);
    ASSERT_EQ(other.Next(), 't');
    Context().TakeCard();
    other.Tell();
    EXPECT_EQ(other.Join(), 0) << "it must notice that somebody else has used the card";
}

TEST_F(ContextTest, ForkedChildLeavesItsParentAlone) {
    Connect();
    SharedContext& context = Context();
    context.SetState(SCU::State_Connected);
    for (const bool opensItself : {false, true}) {
        ChildProcess child([&, opensItself](const ChildProcess::Parent&) {
            context.SetState(SCU::State_Disconnected);
            ContextStore::ReleaseContext(m_key);
            ContextStore::InvalidateContext(m_key);
            if (opensItself && Connect() != 2)
                return 1;
            ContextStore::ReleaseAll();
            return 0;
        });
        EXPECT_EQ(child.Join(), 0);
        EXPECT_EQ(context.GetRefCount(), 1);
        EXPECT_EQ(context.GetState(), SCU::State_Connected);
    }
    ContextStore::ReleaseContext(m_key);
    EXPECT_TRUE(IsGone());
}

TEST(SCUState, Text) {
    EXPECT_EQ(SCU::SCUStateToString(0), "0x0: ( State_Disconnected)");
    EXPECT_EQ(SCU::SCUStateToString(3), "0x3: ( State_Connected | State_Selected |)");
    EXPECT_EQ(SCU::SCUStateToString(0x3C), "0x3c: ( State_Authenticated | State_LastUpdateVerified "
                                           "| State_LastUpdateIncremented)");
}

} // namespace
