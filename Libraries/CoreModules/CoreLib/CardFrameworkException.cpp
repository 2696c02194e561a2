#include "CoreLib/CardFrameworkException.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>

#include "Platform/IVexLogger.h"

std::atomic<IVexLogger**> g_ppCorelibLogger{nullptr};

namespace VC {

namespace {

void LogError(const char* function, const char* message) noexcept {
    IVexLogger** const holder = g_ppCorelibLogger;
    IVexLogger* const logger = holder != nullptr ? *holder : nullptr;
    if (logger == nullptr)
        return;
    try {
        const std::string text = std::string("ERROR\t") + function + ":\t" + message + "\n";
        logger->vex_log_msg(VEX_LOG_ERROR, VEX_LOG_PLACE "\n%s", __FILE_NAME__, __LINE__, function,
                            text.c_str());
    } catch (...) {
        // The exception that is being made matters more than its log line.
    }
}

} // namespace

void CardFrameworkException::SetDebugMessage(const char* message) noexcept {
    if (message == nullptr)
        message = "";
    LogError(__func__, message);
    const std::size_t length = std::min(std::strlen(message), sizeof m_message - 1);
    std::memmove(m_message, message, length);
    m_message[length] = '\0';
}

unsigned long CardFrameworkException::GetErrorCodeFromDebugMessage() const noexcept {
    constexpr std::size_t kMaxDigits = 10;
    const char* const equals = std::strchr(m_message, '=');
    if (equals == nullptr || equals[1] == '\0')
        return 0;
    char number[kMaxDigits + 1] = {};
    std::strncpy(number, equals + 2, kMaxDigits);
    return std::strtoul(number, nullptr, 0);
}

} // namespace VC
