/*
 * Connects a process with its parent over Unix sockets in the file system, and asks the kernel who
 * is at the other end. LocalServer listens under a name of its own, the path and a random number,
 * and in turns makes the shared path a second link to that socket. Accept runs these turns with
 * TakePath while NextFrom waits for the parent, and calls Leave once the parent has answered the
 * greeting. On the other side ConnectTo tries the path and then the servers' own names. Send and
 * Receive carry whole messages over the connection.
 */
#include "DialogBridge/Protocol/LocalSocket.h"

#include <fcntl.h>
#include <glob.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <vector>

namespace VC {

namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::milliseconds;

constexpr int kBacklog = 5;
constexpr milliseconds kTurn(100);        // between two looks at a path that others use
constexpr milliseconds kLongestTurn(500); // others may have clients that look only there
constexpr milliseconds kSilence(500);     // of a client that says nothing, while others may wait

Descriptor NewSocket(int flags = 0) {
    return Descriptor(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | flags, 0));
}

// False for a path that doesn't fit.
bool SetAddress(sockaddr_un& address, const std::string& path) {
    address = {};
    address.sun_family = AF_UNIX;
    // A path as long as the field is refused too, since the ending zero needs a place. The zeros
    // set above supply it.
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

// As long as it is the parent, nobody else has had its number since this process started.
bool IsParent(pid_t process) {
    return process != 0 && getppid() == process;
}

// The parent is looked at after the peer was read. If it is still the parent then, its number
// can't have passed to another process before.
bool IsFromParent(const Descriptor& socket, pid_t parent) {
    ucred peer = {};
    return GetPeer(socket, peer) && peer.pid == parent && IsParent(parent);
}

// False after the limit.
bool WaitForInput(const Descriptor& socket, Clock::time_point end) {
    for (;;) {
        // Rounded up, so that the last fraction of a millisecond doesn't become a busy loop of
        // zero waits. Longer waits are cut to 60000 ms and the loop goes on, as it does after a
        // signal. A limit already past still gets one look.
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

// The byte is only peeked at and stays for the first Receive. A client that hangs up also ends the
// wait, but then recv gives 0.
bool SaysSomething(const Descriptor& client) {
    char first = 0;
    return WaitForInput(client, Clock::now() + kSilence) &&
           recv(client.Get(), &first, 1, MSG_PEEK) == 1;
}

Descriptor ConnectToFile(const std::string& file, pid_t server) {
    sockaddr_un address;
    ucred peer = {};
    Descriptor socket = NewSocket(SOCK_NONBLOCK); // a server with a full queue would hold us up
    if (!socket || !SetAddress(address, file) ||
        connect(socket.Get(), AsAddress(address), sizeof address) != 0 ||
        fcntl(socket.Get(), F_SETFL, 0) != 0 || !GetPeer(socket, peer))
        return Descriptor();
    if (peer.uid != geteuid() || (server != 0 && peer.pid != server)) {
        // Closing the socket may change errno, so the reason is set afterwards; ConnectTo and
        // IsInUse decide by it.
        const int reason = peer.uid != geteuid() ? EPERM : ESRCH;
        socket = Descriptor();
        errno = reason;
    }
    return socket;
}

// Of all servers at the path. Each ends in a random number, so that nobody else can have it.
std::vector<std::string> OwnNamesAt(const std::string& path) {
    glob_t found = {};
    std::vector<std::string> names;
    if (glob((path + ".*").c_str(), GLOB_NOSORT, nullptr, &found) == 0)
        names.assign(found.gl_pathv, found.gl_pathv + found.gl_pathc);
    globfree(&found);
    return names;
}

// ENOENT means that there is no file, ECONNREFUSED that nobody listens behind it. Other errors
// count as use, such as EPERM for another user's server or EAGAIN for a full queue.
bool IsInUse(const std::string& path) {
    return ConnectToFile(path, 0) || (errno != ENOENT && errno != ECONNREFUSED);
}

} // namespace

Descriptor::~Descriptor() {
    if (m_fd != -1)
        close(m_fd);
}

Descriptor ConnectTo(const std::string& path, pid_t server) {
    Descriptor socket = ConnectToFile(path, server);
    if (socket || server == 0 || errno == ENOENT)
        return socket;
    // When no own name leads to the server either, the caller gets the error of the path and not
    // that of the last name tried.
    const int reason = errno;
    for (const std::string& name : OwnNamesAt(path)) {
        socket = ConnectToFile(name, server);
        if (socket)
            return socket;
    }
    errno = reason;
    return socket;
}

// A connection to each name shows who listens there, so files of other processes' servers stay.
void RemoveServers(const std::string& path) {
    std::vector<std::string> names = OwnNamesAt(path);
    names.push_back(path);
    for (const std::string& name : names) {
        if (ConnectToFile(name, getpid()))
            unlink(name.c_str());
    }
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
    // The limit holds for the whole message and not for each part of it; 0 waits without end. If
    // the other side closes halfway, the answer is false and data is partly filled.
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

LocalServer::~LocalServer() {
    const int reason = errno; // of Accept
    Leave();
    errno = reason;
}

Descriptor LocalServer::Accept(pid_t client, milliseconds limit, const std::string& greeting) {
    const auto end = Clock::now() + limit;
    auto endOfTurn = Clock::now() + kLongestTurn;
    auto nextTurn = Clock::now();
    // Tells after a time-out whether the path was ever held: EADDRINUSE remains until TakePath
    // succeeds.
    int reason = HasPath() ? ETIMEDOUT : EADDRINUSE;
    if (!m_socket && !Listen())
        return Descriptor();
    for (auto now = Clock::now(); now < end && IsParent(client); now = Clock::now()) {
        // A path taken at 0 ms is given up at the first look from 500 ms on, and is free for at
        // least 200 ms after that. The own name stays, so the parent can still get in while
        // another server holds the path.
        if (HasPath() && now >= endOfTurn) {
            unlink(m_path.c_str());
            nextTurn = now + 2 * kTurn; // others look in between
        } else if (!HasPath() && now >= nextTurn && TakePath()) {
            reason = ETIMEDOUT;
            endOfTurn = now + kLongestTurn;
        }
        // Waits at most 100 ms, so that the loop soon looks again at the parent and at the turn.
        Descriptor connection = NextFrom(client, std::min(end, now + kTurn));
        if (connection && Send(connection, greeting.data(), greeting.size()) &&
            SaysSomething(connection)) {
            Leave();
            return connection;
        }
    }
    errno = IsParent(client) ? reason : ESRCH;
    return Descriptor();
}

// Connections from others than the parent are closed at the end of each round, and don't extend
// the time.
Descriptor LocalServer::NextFrom(pid_t client, Clock::time_point end) {
    while (Clock::now() < end && WaitForInput(m_socket, end)) {
        Descriptor connection(accept4(m_socket.Get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (connection && IsFromParent(connection, client))
            return connection;
    }
    return Descriptor();
}

bool LocalServer::Listen() {
    std::uint64_t number = 0;
    sockaddr_un address;
    struct stat file = {};
    Descriptor socket = NewSocket();
    if (!socket || getentropy(&number, sizeof number) != 0)
        return false;
    m_ownName = m_path + "." + std::to_string(number);
    // The file gets the mode of the socket.
    if (!SetAddress(address, m_ownName) || fchmod(socket.Get(), S_IRUSR | S_IWUSR) != 0 ||
        bind(socket.Get(), AsAddress(address), sizeof address) != 0 ||
        listen(socket.Get(), kBacklog) != 0 || lstat(m_ownName.c_str(), &file) != 0)
        return false;
    // The inode lets HasPath recognise this socket under the shared path. m_socket is set last:
    // after a failure before that, HasPath stays false and the next Accept listens anew.
    m_file = file.st_ino;
    m_socket = std::move(socket);
    return true;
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
    // Unlike a rename, link fails when the path exists, so a server that took it in the meantime
    // keeps it.
    return link(m_ownName.c_str(), m_path.c_str()) == 0;
}

void LocalServer::Leave() {
    // Must come before the socket is given up, because HasPath is false without one and the path
    // would stay behind.
    if (HasPath())
        unlink(m_path.c_str());
    unlink(m_ownName.c_str());
    m_socket = Descriptor();
}

} // namespace VC
