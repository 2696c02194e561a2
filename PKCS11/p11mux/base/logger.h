// Traces the PKCS#11 calls of the library's host program in the diagnostic log "p11mux".
#pragma once

#include "TraceText/TraceText.h"

#include <atomic>
#include <string>

class IVexLogger;

// The library's logger while there is a tracer; null without one and when no log is configured.
extern IVexLogger* g_pLoggerDefaultLogger;

// A process has one at most. It also gives the shared libraries their logger. The operations may be
// called from any thread.
class CLogger : public TraceText {
public:
    CLogger();
    ~CLogger();
    CLogger(const CLogger&) = delete;
    CLogger& operator=(const CLogger&) = delete;

    // Ask this before any text is made for add_track.
    bool IsLoggerEnabled() const { return m_isEnabled; }

    // Whether the log takes lines of that log_priority_t.
    bool IsLoggerPriority(int priority) const;

    // Writes the record of a call's start, with the function's name and a text that begins with
    // "-->", or of its end: without a name, with any other text, the result and how long the call
    // took. Both come from the same thread.
    void add_track(const char* name, CK_RV rv, const std::string& text);

private:
    std::string m_application;
    bool m_isEnabled = false;
    int m_levels = 0;
    std::atomic<long long> m_totalMilliseconds{0};
};
