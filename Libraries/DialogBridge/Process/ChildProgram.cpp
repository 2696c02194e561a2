/*
 * Starts a program with chosen descriptors, signals and environment, and follows it by its process
 * number until it ends. Start hands all this to posix_spawnp and keeps the number in m_pid; the
 * methods that wait, signal or stop go through HasEnded, which collects an ended child without
 * blocking and sets the number to 0. They take m_lock for one look at a time and not during their
 * pauses. A program that outlives its object, or is followed by another Start, goes into g_left, a
 * list that all objects share.
 */
#include "DialogBridge/Process/ChildProgram.h"

#include "DialogBridge/Process/CallersScreen.h"
#include "Platform/config_file.h"
#include "Platform/program.h"

#include <fcntl.h>
#include <pthread.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <csignal>
#include <new>
#include <thread>
#include <utility>

namespace VC {

namespace {

using std::chrono::milliseconds;

constexpr milliseconds kTimeToCleanUp(1000);
constexpr milliseconds kPause(10);

// Programs that nobody watches any more, and 0 for a free place. When all are taken, one more ended
// process stays in the system's list until this one ends.
std::mutex g_lock;
std::array<pid_t, 32> g_left{};

// A forked process may have inherited the lock of a thread that it doesn't have, and the programs
// aren't its children.
[[maybe_unused]] const int g_forkHandler = pthread_atfork(nullptr, nullptr, [] {
    new (&g_lock) std::mutex;
    g_left = {};
});

// Also true when somebody else has collected the child.
bool Collect(pid_t pid) {
    // WNOHANG makes the call return at once, since callers hold a lock here. 0 means that the
    // child still runs, its number that it was collected just now, and -1 that there is no such
    // child any more.
    int result = 0;
    do
        result = waitpid(pid, nullptr, WNOHANG);
    while (result == -1 && errno == EINTR);
    return result != 0;
}

// Sweeps the whole list and puts the program into the first free place. After that pid is 0, so
// further free places stay 0: with 70 for the places 0, 55, 0 and 55 still running, the list
// becomes 70, 55, 0.
void Leave(pid_t pid) {
    const std::lock_guard<std::mutex> hold(g_lock);
    for (pid_t& left : g_left) {
        if (left != 0 && Collect(left))
            left = 0;
        if (left == 0)
            left = std::exchange(pid, 0);
    }
}

// Above the standard ones, so that putting one into its place doesn't end the other.
class OutOfTheWay {
public:
    explicit OutOfTheWay(int fd) : m_fd(fd == -1 ? -1 : fcntl(fd, F_DUPFD_CLOEXEC, 3)) {}
    ~OutOfTheWay() {
        if (m_fd != -1)
            close(m_fd);
    }
    OutOfTheWay(const OutOfTheWay&) = delete;
    OutOfTheWay& operator=(const OutOfTheWay&) = delete;
    int Get() const { return m_fd; }

private:
    int m_fd;
};

class Descriptors {
public:
    Descriptors(int input, int output, int screenKey)
        : m_input(input), m_output(output), m_screenKey(screenKey) {
        posix_spawn_file_actions_init(&m_actions);
        Set(STDIN_FILENO, m_input.Get());
        Set(STDOUT_FILENO, m_output.Get());
        // In a free place the program would open a file of its own, and print its warnings into it.
        const int flags = fcntl(STDERR_FILENO, F_GETFD);
        if (flags == -1 || (flags & FD_CLOEXEC) != 0)
            Set(STDERR_FILENO, -1);
        const bool hasKey = screenKey != -1;
        // The key comes after input and output, because the copy of one of those may itself have
        // the number 3 and is no longer needed by now.
        if (hasKey)
            Set(CallersScreen::kKeyPlace, m_screenKey.Get());
        // The actions run in the order in which they were added, so this ends the copies after
        // their use: from 3 on, or from 4 on with a key.
        posix_spawn_file_actions_addclosefrom_np(&m_actions, STDERR_FILENO + 1 + hasKey);
    }
    ~Descriptors() { posix_spawn_file_actions_destroy(&m_actions); }
    Descriptors(const Descriptors&) = delete;
    Descriptors& operator=(const Descriptors&) = delete;
    const posix_spawn_file_actions_t* Get() const { return &m_actions; }

private:
    void Set(int standard, int given) {
        if (given != -1)
            posix_spawn_file_actions_adddup2(&m_actions, given, standard);
        else
            posix_spawn_file_actions_addopen(&m_actions, standard, "/dev/null", O_RDWR, 0);
    }

