#include "SmartCardUtility/SRC/Runtime/Log.h"

#include "CoreLib/CardFrameworkException.h"
#include "Platform/VexLoggerFactory.h"
#include "Platform/program.h"

#include <pthread.h>
#include <unistd.h>

#include <mutex>
#include <new>
#include <ostream>
#include <utility>

IVexLogger* SCU::g_pLoggerVexLogSCU = nullptr;

namespace SCU {

namespace {

std::mutex s_creation;
std::atomic<Logger*> s_pLogger = nullptr;
std::atomic<bool> s_isFinalized = false;

// A process forked while another thread makes the log would wait for it for ever.
[[maybe_unused]] const int s_forkHandler =
    pthread_atfork(nullptr, nullptr, [] { new (&s_creation) std::mutex; });

struct LevelWords {
    const char* function;
    const char* prefix;
    int priority; // of the message itself
    int tracePriority;
};
constexpr LevelWords kLevels[] = {
    {"Verbose", "", VEX_LOG_DEBUG, -1},
    {"Debug", "", VEX_LOG_DEBUG, VEX_LOG_DEBUG},
    {"Info", "", VEX_LOG_INFO, VEX_LOG_INFO},
    {"Warning", "WARNING\t", VEX_LOG_ERROR, VEX_LOG_INFO},
    {"Error", "ERROR\t", VEX_LOG_CRITICAL, VEX_LOG_INFO},
};

} // namespace

bool IsLogActivated() {
    if (s_isFinalized)
        return false;
    Logger::GetLogger();
    return g_pLoggerVexLogSCU != nullptr && g_pLoggerVexLogSCU->IsActivated();
}

Logger& Logger::GetLogger() {
    if (Logger* logger = s_pLogger)
        return *logger;
    const std::lock_guard hold(s_creation);
    if (s_isFinalized) {
        static Logger dummy;
        return dummy;
    }
    if (s_pLogger == nullptr) {
        g_pLoggerVexLogSCU = CVexLoggerFactory::CreateVexLogger("LOG", "SCU");
        g_ppCorelibLogger = &g_pLoggerVexLogSCU;
        s_pLogger = new Logger;
    }
    return *s_pLogger;
}

void Logger::Finalize() {
    const std::lock_guard hold(s_creation);
    s_isFinalized = true;
    CVexLoggerFactory::DestroyVexLogger(std::exchange(g_pLoggerVexLogSCU, nullptr));
    delete s_pLogger.exchange(nullptr);
}

Logger::Logger() {
    vex_log_param_tag settings;
    if (g_pLoggerVexLogSCU == nullptr || !g_pLoggerVexLogSCU->GetLogParams(&settings))
        return;
    const auto takes = [&](int priority) {
        return (settings.levels & vex_log_param_tag::LevelBit(priority)) != 0;
    };
    m_switches[LEVEL_DEBUG] = takes(VEX_LOG_DEBUG);
    m_switches[LEVEL_INFO] = m_switches[LEVEL_WARNING] = takes(VEX_LOG_INFO);
    m_switches[LEVEL_ERROR] = takes(VEX_LOG_ERROR);
    m_forwards = true;
}

void Logger::Trace(Level level, const char* file, int line, const char* function,
                   const std::string& text) {
    const LevelWords& words = kLevels[level];
    std::string message = words.prefix;
    if (!message.empty())
        message.append(function).append(":\t");
    message.append(text).append("\n");
    GetLogger().Log(level, message);
    if (g_pLoggerVexLogSCU != nullptr && words.tracePriority >= 0)
        g_pLoggerVexLogSCU->vex_log_msg(words.tracePriority, VEX_LOG_PLACE "\n%s", file, line,
                                        function, message.c_str());
}

void Logger::Log(Level level, const std::string& text) {
    if (s_isFinalized || !IsEnabled(level))
        return;
    if (m_forwards && g_pLoggerVexLogSCU != nullptr)
        g_pLoggerVexLogSCU->vex_log_msg(kLevels[level].priority, VEX_LOG_PLACE "%s", __FILE_NAME__,
                                        __LINE__, kLevels[level].function, text.c_str());
    ForcedLog(text);
}

void Logger::ForcedLog(const std::string& text) {
    if (!s_isFinalized && m_writeOwnFiles)
        m_writeOwnFiles(text);
}

std::ostream& logprocess(std::ostream& stream) {
    return stream << "[" << VC::ProgramName() << " pid:" << getpid() << " th:-1]";
}

} // namespace SCU
