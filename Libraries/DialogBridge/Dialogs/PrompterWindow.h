// A window of the program PinPrompter, shown by this process.
//
// The user sees one window of a process at a time. Dialogs of several threads follow one another,
// and a box that was left open is closed by the next window. A forked process has no part in the
// windows of its parent.
#pragma once

#include "DialogBridge/Process/ChildProgram.h"
#include "DialogBridge/Protocol/LocalSocket.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

struct SYS_ShmHandle;

namespace VC {

enum class DialogResult {
    Done,        // entered, OK pressed, or a box shown that asks nothing
    Cancelled,   // by the user or by CancelDialogs
    Retry,       // the button of that name pressed
    Unreachable, // the program is missing, or ended without a proper answer
    NoSocket,    // this process can't open more files
    Failed,      // no process for the program, or another user keeps it from being reached
};

// Closes the window of this process, and ends the calls that wait for it or for their turn. Returns
// when it is gone, which takes a second at most; doesn't wait for the calls. From any thread.
void CancelDialogs();

// The dialogs that this thread shows while the object lives, but not those of a newer object
// within.
class OwnDialogs {
public:
    OwnDialogs();
    ~OwnDialogs(); // a box that was left open stays
    OwnDialogs(const OwnDialogs&) = delete;
    OwnDialogs& operator=(const OwnDialogs&) = delete;

    // As CancelDialogs, for these only, and also for those that are yet to come.
    void Cancel();

private:
    friend class PrompterWindow;
    OwnDialogs* const m_outer;
    std::atomic_bool m_areCancelled{false};
};

// Where the program is installed.
std::string PinPrompterPath();

// The connection to a program that has just been started, at the path where it will listen. Empty
// when it ends before, or after the limit; errno tells why the last attempt failed.
Descriptor ConnectToProgram(ChildProgram& program, pid_t pid, const char* path,
                            std::chrono::milliseconds limit);

// Used by one thread. The window may outlive the object.
class PrompterWindow {
public:
    PrompterWindow(); // waits until no other thread uses one
    ~PrompterWindow();
    PrompterWindow(const PrompterWindow&) = delete;
    PrompterWindow& operator=(const PrompterWindow&) = delete;

    // Before Open: waits while other programs of the user have called this, until the end of their
    // objects, but not longer than for a lock.
    void AwaitOtherPrograms();

    // Starts the program with the arguments and gives it the texts; longer ones are cut.
    DialogResult Open(const std::vector<std::string>& arguments,
                      const std::vector<std::wstring_view>& texts);

    // Opens the connection on which the program tells what the user did, and greets it.
    DialogResult StartExchange(Descriptor& connection);

    // Ends that connection and the program.
    void EndExchange(const Descriptor& connection);

    // Closes the window after the limit, if the user didn't before.
    void CloseAfter(std::chrono::milliseconds limit);

private:
    struct Closer {
        void operator()(SYS_ShmHandle* memory) const;
    };

    DialogResult Connect(const char* path, Descriptor& connection);
    bool IsCancelled() const;

    const OwnDialogs* const m_group;
    const unsigned m_cancels;
    bool m_hasTurn = false;
    std::unique_ptr<SYS_ShmHandle, Closer> m_turnOfProgram;
    pid_t m_pid = 0;
};

} // namespace VC
