#include "OwnMachine.h"

#include "TestSupport.h"

#include <fcntl.h>
#include <net/if.h>
#include <sched.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <string>
#include <system_error>

namespace test {

namespace {

void Require(bool succeeded, const char* action) {
    if (!succeeded)
        throw std::system_error(errno, std::generic_category(), action);
}

bool LeaveSharedNamespaces() {
    constexpr int kOwn = CLONE_NEWNS | CLONE_NEWNET | CLONE_NEWIPC;
    const uid_t user = getuid();
    const gid_t group = getgid();
    if (user == 0)
        return unshare(kOwn) == 0;
    if (unshare(kOwn | CLONE_NEWUSER) != 0)
        return false;
    WriteFile("/proc/self/setgroups", "deny");
    WriteFile("/proc/self/uid_map", "0 " + std::to_string(user) + " 1");
    WriteFile("/proc/self/gid_map", "0 " + std::to_string(group) + " 1");
    return true;
}

void StartLoopback() {
    const int any = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    ifreq loopback = {};
    std::strcpy(loopback.ifr_name, "lo");
    loopback.ifr_flags = IFF_UP;
    const bool isUp = ioctl(any, SIOCSIFFLAGS, &loopback) == 0;
    close(any);
    Require(isUp, "loopback network");
}

// False when the system doesn't allow it: some containers allow namespaces, but no mounts in them.
bool HaveOwnMachine() {
    if (!LeaveSharedNamespaces())
        return false;
    StartLoopback();
    if (mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
        return false;
    const auto isOwn = [](const char* directory) {
        return mount("tmpfs", directory, "tmpfs", MS_NOSUID | MS_NODEV, nullptr) == 0;
    };
    return isOwn("/run") && isOwn("/dev/shm");
}

// Every user can lock the directory itself, and no lock file stays behind.
int LockMachine() {
    constexpr const char* kShared = "/dev/shm";
    const int lock = open(kShared, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    Require(lock != -1, kShared);
    while (flock(lock, LOCK_EX) != 0)
        Require(errno == EINTR, kShared);
    return lock;
}

} // namespace

OwnMachine::OwnMachine() {
    static const bool isOwn = HaveOwnMachine(); // once for the process
    m_lock = isOwn ? -1 : LockMachine();
}

OwnMachine::~OwnMachine() {
    if (m_lock != -1)
        close(m_lock);
}

} // namespace test
