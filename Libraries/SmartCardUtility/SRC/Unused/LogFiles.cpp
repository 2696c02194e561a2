// The log files that Logger::Init adds to the shared log.
#include "Platform/log_output.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Unused/MoreConfig.h"

#include <unistd.h>

#include <string>

namespace SCU {

namespace {

void AppendToFile(const std::string& path, const std::string& text) {
    if (!path.empty())
        VC::AppendToLog(path, VC::VisibleLines(text.c_str()));
}

// "scu.log" and "_pid1" make "scu_pid1.log".
std::string WithSuffix(std::string path, const std::string& suffix) {
    const std::size_t name = path.find_last_of('/') + 1;
    const std::size_t dot = path.find_last_of('.');
    path.insert(dot == std::string::npos || dot < name ? path.size() : dot, suffix);
    return path;
}

} // namespace

void Logger::Init() {
    m_level = static_cast<Level>(MoreConfig::LogLevel());
    m_switches[LEVEL_VERBOSE] = MoreConfig::LogVerbose();
    m_switches[LEVEL_DEBUG] = MoreConfig::LogDebug();
    m_switches[LEVEL_INFO] = MoreConfig::LogInfo();
    m_switches[LEVEL_WARNING] = MoreConfig::LogWarning();
    m_switches[LEVEL_ERROR] = MoreConfig::LogError();
    m_writeOwnFiles = [file = MoreConfig::LogFile(), isShared = m_forwards,
                       byPid = MoreConfig::LogByPid(),
                       byThread = MoreConfig::LogByThread()](const std::string& text) {
        if (!isShared)
            AppendToFile(file, text);
        if (byPid)
            AppendToFile(WithSuffix(file, "_pid" + std::to_string(getpid())), text);
        if (byThread)
            AppendToFile(WithSuffix(file, "_thread-1"), text);
    };
}

} // namespace SCU
