#include "Platform/semaphore.h"

#include "Soon.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sched.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/sem.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <functional>
#include <memory>
#include <thread>

namespace {

using test::ChildProcess;
using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

// A lock of the test's own, with a time-out of one second.
class SemaphoreTest : public testing::Test {
protected:
    SemaphoreTest() : m_semaphore(Init("TimeOutDelay : 1\nSemMaxAttempt : 5\n")) {}
    ~SemaphoreTest() override { semctl(m_semaphore, 0, IPC_RMID); }

    int Init(const std::string& settings) {
        test::WriteFile(m_root / "sem.cnf", settings);
        return SYS_SemaphoreInit(m_name.c_str());
    }
    int Value() const { return semctl(m_semaphore, 0, GETVAL); }

    // A process that takes the lock and keeps it until it is told to go on.
    std::unique_ptr<ChildProcess> Holder() {
        auto holder = std::make_unique<ChildProcess>([this](const ChildProcess::Parent& parent) {
            if (SYS_SemaphoreLock(m_semaphore) != 0)
                return 1;
            parent.Report('l');
            parent.Wait();
            const int result = SYS_SemaphoreUnLock(m_semaphore);
            parent.Report('u');
            parent.Wait();
            return result;
        });
        EXPECT_EQ(holder->Next(), 'l');
        return holder;
    }

    // Where it's allowed, keeps the locks of the machine's other programs apart.
    const int m_isolation = unshare(CLONE_NEWIPC);
    test::TempDir m_root;
    test::ScopedEnv m_env{"VC_SYSTEM_PATH", m_root.Path()};
    std::string m_name = "semaphore test " + std::to_string(getpid());
    int m_semaphore;
};

// Counters that the test's processes share.
struct Shared {
    std::atomic<int> inside{0};
    std::atomic<int> collisions{0};
    std::atomic<int> entered{0};
};

Shared* MakeShared() {
    void* memory =
        mmap(nullptr, sizeof(Shared), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0);
    return new (memory) Shared;
}

void Enter(int semaphore, Shared& shared, milliseconds stay) {
    if (SYS_SemaphoreLock(semaphore) != 0)
        return;
    ++shared.entered;
    if (++shared.inside != 1)
        ++shared.collisions;
    std::this_thread::sleep_for(stay);
    --shared.inside;
    SYS_SemaphoreUnLock(semaphore);
}

TEST_F(SemaphoreTest, NamesFoldToLocks) {
    EXPECT_EQ(Value(), 1);
    std::string swapped = m_name;
    swapped.insert(0, "ABCDEFGH");
    const int first = SYS_SemaphoreInit(swapped.c_str());
    swapped.replace(0, 8, "EFGHABCD");
    EXPECT_EQ(SYS_SemaphoreInit(swapped.c_str()), first);
    swapped.replace(0, 8, "FEGHABCD");
    const int second = SYS_SemaphoreInit(swapped.c_str());
    EXPECT_NE(second, first);
    EXPECT_EQ(SYS_SemaphoreInit(""), -1);
    semctl(first, 0, IPC_RMID);
    semctl(second, 0, IPC_RMID);

    // These fold to the key that would make a lock of its own at every call.
    const int folded = SYS_SemaphoreInit("locklock");
    EXPECT_EQ(SYS_SemaphoreInit("LOCKLOCK"), folded);
    semctl(folded, 0, IPC_RMID);
}

TEST_F(SemaphoreTest, KilledHolderGivesTheLockBackAtOnce) {
    ASSERT_EQ(Init("TimeOutDelay : 60\n"), m_semaphore);
    const auto holder = Holder();
    EXPECT_EQ(Value(), 0);
    std::thread killer([&] {
        std::this_thread::sleep_for(milliseconds(100));
        holder->Kill();
    });
    const auto start = Clock::now();
    EXPECT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    EXPECT_LT(Clock::now() - start, test::kSoon);
    killer.join();
    EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), 0);
    EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), -1);
    EXPECT_EQ(Value(), 1);
}

