#include "DialogBridge/Dialogs/PrompterWindow.h"

#include "DialogBridge/Process/UserWait.h"
#include "DialogBridge/Protocol/PinProtocol.h"
#include "Platform/semaphore.h"
#include "Platform/shared_memory.h"

#include <pthread.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <mutex>
#include <new>
#include <thread>
#include <utility>

namespace VC {

namespace {

using std::chrono::milliseconds;

constexpr milliseconds kPause(10);          // between two looks at whether it was cancelled
constexpr milliseconds kTimeToStart(20000); // also for the dialogs of others that come first
constexpr milliseconds kTimeToEnd(1000);

struct Screen {
    std::timed_mutex turn;             // held by the thread that has a dialog
    std::mutex starting;               // held for moments: no window appears after it was cancelled
    ChildProgram program;              // that of the last window
    const OwnDialogs* group = nullptr; // to which that belongs
    std::atomic_uint cancels{0};
};

// Threads may use it while the process ends, so it is never destroyed.
union Undestroyed {
    constexpr Undestroyed() : screen() {}
    ~Undestroyed() {}
    Screen screen;
} g_undestroyed;
Screen& g_screen = g_undestroyed.screen;

thread_local OwnDialogs* t_innermost = nullptr;

// The locks of a forked process may belong to threads that it doesn't have.
[[maybe_unused]] const int g_forkHandler =
    pthread_atfork(nullptr, nullptr, [] { new (&g_undestroyed) Undestroyed; });

// An error doesn't always tell: what is there may be no socket, or have a full queue.
bool IsTakenByOthers(const char* path) {
    struct stat file = {};
    return lstat(path, &file) == 0 && file.st_uid != geteuid();
}

DialogResult ResultOf(int error, const char* path) {
    if (IsTakenByOthers(path))
        return DialogResult::Failed;
    switch (error) {
    case EACCES:
    case EPERM:
        return DialogResult::Failed;
    case EMFILE:
    case ENFILE:
    case ENOBUFS:
    case ENOMEM:
        return DialogResult::NoSocket;
    default:
        return DialogResult::Unreachable;
    }
}

bool SendText(const Descriptor& socket, std::wstring_view text) {
    std::array<wchar_t, kLongestText + 1> block{};
    static_assert(sizeof block == kTextBlockSize);
    text.copy(block.data(), kLongestText);
    return Send(socket, block.data(), sizeof block);
}

} // namespace

void CancelDialogs() {
    const std::lock_guard<std::mutex> hold(g_screen.starting);
    ++g_screen.cancels;
    g_screen.program.Stop();
}

OwnDialogs::OwnDialogs() : m_outer(std::exchange(t_innermost, this)) {}

OwnDialogs::~OwnDialogs() {
    t_innermost = m_outer;
    const std::lock_guard<std::mutex> hold(g_screen.starting);
    if (g_screen.group == this)
        g_screen.group = nullptr;
}

void OwnDialogs::Cancel() {
    const std::lock_guard<std::mutex> hold(g_screen.starting);
    m_areCancelled = true;
    if (g_screen.group == this)
        g_screen.program.Stop();
}

std::string PinPrompterPath() {
    return InstalledProgram("PinPrompter");
}

Descriptor ConnectToProgram(ChildProgram& program, pid_t pid, const char* path,
                            milliseconds limit) {
    Descriptor socket;
    int error = 0;
    const bool isReached = program.TryToReach(limit, [&] {
        socket = ConnectTo(path, pid);
        error = errno;
        return static_cast<bool>(socket);
    });
    errno = error;
    return isReached ? std::move(socket) : Descriptor();
}

PrompterWindow::PrompterWindow() : m_group(t_innermost), m_cancels(g_screen.cancels) {
    AnnounceUserWait();
    while (!m_hasTurn && !IsCancelled())
        m_hasTurn = g_screen.turn.try_lock_for(kPause);
}

PrompterWindow::~PrompterWindow() {
    if (m_hasTurn)
        g_screen.turn.unlock();
}

void PrompterWindow::Closer::operator()(SYS_ShmHandle* memory) const {
    SYS_shm_delete(memory);
}

void PrompterWindow::AwaitOtherPrograms() {
    const auto end = std::chrono::steady_clock::now() + SemaphoreTimeOut();
    while (!IsCancelled() && std::chrono::steady_clock::now() < end) {
        // Anew each time: the system may have removed what the last attempt found.
        m_turnOfProgram.reset(SYS_shm_create(".vex.dialog", 1));
        if (m_turnOfProgram == nullptr || SYS_shm_claim(m_turnOfProgram.get(), 0, 1) == 0)
            return;
        m_turnOfProgram.reset();
        std::this_thread::sleep_for(kPause);
    }
}

bool PrompterWindow::IsCancelled() const {
    return g_screen.cancels != m_cancels || (m_group != nullptr && m_group->m_areCancelled);
}

DialogResult PrompterWindow::Open(const std::vector<std::string>& arguments,
                                  const std::vector<std::wstring_view>& texts) {
    {
        const std::lock_guard<std::mutex> hold(g_screen.starting);
        if (IsCancelled())
            return DialogResult::Cancelled;
        g_screen.program.Stop();
        g_screen.group = m_group;
        const int error = g_screen.program.Start(PinPrompterPath(), arguments);
        if (error != 0)
            return error == EAGAIN || error == ENOMEM ? DialogResult::Failed
                                                      : DialogResult::Unreachable;
        m_pid = g_screen.program.Pid();
    }
    Descriptor socket;
    const DialogResult result = Connect(kTextSocket, socket);
    if (result != DialogResult::Done)
        return result;
    const bool sent = std::all_of(texts.begin(), texts.end(),
                                  [&](std::wstring_view text) { return SendText(socket, text); });
    return sent ? DialogResult::Done : DialogResult::Unreachable;
}

DialogResult PrompterWindow::Connect(const char* path, Descriptor& connection) {
    connection = ConnectToProgram(g_screen.program, m_pid, path, kTimeToStart);
    if (connection)
        return DialogResult::Done;
    const DialogResult result = ResultOf(errno, path);
    g_screen.program.Stop();
    return IsCancelled() ? DialogResult::Cancelled : result;
}

DialogResult PrompterWindow::StartExchange(Descriptor& connection) {
    const DialogResult result = Connect(kControlSocket, connection);
    if (result == DialogResult::Done)
        Send(connection, kClientReady, sizeof kClientReady - 1); // a failure shows in the answer
    return result;
}

void PrompterWindow::EndExchange(const Descriptor& connection) {
    Send(connection, kFinished, sizeof kFinished - 1);
    CloseAfter(kTimeToEnd);
}

void PrompterWindow::CloseAfter(milliseconds limit) {
    if (!g_screen.program.WaitForEnd(limit))
        g_screen.program.Stop();
}

} // namespace VC
