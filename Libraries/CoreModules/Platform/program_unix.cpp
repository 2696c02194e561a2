/*
 * Asks the kernel about the running process: the link /proc/self/exe gives its path, the auxiliary
 * vector its rights.
 */
#include "Platform/program.h"

#include "Platform/log_output.h"

#include <sys/auxv.h>
#include <unistd.h>

#include <climits>

namespace {

std::string PathOfProgram() {
    char path[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
    // readlink writes no terminating zero, so the length must be passed; -1 on failure becomes 0.
    return std::string(path, length > 0 ? static_cast<std::size_t>(length) : 0);
}

} // namespace

std::string VC::ProgramPath() {
    return VisibleText(PathOfProgram());
}

std::string VC::ProgramName() {
    const std::string path = PathOfProgram();
    // Without a separator npos + 1 wraps to 0 and the whole text stays.
    return VisibleText(path.substr(path.find_last_of("/\\") + 1));
}

bool VC::HasMoreRightsThanCaller() {
    return getauxval(AT_SECURE) != 0;
}
