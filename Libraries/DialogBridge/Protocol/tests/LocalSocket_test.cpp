#include "DialogBridge/Protocol/LocalSocket.h"

#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <future>
#include <thread>

using namespace std::chrono_literals;
using test::ChildProcess;
using VC::ConnectTo;
using VC::Descriptor;
using VC::LocalServer;

namespace {

constexpr uid_t kStranger = 12345;

Descriptor ConnectInTime(const std::string& path, pid_t server = 0) {
    for (int i = 0; i < 200; ++i) {
        if (Descriptor connection = ConnectTo(path, server))
            return connection;
        std::this_thread::sleep_for(10ms);
    }
    return Descriptor();
}

// Serves one client, which gets back the word it says.
int Echo(const std::string& path, std::chrono::milliseconds limit = 5s) {
    LocalServer server(path);
    char word[4] = {};
    const Descriptor client = server.Accept(limit);
    return client && VC::Receive(client, word, sizeof word) && VC::Send(client, word, sizeof word)
               ? 0
               : errno;
}

std::string Ask(const Descriptor& server, const std::string& word) {
    char answer[4] = {};
    if (!VC::Send(server, word.data(), word.size()) ||
        !VC::Receive(server, answer, sizeof answer, 5s))
        return "none";
    return {answer, sizeof answer};
}

class LocalSocket : public testing::Test {
protected:
    test::TempDir m_directory;
    const std::string m_path = m_directory / "socket";
};

} // namespace

TEST_F(LocalSocket, TakesThePlaceOfADeadServer) {
    ChildProcess dead([&](const ChildProcess::Parent&) { return Echo(m_path); });
    ASSERT_TRUE(ConnectInTime(m_path));
    dead.Kill();

    auto server = std::async(std::launch::async, [&] { return Echo(m_path); });
    const Descriptor connection = ConnectInTime(m_path);
    EXPECT_EQ(Ask(connection, "word"), "word");
    EXPECT_EQ(server.get(), 0);
    EXPECT_NE(access(m_path.c_str(), F_OK), 0);
}

TEST_F(LocalSocket, ServersOfOneUserTakeTurnsAndClientsFindTheirOwn) {
    const auto askOwnServer = [&](const ChildProcess::Parent&) {
        const pid_t server = fork();
        if (server == 0)
            _exit(Echo(m_path, 20s));
        for (int i = 0; i < 1000; ++i) {
            const Descriptor connection = ConnectTo(m_path, server);
            if (connection)
                return Ask(connection, "word") == "word" ? 0 : 1;
            std::this_thread::sleep_for(10ms);
        }
        return 2;
    };
    std::vector<std::unique_ptr<ChildProcess>> programs;
    for (int i = 0; i < 6; ++i)
        programs.push_back(std::make_unique<ChildProcess>(askOwnServer));
    for (const auto& program : programs)
        EXPECT_EQ(program->Join(), 0);
}

TEST_F(LocalSocket, ServersWhoseClientHasDiedHoldNobodyUp) {
    ChildProcess lonely([&](const ChildProcess::Parent&) { return Echo(m_path, 20s); });
    while (access(m_path.c_str(), F_OK) != 0)
        std::this_thread::sleep_for(10ms);
    auto server = std::async(std::launch::async, [&] { return Echo(m_path); });
    EXPECT_EQ(Ask(ConnectInTime(m_path, getpid()), "word"), "word");
    EXPECT_EQ(server.get(), 0);
    // It still waits for its own.
    EXPECT_TRUE(ConnectInTime(m_path));
}

TEST_F(LocalSocket, WaitsForAClientThatSpeaks) {
    auto server = std::async(std::launch::async, [&] { return Echo(m_path); });
    ConnectInTime(m_path);
    const Descriptor silent = ConnectInTime(m_path);
    struct stat file = {};
    EXPECT_EQ(stat(m_path.c_str(), &file), 0);
    EXPECT_EQ(file.st_mode & 0777, 0600u);
    EXPECT_EQ(Ask(ConnectInTime(m_path), "word"), "word");
    EXPECT_EQ(server.get(), 0);
}

TEST_F(LocalSocket, OtherUsersCanNeitherServeNorAsk) {
    if (geteuid() != 0)
        GTEST_SKIP() << "needs root to be several users";
    chmod(m_directory.Path().c_str(), 01777);
    {
        ChildProcess stranger([&](const ChildProcess::Parent&) { return Echo(m_path, 2s); },
                              kStranger);
        while (access(m_path.c_str(), F_OK) != 0)
            std::this_thread::sleep_for(10ms);
        EXPECT_FALSE(ConnectTo(m_path));
        EXPECT_EQ(errno, EPERM);
        stranger.Kill();
    }
    unlink(m_path.c_str());

    auto server = std::async(std::launch::async, [&] { return Echo(m_path); });
    while (access(m_path.c_str(), F_OK) != 0)
        std::this_thread::sleep_for(10ms);
    chmod(m_path.c_str(), 0666);
    ChildProcess stranger(
        [&](const ChildProcess::Parent&) {
            return !ConnectTo(m_path) && errno == EPERM && Echo(m_path, 300ms) == EADDRINUSE ? 0
                                                                                             : 1;
        },
        kStranger);
    EXPECT_EQ(stranger.Join(), 0);
    EXPECT_EQ(Ask(ConnectInTime(m_path), "word"), "word");
    EXPECT_EQ(server.get(), 0);
}
