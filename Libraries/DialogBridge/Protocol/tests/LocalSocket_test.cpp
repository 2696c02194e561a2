#include "DialogBridge/Protocol/LocalSocket.h"

#include "Soon.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <memory>
#include <thread>

using namespace std::chrono_literals;
using test::ChildProcess;
using VC::ConnectTo;
using VC::Descriptor;
using VC::LocalServer;

namespace {

constexpr uid_t kOtherUser = 12345;

Descriptor ConnectInTime(const std::string& path, pid_t server = 0) {
    for (int i = 0; i < 3000; ++i) {
        if (Descriptor connection = ConnectTo(path, server))
            return connection;
        std::this_thread::sleep_for(10ms);
    }
    return Descriptor();
}

// Serves the parent, which gets a greeting and the word it says.
int Echo(const std::string& path, std::chrono::milliseconds limit = 1min) {
    LocalServer server(path);
    char word[4] = {};
    const Descriptor client = server.Accept(getppid(), limit, "!");
    return client && VC::Receive(client, word, sizeof word) && VC::Send(client, word, sizeof word)
               ? 0
               : errno;
}

bool IsServedBy(const Descriptor& server) {
    char answer[5] = {};
    return VC::Send(server, "word", 4) && VC::Receive(server, answer, sizeof answer, 1min) &&
           std::string(answer, sizeof answer) == "!word";
}

class LocalSocket : public testing::Test {
protected:
    std::unique_ptr<ChildProcess> StartEcho() const {
        return std::make_unique<ChildProcess>(
            [this](const ChildProcess::Parent&) { return Echo(m_path); });
    }

    test::TempDir m_directory;
    const std::string m_path = m_directory / "socket";
};

} // namespace

TEST_F(LocalSocket, TakesThePlaceOfADeadServer) {
    const auto dead = StartEcho();
    ASSERT_TRUE(ConnectInTime(m_path));
    dead->Kill();
    const auto server = StartEcho();
    EXPECT_TRUE(IsServedBy(ConnectInTime(m_path)));
    EXPECT_EQ(server->Join(), 0);
    EXPECT_NE(access(m_path.c_str(), F_OK), 0);
}

// Also for clients that look nowhere else, and while one doesn't come.
TEST_F(LocalSocket, ServersOfOneUserTakeTurnsAtThePath) {
    const auto lonely = [&](const ChildProcess::Parent& parent) {
        const auto server = StartEcho();
        parent.Wait();
        return 0;
    };
    const auto askOwnServer = [&](const ChildProcess::Parent&) {
        const auto server = StartEcho();
        for (int i = 0; i < 1000; ++i) {
            if (IsServedBy(ConnectTo(m_path)))
                return server->Join();
            std::this_thread::sleep_for(10ms);
        }
        return 1;
    };
    const ChildProcess first(lonely);
    std::vector<std::unique_ptr<ChildProcess>> programs;
    for (int i = 0; i < 6; ++i)
        programs.push_back(std::make_unique<ChildProcess>(askOwnServer));
    for (const auto& program : programs)
        EXPECT_EQ(program->Join(), 0);
}

TEST_F(LocalSocket, WaitsForItsClientToSpeak) {
    const auto server = StartEcho();
    ConnectInTime(m_path);
    const Descriptor silent = ConnectInTime(m_path);
    struct stat file = {};
    EXPECT_EQ(stat(m_path.c_str(), &file), 0);
    EXPECT_EQ(file.st_mode & 0777, 0600u);
    EXPECT_TRUE(IsServedBy(ConnectInTime(m_path)));
    EXPECT_EQ(server->Join(), 0);
}

TEST_F(LocalSocket, WaitsNoLongerThanItsClientLives) {
    const ChildProcess client([&](const ChildProcess::Parent& parent) {
        if (fork() == 0) {
            parent.Report(Echo(m_path) == ESRCH ? 'y' : 'n');
            _exit(0);
        }
        return ConnectInTime(m_path) ? 0 : 1;
    });
    const auto start = std::chrono::steady_clock::now();
    EXPECT_EQ(client.Next(), 'y');
    EXPECT_LT(std::chrono::steady_clock::now() - start, test::kSoon);
}

TEST_F(LocalSocket, OtherProcessesHearNothingAndHoldNobodyUp) {
    const auto server = StartEcho();
    const auto steal = [&](const ChildProcess::Parent& parent) {
        std::vector<Descriptor> silent(500);
        for (Descriptor& connection : silent)
            connection = ConnectTo(m_path);
        parent.Report('r');
        char heard = 0;
        while (access(m_path.c_str(), F_OK) == 0) {
            if (VC::Receive(ConnectTo(m_path), &heard, 1))
                return 1;
        }
        return 0;
    };
    std::vector<std::unique_ptr<ChildProcess>> thieves;
    ConnectInTime(m_path);
    for (int i = 0; i < 3; ++i)
        thieves.push_back(std::make_unique<ChildProcess>(steal));
    for (const auto& thief : thieves)
        EXPECT_EQ(thief->Next(), 'r');
    EXPECT_TRUE(IsServedBy(ConnectInTime(m_path, server->Pid())));
    EXPECT_EQ(server->Join(), 0);
    for (const auto& thief : thieves)
        EXPECT_EQ(thief->Join(), 0);
}

TEST_F(LocalSocket, OtherUsersCanNeitherServeNorAsk) {
    SKIP_WITHOUT_ROOT();
    chmod(m_directory.Path().c_str(), 01777);
    {
        ChildProcess stranger([&](const ChildProcess::Parent&) { return Echo(m_path); },
                              kOtherUser);
        while (access(m_path.c_str(), F_OK) != 0)
            std::this_thread::sleep_for(10ms);
        EXPECT_FALSE(ConnectTo(m_path));
        EXPECT_EQ(errno, EPERM);
        stranger.Kill();
    }
    unlink(m_path.c_str());

    const auto server = StartEcho();
    while (access(m_path.c_str(), F_OK) != 0)
        std::this_thread::sleep_for(10ms);
    chmod(m_path.c_str(), 0666);
    ChildProcess stranger(
        [&](const ChildProcess::Parent&) {
            return !ConnectTo(m_path) && errno == EPERM && Echo(m_path, 300ms) == EADDRINUSE ? 0
                                                                                             : 1;
        },
        kOtherUser);
    EXPECT_EQ(stranger.Join(), 0);
    EXPECT_TRUE(IsServedBy(ConnectInTime(m_path)));
    EXPECT_EQ(server->Join(), 0);
}

TEST_F(LocalSocket, IsFoundWhileAnotherUserKeepsThePath) {
    SKIP_WITHOUT_ROOT();
    chmod(m_directory.Path().c_str(), 01777);
    for (const mode_t mode : {0600, 0666}) {
        test::WriteFile(m_path, "");
        chmod(m_path.c_str(), mode);
        ChildProcess client(
            [&](const ChildProcess::Parent&) {
                const auto server = StartEcho();
                return IsServedBy(ConnectInTime(m_path, server->Pid())) ? server->Join() : 1;
            },
            kOtherUser);
        EXPECT_EQ(client.Join(), 0) << mode;
    }
}
