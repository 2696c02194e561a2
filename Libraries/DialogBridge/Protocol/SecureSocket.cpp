#include "DialogBridge/Protocol/SecureSocket.h"

#include "DialogBridge/Protocol/BioProtocol.h"
#include "DialogBridge/Protocol/ChannelCipher.h"
#include "DialogBridge/Protocol/LocalSocket.h"

#include <dlfcn.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/time.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdint>
#include <mutex>
#include <system_error>
#include <thread>

namespace VC::util {

namespace {

constexpr std::chrono::seconds kTimeForClient(20);
constexpr timeval kPatience = {1, 0}; // with a peer that hangs, once much waits for it
constexpr std::size_t kHead = 5;      // type and length
constexpr std::size_t kBlock = std::tuple_size<ChainingValue>::value;
constexpr std::size_t kLongestFrame = kHead + kLongestMessage;

constexpr std::size_t PaddedSize(std::size_t length) {
    return (kHead + length + kBlock - 1) / kBlock * kBlock;
}

struct Message {
    crypto::SecretVector plain;

    unsigned char Type() const { return plain[0]; }
    const unsigned char* Payload() const { return plain.data() + kHead; }
    std::uint32_t Length() const {
        return std::uint32_t{plain[1]} << 24 | plain[2] << 16 | plain[3] << 8 | plain[4];
    }
    bool IsSound() const {
        return Type() <= kLastBioMessage && Length() <= plain.size() - kHead &&
               PaddedSize(Length()) == plain.size();
    }
};

// A message is chained to the one that its sender has sent or received before it. When messages
// cross, that isn't the one before it here.
class Encryptor {
public:
    Encryptor() { m_chains.fill(kFirstChainingValue); }

    crypto::SecretVector Encrypt(unsigned char type, const unsigned char* data,
                                 std::uint32_t length) {
        crypto::SecretVector plain = {type, static_cast<unsigned char>(length >> 24),
                                      static_cast<unsigned char>(length >> 16),
                                      static_cast<unsigned char>(length >> 8),
                                      static_cast<unsigned char>(length)};
        plain.reserve(kHead + length);
        plain.insert(plain.end(), data, data + length);
        const std::lock_guard<std::mutex> hold(m_lock);
        const crypto::SecretVector frame =
            EncryptForChannel(m_chains[m_newest], plain.data(), plain.size());
        if (!frame.empty())
            Remember(frame);
        return frame;
    }

    // False for a message that makes no sense with any known chain.
    bool Decrypt(const crypto::SecretVector& frame, Message& message) {
        const std::lock_guard<std::mutex> hold(m_lock);
        ChainingValue used = m_chains[m_newest];
        message.plain = DecryptFromChannel(used, frame.data(), frame.size());
        if (message.plain.empty())
            return false;
        bool isSound = message.IsSound();
        for (std::size_t age = 1; !isSound && age < m_chains.size(); ++age) {
            const ChainingValue& other =
                m_chains[(m_newest + m_chains.size() - age) % m_chains.size()];
            for (std::size_t i = 0; i < kBlock; ++i)
                message.plain[i] ^= used[i] ^ other[i];
            used = other;
            isSound = message.IsSound();
        }
        Remember(frame);
        return isSound;
    }

private:
    void Remember(const crypto::SecretVector& frame) {
        m_newest = (m_newest + 1) % m_chains.size();
        std::copy(frame.end() - kBlock, frame.end(), m_chains[m_newest].begin());
    }

    std::mutex m_lock;
    std::array<ChainingValue, 32> m_chains; // a ring
    std::size_t m_newest = 0;
};

class NoSignals {
public:
    NoSignals() {
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, &m_before);
    }
    ~NoSignals() { pthread_sigmask(SIG_SETMASK, &m_before, nullptr); }
    NoSignals(const NoSignals&) = delete;
    NoSignals& operator=(const NoSignals&) = delete;

private:
    sigset_t m_before;
};

void KeepLibrary() {
    Dl_info library;
    if (dladdr(reinterpret_cast<void*>(&KeepLibrary), &library) != 0)
        dlopen(library.dli_fname, RTLD_LAZY | RTLD_NOLOAD | RTLD_NODELETE);
}

// Shared by an end and its reader, which may outlive it for a moment.
class Connection {
public:
    Connection(ISecureSocketProcessor& processor, ISecureSocketListener* listener)
        : m_processor(processor), m_listener(listener) {}

    static bool Start(const std::shared_ptr<Connection>& self, Descriptor socket) {
        const std::lock_guard<std::mutex> hold(self->m_readerLock);
        if (!socket || self->m_socket)
            return false;
        self->m_socket = std::move(socket);
        setsockopt(self->m_socket.Get(), SOL_SOCKET, SO_SNDTIMEO, &kPatience, sizeof kPatience);
        self->m_isConnected = true;
        try {
            const NoSignals inReader;
            self->m_reader = std::thread([self] { self->Read(); });
        } catch (const std::system_error&) {
            self->m_isConnected = false;
        }
        return self->m_reader.joinable();
    }