    OutOfTheWay m_input;
    OutOfTheWay m_output;
    OutOfTheWay m_screenKey;
    posix_spawn_file_actions_t m_actions;
};

// What the process ignores or blocks must not keep the program from being stopped.
class DefaultSignals {
public:
    DefaultSignals() {
        sigset_t signals;
        posix_spawnattr_init(&m_attributes);
        sigemptyset(&signals);
        posix_spawnattr_setsigmask(&m_attributes, &signals);
        sigfillset(&signals);
        posix_spawnattr_setsigdefault(&m_attributes, &signals);
        posix_spawnattr_setflags(&m_attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~DefaultSignals() { posix_spawnattr_destroy(&m_attributes); }
    DefaultSignals(const DefaultSignals&) = delete;
    DefaultSignals& operator=(const DefaultSignals&) = delete;
    const posix_spawnattr_t* Get() const { return &m_attributes; }

private:
    posix_spawnattr_t m_attributes;
};

// The pointers lead into the given texts, which must stay unchanged while they are used. The null
// marks the end of the list.
std::vector<char*> PointersTo(const std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (const std::string& text : texts)
        pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

} // namespace

std::string InstalledProgram(const std::string& name) {
    const ConfigHandle settings(SYS_ConfigOpen(SystemConfigPath("libconf").c_str()));
    const std::string root = ConfigText(settings.get(), "usr");
    return (root.empty() ? "/usr" : root) + "/bin/" + name;
}

ChildProgram::~ChildProgram() {
    if (IsRunning())
        Leave(m_pid);
}

int ChildProgram::Start(const std::string& program, const std::vector<std::string>& arguments,
                        int standardInput, int standardOutput) {
    const bool isCallerTrusted = !HasMoreRightsThanCaller();
    const bool isPath = program.find('/') != program.npos;
    // posix_spawnp would look for a name in the PATH of this process, which the caller may have
    // set. So with more rights than his, the name becomes a full path first.
    const std::string path = isPath || isCallerTrusted ? program : InstalledProgram(program);
    const CallersScreen screen = isCallerTrusted ? CallersScreen() : FindCallersScreen();

    const std::lock_guard<std::mutex> hold(m_lock);
    if (!HasEnded())
        Leave(std::exchange(m_pid, 0));
    const int error = posix_spawnp(
        &m_pid, path.c_str(), Descriptors(standardInput, standardOutput, screen.key.Get()).Get(),
        DefaultSignals().Get(), PointersTo(arguments).data(),
        isCallerTrusted ? environ : PointersTo(screen.environment).data());
    // The number is unspecified after a failure. It must be 0 then, which stands for no program,
    // or Signal could pass a stray number to kill.
    if (error != 0)
        m_pid = 0;
    return error;
}

pid_t ChildProgram::Pid() const {
    const std::lock_guard<std::mutex> hold(m_lock);
    return m_pid;
}

bool ChildProgram::IsRunning() {
    const std::lock_guard<std::mutex> hold(m_lock);
    return !HasEnded();
}

// To be called with m_lock held. A child that nobody has collected keeps its number, so Signal
// uses the number under the same lock as this look.
bool ChildProgram::HasEnded() {
    if (m_pid != 0 && Collect(m_pid))
        m_pid = 0;
    return m_pid == 0;
}

// The limit is looked at after an attempt, so there is at least one, and a slow one may go beyond
// it. m_lock isn't held during the attempt.
bool ChildProgram::TryToReach(milliseconds limit, const std::function<bool()>& attempt) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!attempt()) {
        if (!IsRunning() || std::chrono::steady_clock::now() >= end)
            return false;
        std::this_thread::sleep_for(kPause);
    }
    return IsRunning(); // else another process may have got its number, and answered
}

bool ChildProgram::WaitForEnd(milliseconds limit) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (IsRunning()) {
        if (std::chrono::steady_clock::now() >= end)
            return false;
        std::this_thread::sleep_for(kPause);
    }
    return true;
}

void ChildProgram::Signal(int signal) {
    const std::lock_guard<std::mutex> hold(m_lock);
    if (!HasEnded())
        kill(m_pid, signal);
}

// Returns at once when nothing runs. A program that is still there 1000 ms after SIGTERM gets
// SIGKILL, repeated after each further second until it has ended.
void ChildProgram::Stop() {
    Signal(SIGTERM);
    while (!WaitForEnd(kTimeToCleanUp))
        Signal(SIGKILL);
}

} // namespace VC
