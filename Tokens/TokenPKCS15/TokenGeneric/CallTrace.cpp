#include "TokenPKCS15/TokenGeneric/CallTrace.h"

#include "Platform/format_text.h"
#include "Platform/program.h"

#include <cstring>
#include <exception>

using VC::FormatText;

namespace {

double dTotalTime = 0; // milliseconds of all traced calls

std::string Side(const char* function, const char* arrow, const TraceLines& lines,
                 const char* withoutLines) {
    return "\n[" + std::string(function) + "@" + VC::ProgramPath() + "]\n{" + arrow + "\n" +
           (lines.Text().empty() ? withoutLines : lines.Text()) + "}\n";
}

std::string TimeText(double elapsed) {
    constexpr double kSlow = 100;
    return FormatText("\n%s Command execution time %f\n   Total commands execution time:%f\n",
                      elapsed > kSlow ? "======= ALARM:" : "  ", elapsed, dTotalTime);
}

} // namespace

void TraceLines::Begin(const char* name) {
    m_text += std::strchr(name, '=') != nullptr ? FormatText("   %s", name)
                                                : FormatText("   %-16s = ", name);
}

void TraceLines::Add(CK_ULONG number) {
    m_text += FormatText("%ld", number);
}

void TraceLines::Add(const void* address) {
    m_text += FormatText("%p", address);
}

void WriteEntry(const char* function, const DescribeEntry& describe) noexcept try {
    TraceLines lines;
    describe(lines);
    WriteLog(TOK_HERE, VEX_LOG_INFO, Side(function, "-->", lines, "   NO PARAMETER\n"));
} catch (const std::exception&) {
    WriteLog(TOK_HERE, VEX_LOG_CRITICAL, "Memory allocation Error for log generation");
}

void WriteExit(const char* function, const SCU::PerfCounter& time, CK_RV rv,
               const DescribeExit& describe) noexcept try {
    const double elapsed = time.Query();
    dTotalTime += elapsed;
    TraceLines lines;
    describe(lines, rv);
    const bool isGood = rv == CKR_OK;
    WriteLog(TOK_HERE, isGood ? VEX_LOG_INFO : VEX_LOG_CRITICAL,
             Side(function, "<--", lines, "   NO OUTPUT\n") +
                 FormatText(" %s RV = 0x%08lX (%s)", isGood ? "  " : "##", rv, CK_RV_TOSTRING(rv)) +
                 TimeText(elapsed));
} catch (const std::exception&) {
}
