#pragma once

#include "TestSupport.h"

#include <sys/wait.h>

#include <csignal>

namespace test {

// Stops the process until it gets SIGCONT. On a busy machine some of its threads go on for a moment
// after the signal: this returns when all stand still.
inline void Stop(const ChildProcess& process) {
    kill(process.Pid(), SIGSTOP);
    siginfo_t state;
    waitid(P_PID, static_cast<id_t>(process.Pid()), &state, WSTOPPED | WEXITED | WNOWAIT);
}

} // namespace test
