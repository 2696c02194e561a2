/*
 * Runs a pcscd as a child of the test and plays the cards in its virtual readers. Process starts
 * and stops that child, writes orders to its standard input and, after each change, has the
 * Watcher's process look until the service shows the reader as it should be. An inserted card is a
 * Connection, whose thread connects to the reader's local port and hands what arrives there to the
 * card. Connections find the service through s_current, so a Process has to exist before them and
 * outlive them. The lock g_cardAtWork keeps the test from forking while such a thread is at work.
 */
#include "PcscService.h"

#include "OwnMachine.h"

#include <gtest/gtest.h>
#include <winscard.h>

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <pthread.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <cstring>
#include <map>
#include <mutex>
#include <set>
#include <stdexcept>
#include <system_error>
#include <thread>

using namespace std::chrono_literals;

namespace {

const char* const kArguments[] = {"pcscd",     "--foreground",       "--config",
                                  READER_CONF, PCSCD_WITHOUT_POLKIT, nullptr};
// LD_PRELOAD would end at a blank in the folder's name.
const char* const kEnvironment[] = {"LD_LIBRARY_PATH=" PCSCD_PRELOAD_FOLDER,
                                    "LD_PRELOAD=" PCSCD_PRELOAD, nullptr};
constexpr const char* kSocket = "/run/pcscd/pcscd.comm";
constexpr const char* kProcessId = "/run/pcscd/pcscd.pid";

// Where the driver of a reader waits for the card.
const std::map<std::string, std::uint16_t> kPorts = {{test::PcscService::kReader, 35963},
                                                     {test::PcscService::kSecondReader, 35964},
                                                     {test::PcscService::kPluggedReader, 35995}};

// Reads errno, so it has to follow the failed call directly, with nothing between that could
// change it.
void Require(bool succeeded, const char* action) {
    if (!succeeded)
        throw std::system_error(errno, std::generic_category(), action);
}

// Closes its descriptor at the end of the scope, and can't be copied because the number would then
// be closed twice.
class Descriptor {
public:
    explicit Descriptor(int value) : m_value(value) {}
    ~Descriptor() { close(m_value); }
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;
    operator int() const { return m_value; }

private:
    int m_value;
};

bool IsServiceThere() {
    const Descriptor connection(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    std::strcpy(address.sun_path, kSocket);
    // Only a connection proves that a service is there: the file of the socket stays behind when a
    // service is killed, but then nobody accepts.
    return connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
}

// What a killed service leaves behind keeps the next one from starting.
void RemoveTraces() {
    unlink(kSocket);
    unlink(kProcessId);
}

// Asks anew every 5 ms, each time with a fresh context, so it also works while the service is
// still coming up. False after 30 seconds without the wanted state.
bool WaitForReader(const char* reader, DWORD wanted) {
    const auto end = std::chrono::steady_clock::now() + 30s;
    for (; std::chrono::steady_clock::now() < end; std::this_thread::sleep_for(5ms)) {
        SCARDCONTEXT context;
        if (SCardEstablishContext(SCARD_SCOPE_SYSTEM, nullptr, nullptr, &context) != 0)
            continue;
        // With no known state and a timeout of 0 the call below reports the present state at once
        // and doesn't wait for a change.
        SCARD_READERSTATE state = {};
        state.szReader = reader;
        // A missing reader comes as the call's result and not as a state. Turned into one, it can
        // be waited for like the others.
        if (SCardGetStatusChange(context, 0, &state, 1) == SCARD_E_UNKNOWN_READER)
            state.dwEventState = SCARD_STATE_UNKNOWN;
        SCardReleaseContext(context);
        // A state is a set of flags, and others may be set beside the wanted one.
        if ((state.dwEventState & wanted) != 0)
            return true;
    }
    return false;
}

// Uses PC/SC in a process of its own: the test may fork, or count its own connections.
class Watcher {
public:
    // Both processes see the question in shared memory, which has to be mapped before the child is
    // forked. The child waits for its turn, reads the question and reports a single letter.
    Watcher()
        : m_question(static_cast<Question*>(mmap(nullptr, sizeof(Question), PROT_READ | PROT_WRITE,
                                                 MAP_SHARED | MAP_ANONYMOUS, -1, 0))),
          m_process([this](const test::ChildProcess::Parent& parent) {
              for (;;) {
                  parent.Wait();
                  parent.Report(WaitForReader(m_question->reader, m_question->wanted) ? 'y' : 'n');
              }
              return 0;
          }) {}
    ~Watcher() { munmap(m_question, sizeof(Question)); }
    Watcher(const Watcher&) = delete;
    Watcher& operator=(const Watcher&) = delete;

    void WaitFor(const std::string& reader, DWORD wanted) {
        // Held from the question to its answer, as there is room for only one question at a time.
        const std::lock_guard<std::mutex> lock(m_mutex);
        *m_question = {};
        // One byte less than there is room for: the memory was cleared before, so the name always
        // ends with a zero.
        reader.copy(m_question->reader, sizeof m_question->reader - 1);
        m_question->wanted = wanted;
        m_process.Tell();
        if (m_process.Next() != 'y')
            throw std::runtime_error("the PC/SC service doesn't show the change in " + reader);
    }

private:
    struct Question {
        char reader[MAX_READERNAME];
        DWORD wanted;
    };
    Question* m_question;
    std::mutex m_mutex;
    test::ChildProcess m_process;
};

} // namespace

namespace test {

// Remembers which readers hold cards and whether the third one is plugged in, also while no
// service runs. Start thus knows what to bring back and what to wait for.
class PcscService::Process {
public:
    Process() {
        // Tests with this message are skipped.
        if (geteuid() != 0 && !m_machine.IsOwn())
            throw std::runtime_error(
                "the PC/SC service needs root, or the right to make user namespaces");
        // That of a program that was killed ends a moment after it.
        const auto end = std::chrono::steady_clock::now() + 2s;
        for (; IsServiceThere(); std::this_thread::sleep_for(1ms)) {
            if (std::chrono::steady_clock::now() > end)
                throw std::runtime_error("another PC/SC service runs; stop it for this test");
        }
        // Only now that nobody answers at the socket may its files go; before, they could belong
        // to a running service.
        RemoveTraces();
        Require(pipe2(m_toService, O_CLOEXEC) == 0, "pipe");
        // Set last, so that nobody finds an object whose constructor has thrown.
        s_current = this;
    }

