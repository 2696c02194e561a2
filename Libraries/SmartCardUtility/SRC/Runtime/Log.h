// The diagnostic log of the card-utility library: component "SCU" of the signed logger settings.
//
// Code writes to it with SCU_TRACE. Never give it a PIN, a key or decrypted data, and names from
// outside only as VC::VisibleText.
#pragma once

#include "Platform/IVexLogger.h"
#include "Platform/log_output.h"

#include <atomic>
#include <functional>
#include <iosfwd>
#include <sstream>
#include <string>

// Writes a line: SCU_TRACE(DEBUG, "size=" << size). The levels are VERBOSE, DEBUG, INFO, WARNING
// and ERROR. The text is only built when the log takes that level.
#define SCU_TRACE(level, text)                                                                     \
    do {                                                                                           \
        if (SCU::Logger::Traces(SCU::Logger::LEVEL_##level)) {                                     \
            std::ostringstream scuTraceText;                                                       \
            scuTraceText << text;                                                                  \
            SCU::Logger::Trace(SCU::Logger::LEVEL_##level, __FILE_NAME__, __LINE__, __func__,      \
                               scuTraceText.str());                                                \
        }                                                                                          \
    } while (false)

namespace SCU {

// Null until the log is first used, when there are no settings for it, and after Finalize.
extern IVexLogger* g_pLoggerVexLogSCU;

// Whether the settings switch the log on. Makes the log if there is none yet.
bool IsLogActivated();

// Any thread may log at any time.
class Logger {
public:
    enum Level {
        LEVEL_VERBOSE,
        LEVEL_DEBUG,
        LEVEL_INFO,
        LEVEL_WARNING,
        LEVEL_ERROR,
        LEVEL_NONE,
    };

    // The process's log, made by the first call from the shared logger's settings.
    static Logger& GetLogger();

    // Ends the log for good: whatever is logged afterwards goes nowhere. No other thread may be
    // logging.
    static void Finalize();

    // What SCU_TRACE does.
    static bool Traces(Level level) { return IsLogActivated() && GetLogger().IsEnabled(level); }
    static void Trace(Level level, const char* file, int line, const char* function,
                      const std::string& text);

    // Unused/LogFiles.cpp has this one: additionally writes to files of the library's own, as the
    // "Log..." settings of section "SCU" say. Not while other threads log.
    void Init();

    // Messages of this level and above pass whatever the switches of the settings say.
    void SetLevel(Level level) { m_level = level; }
    Level GetLevel() const { return m_level; }
    bool IsEnabled(Level level) const {
        return level < LEVEL_NONE && (m_level <= level || m_switches[level]);
    }

    // Writes the text, if its level is enabled.
    void Log(Level level, const std::string& text);
    // The same, to the own files only and whatever the level.
    void ForcedLog(const std::string& text);

private:
    Logger();

    std::atomic<Level> m_level = LEVEL_NONE;
    bool m_switches[LEVEL_NONE] = {};
    bool m_forwards = false;
    std::function<void(const std::string&)> m_writeOwnFiles; // since Init
};

// The start of a call's trace: "[program pid:1234 th:-1]".
std::ostream& logprocess(std::ostream& stream);

} // namespace SCU
