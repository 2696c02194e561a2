#include "DialogBridge/Protocol/SecureSocket.h"

#include "TestSupport.h"
#include "support/BioPeer.h"

#include <gtest/gtest.h>
#include <sys/time.h>

#include <atomic>
#include <condition_variable>
#include <csignal>
#include <functional>
#include <future>
#include <mutex>
#include <thread>
#include <vector>

using namespace std::chrono_literals;
using test::BioPeer;
using VC::util::SecureSocketClient;
using VC::util::SecureSocketServer;

namespace {

// What arrived: the type as a digit, and the payload.
class Inbox : public VC::util::ISecureSocketProcessor {
public:
    std::function<void()> onMessage = [] {};

    void processMessage(unsigned char type, const unsigned char* payload,
                        unsigned int length) override {
        {
            const std::lock_guard<std::mutex> hold(m_lock);
            m_messages.push_back(std::to_string(type) + std::string(payload, payload + length));
        }
        m_arrived.notify_all();
        onMessage();
    }
    std::vector<std::string> WaitFor(std::size_t count) {
        std::unique_lock<std::mutex> hold(m_lock);
        m_arrived.wait_for(hold, 5s, [&] { return m_messages.size() >= count; });
        return m_messages;
    }

private:
    std::mutex m_lock;
    std::condition_variable m_arrived;
    std::vector<std::string> m_messages;
};

struct Listener : VC::util::ISecureSocketListener {
    std::atomic<int> connected{0};
    std::promise<void> end;

    void SecureSocketConnected() override { ++connected; }
    void SecureSocketDisconnected() override { end.set_value(); } // throws the second time
};

void Write(VC::util::ISecureSocket& end, unsigned char type, const std::string& payload) {
    end.encryptWrite(type, reinterpret_cast<const unsigned char*>(payload.data()),
                     static_cast<unsigned>(payload.size()));
}

const std::string kName = "SecureSocketTest_" + std::to_string(getpid());

class SecureSocket : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(m_peer.Listen(kName));
        m_client = std::make_unique<SecureSocketClient>(kName, m_inbox, nullptr);
        Write(*m_client, 0, "before the connection");
        ASSERT_TRUE(m_client->connect(getpid()));
        ASSERT_TRUE(m_peer.Accept());
    }

    BioPeer m_peer;
    Inbox m_inbox;
    std::unique_ptr<SecureSocketClient> m_client;
};

} // namespace

TEST_F(SecureSocket, AgreesWithAPeerThatTakesTurns) {
    const std::string record(618, 'r');
    Write(*m_client, 0, record);
    EXPECT_EQ(m_peer.Receive(), std::string("\0\0\0\x02\x6A", 5) + record + '\0');
    Write(*m_client, 2, "123");
    EXPECT_EQ(m_peer.Receive(), std::string("\2\0\0\0\3", 5) + "123");
    m_peer.Send(4, "1234");
    m_peer.Send(3, "");
    EXPECT_EQ(m_inbox.WaitFor(2), (std::vector<std::string>{"41234", "3"}));
    Write(*m_client, 1, std::string(1036, 'x')); // too long
    Write(*m_client, 1, "1234");
    EXPECT_EQ(m_peer.Receive(), std::string("\1\0\0\0\4", 5) + "1234" + std::string(7, '\0'));
}

TEST_F(SecureSocket, ReadsMessagesThatCrossItsOwn) {
    std::vector<std::string> expected;
    const auto peerSays = [&](const std::string& payload) {
        m_peer.Send(5, payload);
        expected.push_back("5" + payload);
    };
    for (int round = 0; round < 5; ++round) {
        for (int i = 0; i < 6; ++i)
            Write(*m_client, 1, "update " + std::to_string(i));
        peerSays("none of them read");
        peerSays("nor now");
        for (int i = 0; i < 6; ++i) {
            m_peer.Receive();
            if (i % 2 == 0)
                peerSays("some of them read");
        }
        ASSERT_EQ(m_inbox.WaitFor(expected.size()), expected);
    }
    peerSays("all of them read");
    ASSERT_EQ(m_inbox.WaitFor(expected.size()), expected);
    Write(*m_client, 2, "123"); // taking turns again
    EXPECT_EQ(m_peer.Receive(), std::string("\2\0\0\0\3", 5) + "123");
}

