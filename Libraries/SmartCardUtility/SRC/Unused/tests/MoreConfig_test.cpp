#include "SmartCardUtility/SRC/Unused/MoreConfig.h"

#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "TestSupport.h"

#include <gtest/gtest.h>

namespace {

using SCU::MoreConfig;

TEST(MoreConfig, HasDefaultsForSenselessSettings) {
    const test::TempDir root;
    const test::ScopedEnv environment("VC_PATH", root.Path());
    const struct {
        const char* line;
        long (*read)();
        long expected;
    } cases[] = {
        {"", [] { return long{MoreConfig::LogLevel()}; }, SCU::Logger::LEVEL_NONE},
        {"LogLevel: DEBUG", [] { return long{MoreConfig::LogLevel()}; }, SCU::Logger::LEVEL_DEBUG},
        {"LogLevel: debug", [] { return long{MoreConfig::LogLevel()}; }, SCU::Logger::LEVEL_NONE},
        {"", [] { return long{MoreConfig::LogDebug()}; }, false},
        {"LogDebug: TRUE", [] { return long{MoreConfig::LogDebug()}; }, true},
        {"LogDebug: True", [] { return long{MoreConfig::LogDebug()}; }, false},
        {"PCSCPoolingEnabled: FALSE", [] { return long{MoreConfig::PCSCPoolingEnabled()}; }, false},
        {"PCSCPoolingTimeout: soon", [] { return long{MoreConfig::PCSCPoolingTimeout()}; }, 1000},
        {"SecurityLevel: MAC_ENCRYPTION", [] { return long{MoreConfig::SecurityLevel()}; }, 2},
        {"CardSerialNumberMode: CHIP", [] { return long{MoreConfig::CardSerialNumberMode()}; }, 1},
    };
    for (const auto& [line, read, expected] : cases) {
        test::WriteFile(root / "SCU/conf", line + std::string("\n"));
        EXPECT_EQ(read(), expected) << line;
    }
}

} // namespace
