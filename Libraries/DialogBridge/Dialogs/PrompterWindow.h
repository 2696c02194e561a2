// A window of the program PinPrompter, shown by this process.
//
// The user sees one window of a process at a time. Dialogs of several threads follow one another,
// and a box that was left open is closed by the next window. A forked process has no part in the
// windows of its parent.
#pragma once

#include "DialogBridge/Process/ChildProgram.h"
#include "DialogBridge/Protocol/LocalSocket.h"

#include <chrono>
#include <string>
#include <string_view>
#include <vector>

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

// Closes a box that was left open, and no dialog of another thread. From any thread.
void CloseLeftWindow();

// Lets CancelDialogs also end the dialogs that this thread is yet to show, while the object lives.
class CancelWatch {
public:
    CancelWatch();
    ~CancelWatch();
    CancelWatch(const CancelWatch&) = delete;
    CancelWatch& operator=(const CancelWatch&) = delete;

private:
    const unsigned* const m_outer;
    const unsigned m_cancels;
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
    DialogResult Connect(const char* path, Descriptor& connection);
    bool IsCancelled() const;

    unsigned m_cancels;
    bool m_hasTurn = false;
    pid_t m_pid = 0;
};

} // namespace VC
