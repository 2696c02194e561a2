// The steps of the module's calls, as they stand in its log: component "TokenPKCS15" of the signed
// logger settings.
//
//     return TOK_RESULT(CKR_ARGUMENTS_BAD);
//
// None of this ever shows a secret; callers log its length.
#pragma once

#include "Platform/IVexLogger.h"

#include <p11-kit/pkcs11.h>

#include <atomic>
#include <string>

// From TOK_Initialize to TOK_Finalize. Null without settings for it.
extern std::atomic<IVexLogger*> g_pLoggerTokenPKCS15;

// Whether the steps of a call are written. Each call decides it when it begins.
extern std::atomic<bool> bIsLogEnabled;

// The name of a return value, and what it means. Never null.
const char* CK_RV_TOSTRING(CK_RV rv);

struct TokPlace {
    const char* file;
    int line;
    const char* function;
};
#define TOK_HERE                                                                                   \
    TokPlace {                                                                                     \
        __FILE_NAME__, __LINE__, __func__                                                          \
    }

// Log the outcome of a step, and give it back.
#define TOK_RESULT(rv) LogResult(TOK_HERE, rv)
#define TOK_ANSWER(isTrue) LogAnswer(TOK_HERE, isTrue)
// What went wrong, with a number that says more.
#define TOK_ERROR(text, id) LogError(TOK_HERE, text, id)
// In printf's way; the format is a literal.
#define TOK_TRACE(...) LogText(TOK_HERE, VEX_LOG_DEBUG, __VA_ARGS__)

bool IsLogging();
// A line with its place, if the log is on.
void WriteLog(TokPlace place, int priority, const char* text) noexcept;
void WriteLog(TokPlace place, int priority, const std::string& text) noexcept;

CK_RV LogResult(TokPlace place, CK_RV rv);
bool LogAnswer(TokPlace place, bool answer);
void LogError(TokPlace place, const char* text, unsigned long id);
void LogText(TokPlace place, int priority, const char* format, ...) noexcept
    __attribute__((format(printf, 3, 4)));
