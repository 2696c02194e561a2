/*
 * Writes the module's log lines, each with its place and priority. The Log functions build their
 * text only while logging is on and hand it to WriteLog, which asks once more before it calls the
 * logger. LogResult and LogAnswer give their argument back, so they can stand in a return
 * statement.
 */
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include "Platform/format_text.h"
#include "TraceText/TraceText.h"

#include <cstdarg>
#include <exception>
#include <string>

std::atomic<IVexLogger*> g_pLoggerTokenPKCS15{nullptr};
std::atomic<bool> bIsLogEnabled{false};

const char* CK_RV_TOSTRING(CK_RV rv) {
    if (rv == CKR_WRAPPED_KEY_LEN_RANGE) // which has no name in this log
        return "Wrapped key length is out of range.";
    return TraceText::GetCryptokiErrorMsg(rv).data(); // a literal
}

// Both are needed: Module::EndAll takes the logger away and leaves the flag as it was until the
// next call decides it.
bool IsLogging() {
    return bIsLogEnabled && g_pLoggerTokenPKCS15 != nullptr;
}

// The text is an argument of %s, so percent signs in it aren't read as a format.
void WriteLog(TokPlace place, int priority, const char* text) noexcept try {
    if (IsLogging())
        g_pLoggerTokenPKCS15.load()->vex_log_msg(priority, VEX_LOG_PLACE "%s", place.file,
                                                 place.line, place.function, text);
} catch (const std::exception&) {
}

void WriteLog(TokPlace place, int priority, const std::string& text) noexcept {
    WriteLog(place, priority, text.c_str());
}

CK_RV LogResult(TokPlace place, CK_RV rv) {
    if (!IsLogging())
        return rv;
    if (rv == CKR_OK)
        WriteLog(place, VEX_LOG_DEBUG, VC::FormatText("rv = 0x%.8lX (CKR_OK)", rv));
    else
        WriteLog(place, VEX_LOG_ERROR, VC::FormatText("rv = 0x%.8lX (%s)", rv, CK_RV_TOSTRING(rv)));
    return rv;
}

bool LogAnswer(TokPlace place, bool answer) {
    if (IsLogging())
        WriteLog(place, VEX_LOG_DEBUG, VC::FormatText("return : %s", answer ? "true" : "false"));
    return answer;
}

void LogError(TokPlace place, const char* text, unsigned long id) {
    if (!IsLogging())
        return;
    WriteLog(place, VEX_LOG_ERROR, VC::FormatText("Error: %s", text));
    WriteLog(place, VEX_LOG_ERROR, VC::FormatText("(err.ID = 0x%08lX)", id));
}

void LogText(TokPlace place, int priority, const char* format, ...) noexcept {
    if (!IsLogging())
        return;
    va_list arguments;
    va_start(arguments, format);
    // Caught in here and not around the whole function, so that va_end also runs after an
    // exception. A format that gives no text leaves an empty line with its place.
    try {
        WriteLog(place, priority, VC::FormatArguments(format, arguments).value_or(""));
    } catch (const std::exception&) { // without memory there is no line
    }
    va_end(arguments);
}
