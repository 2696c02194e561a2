// The logger that writes lines to a text file and to standard error.
#pragma once

#include "Platform/IVexLogger.h"

#include <atomic>
#include <string>

struct SYS_ConfigHandle;

class CVexLoggerInternal final : public IVexLogger {
public:
    // An empty component name stands for "DefaultConfig". See IsInitialized for the outcome.
    CVexLoggerInternal(const char* directory, const char* component);
    ~CVexLoggerInternal() override;
    CVexLoggerInternal(const CVexLoggerInternal&) = delete;
    CVexLoggerInternal& operator=(const CVexLoggerInternal&) = delete;

    int vex_log_msg(int priority, const char* format, ...) override
        __attribute__((format(printf, 3, 4)));
    int vex_log_xxd(int priority, const char* text, const unsigned char* data, int length) override;
    int vex_log_msg_xxd(int priority, const unsigned char* data, int length, const char* format,
                        ...) override __attribute__((format(printf, 5, 6)));
    bool IsInitialized() const override { return m_isInitialized; }
    bool GetLogParams(vex_log_param_tag* record) const override;
    bool IsActivated() const override { return m_params.activated; }

private:
    bool ReadSettings();
    void ReadComponent(SYS_ConfigHandle* config);
    bool MayWrite(int priority) const;
    int Write(int priority, const std::string& text);

    vex_log_param_tag m_params;
    bool m_isInitialized = false;
    bool m_hasColour = false;
    std::atomic<unsigned> m_counter{0};
};