    ~Process() {
        s_current = nullptr;
        Stop(SIGKILL);
        close(m_toService[0]);
        close(m_toService[1]);
    }
    Process(const Process&) = delete;
    Process& operator=(const Process&) = delete;

    static Process& Current() {
        if (s_current == nullptr)
            throw std::logic_error("there is no PcscService");
        return *s_current;
    }

    void Start() {
        if (m_pid != -1)
            return;
        // Taken before the fork, for the child to compare with its parent.
        const pid_t test = getpid();
        m_pid = fork();
        Require(m_pid != -1, "fork");
        if (m_pid == 0) {
            prctl(PR_SET_PDEATHSIG, SIGKILL);
            // The copy doesn't have the close-on-exec flag, so standard input is all that the
            // service keeps of the pipe.
            dup2(m_toService[0], STDIN_FILENO);
            // If the test ended before prctl, its death sends no signal any more. The child then
            // has another parent and exits instead of leaving a service behind.
            if (getppid() == test)
                execve("/usr/sbin/pcscd", const_cast<char* const*>(kArguments),
                       const_cast<char* const*>(kEnvironment));
            _exit(127);
        }
        // The service is ready when its socket accepts. One that ends before that is noticed by
        // waitpid, and m_pid is reset since the process is already reaped and must not be killed
        // or awaited again.
        while (!IsServiceThere()) {
            if (waitpid(m_pid, nullptr, WNOHANG) == m_pid) {
                m_pid = -1;
                throw std::runtime_error("the PC/SC service doesn't start");
            }
            std::this_thread::sleep_for(1ms);
        }
        // The readers are numbered in the order in which they appear.
        Await(kReader);
        Await(kSecondReader);
        // A new service starts without the third reader, so the order is given again.
        if (m_isPlugged)
            PlugReader(true);
    }

    void Stop(int signal) {
        if (m_pid == -1)
            return;
        kill(m_pid, signal);
        // A signal may interrupt the wait. The files may go only when the process has really
        // ended.
        while (waitpid(m_pid, nullptr, 0) == -1 && errno == EINTR) {
        }
        m_pid = -1;
        RemoveTraces();
    }

