#include "Platform/refused_keys.h"

#include "OwnMachine.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <string>
#include <utility>
#include <vector>

namespace fs = std::filesystem;

namespace {

constexpr uid_t kOther = 65534;
constexpr int kRefused = 0x63C2;

class RefusedKeys : public testing::Test {
protected:
    static VC::CardKeyId Key(int reference, const std::string& bytes) {
        return VC::MakeCardKeyId(reference, reinterpret_cast<const unsigned char*>(bytes.data()),
                                 bytes.size());
    }
    static std::vector<fs::path> Records() {
        std::vector<fs::path> records;
        for (const char* const folder : {"/var/tmp", "/dev/shm"})
            for (const auto& entry : fs::directory_iterator(folder))
                if (entry.path().filename().string().rfind("VellumClient-refused-", 0) == 0)
                    records.push_back(entry.path());
        return records;
    }

    const test::OwnMachine m_machine;
    const VC::CardKeyId m_key = Key(1, "a key");
};

TEST_F(RefusedKeys, AreThoseThatTheCardFoundToBeWrong) {
    for (const auto& [status, isRefused] : {std::pair(0x6300, true),
                                            {0x63C1, true},
                                            {0x63CF, true},
                                            {0x63C0, false},
                                            {0x6983, false},
                                            {0x6982, false},
                                            {0x6985, false},
                                            {0x6F00, false},
                                            {0, false}}) {
        const VC::CardKeyId key = Key(status, "a key");
        VC::RememberRefusal(key, status);
        EXPECT_EQ(VC::WasKeyRefused(key), isRefused) << std::hex << status;
    }
    EXPECT_FALSE(VC::WasKeyRefused(m_key));
    EXPECT_FALSE(VC::WasKeyRefused(Key(0x6300, "another key")));
}

// Whoever cleans the folder.
TEST_F(RefusedKeys, AreNotForgotten) {
    VC::RememberRefusal(m_key, kRefused);
    ASSERT_EQ(Records().size(), 1U);
    const fs::path record = Records().front();
    EXPECT_NE(fs::status(record).permissions() & fs::perms::sticky_bit, fs::perms::none);
    const auto longAgo = fs::file_time_type::clock::now() - std::chrono::hours(24 * 29);
    fs::last_write_time(record, longAgo);
    EXPECT_TRUE(VC::WasKeyRefused(m_key));
    EXPECT_GT(fs::last_write_time(record), longAgo + std::chrono::hours(1));
}

TEST_F(RefusedKeys, AreThoseOfAllUsers) {
    SKIP_WITHOUT_ROOT();
    const auto asOther = [&](bool expected) {
        test::ChildProcess other(
            [&](const auto&) { return VC::WasKeyRefused(m_key) == expected ? 0 : 1; }, kOther);
        return other.Join() == 0;
    };
    EXPECT_TRUE(asOther(false));
    VC::RememberRefusal(m_key, kRefused);
    const fs::path own = Records().front();
    EXPECT_TRUE(asOther(true));

    // Who has found one keeps his own.
    EXPECT_EQ(Records().size(), 2U);
    fs::remove(own);
    EXPECT_TRUE(VC::WasKeyRefused(m_key));
}

// Others can write in the folder, too, and read the names there. Where one can't have his record
// there, it is in another folder.
TEST_F(RefusedKeys, AreNotWhatSomebodyElseMakesOfARecord) {
    VC::RememberRefusal(m_key, kRefused);
    const fs::path record = Records().front();
    const test::TempDir directory;
    const fs::path victim = directory / "victim";
    const fs::path missing = directory / "missing";
    const auto longAgo = fs::file_time_type::clock::now() - std::chrono::hours(24);
    const std::pair<const char*, std::function<void()>> cases[] = {
        {"nothing", [] {}},
        {"link", [&] { fs::create_symlink(victim, record); }},
        {"link to nothing", [&] { fs::create_symlink(missing, record); }},
        {"folder", [&] { fs::create_directory(record); }},
        {"pipe", [&] { mkfifo(record.c_str(), 0666); }},
        {"another user's file",
         [&] {
             test::WriteFile(record, "");
             if (chown(record.c_str(), kOther, kOther) != 0) // only root can
                 fs::remove(record);
         }},
    };
    for (const auto& [name, make] : cases) {
        SCOPED_TRACE(name);
        test::WriteFile(victim, "text");
        fs::last_write_time(victim, longAgo);
        for (const fs::path& each : Records())
            fs::remove(each);
        make();
        EXPECT_FALSE(VC::WasKeyRefused(m_key));
        VC::RememberRefusal(m_key, kRefused);
        EXPECT_TRUE(VC::WasKeyRefused(m_key));
        EXPECT_EQ(test::ReadFile(victim), "text");
        EXPECT_EQ(fs::last_write_time(victim), longAgo);
        EXPECT_FALSE(fs::exists(missing));
    }
}

} // namespace
