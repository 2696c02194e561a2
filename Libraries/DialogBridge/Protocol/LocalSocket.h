// Sockets under a fixed path, between two processes of one user.
//
// Both ends find out who the other one is before they say anything: everybody can write to the
// directory in which the paths are.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <cstddef>
#include <string>
#include <utility>

namespace VC {

// A file descriptor that ends with the object.
class Descriptor {
public:
    explicit Descriptor(int fd = -1) : m_fd(fd) {}
    ~Descriptor();
    Descriptor(Descriptor&& other) noexcept : m_fd(std::exchange(other.m_fd, -1)) {}
    Descriptor& operator=(Descriptor&& other) noexcept {
        std::swap(m_fd, other.m_fd);
        return *this;
    }
    int Get() const { return m_fd; }
    explicit operator bool() const { return m_fd != -1; }

private:
    int m_fd;
};

// Connects to whoever listens at the path, without waiting. Empty when nobody does, when it is
// another user's process, or another one than `server`; errno tells which: EACCES and EPERM stand
// for another user, ESRCH for the other process. The `server` is found also while others have the
// path.
Descriptor ConnectTo(const std::string& path, pid_t server = 0);

// Removes the files of this process's servers at the path, when it ends without their destructors.
void RemoveServers(const std::string& path);

// All bytes or none: false when the other end has gone. Raises no SIGPIPE.
bool Send(const Descriptor& socket, const void* data, std::size_t length);

// Waits for so many bytes; false when the other end goes before, or after the limit. 0 means no
// limit. Signals don't end the wait.
bool Receive(const Descriptor& socket, void* data, std::size_t length,
             std::chrono::milliseconds limit = std::chrono::milliseconds(0));

// Waits at a path for the process that started this one.
//
// Programs of this and of other users serve under the same path. Each waits for its turn, which is
// short: as soon as the client is there, or when none comes for a moment, the path is free again. A
// file that a dead process left there is removed if it belongs to the user. Meanwhile ConnectTo
// finds each under a name of its own beside the path, which nobody can take before: who keeps the
// path for himself keeps no program from its client.
class LocalServer {
public:
    explicit LocalServer(std::string path) : m_path(std::move(path)) {}
    ~LocalServer();
    LocalServer(const LocalServer&) = delete;
    LocalServer& operator=(const LocalServer&) = delete;

    // The connection to the client once it says something, after it got the greeting. All others
    // are turned away at once. Empty when the limit has passed; errno is EADDRINUSE when the path
    // was never free.
    //
    // The client is the parent of this process, by the number that it had when the program started.
    // Empty with ESRCH as soon as it has ended, and for 0: a parent in another PID namespace can't
    // be told from others there.
    Descriptor Accept(pid_t client, std::chrono::milliseconds limit,
                      const std::string& greeting = {});

private:
    bool Listen();
    bool HasPath() const;
    bool TakePath();
    Descriptor NextFrom(pid_t client, std::chrono::steady_clock::time_point end);
    void Leave();

    const std::string m_path;
    std::string m_ownName;
    Descriptor m_socket;
    ino_t m_file = 0;
};

} // namespace VC