TEST_F(SemaphoreTest, LateHolderLeavesTheNewOneAlone) {
    const auto releases = Holder();
    ASSERT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    releases->Tell();
    EXPECT_EQ(releases->Next(), 'u');
    EXPECT_EQ(Value(), 0);
    releases->Tell();
    EXPECT_EQ(releases->Join(), 0);
    EXPECT_EQ(Value(), 0);
    EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), 0);

    const auto dies = Holder();
    ASSERT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    dies->Kill();
    EXPECT_EQ(Value(), 0);
    EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), 0);
    EXPECT_EQ(Value(), 1);

    // The same between threads of one process.
    std::atomic<bool> taken{false};
    std::atomic<int> late{1};
    std::thread holder([&] {
        SYS_SemaphoreLock(m_semaphore);
        taken = true;
        while (Value() == 0 && late == 1)
            std::this_thread::sleep_for(milliseconds(10));
        late = SYS_SemaphoreUnLock(m_semaphore);
    });
    while (!taken)
        std::this_thread::yield();
    ASSERT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    late = 2;
    holder.join();
    EXPECT_EQ(late, 0);
    EXPECT_EQ(Value(), 0);
    EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), 0);
}

// Both processes share a processor that the waiter gets only when nobody else wants it: the system
// gives it the lock, and it is stopped before it can notice.
TEST_F(SemaphoreTest, WhoIsStoppedWhileHeGetsItLeavesTheNewHolderAlone) {
    cpu_set_t all;
    cpu_set_t one;
    const sched_param none{};
    ASSERT_EQ(sched_getaffinity(0, sizeof all, &all), 0);
    CPU_ZERO(&one);
    CPU_SET(sched_getcpu(), &one);
    ASSERT_EQ(sched_setaffinity(0, sizeof one, &one), 0);
    ASSERT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    ChildProcess stopped([&](const ChildProcess::Parent& parent) {
        sched_setscheduler(0, SCHED_IDLE, &none);
        parent.Report('w');
        const int taken = SYS_SemaphoreLock(m_semaphore);
        const int released = SYS_SemaphoreUnLock(m_semaphore);
        parent.Report('u');
        parent.Wait();
        return taken + released;
    });
    EXPECT_EQ(stopped.Next(), 'w');
    EXPECT_TRUE(test::Becomes([this] { return semctl(m_semaphore, 0, GETNCNT) == 1; }));
    SYS_SemaphoreUnLock(m_semaphore);
    kill(stopped.Pid(), SIGSTOP);
    sched_setaffinity(0, sizeof all, &all);

    ASSERT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    sched_setaffinity(stopped.Pid(), sizeof all, &all);
    sched_setscheduler(stopped.Pid(), SCHED_OTHER, &none);
    kill(stopped.Pid(), SIGCONT);
    EXPECT_EQ(stopped.Next(), 'u');
    EXPECT_EQ(Value(), 0);
    EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), 0);
    stopped.Tell();
    EXPECT_EQ(stopped.Join(), 0);
    EXPECT_EQ(Value(), 1);
}

TEST_F(SemaphoreTest, WaitersThatTimeOutTogetherGetInOneByOne) {
    Shared& shared = *MakeShared();
    const auto stuck = Holder();
    std::vector<std::unique_ptr<ChildProcess>> waiters;
    for (int i = 0; i < 4; ++i)
        waiters.push_back(std::make_unique<ChildProcess>([&](const ChildProcess::Parent&) {
            Enter(m_semaphore, shared, milliseconds(250));
            return 0;
        }));
    for (const auto& waiter : waiters)
        waiter->Join();
    EXPECT_EQ(shared.entered, 4);
    EXPECT_EQ(shared.collisions, 0);

    stuck->Tell();
    EXPECT_EQ(stuck->Next(), 'u');
    std::vector<std::unique_ptr<ChildProcess>> others;
    for (int i = 0; i < 4; ++i)
        others.push_back(std::make_unique<ChildProcess>([&](const ChildProcess::Parent&) {
            for (int round = 0; round < 200; ++round)
                Enter(m_semaphore, shared, milliseconds(0));
            return 0;
        }));
    for (const auto& other : others)
        other->Join();
    EXPECT_EQ(shared.entered, 804);
    EXPECT_EQ(shared.collisions, 0);
    EXPECT_EQ(Value(), 1);
}

