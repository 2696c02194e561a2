#include "Platform/shared_memory.h"

#include "Soon.h"
#include "TestSupport.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <sys/file.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <functional>
#include <memory>
#include <set>

namespace {

using test::ChildProcess;
constexpr uid_t kNobody = 65534;

struct Delete {
    void operator()(SYS_ShmHandle* handle) const { SYS_shm_delete(handle); }
};
using Handle = std::unique_ptr<SYS_ShmHandle, Delete>;

// The object's system name, worked out apart from the code under test.
std::string SystemName(const std::string& text) {
    unsigned char digest[EVP_MAX_MD_SIZE];
    EVP_Digest(text.data(), text.size(), digest, nullptr, EVP_sha1(), nullptr);
    std::string name = "/" + test::ToHex(digest, 14);
    std::transform(name.begin(), name.end(), name.begin(),
                   [](unsigned char c) { return std::toupper(c); });
    return name;
}

class SharedMemoryTest : public testing::Test {
protected:
    ~SharedMemoryTest() override {
        shm_unlink(m_privateName.c_str());
        shm_unlink(m_publicName.c_str());
    }
    const char* Name() const { return m_name.c_str(); }

    std::string m_name = "shared memory test " + std::to_string(getpid());
    std::string m_privateName = SystemName(m_name + '\0' + std::to_string(geteuid()));
    std::string m_publicName = SystemName(m_name);
};

TEST_F(SharedMemoryTest, LayoutAndLifeOfAnObject) {
    EXPECT_EQ(SYS_shm_exist(Name()), 0);
    EXPECT_EQ(SYS_shm_get(Name()), nullptr);
    SYS_ShmHandle* first = SYS_shm_create(Name(), 3);
    ASSERT_EQ(SYS_is_shm_valid(first), 1);
    EXPECT_EQ(SYS_shm_length(first), 3);
    EXPECT_EQ(std::memcmp(SYS_shm_open(first), "\0\0\0", 3), 0);
    std::memcpy(SYS_shm_open(first), "abc", 3);

    char copy[4] = "";
    EXPECT_EQ(SYS_shm_read(first, 1, copy, 2), 0);
    EXPECT_STREQ(copy, "bc");
    EXPECT_EQ(SYS_shm_read(first, 1, copy, 3), -1);
    EXPECT_EQ(SYS_shm_write(first, -1, copy, 1), -1);
    const std::string content = test::ReadFile("/dev/shm" + m_privateName);
    ASSERT_EQ(content.size(), 71U);
    EXPECT_GT(std::set<char>(content.begin(), content.begin() + 64).size(), 16U);
    EXPECT_EQ(content.substr(64), std::string("\1\0\0\0abc", 7));

    ChildProcess heir([first](const ChildProcess::Parent&) { return SYS_shm_delete(first); });
    EXPECT_EQ(heir.Join(), 0);
    EXPECT_EQ(SYS_shm_exist(Name()), 1) << "a forked process ended its parent's object";

    ChildProcess other([this](const ChildProcess::Parent& parent) {
        SYS_ShmHandle* handle = SYS_shm_get(Name());
        const bool same = handle != nullptr && std::memcmp(SYS_shm_open(handle), "abc", 3) == 0;
        parent.Report(same ? 'y' : 'n');
        parent.Wait();
        return SYS_shm_delete(handle);
    });
    EXPECT_EQ(other.Next(), 'y');
    EXPECT_EQ(SYS_shm_delete(first), 0);
    EXPECT_EQ(SYS_shm_exist(Name()), 1);
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(SYS_shm_exist(Name()), 0);
    EXPECT_FALSE(std::filesystem::exists("/dev/shm" + m_privateName));

    EXPECT_EQ(SYS_shm_delete(nullptr), -1);
    EXPECT_EQ(SYS_shm_open(nullptr), nullptr);
    EXPECT_EQ(SYS_shm_create(Name(), -1), nullptr);
}

TEST_F(SharedMemoryTest, CreatingAgainKeepsALiveObject) {
    const Handle first(SYS_shm_create(Name(), 16));
    std::memcpy(SYS_shm_open(first.get()), "0123456789abcdef", 16);
    ASSERT_EQ(SYS_shm_encrypt(first.get(), SYS_shm_open(first.get()), 16), 0);

    const Handle longer(SYS_shm_create(Name(), 32));
    const Handle shorter(SYS_shm_create(Name(), 1));
    EXPECT_EQ(SYS_shm_length(longer.get()), 32);
    EXPECT_EQ(SYS_shm_length(shorter.get()), 32);
    ASSERT_EQ(SYS_shm_decrypt(longer.get(), SYS_shm_open(longer.get()), 16), 0);
    EXPECT_EQ(std::memcmp(SYS_shm_open(first.get()), "0123456789abcdef", 16), 0);
}

TEST_F(SharedMemoryTest, HalfMadeObjectsAreMadeAnew) {
    // What a process leaves that dies while it creates the object.
    for (const std::string& left : {std::string(), std::string(40, 'x'),
                                    std::string(64, 'x') + std::string(4, '\0') + "old"}) {
        test::WriteFile("/dev/shm" + m_privateName, left);
        ASSERT_EQ(chmod(("/dev/shm" + m_privateName).c_str(), 0600), 0);
        EXPECT_EQ(SYS_shm_exist(Name()), 0);
        EXPECT_EQ(SYS_shm_get(Name()), nullptr);
        const Handle made(SYS_shm_create(Name(), 3));
        ASSERT_NE(made, nullptr);
        EXPECT_EQ(std::memcmp(SYS_shm_open(made.get()), "\0\0\0", 3), 0);
    }
}

TEST_F(SharedMemoryTest, KilledUsersLeaveNothing) {
    const auto use = [this](const ChildProcess::Parent& parent) {
        SYS_ShmHandle* handle = SYS_shm_create(Name(), 4);
        std::memcpy(SYS_shm_open(handle), "data", 4);
        parent.Report('c');
        parent.Wait();
        return SYS_shm_delete(handle);
    };
    ChildProcess killed(use);
    ChildProcess other(use);
    ASSERT_EQ(killed.Next(), 'c');
    ASSERT_EQ(other.Next(), 'c');
    killed.Kill();
    {
        const Handle next(SYS_shm_get(Name()));
        ASSERT_NE(next, nullptr);
        EXPECT_EQ(std::memcmp(SYS_shm_open(next.get()), "data", 4), 0);
    }
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_FALSE(std::filesystem::exists("/dev/shm" + m_privateName));

    ChildProcess last(use);
    ASSERT_EQ(last.Next(), 'c');
    last.Kill();
    const Handle anew(SYS_shm_create(Name(), 4));
    EXPECT_EQ(std::memcmp(SYS_shm_open(anew.get()), "\0\0\0", 4), 0);
}

TEST_F(SharedMemoryTest, SecretsEndWithTheirLastUser) {
    const std::string file = "/dev/shm" + m_privateName;
    constexpr char kSecret[] = "0123456789abcdef";
    // By any program of the user that has read the file.
    const auto canBeDeciphered = [&](const std::string& content) {
        const Handle memory(SYS_shm_create(Name(), 16));
        auto* const data = static_cast<char*>(SYS_shm_open(memory.get()));
        std::memcpy(data - 68, content.data(), content.size());
        return SYS_shm_decrypt(memory.get(), data, 16) == 0 && std::memcmp(data, kSecret, 16) == 0;
    };
    const auto leaveChild = [] {
        if (fork() == 0) {
            close(STDOUT_FILENO); // nobody waits for it
            close(STDERR_FILENO);
            sleep(30);
            _exit(0);
        }
    };
    struct {
        const char* what;
        std::function<void()> end;
        bool leavesFile;
    } const ends[] = {
        {"without giving the handle back", [] { std::exit(0); }, false},
        {"while a child goes on", [&] { leaveChild(), std::exit(0); }, false},
        {"killed", [] { raise(SIGKILL); }, true},
        {"killed while a child goes on", [&] { leaveChild(), raise(SIGKILL); }, true},
    };
    for (const auto& end : ends) {
        SCOPED_TRACE(end.what);
        ChildProcess user([&](const ChildProcess::Parent& parent) {
            SYS_ShmHandle* const memory = SYS_shm_create(Name(), 16);
            void* const data = std::memcpy(SYS_shm_open(memory), kSecret, 16);
            parent.Report(SYS_shm_encrypt(memory, data, 16) == 0 ? 'c' : 'n');
            parent.Wait();
            end.end();
            return 0;
        });
        ASSERT_EQ(user.Next(), 'c');
        const std::string content = test::ReadFile(file);
        EXPECT_TRUE(canBeDeciphered(content)) << "so other processes can't, either";
        user.Tell();
        user.Join();
        EXPECT_EQ(std::filesystem::exists(file), end.leavesFile);
        EXPECT_TRUE(test::Becomes([&] {
            Handle(SYS_shm_create(Name(), 16)).reset();
            return !std::filesystem::exists(file);
        })) << "the next user removes what was left";
        EXPECT_FALSE(canBeDeciphered(content));
    }
}

TEST_F(SharedMemoryTest, AStoppedUserHoldsNobodyUp) {
    // It was stopped in the moment in which it had the object for itself.
    for (const SYS_ShmAccess access : {SYS_SHM_PRIVATE, SYS_SHM_ALL_USERS}) {
        const std::string& name = access == SYS_SHM_PRIVATE ? m_privateName : m_publicName;
        const int object = shm_open(name.c_str(), O_RDWR | O_CREAT, 0600);
        ASSERT_EQ(flock(object, LOCK_EX), 0);
        const auto start = std::chrono::steady_clock::now();
        const Handle next(SYS_shm_create(Name(), 4, access));
        const Handle another(SYS_shm_get(Name(), access));
        EXPECT_LT(std::chrono::steady_clock::now() - start, test::kSoon);
        EXPECT_EQ(SYS_shm_is_current(next.get()), 1);
        EXPECT_EQ(SYS_shm_is_current(another.get()), 1);
        close(object);
    }
}

TEST_F(SharedMemoryTest, RemovedObjectsAreNoticed) {
    // The system does that when the user logs out.
    Handle old(SYS_shm_create(Name(), 4));
    std::memcpy(SYS_shm_open(old.get()), "old", 4);
    EXPECT_EQ(SYS_shm_is_current(old.get()), 1);
    ASSERT_EQ(shm_unlink(m_privateName.c_str()), 0);
    EXPECT_EQ(SYS_shm_is_current(old.get()), 0);
    const Handle next(SYS_shm_create(Name(), 4));
    EXPECT_EQ(std::memcmp(SYS_shm_open(next.get()), "\0\0\0", 4), 0);
    old.reset();
    EXPECT_EQ(SYS_shm_is_current(next.get()), 1) << "the old user removed the new object";
}

TEST_F(SharedMemoryTest, AttachingWhileTheLastOneLeaves) {
    // Every process must find the data whole or make a new object: none may end up on a removed
    // one.
    std::vector<std::unique_ptr<ChildProcess>> users;
    for (int i = 0; i < 6; ++i)
        users.push_back(std::make_unique<ChildProcess>([this](const ChildProcess::Parent&) {
            for (int round = 0; round < 500; ++round) {
                SYS_ShmHandle* handle = SYS_shm_create(Name(), 8);
                if (handle == nullptr || SYS_shm_exist(Name()) != 1)
                    return 1;
                if (SYS_shm_delete(handle) != 0)
                    return 2;
            }
            return 0;
        }));
    for (const auto& user : users)
        EXPECT_EQ(user->Join(), 0);
    EXPECT_EQ(SYS_shm_exist(Name()), 0);
}

TEST_F(SharedMemoryTest, AClaimEndsWithItsProcess) {
    const Handle own(SYS_shm_create(Name(), 16));
    ChildProcess other([this](const ChildProcess::Parent& parent) {
        const Handle handle(SYS_shm_get(Name()));
        parent.Report(SYS_shm_claim(handle.get(), 4, 4) == 0 ? 'c' : 'n');
        parent.Wait();
        return 0;
    });
    ASSERT_EQ(other.Next(), 'c');
    EXPECT_EQ(SYS_shm_claim(own.get(), 7, 1), -1);
    EXPECT_EQ(SYS_shm_is_claimed(own.get(), 0, 5), 1);
    EXPECT_EQ(SYS_shm_is_claimed(own.get(), 0, 4), 0);
    EXPECT_EQ(SYS_shm_is_claimed(own.get(), 8, 9), 0) << "outside of the data";
    EXPECT_EQ(SYS_shm_is_claimed(own.get(), 0, 0), 0);
    EXPECT_EQ(SYS_shm_find_claim(own.get(), 0, 16), 4);
    EXPECT_EQ(SYS_shm_find_claim(own.get(), 5, 11), 5);
    EXPECT_EQ(SYS_shm_find_claim(own.get(), 8, 8), -1);
    other.Kill();
    EXPECT_EQ(SYS_shm_is_claimed(own.get(), 4, 4), 0);
    EXPECT_EQ(SYS_shm_claim(own.get(), 4, 4), 0);
    EXPECT_EQ(SYS_shm_is_claimed(own.get(), 4, 4), 0) << "it is the handle's own";
}

TEST_F(SharedMemoryTest, AForkedChildKeepsNothingOfWhatItsParentGaveBack) {
    const Handle other(SYS_shm_create(Name(), 8, SYS_SHM_ALL_USERS));
    Handle given(SYS_shm_create(Name(), 8, SYS_SHM_ALL_USERS));
    ASSERT_EQ(SYS_shm_claim(given.get(), 0, 8), 0);
    ChildProcess child([](const ChildProcess::Parent& parent) {
        parent.Wait();
        return 0;
    });
    given.reset();
    EXPECT_EQ(SYS_shm_claim(other.get(), 0, 8), 0);
    child.Tell();
    EXPECT_EQ(child.Join(), 0);
}

TEST_F(SharedMemoryTest, AClosedDescriptorBelongsToTheProgram) {
    // Daemons close what they have open when they start, and then open files of their own.
    for (const SYS_ShmAccess access : {SYS_SHM_PRIVATE, SYS_SHM_ALL_USERS}) {
        ChildProcess daemon([&](const ChildProcess::Parent&) {
            SYS_ShmHandle* const handle = SYS_shm_create(Name(), 8, access);
            shm_unlink((access == SYS_SHM_PRIVATE ? m_privateName : m_publicName).c_str());
            closefrom(3);
            const test::TempDir directory;
            const std::string path = directory.Path() + "/own";
            test::WriteFile(path, std::string(100, 'x'));
            int own[20]; // one of them gets the object's number
            for (int& descriptor : own)
                descriptor = open(path.c_str(), O_RDWR);
            const bool isNoticed = SYS_shm_is_current(handle) == 0;
            SYS_shm_delete(handle);
            const bool isOpen = std::none_of(std::begin(own), std::end(own), [](int descriptor) {
                return fcntl(descriptor, F_GETFD) == -1;
            });
            return isNoticed && isOpen && test::ReadFile(path).size() == 100 ? 0 : 1;
        });
        EXPECT_EQ(daemon.Join(), 0);
    }
}

TEST_F(SharedMemoryTest, UsersMakeAnObjectAtTheSameTime) {
    SKIP_WITHOUT_ROOT();
    std::vector<std::unique_ptr<ChildProcess>> users;
    for (const uid_t user : {kNobody, kNobody - 1, kNobody - 2})
        users.push_back(std::make_unique<ChildProcess>(
            [this](const ChildProcess::Parent&) {
                umask(022);
                for (int round = 0; round < 2000; ++round) {
                    if (SYS_shm_delete(SYS_shm_create(Name(), 8, SYS_SHM_ALL_USERS)) != 0)
                        return 1;
                }
                return 0;
            },
            user));
    for (const auto& user : users)
        EXPECT_EQ(user->Join(), 0);
}

TEST_F(SharedMemoryTest, CipherBelongsToTheObject) {
    const std::string otherName = m_name + " other";
    const Handle one(SYS_shm_create(Name(), 0));
    const Handle two(SYS_shm_create(otherName.c_str(), 0));
    const std::string plain = "32 bytes that nobody else reads.";
    std::string inOne = plain;
    std::string inTwo = plain;

    srand(7);
    const int expected = rand();
    srand(7);
    ASSERT_EQ(SYS_shm_encrypt(one.get(), inOne.data(), 32), 0);
    EXPECT_EQ(rand(), expected) << "the host program's generator was touched";
    ASSERT_EQ(SYS_shm_encrypt(two.get(), inTwo.data(), 32), 0);
    EXPECT_NE(inOne, plain);
    EXPECT_NE(inOne, inTwo);

    ChildProcess reader([&](const ChildProcess::Parent&) {
        const Handle handle(SYS_shm_get(Name()));
        std::string text = inOne;
        return SYS_shm_decrypt(handle.get(), text.data(), 32) == 0 && text == plain ? 0 : 1;
    });
    EXPECT_EQ(reader.Join(), 0);
    EXPECT_NE(SYS_shm_encrypt(one.get(), inOne.data(), 17), 0);
}

TEST_F(SharedMemoryTest, OtherUsersSeeOnlyWhatIsForAll) {
    SKIP_WITHOUT_ROOT();
    umask(0077);
    const Handle mine(SYS_shm_create(Name(), 8));
    const Handle forAll(SYS_shm_create(Name(), 8, SYS_SHM_ALL_USERS));
    SYS_shm_write(forAll.get(), 0, "for all", 8);
    std::memcpy(SYS_shm_open(mine.get()), "secret!", 8);

    ChildProcess other(
        [this](const ChildProcess::Parent&) {
            if (open(("/dev/shm" + m_privateName).c_str(), O_RDONLY) != -1)
                return 1;
            if (SYS_shm_exist(Name()) != 0)
                return 2;
            const Handle own(SYS_shm_create(Name(), 8));
            if (own == nullptr || std::memcmp(SYS_shm_open(own.get()), "\0\0\0\0\0\0\0", 8) != 0)
                return 3;
            const Handle shared(SYS_shm_create(Name(), 8, SYS_SHM_ALL_USERS));
            char text[8] = "";
            if (SYS_shm_read(shared.get(), 0, text, 8) != 0 || std::strcmp(text, "for all") != 0)
                return 4;
            return truncate(("/dev/shm" + m_publicName).c_str(), 0) == 0 ? 0 : 5;
        },
        kNobody);
    EXPECT_EQ(other.Join(), 0);
    char text[8] = "";
    EXPECT_EQ(SYS_shm_open(forAll.get()), nullptr) << "touching it would end the process now";
    EXPECT_EQ(SYS_shm_read(forAll.get(), 0, text, 8), -1);
    EXPECT_EQ(SYS_shm_is_current(forAll.get()), 0);
}

TEST_F(SharedMemoryTest, AStrangerCantKeepAPrivateObjectFromAUser) {
    SKIP_WITHOUT_ROOT();
    const std::string path = "/dev/shm" + SystemName(m_name + '\0' + std::to_string(kNobody));
    const auto attach = [this](const ChildProcess::Parent& parent) {
        SYS_ShmHandle* const handle = SYS_shm_create(Name(), 1);
        parent.Report(handle != nullptr ? ++*static_cast<char*>(SYS_shm_open(handle)) : '\0');
        parent.Wait();
        return SYS_shm_delete(handle);
    };
    const std::function<void()> attacks[] = {
        [&] { test::WriteFile(path, ""); },
        [&] {
            test::WriteFile(path, std::string(80, '\1'));
            std::filesystem::permissions(path, std::filesystem::perms(0666));
        },
        [&] { std::filesystem::create_directory(path); },
        [&] { std::filesystem::create_symlink("/etc/passwd", path); },
        [&] { mkfifo(path.c_str(), 0666); },
        [&] { // whoever opens it waits until the lease is broken
            const int lent = open(path.c_str(), O_RDWR | O_CREAT, 0666);
            std::filesystem::permissions(path, std::filesystem::perms(0666));
            std::signal(SIGIO, SIG_IGN);
            ASSERT_EQ(fcntl(lent, F_SETLEASE, F_WRLCK), 0);
        },
    };
    for (const auto& attack : attacks) {
        SCOPED_TRACE(&attack - attacks);
        attack();
        ChildProcess first(attach, kNobody);
        EXPECT_EQ(first.Next(), 1);
        ChildProcess second(attach, kNobody);
        EXPECT_EQ(second.Next(), 2);
        std::filesystem::remove(path);
        ChildProcess third(attach, kNobody);
        EXPECT_EQ(third.Next(), 3) << "the name is free, but others go on under another one";
        for (ChildProcess* const user : {&first, &second}) {
            user->Tell();
            EXPECT_EQ(user->Join(), 0);
        }
        third.Kill();
    }
    ChildProcess last(attach, kNobody);
    EXPECT_EQ(last.Next(), 1);
    last.Tell();
    EXPECT_EQ(last.Join(), 0);
    for (const auto& file : std::filesystem::directory_iterator("/dev/shm"))
        EXPECT_NE(file.path().string().substr(0, path.size()), path) << "left by a killed user";
}

TEST_F(SharedMemoryTest, LastOneToLeaveMayNotOwnTheObject) {
    SKIP_WITHOUT_ROOT();
    Handle mine(SYS_shm_create(Name(), 8, SYS_SHM_ALL_USERS));
    SYS_shm_write(mine.get(), 0, "old", 3);
    ChildProcess other(
        [this](const ChildProcess::Parent& parent) {
            SYS_ShmHandle* handle = SYS_shm_get(Name(), SYS_SHM_ALL_USERS);
            parent.Report('a');
            parent.Wait();
            return SYS_shm_delete(handle);
        },
        kNobody);
    ASSERT_EQ(other.Next(), 'a');
    mine.reset();
    EXPECT_EQ(SYS_shm_exist(Name(), SYS_SHM_ALL_USERS), 1);
    other.Tell();
    EXPECT_EQ(other.Join(), 0);
    EXPECT_EQ(SYS_shm_exist(Name(), SYS_SHM_ALL_USERS), 0);
    const Handle again(SYS_shm_create(Name(), 8, SYS_SHM_ALL_USERS));
    char text[4] = "new";
    EXPECT_EQ(SYS_shm_read(again.get(), 0, text, 3), 0);
    EXPECT_STREQ(text, "");
}

} // namespace
