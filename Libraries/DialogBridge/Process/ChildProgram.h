// A program that the library starts, within a process that may start programs of its own.
//
// Nothing is done to the process's other children, its signal handlers or its exit statuses, and
// nothing to a process that only got the number of an ended child. All functions may be called from
// any thread.
#pragma once

#include <sys/types.h>

#include <chrono>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

namespace VC {

// Where a program of this system is installed.
std::string InstalledProgram(const std::string& name);

class ChildProgram {
public:
    ChildProgram() = default;
    // A program that still runs goes on, and is collected when it ended.
    ~ChildProgram();
    ChildProgram(const ChildProgram&) = delete;
    ChildProgram& operator=(const ChildProgram&) = delete;

    // Starts a program at a path, or by a name without "/" that is searched for. The arguments
    // begin with what the program sees as its name. Of this process's descriptors it has only
    // standard error, and those given as its standard input and output: whoever reads what this
    // process writes to its standard output doesn't wait for the program. One that ran before goes
    // on without the object.
    //
    // In a process with more rights than its caller a name stands for an installed program, and of
    // the environment the program has only the caller's screen and language.
    //
    // 0, or the error number: EAGAIN and ENOMEM when there is no process for it, others when the
    // program can't be run.
    int Start(const std::string& program, const std::vector<std::string>& arguments,
              int standardInput = -1, int standardOutput = -1);

    pid_t Pid() const; // 0 when none was started or it has been seen to have ended
    bool IsRunning();

    // Repeats an attempt to reach the program, every 10 ms, until it succeeds. False when the
    // program has ended before, or after the limit.
    bool TryToReach(std::chrono::milliseconds limit, const std::function<bool()>& attempt);

    // False when it still runs after the limit.
    bool WaitForEnd(std::chrono::milliseconds limit);

    void Signal(int signal); // nothing when it has ended
    void Stop();             // returns when it has ended; it may clean up for a second

private:
    bool HasEnded();

    mutable std::mutex m_lock;
    pid_t m_pid = 0;
};

} // namespace VC