// As when the user logs out whose process created it.
TEST_F(SemaphoreTest, WorksOnAfterItsRemoval) {
    const std::string name = m_name;
    for (int i = 0; i < 100; ++i) { // a long-running program sees many cards
        semctl(m_semaphore, 0, IPC_RMID);
        m_name = name + " of card " + std::to_string(i);
        m_semaphore = SYS_SemaphoreInit(m_name.c_str());
    }
    const int removed = m_semaphore;
    semctl(removed, 0, IPC_RMID);
    ASSERT_EQ(SYS_SemaphoreLock(removed), 0);
    m_semaphore = SYS_SemaphoreInit(m_name.c_str());
    EXPECT_EQ(Value(), 0);
    EXPECT_EQ(SYS_SemaphoreUnLock(removed), 0);
    EXPECT_EQ(Value(), 1);

    for (const int known : {m_semaphore, removed}) { // `removed` sees its second removal
        const auto holder = Holder();
        std::thread remover([this] {
            std::this_thread::sleep_for(milliseconds(100));
            semctl(m_semaphore, 0, IPC_RMID);
        });
        EXPECT_EQ(SYS_SemaphoreLock(known), 0);
        remover.join();
        EXPECT_EQ(SYS_SemaphoreUnLock(known), 0);
        m_semaphore = SYS_SemaphoreInit(m_name.c_str());
    }

    ASSERT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    semctl(m_semaphore, 0, IPC_RMID);
    EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), 0);
    m_semaphore = SYS_SemaphoreInit(m_name.c_str());
}

TEST_F(SemaphoreTest, LockOfAllIsKeptLongByTheUsersOwnPrograms) {
    semctl(m_semaphore, 0, IPC_RMID);
    m_semaphore = SYS_SemaphoreInit(m_name.c_str(), SYS_SEM_ALL_USERS);
    const auto stuck = Holder();
    ASSERT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), 0);

    const auto busy = Holder();
    const auto start = Clock::now();
    std::thread end([&] {
        std::this_thread::sleep_for(milliseconds(200));
        busy->Tell();
    });
    ASSERT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    EXPECT_GE(Clock::now() - start, milliseconds(200)) << "both have it";
    EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), 0);
    end.join();
}

TEST_F(SemaphoreTest, SignalDoesNotEndTheWait) {
    struct sigaction action {};
    action.sa_handler = [](int) {};
    sigaction(SIGALRM, &action, nullptr);
    const itimerval every20ms{{0, 20000}, {0, 20000}};
    const itimerval off{};
    const auto holder = Holder();
    const auto start = Clock::now();
    setitimer(ITIMER_REAL, &every20ms, nullptr);
    EXPECT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    setitimer(ITIMER_REAL, &off, nullptr);
    EXPECT_GE(Clock::now() - start, milliseconds(950));
    EXPECT_LT(Clock::now() - start, test::kSoon);
    SYS_SemaphoreUnLock(m_semaphore);
}

TEST_F(SemaphoreTest, SettingsDecideOnForcedReleases) {
    const struct {
        const char* settings;
        int result;
    } cases[] = {
        {"# SemMaxAttempt : x\nSemMaxAttempt : 0 TimeOutDelay : 1", 0},
        {"TimeOutDelay 1\nSemMaxAttempt -1", -1},
        {"TimeOutDelay : 1\nSemMaxAttempt : -1\nSemMaxAttempt: 5", -1},
    };
    for (const auto& row : cases) {
        ASSERT_EQ(Init(row.settings), m_semaphore);
        const auto holder = Holder();
        const auto start = Clock::now();
        EXPECT_EQ(SYS_SemaphoreLock(m_semaphore), row.result) << row.settings;
        EXPECT_LT(Clock::now() - start, test::kSoon) << row.settings;
        EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), row.result);
    }
}

key_t KeyOf(int semaphore) {
    semid_ds status{};
    semctl(semaphore, 0, IPC_STAT, &status);
    return status.sem_perm.__key;
}

