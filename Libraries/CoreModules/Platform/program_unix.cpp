#include "Platform/program.h"

#include "Platform/log_output.h"

#include <sys/auxv.h>
#include <sys/mman.h>
#include <unistd.h>

#include <atomic>
#include <climits>

namespace {

std::string PathOfProgram() {
    char path[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
    return std::string(path, length > 0 ? static_cast<std::size_t>(length) : 0);
}

// A page of its own, which the system clears in a forked child.
struct alignas(4096) ProcessPage {
    std::atomic<pid_t> id; // 0 while it isn't known
};
ProcessPage g_process;

const bool g_isClearedByFork =
    sysconf(_SC_PAGESIZE) == sizeof g_process &&
    madvise(&g_process, sizeof g_process, MADV_WIPEONFORK) == 0; // not on old systems

} // namespace

pid_t VC::ProcessId() {
    if (!g_isClearedByFork)
        return getpid();
    if (g_process.id == 0)
        g_process.id = getpid();
    return g_process.id;
}

std::string VC::ProgramPath() {
    return VisibleText(PathOfProgram());
}

std::string VC::ProgramName() {
    const std::string path = PathOfProgram();
    return VisibleText(path.substr(path.find_last_of("/\\") + 1));
}

bool VC::HasMoreRightsThanCaller() {
    return getauxval(AT_SECURE) != 0;
}