TEST_F(SecureSocket, PassesOverMessagesThatMakeNoSense) {
    m_peer.Send(3, "12345678901", 12); // one more than there is
    m_peer.Send(3, "1234", 0x7FFFFFFF);
    m_peer.Send(7, "1234");
    m_peer.SendRaw(16, std::string(16, 'g'));
    m_peer.Send(3, "1234");
    EXPECT_EQ(m_inbox.WaitFor(1), std::vector<std::string>{"31234"});
}

TEST_F(SecureSocket, EndsAtLengthsThatNoFrameHas) {
    for (const std::uint32_t length : {0u, 7u, 1048u, 0xFFFFFFF8u}) {
        SCOPED_TRACE(length);
        BioPeer peer;
        const std::string name = kName + "_" + std::to_string(length);
        ASSERT_TRUE(peer.Listen(name));
        SecureSocketClient client(name, m_inbox, nullptr);
        ASSERT_TRUE(client.connect());
        ASSERT_TRUE(peer.Accept());
        peer.SendRaw(length, "");
        EXPECT_EQ(peer.Receive(), "");
    }
}

TEST_F(SecureSocket, GivesUpOnAPeerThatHangs) {
    // A host whose timer ticks all the time.
    const auto before = std::signal(SIGALRM, [](int) {});
    const itimerval ticks = {{0, 100000}, {0, 100000}};
    setitimer(ITIMER_REAL, &ticks, nullptr);
    for (int i = 0; i < 5000; ++i)
        Write(*m_client, 1, std::string(1035, 'x'));
    const itimerval none = {};
    setitimer(ITIMER_REAL, &none, nullptr);
    std::signal(SIGALRM, before);
    int received = 0;
    while (!m_peer.Receive().empty())
        ++received;
    EXPECT_GT(received, 0);
    EXPECT_LT(received, 5000);
}

TEST_F(SecureSocket, CanBeEndedFromAnyThread) {
    m_client->disconnect(); // while its thread waits for a message
    EXPECT_EQ(m_peer.Receive(), "");
    m_peer.Send(3, "1234");
    m_client.reset();
    EXPECT_TRUE(m_inbox.WaitFor(0).empty());

    for (const bool destroys : {false, true}) {
        BioPeer peer;
        ASSERT_TRUE(peer.Listen(kName + "_2"));
        Inbox inbox;
        std::promise<void> done;
        auto client = std::make_unique<SecureSocketClient>(kName + "_2", inbox, nullptr);
        inbox.onMessage = [&] {
            client->disconnect();
            if (destroys)
                client.reset();
            done.set_value();
        };
        ASSERT_TRUE(client->connect());
        ASSERT_TRUE(peer.Accept());
        peer.Send(3, "1234");
        done.get_future().get();
        EXPECT_EQ(peer.Receive(), "");
    }
}

TEST(SecureSocketServer, TellsItsListenerOfTheConnection) {
    test::ChildProcess program([](const test::ChildProcess::Parent&) {
        Inbox inbox;
        Listener listener;
        SecureSocketServer server(kName, inbox, &listener);
        if (!server.startAccept(getppid()) ||
            inbox.WaitFor(1) != std::vector<std::string>{"0first"})
            return 1;
        Write(server, 6, "last");
        const auto end = listener.end.get_future().wait_for(5s);
        server.disconnect();
        return listener.connected == 1 && end == std::future_status::ready ? 0 : 2;
    });
    {
        BioPeer peer;
        while (!peer.Connect(kName))
            std::this_thread::sleep_for(10ms);
        peer.Send(0, "first");
        EXPECT_EQ(peer.Receive(), std::string("\6\0\0\0\4", 5) + "last" + std::string(7, '\0'));
    }
    EXPECT_EQ(program.Join(), 0);
}
