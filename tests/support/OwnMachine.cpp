/*
 * Gives the test process mount, network and IPC namespaces of its own, or takes a lock on the
 * shared /dev/shm where the system refuses them. The first OwnMachine in a process settles which
 * of the two it is, and later ones take over the result. The namespaces come first, then the
 * mounts in them. Files of refused keys are deleted when an object begins and when it ends, with
 * either outcome.
 */
#include "OwnMachine.h"

#include "TestSupport.h"

#include <fcntl.h>
#include <net/if.h>
#include <sched.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/mount.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <string>
#include <system_error>

namespace test {

namespace {

constexpr const char* kKept = "/var/tmp";

void Require(bool succeeded, const char* action) {
    if (!succeeded)
        throw std::system_error(errno, std::generic_category(), action);
}

bool LeaveSharedNamespaces() {
    constexpr int kOwn = CLONE_NEWNS | CLONE_NEWNET | CLONE_NEWIPC;
    // Read before unshare: in a new user namespace without a mapping, both would give the overflow
    // id.
    const std::string user = std::to_string(geteuid());
    const std::string group = std::to_string(getegid());
    if (geteuid() == 0)
        return unshare(kOwn) == 0;
    if (unshare(kOwn | CLONE_NEWUSER) != 0)
        return false;
    // Without root, the kernel accepts a gid_map only after setgroups is denied. A map such as
    // "1000 1000 1" keeps the one user 1000 the same inside and outside.
    WriteFile("/proc/self/setgroups", "deny");
    WriteFile("/proc/self/uid_map", user + " " + user + " 1");
    WriteFile("/proc/self/gid_map", group + " " + group + " 1");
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

bool MountOwn(const char* directory) {
    return mount("tmpfs", directory, "tmpfs", MS_NOSUID | MS_NODEV, nullptr) == 0;
}

// The test may run in one of its directories.
bool HaveOwnKeptFiles() {
    // Opened before the mount covers it, this descriptor still leads to the old directory, whose
    // subdirectories are then bound into the new one.
    const int before = open(kKept, O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    const std::string old = "/proc/self/fd/" + std::to_string(before);
    const bool isOwn = before != -1 && MountOwn(kKept);
    if (isOwn) {
        for (const auto& entry : std::filesystem::directory_iterator(old)) {
            const std::string path = kKept / entry.path().filename();
            if (entry.symlink_status().type() == std::filesystem::file_type::directory &&
                mkdir(path.c_str(), 0700) == 0)
                mount(entry.path().c_str(), path.c_str(), nullptr, MS_BIND | MS_REC, nullptr);
        }
    }
    close(before);
    return isOwn;
}

void ForgetRefusedKeys() {
    for (const char* const folder : {kKept, "/dev/shm"}) {
        for (const auto& entry : std::filesystem::directory_iterator(folder)) {
            if (entry.path().filename().string().rfind("VellumClient-refused-", 0) == 0)
                std::remove(entry.path().c_str());
        }
    }
}

// False when the system doesn't allow it: some containers allow namespaces, but no mounts in them.
bool HaveOwnMachine() {
    if (!LeaveSharedNamespaces())
        return false;
    StartLoopback();
    // Otherwise the mounts below could spread to the system's own namespace.
    if (mount(nullptr, "/", nullptr, MS_REC | MS_PRIVATE, nullptr) != 0)
        return false;
    // /dev/shm comes last: when a step fails, it is still the shared one, on which LockMachine can
    // meet other processes.
    return HaveOwnKeptFiles() && MountOwn("/run") && MountOwn("/dev/shm");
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
    // Once for the process. It may keep shared memory until it ends.
    static const int lock = HaveOwnMachine() ? -1 : LockMachine();
    m_lock = lock;
    ForgetRefusedKeys(); // of a test that was killed
}

OwnMachine::~OwnMachine() {
    ForgetRefusedKeys();
}

// /run is left as it is. The mounts that OwnMachine made private keep the new /dev/shm from the
// test's own view.
bool MoveToAnotherComputer() {
    return unshare(CLONE_NEWNS | CLONE_NEWIPC) == 0 && MountOwn("/dev/shm");
}

} // namespace test