    // One of the words that pcscd_preload.cpp explains.
    void Tell(char word) const {
        // The test keeps the reading end open too, so writing raises no SIGPIPE while no service
        // runs.
        Require(write(m_toService[1], &word, 1) == 1, "the service's input");
    }

    void PlugReader(bool isPlugged) {
        // Without a service only the wish is noted, and Start carries it out.
        m_isPlugged = isPlugged;
        if (m_pid != -1)
            Tell(isPlugged ? '+' : '-');
        Await(kPluggedReader);
    }

    void InsertCard(const std::string& reader) {
        // Noted first, because Await takes the state to wait for from this set: with the reader in
        // it that is "present", without it "empty".
        m_occupied.insert(reader);
        Await(reader);
    }

    void PullCard(const std::string& reader) {
        m_occupied.erase(reader);
        Await(reader);
    }

private:
    // Returns when the service sees that reader as it is.
    void Await(const std::string& reader) {
        // Nothing to wait for; Start does it for the first two readers, and for the third when it
        // is plugged in.
        if (m_pid == -1)
            return;
        if (reader == kPluggedReader && !m_isPlugged)
            m_watcher.WaitFor(reader, SCARD_STATE_UNKNOWN);
        else
            m_watcher.WaitFor(reader, m_occupied.count(reader) != 0 ? SCARD_STATE_PRESENT
                                                                    : SCARD_STATE_EMPTY);
    }

    static Process* s_current;

    // Ahead of the watcher, whose process is forked afterwards and has to see the same machine as
    // the test.
    const OwnMachine m_machine;
    Watcher m_watcher;
    pid_t m_pid = -1;
    int m_toService[2];
    bool m_isPlugged = false;
    std::set<std::string> m_occupied;
};

PcscService::Process* PcscService::Process::s_current = nullptr;

bool PcscService::IsAllowed() {
    // Tried in a child, so that what OwnMachine does to a process ends with that child and the
    // caller stays as it was.
    const auto isRefused = [](const auto&) { return !OwnMachine().IsOwn(); };
    return geteuid() == 0 || ChildProcess(isRefused).Join() == 0;
}

PcscService::PcscService() : m_process(std::make_unique<Process>()) {
    m_process->Start();
}

PcscService::~PcscService() = default;

void PcscService::Stop() {
    // SIGTERM lets the service end by itself, while the destructor of Process kills it.
    m_process->Stop(SIGTERM);
}

void PcscService::Start() {
    m_process->Start();
}

void PcscService::PlugReader() {
    m_process->PlugReader(true);
}

void PcscService::UnplugReader() {
    m_process->PlugReader(false);
}

// Is held while a card's thread does more than wait. A process that is forked then would have the
// locks that the thread holds, such as the sanitizer's for the heap, and nobody there to give them
// back.
static std::mutex g_cardAtWork;

// The forking thread waits for the lock, and both processes release it afterwards. A card must not
// fork while it answers: its thread holds the lock already and would wait for itself.
[[maybe_unused]] static const int g_forkHandlers = pthread_atfork(
    [] { g_cardAtWork.lock(); }, [] { g_cardAtWork.unlock(); }, [] { g_cardAtWork.unlock(); });

// What the reader's driver and a card program say to each other: two bytes of length and as many of
// data. A single byte is for the card's contacts, more are a command.
class InsertedCard::Connection {
public:
    Connection(std::shared_ptr<CardType> card, const std::string& reader)
        : m_service(PcscService::Process::Current()), m_reader(reader), m_card(std::move(card)),
          m_thread([this] { Run(); }) {}

    ~Connection() { Close(); }

    // False when it was closed before.
    bool Close() {
        if (!m_thread.joinable())
            return false;
        // Before the shutdown: a thread that woke up first would see no reason to stop, connect
        // again and wait in recv with nobody to wake it.
        m_isPulled = true;
        {
            const std::lock_guard<std::mutex> lock(m_mutex);
            shutdown(m_socket, SHUT_RDWR);
        }
        m_thread.join();
        return true;
    }

    const std::string& Reader() const { return m_reader; }

    std::vector<std::string> Log() const {
        const std::lock_guard<std::mutex> lock(m_mutex);
        return m_log;
    }

    void ClearLog() {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_log.clear();
    }

private:
    enum Control : unsigned char { kPowerOff, kPowerOn, kReset, kAtr = 4 };

