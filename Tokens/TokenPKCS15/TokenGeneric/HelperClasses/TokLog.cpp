#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include "Platform/format_text.h"
#include "TraceText/TraceText.h"

#include <cstdarg>
#include <string>

IVexLogger* g_pLoggerTokenPKCS15 = nullptr;
std::atomic<bool> bIsLogEnabled{false};

const char* CK_RV_TOSTRING(CK_RV rv) {
    return TraceText::GetCryptokiErrorMsg(rv).data(); // a literal
}

namespace {

void Log(TokPlace place, int priority, const std::string& text) {
    g_pLoggerTokenPKCS15->vex_log_msg(priority, "[%s@%d(%s())] %s", place.file, place.line,
                                      place.function, text.c_str());
}

bool IsLogging() {
    return bIsLogEnabled && g_pLoggerTokenPKCS15 != nullptr;
}

} // namespace

CK_RV LogResult(TokPlace place, CK_RV rv) {
    if (!IsLogging())
        return rv;
    if (rv == CKR_OK)
        Log(place, VEX_LOG_DEBUG, VC::FormatText("rv = 0x%.8lX (CKR_OK)", rv));
    else
        Log(place, VEX_LOG_ERROR, VC::FormatText("rv = 0x%.8lX (%s)", rv, CK_RV_TOSTRING(rv)));
    return rv;
}

bool LogAnswer(TokPlace place, bool answer) {
    if (IsLogging())
        Log(place, VEX_LOG_DEBUG, VC::FormatText("return : %s", answer ? "true" : "false"));
    return answer;
}

void LogError(TokPlace place, const char* text, unsigned long id) {
    if (!IsLogging())
        return;
    Log(place, VEX_LOG_ERROR, VC::FormatText("Error: %s", text));
    Log(place, VEX_LOG_ERROR, VC::FormatText("(err.ID = 0x%08lX)", id));
}

void LogText(TokPlace place, const char* format, ...) {
    if (!IsLogging())
        return;
    va_list arguments;
    va_start(arguments, format);
    const std::string text = VC::FormatArguments(format, arguments).value_or("");
    va_end(arguments);
    Log(place, VEX_LOG_DEBUG, text);
}
