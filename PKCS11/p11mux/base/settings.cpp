#include "p11mux/base/settings.h"

#include "Platform/config_file.h"
#include "p11mux/base/internal_error.h"
#include "p11mux/base/step_log.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <initializer_list>
#include <limits>
#include <string>
#include <utility>

Settings g_settings;

namespace {

// Shorter, every wait for a slot would keep the processor busy.
constexpr long kLeastCheckSlotFrequency = 10;

template <typename Value>
void ReadWord(SYS_ConfigHandle* section, const char* key, Value* setting,
              std::initializer_list<std::pair<const char*, Value>> words) {
    const std::string text = VC::ConfigText(section, key);
    for (const auto& [word, value] : words) {
        if (text == word)
            *setting = value;
    }
}

void ReadCheckSlotFrequency(SYS_ConfigHandle* section) {
    const std::string text = VC::ConfigText(section, "CheckSlotFrequency");
    char* end = nullptr;
    const long milliseconds = std::strtol(text.c_str(), &end, 10);
    if (end != text.c_str())
        g_settings.checkSlotFrequency = static_cast<int>(std::clamp<long>(
            milliseconds, kLeastCheckSlotFrequency, std::numeric_limits<int>::max()));
}

} // namespace

CK_RV ReadOptionalSettings() {
    const VC::ConfigHandle section(SYS_ConfigOpen("p11mux"));
    if (section == nullptr) {
        g_ulInternalError = kConfigurationMissing;
        return LOGGED(CKR_FUNCTION_FAILED);
    }

    ReadWord(section.get(), "MergeMode", &g_settings.mergeMode,
             {{"NoMerge", MergeMode::NoMerge},
              {"RealMerge", MergeMode::RealMerge},
              {"VirtualMerge", MergeMode::VirtualMerge}});
    ReadCheckSlotFrequency(section.get());
    ReadWord(section.get(), "CryptoPriority", &g_settings.cryptoPriority,
             {{"Hardware", CryptoPriority::Hardware}, {"Software", CryptoPriority::Software}});

    std::int32_t number = 0;
    if (SYS_ConfigSearchInt(section.get(), "DisableEmptyTemplateCheck", &number) == 0)
        g_settings.isEmptyTemplateCheckDisabled = number == 1;
    if (SYS_ConfigSearchInt(section.get(), "DeviceStatusTimeoutMs", &number) == 0)
        g_settings.deviceStatusTimeout = std::max(number, 0);
    return CKR_OK;
}