TEST_F(SemaphoreTest, ProcessesThatCreateItTogetherShareOne) {
    for (int round = 0; round < 40; ++round) {
        const key_t key = KeyOf(m_semaphore);
        semctl(m_semaphore, 0, IPC_RMID);
        Shared& shared = *MakeShared();
        // Somebody else takes the key and gives it back all the time.
        ChildProcess stranger([&](const ChildProcess::Parent&) {
            while (round % 2 != 0 && shared.entered < 8)
                semctl(semget(key, 1, IPC_CREAT | IPC_EXCL | 0600), 0, IPC_RMID);
            return 0;
        });
        std::vector<std::unique_ptr<ChildProcess>> creators;
        for (int i = 0; i < 8; ++i)
            creators.push_back(
                std::make_unique<ChildProcess>([&](const ChildProcess::Parent& parent) {
                    parent.Wait();
                    Enter(SYS_SemaphoreInit(m_name.c_str()), shared, milliseconds(1));
                    return 0;
                }));
        for (const auto& creator : creators)
            creator->Tell();
        for (const auto& creator : creators)
            creator->Join();
        ASSERT_EQ(shared.entered, 8);
        stranger.Join();
        m_semaphore = SYS_SemaphoreInit(m_name.c_str());
        ASSERT_EQ(shared.collisions, 0);
    }
}

TEST_F(SemaphoreTest, CreatorThatDiedHoldsNobodyUpForLong) {
    Init("SemMaxAttempt : -1");
    for (const auto access : {SYS_SEM_PRIVATE, SYS_SEM_ALL_USERS}) {
        const int complete = SYS_SemaphoreInit(m_name.c_str(), access);
        const key_t key = KeyOf(complete);
        semctl(complete, 0, IPC_RMID);
        semget(key, 3, IPC_CREAT | (access == SYS_SEM_PRIVATE ? 0600 : 0666)); // as far as he came
        const int semaphore = SYS_SemaphoreInit(m_name.c_str(), access);
        const auto start = Clock::now();
        EXPECT_EQ(SYS_SemaphoreLock(semaphore), 0);
        EXPECT_LT(Clock::now() - start, test::kSoon);
        EXPECT_EQ(SYS_SemaphoreUnLock(semaphore), 0);
        semctl(semaphore, 0, IPC_RMID);
    }
}

bool g_exitsInFork = false;

// As a signal handler may. Registered first, it runs when the library is ready for the fork.
[[gnu::constructor(101)]] void ExitInFork() {
    pthread_atfork(
        [] {
            if (!g_exitsInFork)
                return;
            SYS_SemaphoreUnLock(-1); // exit handlers use locks
            exit(0);
        },
        nullptr, nullptr);
}

TEST_F(SemaphoreTest, ProgramCanExitWhileItForks) {
    ChildProcess program([](const ChildProcess::Parent&) {
        alarm(5);
        g_exitsInFork = true;
        fork();
        return 1;
    });
    EXPECT_EQ(program.Join(), 0);
}

// With other users, where the test may become them.
class SemaphoreOfUsersTest : public SemaphoreTest {
protected:
    static constexpr uid_t kUser = 65534;
    static constexpr uid_t kStranger = 65533;

    void SetUp() override {
        SKIP_WITHOUT_ROOT();
        ASSERT_EQ(chmod(m_root.Path().c_str(), 0755), 0);
    }
    ~SemaphoreOfUsersTest() override { Remove(*m_opened, kUser); }

