#include "Platform/VexLoggerInternal.h"

#include "Platform/LogConfigurator.h"
#include "Platform/config_file.h"
#include "Platform/format_text.h"
#include "Platform/hex.h"
#include "Platform/log_output.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <iterator>

namespace {

using VC::ConfigHandle;
using VC::ConfigInt;
using VC::ConfigText;

struct LevelText {
    const char* setting;
    const char* label;
    const char* colour;
};
constexpr LevelText kLevels[] = {
    {"Log.Level.DEBUG", "DEBUG   :", ""},
    {"Log.Level.INFO", "INFO    :", "\033[34m"},
    {"Log.Level.ERROR", "ERROR   :", "\033[35m"},
    {"Log.Level.CRITICAL", "CRITICAL:", "\033[01;31m"},
};
constexpr int kLevelCount = std::size(kLevels);

std::atomic<int> g_loggers{0};

bool TerminalHasColour() {
    static constexpr std::string_view terminals[] = {"linux", "xterm", "xterm-color",
                                                     "Eterm", "rxvt",  "rxvt-unicode"};
    const char* const terminal = getenv("TERM");
    return terminal != nullptr &&
           std::find(std::begin(terminals), std::end(terminals), terminal) != std::end(terminals);
}

std::string TimeStamp() {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
    const std::time_t seconds = milliseconds / 1000;
    std::tm local{};
    localtime_r(&seconds, &local);
    char text[64];
    const std::size_t length = strftime(text, sizeof text, "%Y-%m-%d %H:%M:%S", &local);
    snprintf(text + length, sizeof text - length, ".%03d", static_cast<int>(milliseconds % 1000));
    return text;
}

// The answer for a line that isn't to be written.
int Unwritten(int priority) {
    return vex_log_param_tag::LevelBit(priority) != 0 ? 0 : -1;
}

} // namespace

CVexLoggerInternal::CVexLoggerInternal(const char* directory, const char* component) {
    ++g_loggers;
    m_params.directory = directory;
    m_params.module = component != nullptr && *component != '\0' ? component : "DefaultConfig";
    m_isInitialized = ReadSettings();
    if (m_params.activated)
        LogConfigurator::GetUserConsent(); // which lasts as long as somebody has asked for it
    vex_log_msg(VEX_LOG_INFO, "Logger '%s' is created", m_params.module.c_str());
}

CVexLoggerInternal::~CVexLoggerInternal() {
    vex_log_msg(VEX_LOG_INFO, "Logger '%s' is destroyed", m_params.module.c_str());
    if (--g_loggers == 0) // the others would fall silent
        LogConfigurator::FreeTriggerSharedMem();
}

bool CVexLoggerInternal::ReadSettings() {
    const char* const directory = m_params.directory.c_str();
    if (!ConfigHandle(SYS_ConfigOpen(directory)))
        return false;
    const ConfigHandle components = LogConfigurator::OpenSignedConfig(directory);
    if (!components)
        return true;
    std::int32_t isOn = 0;
    if (SYS_ConfigSearchInt(components.get(), m_params.module.c_str(), &isOn) != 0)
        return false;
    if (isOn == 0)
        return true;
    const ConfigHandle settings(
        SYS_ConfigOpen((m_params.directory + "/" + m_params.module).c_str()));
    if (!settings)
        return false;
    ReadComponent(settings.get());
    return true;
}

void CVexLoggerInternal::ReadComponent(SYS_ConfigHandle* config) {
    m_params.location = ConfigText(config, "Output.Location");
    if (ConfigInt(config, "Output.Type.TextFile") != 0 && !m_params.location.empty())
        m_params.outputs |= vex_log_param_tag::TextFileOutput;
    if (ConfigInt(config, "Output.Type.DEBUGGER") != 0)
        m_params.outputs |= vex_log_param_tag::DebuggerOutput;
    if (ConfigInt(config, "Output.Type.StdErr") != 0) {
        m_params.outputs |= vex_log_param_tag::StdErrOutput;
        m_hasColour = TerminalHasColour();
    }
    const std::int64_t kilobytes = ConfigInt(config, "Output.TextFile.MaxKByteSize");
    m_params.maxFileSize = kilobytes > 0 ? kilobytes * 1024 : -1;
    for (int priority = 0; priority < kLevelCount; ++priority)
        if (ConfigInt(config, kLevels[priority].setting) != 0)
            m_params.levels |= vex_log_param_tag::LevelBit(priority);
    m_params.customs = ConfigText(config, "Log.Customs");
    m_params.activated = true;
    m_params.configured = true;
}

bool CVexLoggerInternal::GetLogParams(vex_log_param_tag* record) const {
    if (record == nullptr)
        return false;
    *record = m_isInitialized ? m_params : vex_log_param_tag();
    return m_isInitialized;
}

// The consent comes last, as it is read from the system.
bool CVexLoggerInternal::MayWrite(int priority) const {
    return m_params.activated && m_params.outputs != 0 &&
           (m_params.levels & vex_log_param_tag::LevelBit(priority)) != 0 &&
           LogConfigurator::GetUserConsent();
}

int CVexLoggerInternal::vex_log_msg(int priority, const char* format, ...) {
    if (!MayWrite(priority))
        return Unwritten(priority);
    va_list arguments;
    va_start(arguments, format);
    const auto text = VC::FormatArguments(format, arguments);
    va_end(arguments);
    return text ? Write(priority, *text) : 0;
}

int CVexLoggerInternal::vex_log_xxd(int priority, const char* text, const unsigned char* data,
                                    int length) {
    return vex_log_msg_xxd(priority, data, length, "%s", text);
}

int CVexLoggerInternal::vex_log_msg_xxd(int priority, const unsigned char* data, int length,
                                        const char* format, ...) {
    if (!MayWrite(priority))
        return Unwritten(priority);
    va_list arguments;
    va_start(arguments, format);
    auto text = VC::FormatArguments(format, arguments);
    va_end(arguments);
    if (!text)
        return 0;
    if (data != nullptr && length > 0)
        *text += VC::HexText(data, static_cast<std::size_t>(length), " ");
    return Write(priority, *text);
}

int CVexLoggerInternal::Write(int priority, const std::string& text) {
    const LevelText& level = kLevels[priority];
    char number[16];
    snprintf(number, sizeof number, "%06u:", m_counter++);
    const std::string line = number + std::string(level.label) + "[" + TimeStamp() + "] " +
                             VC::VisibleLines(text) + "\n";

    if ((m_params.outputs & vex_log_param_tag::StdErrOutput) != 0) {
        const bool hasColour = m_hasColour && *level.colour != '\0';
        const std::string shown = (hasColour ? level.colour + line + "\033[0m" : line) + "\n";
        fwrite(shown.data(), 1, shown.size(), stderr);
    }
    const bool isForFile = (m_params.outputs & vex_log_param_tag::TextFileOutput) != 0;
    return isForFile && !VC::AppendToLog(m_params.location, line) ? -1 : 0;
}
