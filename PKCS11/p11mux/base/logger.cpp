/*
 * Writes call records through one shared logger, which the constructor creates and passes on to
 * CoreLib and the destructor withdraws. A start record stamps the thread's clock; the end record
 * takes that stamp, adds the milliseconds to a total over all threads and prints both. Without a
 * logger nothing is written and no level counts as taken.
 */
#include "p11mux/base/logger.h"

#include "CoreLib/CardFrameworkException.h"
#include "Platform/IVexLogger.h"
#include "Platform/VexLoggerFactory.h"
#include "Platform/format_text.h"
#include "Platform/program.h"

#include <chrono>
#include <utility>

IVexLogger* g_pLoggerDefaultLogger = nullptr;

namespace {

using Clock = std::chrono::steady_clock;

// Of the thread's call that is being traced. A call that waits lets others run meanwhile.
thread_local Clock::time_point t_start;

// How long the thread's call took; 0 when its start wasn't traced.
long long EndCall() {
    // Taking the start also clears it, so a second end without a new start counts 0 ms and not the
    // old span again.
    const Clock::time_point start = std::exchange(t_start, {});
    if (start == Clock::time_point())
        return 0;
    return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
}

} // namespace

CLogger::CLogger() {
    m_application = VC::ProgramName();
    g_pLoggerDefaultLogger = CVexLoggerFactory::CreateVexLogger("LOG", "p11mux");
    // CoreLib gets the address of the pointer, not its value, so it sees the null that the
    // destructor puts there.
    g_ppCorelibLogger = &g_pLoggerDefaultLogger;
    if (g_pLoggerDefaultLogger == nullptr)
        return;
    vex_log_param_tag params;
    g_pLoggerDefaultLogger->GetLogParams(&params);
    m_isEnabled = params.activated;
    m_levels = params.levels;
    g_pLoggerDefaultLogger->vex_log_msg(
        VEX_LOG_INFO,
        VEX_LOG_PLACE "\n\nDYNAMIC LOADING OF KESTREL CRYPTOKI LIBRARIES: PKCS#11 v%d.%d\n"
                      "Calling DLL Name: %s\nCalling Module Name: %s\n\n",
        __FILE_NAME__, __LINE__, __func__, 2, 1, VC::ProgramPath().c_str(), m_application.c_str());
}

CLogger::~CLogger() {
    CVexLoggerFactory::DestroyVexLogger(std::exchange(g_pLoggerDefaultLogger, nullptr));
}

bool CLogger::IsLoggerPriority(int priority) const {
    return (m_levels & vex_log_param_tag::LevelBit(priority)) != 0;
}

void CLogger::add_track(const char* name, CK_RV rv, const std::string& text) {
    if (g_pLoggerDefaultLogger == nullptr)
        return;
    std::string record;
    if (name != nullptr) {
        t_start = Clock::now();
        record = VC::FormatText("\n%s_%s", name, m_application.c_str());
    }
    record += "\n(" + text + ")\n";
    if (text.compare(0, 3, "-->") != 0) {
        const long long milliseconds = EndCall();
        record += VC::FormatText("   -> 0x%04lX = ", rv);
        record += GetCryptokiErrorMsg(rv);
        // The sum is kept in milliseconds and cut to seconds only for printing: two calls of 600
        // ms show 0, then 1.
        record += VC::FormatText("\n   Command execution time: %lld (ms)\n"
                                 "   Total commands execution time: %lld (s)\n\n",
                                 milliseconds, (m_totalMilliseconds += milliseconds) / 1000);
    }
    // The record goes in as an argument, so a percent sign in it isn't read as a format.
    g_pLoggerDefaultLogger->vex_log_msg(VEX_LOG_INFO, VEX_LOG_PLACE "%s", __FILE_NAME__, __LINE__,
                                        __func__, record.c_str());
}
