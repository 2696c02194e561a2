#include "DialogBridge/Protocol/LocalSocket.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <thread>

namespace VC {

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr int kBacklog = 5;
constexpr milliseconds kTurn(100);        // between two looks at a path that others use
constexpr milliseconds kLongestTurn(500); // nobody comes any more if the client has died
constexpr milliseconds kSilence(500);     // of a client that says nothing, while others may wait

Descriptor NewSocket(int flags = 0) {
    return Descriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | flags, 0));
}

// False for a path that doesn't fit.
bool SetAddress(sockaddr_un& address, const std::string& path) {
    address = {};
    address.sun_family = AF_UNIX;
    if (path.size() >= sizeof address.sun_path) {
        errno = ENAMETOOLONG;
        return false;
    }
    path.copy(address.sun_path, path.size());
    return true;
}

const sockaddr* AsAddress(const sockaddr_un& address) {
    return reinterpret_cast<const sockaddr*>(&address);
}

// Who was at the other end when the connection was made.
bool GetPeer(const Descriptor& socket, ucred& peer) {
    socklen_t length = sizeof peer;
    return getsockopt(socket.Get(), SOL_SOCKET, SO_PEERCRED, &peer, &length) == 0;
}

bool IsSameUser(const Descriptor& socket) {
    ucred peer = {};
    return GetPeer(socket, peer) && peer.uid == geteuid();
}

// False after the limit.
bool WaitForInput(const Descriptor& socket, Clock::time_point end) {
    for (;;) {
        const auto left = std::chrono::ceil<milliseconds>(end - Clock::now());
        const int wait = static_cast<int>(std::clamp<milliseconds::rep>(left.count(), 0, 60000));
        pollfd input = {socket.Get(), POLLIN, 0};
        const int ready = poll(&input, 1, wait);
        if (ready > 0)
            return true;
        if ((ready < 0 && errno != EINTR) || left.count() <= 0)
            return false;
    }
}

bool SaysSomething(const Descriptor& client) {
    char first = 0;
    return WaitForInput(client, Clock::now() + kSilence) &&
           recv(client.Get(), &first, 1, MSG_PEEK) == 1;
}

bool IsInUse(const std::string& path) {
    return ConnectTo(path) || (errno != ENOENT && errno != ECONNREFUSED);
}

} // namespace

Descriptor::~Descriptor() {
    if (m_fd != -1)
        close(m_fd);
}

Descriptor ConnectTo(const std::string& path, pid_t server) {
    sockaddr_un address;
    ucred peer = {};
    Descriptor socket = NewSocket(SOCK_NONBLOCK); // a server with a full queue would hold us up
    if (!socket || !SetAddress(address, path) ||
        connect(socket.Get(), AsAddress(address), sizeof address) != 0 ||
        fcntl(socket.Get(), F_SETFL, 0) != 0 || !GetPeer(socket, peer))
        return Descriptor();
    if (peer.uid != geteuid() || (server != 0 && peer.pid != server)) {
        const int reason = peer.uid != geteuid() ? EPERM : ESRCH;
        socket = Descriptor();
        errno = reason;
    }
    return socket;
}

bool Send(const Descriptor& socket, const void* data, std::size_t length) {
    const auto* next = static_cast<const char*>(data);
    while (length > 0) {
        const ssize_t sent = send(socket.Get(), next, length, MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR)
            continue;
        if (sent <= 0)
            return false;
        next += sent;
        length -= static_cast<std::size_t>(sent);
    }
    return true;
}

bool Receive(const Descriptor& socket, void* data, std::size_t length, milliseconds limit) {
    const auto end = limit.count() == 0 ? Clock::time_point::max() : Clock::now() + limit;
    auto* next = static_cast<char*>(data);
    while (length > 0) {
        if (end != Clock::time_point::max() && !WaitForInput(socket, end))
            return false;
        const ssize_t received = recv(socket.Get(), next, length, 0);
        if (received < 0 && errno == EINTR)
            continue;
        if (received <= 0)
            return false;
        next += received;
        length -= static_cast<std::size_t>(received);
    }
    return true;
}

Descriptor LocalServer::Accept(milliseconds limit, const std::string& greeting) {
    const auto end = Clock::now() + limit;
    auto endOfTurn = Clock::now() + kLongestTurn;
    auto nextTurn = Clock::now();
    int reason = EADDRINUSE;
    while (Clock::now() < end) {
        if (Clock::now() >= endOfTurn && HasPath()) {
            unlink(m_path.c_str());
            nextTurn = Clock::now() + 2 * kTurn; // others look in between
        }
        // Others may take the path at the very moment in which it looks like a dead one's. Who has
        // found the way here before is served still.
        if (m_socket && WaitForInput(m_socket, std::min(end, Clock::now() + kTurn))) {
            Descriptor client(accept4(m_socket.Get(), nullptr, nullptr, SOCK_CLOEXEC));
            if (client && IsSameUser(client) && Send(client, greeting.data(), greeting.size()) &&
                SaysSomething(client)) {
                FreePath();
                return client;
            }
        } else if (HasPath()) {
            reason = ETIMEDOUT;
        } else if (Clock::now() >= nextTurn && TakePath()) {
            reason = ETIMEDOUT;
            endOfTurn = Clock::now() + kLongestTurn;
        } else {
            std::this_thread::sleep_for(kTurn);
        }
    }
    errno = reason;
    return Descriptor();
}

bool LocalServer::HasPath() const {
    struct stat file = {};
    return m_socket && lstat(m_path.c_str(), &file) == 0 && file.st_ino == m_file;
}

// The path shows only a socket that listens, and never replaces another one.
bool LocalServer::TakePath() {
    if (IsInUse(m_path))
        return false;
    unlink(m_path.c_str());
    const std::string own = m_path + "." + std::to_string(getpid());
    unlink(own.c_str());
    sockaddr_un address;
    struct stat file = {};
    Descriptor socket = NewSocket();
    // The file gets the mode of the socket.
    const bool isThere = socket && SetAddress(address, own) &&
                         fchmod(socket.Get(), S_IRUSR | S_IWUSR) == 0 &&
                         bind(socket.Get(), AsAddress(address), sizeof address) == 0 &&
                         listen(socket.Get(), kBacklog) == 0 && lstat(own.c_str(), &file) == 0 &&
                         link(own.c_str(), m_path.c_str()) == 0;
    unlink(own.c_str());
    if (!isThere)
        return false;
    m_file = file.st_ino;
    m_socket = std::move(socket);
    return true;
}

void LocalServer::FreePath() {
    if (HasPath())
        unlink(m_path.c_str());
    m_socket = Descriptor();
}

} // namespace VC
