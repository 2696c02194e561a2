#include "Platform/program.h"

#include <sys/auxv.h>
#include <unistd.h>

#include <climits>

std::string VC::ProgramPath() {
    char path[PATH_MAX];
    const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
    return std::string(path, length > 0 ? static_cast<std::size_t>(length) : 0);
}

std::string VC::ProgramName() {
    const std::string path = ProgramPath();
    return path.substr(path.find_last_of("/\\") + 1);
}

bool VC::HasMoreRightsThanCaller() {
    return getauxval(AT_SECURE) != 0;
}
