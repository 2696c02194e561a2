/*
 * Checks how the optional settings are read from the file that VC_PATH leads to. Read writes a
 * whole new file, but the global g_settings keeps its values between reads, so the order of the
 * reads in a test matters.
 */
#include "TestSupport.h"
#include "p11mux/base/settings.h"

#include <gtest/gtest.h>

#include <tuple>

namespace {

class SettingsTest : public ::testing::Test {
protected:
    // The merge mode, frequency, priority, template check and status timeout after that file.
    auto Read(const std::string& file) {
        test::WriteFile(m_root / "p11mux/conf", file);
        EXPECT_EQ(ReadOptionalSettings(), CKR_OK);
        return std::tuple(g_settings.mergeMode, g_settings.checkSlotFrequency,
                          g_settings.cryptoPriority, g_settings.isEmptyTemplateCheckDisabled,
                          g_settings.deviceStatusTimeout);
    }

    test::TempDir m_root;
    // Declared after m_root because its value is taken from that member.
    test::ScopedEnv m_path{"VC_PATH", m_root.Path()};
};

TEST_F(SettingsTest, KeepsWhatTheFileDoesNotSay) {
    const std::tuple all(MergeMode::NoMerge, 200, CryptoPriority::Hardware, true, 3000);
    EXPECT_EQ(Read("MergeMode: NoMerge\nCheckSlotFrequency: 200\nCryptoPriority: Hardware\n"
                   "DisableEmptyTemplateCheck: 1\nDeviceStatusTimeoutMs: 3000\n"),
              all);
    EXPECT_EQ(Read(""), all);
    // None of these three values is accepted, the first because case counts, so the old ones stay.
    EXPECT_EQ(Read("MergeMode: realmerge\nCheckSlotFrequency: often\nCryptoPriority: 1\n"), all);
    // Low numbers are raised to a limit: 0 becomes 10 and -1 becomes 0.
    EXPECT_EQ(Read("MergeMode: RealMerge\nCheckSlotFrequency: 0\nCryptoPriority: Software\n"
                   "DisableEmptyTemplateCheck: 2\nDeviceStatusTimeoutMs: -1\n"),
              std::tuple(MergeMode::RealMerge, 10, CryptoPriority::Software, false, 0));
}

TEST_F(SettingsTest, FailsWithoutTheFile) {
    EXPECT_EQ(ReadOptionalSettings(), CKR_FUNCTION_FAILED);
}

} // namespace