    static void Run(uid_t user, const std::function<bool()>& work) {
        EXPECT_EQ(ChildProcess([&](const auto&) { return work() ? 0 : 1; }, user).Join(), 0);
    }
    // In a container root may not do it for others.
    static void Remove(int semaphore, uid_t owner) {
        ChildProcess([=](const auto&) { return semctl(semaphore, 0, IPC_RMID); }, owner).Join();
    }
    // The user opens the lock and takes it once.
    int Use(SYS_SemaphoreAccess access) {
        Run(kUser, [&] {
            *m_opened = SYS_SemaphoreInit(m_name.c_str(), access);
            *m_key = KeyOf(*m_opened);
            return SYS_SemaphoreLock(*m_opened) == 0 && SYS_SemaphoreUnLock(*m_opened) == 0;
        });
        return *m_opened;
    }
    // Puts a set of the stranger's in the place of the lock that the user opens.
    int Replace(SYS_SemaphoreAccess access, int members, int mode) {
        Remove(Use(access), kUser);
        Run(kStranger, [&] { return semget(*m_key, members, IPC_CREAT | mode) != -1; });
        return semget(*m_key, 0, 0);
    }

private:
    static int* SharedNumber() {
        return static_cast<int*>(
            mmap(nullptr, sizeof(int), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    }

    int* const m_opened = SharedNumber();
    key_t* const m_key = SharedNumber(); // of the same lock
};

TEST_F(SemaphoreOfUsersTest, PrivateLocksAreOutOfReach) {
    const int strangers = Replace(SYS_SEM_PRIVATE, 3, 0600);
    Run(kStranger, [&] { // who can use it as before
        semid_ds status{};
        semctl(strangers, 0, IPC_STAT, &status);
        status.sem_perm.uid = kUser;
        return semctl(strangers, 0, IPC_SET, &status) == 0;
    });
    const int lock = Use(SYS_SEM_PRIVATE);
    EXPECT_NE(lock, strangers);
    EXPECT_EQ(Use(SYS_SEM_PRIVATE), lock);
    Remove(strangers, kStranger);
    EXPECT_EQ(Use(SYS_SEM_PRIVATE), lock);
    Run(kStranger, [=] { return semctl(lock, 0, GETVAL) == -1; });
    EXPECT_NE(SYS_SemaphoreInit(m_name.c_str()), lock);
}

// The system gives out an identifier again after some million others.
TEST_F(SemaphoreOfUsersTest, IdentifierOfARemovedLockMayNameAStrangersSet) {
    semctl(m_semaphore, 0, IPC_RMID);
    if (!(std::ofstream("/proc/sys/kernel/sem_next_id") << m_semaphore << std::flush))
        GTEST_SKIP() << "needs a system that lets root choose identifiers";
    Run(kStranger, [this] {
        return semget(IPC_PRIVATE, 3, 0666) == m_semaphore &&
               semctl(m_semaphore, 0, SETVAL, 1) == 0;
    });
    EXPECT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    EXPECT_EQ(Value(), 1) << "the stranger can free it";
    EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), 0);
    semctl(SYS_SemaphoreInit(m_name.c_str()), 0, IPC_RMID);
}

TEST_F(SemaphoreOfUsersTest, LocksOfAllCostTimeOnce) {
    const struct {
        const char* deed;
        int members;
        int mode;
        int value;
        int takeover;
    } cases[] = {
        {"has it for himself", 3, 0600, 1, 0},
        {"has something else there", 1, 0666, 1, 0},
        {"never gives it back", 3, 0666, 0, 0},
        {"spoils it", 3, 0666, 1, 9},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.deed);
        m_name = row.deed + std::to_string(getpid());
        const int strangers = Replace(SYS_SEM_ALL_USERS, row.members, row.mode);
        Run(kStranger, [&] {
            semctl(strangers, 2, SETVAL, row.takeover);
            return semctl(strangers, 0, SETVAL, row.value) == 0;
        });
        EXPECT_EQ(Use(SYS_SEM_ALL_USERS), strangers);
        const auto start = Clock::now();
        for (int i = 0; i < 20; ++i) // each would wait a second
            Use(SYS_SEM_ALL_USERS);
        EXPECT_LT(Clock::now() - start, test::kSoon);
        Remove(strangers, kStranger);
        Remove(Use(SYS_SEM_PRIVATE), kUser);
    }
}

TEST_F(SemaphoreTest, AnotherThreadEndsWhatWasHandedOver) {
    EXPECT_EQ(SYS_SemaphoreHandOver(m_semaphore), -1);
    ASSERT_EQ(SYS_SemaphoreLock(m_semaphore), 0);
    const auto releaseElsewhere = [this] {
        int result = 0;
        std::thread([&] { result = SYS_SemaphoreUnLock(m_semaphore); }).join();
        return result;
    };
    EXPECT_EQ(releaseElsewhere(), -1);
    EXPECT_EQ(Value(), 0);
    EXPECT_EQ(SYS_SemaphoreHandOver(m_semaphore), 0);
    EXPECT_EQ(releaseElsewhere(), 0);
    EXPECT_EQ(Value(), 1);
    EXPECT_EQ(SYS_SemaphoreUnLock(m_semaphore), -1);
}

} // namespace
