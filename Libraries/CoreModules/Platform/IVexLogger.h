// The diagnostic logger of a component, as the code that writes to it sees it.
#pragma once

#include <cstdint>
#include <string>

// Same numbers in the log settings and in every component.
enum log_priority_t {
    VEX_LOG_DEBUG = 0,
    VEX_LOG_INFO = 1,
    VEX_LOG_ERROR = 2,
    VEX_LOG_CRITICAL = 3,
};

// Begins the format of a line that tells where it was written. Its values come before the others:
//
//     vex_log_msg(VEX_LOG_INFO, VEX_LOG_PLACE "%d slots", __FILE_NAME__, __LINE__, __func__, 2);
#define VEX_LOG_PLACE "[%s@%d(%s())] "

// A logger's settings. Outputs and levels are sets of the bits below.
struct vex_log_param_tag {
    enum Output { DebuggerOutput = 1, TextFileOutput = 2, StdErrOutput = 4 };
    static constexpr int LevelBit(int priority) {
        return priority < VEX_LOG_DEBUG || priority > VEX_LOG_CRITICAL ? 0 : 1 << priority;
    }

    std::string directory;
    std::string module;
    bool activated = false;
    bool configured = false;
    int levels = 0;
    int outputs = 0;
    std::int64_t maxFileSize = -1; // in bytes, -1 when none is set; the logger doesn't keep to it
    std::string location;          // path of the text file
    std::string customs;           // free text of the settings
};

// Texts may have several lines; VC::VisibleLines tells what becomes of other control characters.
// All operations may be called from any thread. The writing ones answer 0 when the text was written
// or had nowhere to go, and -1 for an unknown priority or a log file that can't be opened.
class IVexLogger {
public:
    // Formats like printf.
    virtual int vex_log_msg(int priority, const char* format, ...)
        __attribute__((format(printf, 3, 4))) = 0;
    // The text, followed by the data as hexadecimal bytes.
    virtual int vex_log_xxd(int priority, const char* text, const unsigned char* data,
                            int length) = 0;
    // Formats like printf, then does what vex_log_xxd does.
    virtual int vex_log_msg_xxd(int priority, const unsigned char* data, int length,
                                const char* format, ...) __attribute__((format(printf, 5, 6))) = 0;
    virtual bool IsInitialized() const = 0;
    // Fills the record with the logger's settings; false when the logger isn't initialized, which
    // leaves an empty record.
    virtual bool GetLogParams(vex_log_param_tag* record) const = 0;
    // Whether the signed configuration switches this component's logging on.
    virtual bool IsActivated() const = 0;
    virtual ~IVexLogger() = default;
};
