/*
 * Checks on a file with read permission only that one alias opens it and gives its value, while
 * the alias for writing answers NULL.
 */
#include "Platform/Unused/config_names.h"

#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

TEST(ConfigNames, OpenWhatTheOtherNamesOpen) {
    const test::TempDir root;
    const std::string path = root / "settings";
    test::WriteFile(path, "Key: value\n");
    ASSERT_EQ(chmod(path.c_str(), 0400), 0);
    const VC::ConfigHandle settings(SYS_ConfigOpen32bit64bit(path.c_str()));
    EXPECT_EQ(VC::ConfigText(settings.get(), "Key"), "value");
    EXPECT_EQ(SYS_ConfigOpenForWrite32bit64bit(path.c_str()), nullptr);
}