    // Anew when the service has been restarted.
    void Run() {
        // One round for each connection. While the reader's driver doesn't listen, connect fails
        // and the next round tries again.
        for (; !m_isPulled; std::this_thread::sleep_for(5ms)) {
            const Descriptor connection(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
            SetSocket(connection);
            sockaddr_in address = {};
            address.sin_family = AF_INET;
            address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
            address.sin_port = htons(kPorts.at(m_reader));
            if (connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
                continue;
            m_service.Tell('.');
            while (!m_isPulled && ServeOne(connection)) {
            }
            // Also where a forked process still has the descriptor.
            shutdown(connection, SHUT_RDWR);
            m_service.Tell('.');
            // Before the descriptor is closed, so that Close doesn't shut down a number that
            // belongs to something else by then.
            SetSocket(-1);
        }
    }

    void SetSocket(int connection) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_socket = connection;
    }

    bool ServeOne(int connection) {
        unsigned char length[2];
        if (!Receive(connection, length, sizeof length))
            return false;
        // Taken only when a message has begun. A card that waits for its next command doesn't hold
        // up a fork.
        const std::lock_guard<std::mutex> work(g_cardAtWork);
        // The high byte comes first: 01 05 announces 261 bytes.
        Bytes message(length[0] << 8 | length[1]);
        if (!Receive(connection, message.data(), message.size()))
            return false;
        if (message.size() > 1)
            return Send(connection, AnswerTo(message));
        if (message == Bytes{kAtr})
            return Send(connection, m_card->Atr());
        if (message == Bytes{kPowerOn} || message == Bytes{kReset}) {
            m_card->Reset();
            AddToLog("reset");
        }
        // Switching off needs no answer, and neither does a reset. The connection goes on.
        return true;
    }

    Bytes AnswerTo(const Bytes& command) {
        Bytes answer = m_card->Process(command);
        AddToLog(ToHex(command) + " -> " + ToHex(answer));
        return answer;
    }

    void AddToLog(const std::string& line) {
        const std::lock_guard<std::mutex> lock(m_mutex);
        m_log.push_back(line);
    }

    static bool Receive(int connection, unsigned char* data, std::size_t length) {
        // The driver sends a message in two parts, and holds the second one back until the first is
        // acknowledged.
        const int on = 1;
        // The system may leave this mode by itself, so it is set again before each read.
        setsockopt(connection, IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
        // MSG_WAITALL gathers the pieces of a message; fewer bytes mean that the connection has
        // ended or failed.
        return length == 0 || recv(connection, data, length, MSG_WAITALL) == ssize_t(length);
    }

    static bool Send(int connection, Bytes message) {
        const std::size_t length = message.size();
        // Length and data go out in one piece: the answer 90 00 is sent as 00 02 90 00.
        message.insert(message.begin(), {static_cast<unsigned char>(length >> 8),
                                         static_cast<unsigned char>(length)});
        return send(connection, message.data(), message.size(), MSG_NOSIGNAL) ==
               ssize_t(message.size());
    }

    const PcscService::Process& m_service;
    const std::string m_reader;
    const std::shared_ptr<CardType> m_card;
    std::atomic<bool> m_isPulled{false};
    mutable std::mutex m_mutex;
    int m_socket = -1;
    std::vector<std::string> m_log;
    // Declared last, so that what Run uses is there before the thread starts.
    std::thread m_thread;
};

InsertedCard::InsertedCard(std::shared_ptr<CardType> card, const std::string& reader)
    : m_connection(std::make_unique<Connection>(std::move(card), reader)) {
    PcscService::Process::Current().InsertCard(reader);
    // Drops what the service sent to the card while it noticed it.
    ClearLog();
}

InsertedCard::~InsertedCard() {
    // A destructor must not throw, so a change that the service didn't show becomes a failure of
    // the test.
    try {
        Pull();
    } catch (const std::exception& failure) {
        ADD_FAILURE() << failure.what();
    }
}

void InsertedCard::Pull() {
    // After an earlier Pull this does nothing, and a card that has been put into the same reader
    // since stays there.
    if (m_connection->Close())
        PcscService::Process::Current().PullCard(m_connection->Reader());
}

std::vector<std::string> InsertedCard::Log() const {
    return m_connection->Log();
}

void InsertedCard::ClearLog() {
    m_connection->ClearLog();
}

} // namespace test