    void Write(unsigned char type, const unsigned char* data, unsigned length) {
        if (!m_isConnected || length > kLongestMessage)
            return;
        const std::lock_guard<std::mutex> hold(m_writerLock);
        const crypto::SecretVector frame = m_encryptor.Encrypt(type, data, length);
        const auto size = static_cast<std::uint32_t>(frame.size());
        const NoSignals whileSending; // each would start the time for the peer anew
        if (size == 0 || !Send(m_socket, &size, sizeof size) ||
            !Send(m_socket, frame.data(), frame.size()))
            shutdown(m_socket.Get(), SHUT_RDWR); // half a message may be out; the reader ends
    }

    void Disconnect() {
        Close();
        if (IsInReader())
            return;
        const std::lock_guard<std::mutex> hold(m_readerLock);
        if (m_reader.joinable())
            m_reader.join();
    }

    void Abandon() {
        Disconnect();
        if (!IsInReader())
            return;
        const std::lock_guard<std::mutex> hold(m_readerLock);
        KeepLibrary();
        m_reader.detach();
    }

private:
    bool IsInReader() const { return m_readerId == std::this_thread::get_id(); }

    // The descriptor stays until nobody can use it any more: its number would be given to others.
    void Close() {
        if (!m_isConnected.exchange(false))
            return;
        shutdown(m_socket.Get(), SHUT_RDWR);
        if (m_listener != nullptr)
            m_listener->SecureSocketDisconnected();
    }

    void Read() {
        m_readerId = std::this_thread::get_id();
        try {
            while (ReadMessage()) {
            }
        } catch (...) { // must not end the host
        }
        Close();
    }

    bool ReadMessage() {
        std::uint32_t size = 0;
        if (!Receive(m_socket, &size, sizeof size) || size == 0 || size % kBlock != 0 ||
            size > kLongestFrame)
            return false;
        crypto::SecretVector frame(size);
        Message message;
        if (!Receive(m_socket, frame.data(), size))
            return false;
        const bool isSound = m_encryptor.Decrypt(frame, message);
        if (isSound && m_isConnected)
            m_processor.processMessage(message.Type(), message.Payload(), message.Length());
        return m_isConnected;
    }

    ISecureSocketProcessor& m_processor;
    ISecureSocketListener* const m_listener;
    Encryptor m_encryptor;
    Descriptor m_socket;
    std::atomic<bool> m_isConnected{false};
    std::mutex m_writerLock;
    std::mutex m_readerLock;
    std::thread m_reader;
    std::atomic<std::thread::id> m_readerId{};
};

} // namespace

struct SServerImpl {
    LocalServer server;
    ISecureSocketListener* listener;
    std::shared_ptr<Connection> connection;
};

struct SClientImpl {
    std::string path;
    std::shared_ptr<Connection> connection;
};

SecureSocketServer::SecureSocketServer(std::string name, ISecureSocketProcessor& processor,
                                       ISecureSocketListener* listener)
    : m_impl(new SServerImpl{LocalServer("/tmp/" + name), listener,
                             std::make_shared<Connection>(processor, listener)}) {}

SecureSocketServer::~SecureSocketServer() {
    m_impl->connection->Abandon();
}

bool SecureSocketServer::startAccept(pid_t client) {
    if (!Connection::Start(m_impl->connection, m_impl->server.Accept(client, kTimeForClient)))
        return false;
    if (m_impl->listener != nullptr)
        m_impl->listener->SecureSocketConnected();
    return true;
}

void SecureSocketServer::disconnect() {
    m_impl->connection->Disconnect();
}

int SecureSocketServer::encryptWrite(unsigned char type, const unsigned char* data,
                                     unsigned int length) {
    m_impl->connection->Write(type, data, length);
    return 0;
}

SecureSocketClient::SecureSocketClient(std::string name, ISecureSocketProcessor& processor,
                                       ISecureSocketListener*)
    : m_impl(new SClientImpl{"/tmp/" + name, std::make_shared<Connection>(processor, nullptr)}) {}

SecureSocketClient::~SecureSocketClient() {
    m_impl->connection->Abandon();
}

bool SecureSocketClient::connect(pid_t server) {
    return Connection::Start(m_impl->connection, ConnectTo(m_impl->path, server));
}

void SecureSocketClient::disconnect() {
    m_impl->connection->Disconnect();
}

int SecureSocketClient::encryptWrite(unsigned char type, const unsigned char* data,
                                     unsigned int length) {
    m_impl->connection->Write(type, data, length);
    return 0;
}

} // namespace VC::util
