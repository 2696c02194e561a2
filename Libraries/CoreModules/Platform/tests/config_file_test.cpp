/*
 * Runs the SYS_Config functions on real files in a temporary directory, from the parsing of lines
 * and the search positions to updates, file rights and settings per user. Many tests write a file
 * with Open, hold the handle in a Config and read values back with Find. A handle remembers where
 * its searches stand, so the order of the calls in a test is part of what is checked.
 * SharedConfigFile needs root: it prepares a file with a given owner and mode and lets a child
 * process for a given user id do the update, because the rights of the caller decide how the file
 * can be written.
 */
#include "Platform/config_file.h"

#include "TestSupport.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <functional>
#include <memory>

namespace fs = std::filesystem;

namespace {

using Config = VC::ConfigHandle;
using Search = int (*)(SYS_ConfigHandle*, const char*, char*, int*);

// Gives "(none)" for a failed search, so a missing key stays distinct from an entry with an empty
// value, which gives "".
std::string Find(Search search, const Config& config, const std::string& key) {
    char value[1024];
    int length = sizeof value;
    // A failed search leaves value uninitialised, so it is read only after a result of 0.
    return search(config.get(), key.c_str(), value, &length) == 0 ? value : "(none)";
}

class ConfigFile : public testing::Test {
protected:
    // A settings file with this content, opened.
    Config Open(const std::string& content) {
        test::WriteFile(m_path, content);
        return Reopen();
    }
    // Opens what is on disk now, without writing it anew, for tests that have changed the mode or
    // put a link there. A refused open shows as a null handle.
    Config Reopen() const { return Config(SYS_ConfigOpenForWrite(m_path.c_str())); }

    test::TempDir m_directory;
    // Built from m_directory, so it has to stay declared after it.
    std::string m_path = m_directory / "settings";
};

TEST_F(ConfigFile, FindsValuesByTheFormatOfALine) {
    // No line break follows the 1023 'x', and yet "Second" is expected as a key: a longer line
    // goes on as a new line after 1023 characters. "Last" shows that the final line needs no line
    // break.
    const Config config = Open("#Comment: 1\n"
                               " Indented: 2\n"
                               "NoBlank:3\n"
                               "Longer key: 4\n"
                               "Plain: 5\r\n"
                               "Blanks:   6 \n"
                               "Empty: \n" +
                               std::string(1023, 'x') +
                               "Second: 7\n"
                               "Last: 8");
    // A key starts in the first column and ends at a colon with one blank. Only that blank is
    // dropped, so "Blanks:   6 " gives "  6 ", and a carriage return at the end is not part of the
    // value.
    const struct {
        const char* key;
        const char* value;
    } cases[] = {{"Comment", "(none)"}, {"#Comment", "(none)"}, {"Indented", "(none)"},
                 {" Indented", "2"},    {"NoBlank", "(none)"},  {"Longer", "(none)"},
                 {"Longer key", "4"},   {"Plain", "5"},         {"Blanks", "  6 "},
                 {"Empty", ""},         {"Second", "7"},        {"Last", "8"}};
    // The searches share one handle. A miss must not use up the lines behind it: "Longer" isn't
    // found, but "Longer key" is, right after it.
    for (const auto& [key, value] : cases)
        EXPECT_EQ(Find(SYS_ConfigSearchString, config, key), value) << key;
}

TEST_F(ConfigFile, SearchesFromTheirOwnPositions) {
    const Config config = Open("Early: 0\nKey: 1\nKey: 2\n");
    // The first search starts at the top and sets the position for the next ones, which go on
    // behind the last hit until none is left.
    EXPECT_EQ(Find(SYS_ConfigSearchFirstString, config, "Key"), "1");
    EXPECT_EQ(Find(SYS_ConfigSearchNextString, config, "Key"), "2");
    EXPECT_EQ(Find(SYS_ConfigSearchNextString, config, "Key"), "(none)");
    // SYS_ConfigSearchString has a position of its own: it finds "Early" at the top although the
    // search before it has reached the end. Two calls for "Key" then give 1 and 2.
    EXPECT_EQ(Find(SYS_ConfigSearchString, config, "Early"), "0");
    EXPECT_EQ(Find(SYS_ConfigSearchString, config, "Key"), "1");
    EXPECT_EQ(Find(SYS_ConfigSearchString, config, "Key"), "2");
    EXPECT_EQ(Find(SYS_ConfigSearchFirstString, config, "Key"), "1");
    // Lists both values although the search before it has just stopped behind the first.
    EXPECT_EQ(VC::ConfigTexts(config.get(), "Key"), (std::vector<std::string>{"1", "2"}));
}

TEST_F(ConfigFile, CutsAValueToTheBufferAndTellsItsLength) {
    const Config config = Open("Key: abcdef\n");
    char value[] = "????????";
    // Room for three characters and the terminator. The failed search must leave this number alone
    // too, as the next call relies on it.
    int length = 4;
    EXPECT_EQ(SYS_ConfigSearchString(config.get(), "Other", value, &length), -1);
    EXPECT_STREQ(value, "????????");
    EXPECT_EQ(SYS_ConfigSearchString(config.get(), "Key", value, &length), 0);
    // Compares eight bytes, beyond the terminator, to show that nothing is written behind the four
    // that were offered.
    EXPECT_EQ(std::string(value, 8), std::string("abc\0????", 8));
    // The length of the whole value "abcdef", not of the three characters copied, so a caller can
    // tell that it was cut.
    EXPECT_EQ(length, 6);
}

TEST_F(ConfigFile, ReadsIntegers) {
    // Reading stops at the first character that is no digit, and a text without a number counts as
    // 0, not as a failure. Numbers out of range end at the nearest limit: 4294967296 becomes
    // 2147483647.
    const struct {
        const char* text;
        std::int32_t value;
    } cases[] = {{"2 or more", 2},
                 {"  -17", -17},
                 {"none", 0},
                 {"", 0},
                 {"123456789", 123456789},
                 {"4294967296", 2147483647},
                 {"-99999999999999999999", -2147483647 - 1}};
    for (const auto& [text, expected] : cases) {
        // No case expects 99, so a value that was never written is noticed.
        std::int32_t value = 99;
        EXPECT_EQ(
            SYS_ConfigSearchInt(Open(std::string("Key: ") + text + "\n").get(), "Key", &value), 0);
        EXPECT_EQ(value, expected) << text;
    }
    std::int32_t value = 99;
    // The file of the last case is still there. A missing key fails and leaves the number as it
    // was, unlike a key without a number.
    EXPECT_EQ(SYS_ConfigSearchInt(Reopen().get(), "Other", &value), -1);
    EXPECT_EQ(value, 99);
}

TEST_F(ConfigFile, ListsTheKeysThatFitAnEntry) {
    // The longest name that is listed has 255 characters. The same name with one more "k" is left
    // out, not cut.
    const std::string longest(255, 'k');
    // Listing is less strict than searching: "A b:1" counts without a blank behind the colon. Each
    // line gives an entry, so "A b" comes twice, and its second value may hold a colon.
    const Config config =
        Open("A b:1\n#C: 2\nno colon\n" + longest + ": 3\n" + longest + "k: 4\nA b: 5:6");
    // The second round shows that the first-value call starts again at the top after the list has
    // run out.
    for (int round = 0; round < 2; ++round) {
        SYS_ConfigEntry entry{};
        std::vector<std::string> names;
        for (int found = SYS_ConfigSearchFirstValue(config.get(), &entry); found == 0;
             found = SYS_ConfigSearchNextValue(config.get(), &entry)) {
            names.push_back(entry.name);
            EXPECT_EQ(entry.type, 2);
        }
        EXPECT_EQ(names, (std::vector<std::string>{"A b", longest, "A b"}));
    }
}

TEST_F(ConfigFile, ResolvesNamesAndSectionsBelowTheRoot) {
    // A section is a directory whose values are in its file conf. "bare" has a subdirectory but no
    // such file, so it can't be opened.
    test::WriteFile(m_directory / "LOG/conf", "Where: section\n");
    test::WriteFile(m_directory / "LOG/child", "Where: file\n");
    test::WriteFile(m_directory / "LOG/.vcnew-Ab3dE6", "left by a crash");
    test::WriteFile(m_directory / "LOG/inner/conf", "Where: inner\n");
    test::WriteFile(m_directory / "bare/inner/conf", "");
    // Made out of order, so that the sorted list below can't come from the order of creation.
    for (const char* other : {"delta", "alpha", "gamma", "beta"})
        test::WriteFile(m_directory / "LOG/" + other, "");
    const test::ScopedEnv root("VC_PATH", m_directory.Path());

    const Config section(SYS_ConfigOpen("LOG"));
    EXPECT_EQ(Find(SYS_ConfigSearchString, section, "Where"), "section");
    EXPECT_EQ(Find(SYS_ConfigSearchString, Config(SYS_ConfigOpen("LOG/inner")), "Where"), "inner");
    const Config file(SYS_ConfigOpen((m_directory / "LOG/child").c_str()));
    EXPECT_EQ(Find(SYS_ConfigSearchString, file, "Where"), "file");
    EXPECT_EQ(SYS_ConfigOpen("bare"), nullptr);
    EXPECT_EQ(SYS_ConfigOpen("missing"), nullptr);
    // Repeated slashes count as one, so this would name LOG/conf, but the path is longer than the
    // 4096 bytes of PATH_MAX on Linux.
    EXPECT_EQ(SYS_ConfigOpen(("LOG" + std::string(4096, '/') + "conf").c_str()), nullptr);

    char name[256];
    // Goes in as the room in name and comes back as the size used, with the terminator: 6 for
    // "alpha". It has to be set again before each call, or "child", which needs 6, would be cut
    // after "beta" had left 5.
    int length = sizeof name;
    for (int round = 0; round < 2; ++round) {
        std::vector<std::string> names;
        for (int found = SYS_ConfigSearchFirstChild(section.get(), name, &length); found == 0;
             found = SYS_ConfigSearchNextChild(section.get(), name, &length)) {
            names.push_back(name);
            EXPECT_EQ(length, static_cast<int>(std::string(name).size()) + 1);
            length = sizeof name;
        }
        // Files and directories both count as children, in sorted order, but neither conf itself
        // nor the leftover .vcnew file does.
        EXPECT_EQ(names,
                  (std::vector<std::string>{"alpha", "beta", "child", "delta", "gamma", "inner"}));
    }
    EXPECT_EQ(VC::ConfigChildren(section.get()).size(), 6U);
    length = 3;
    // With room for 3, "alpha" is cut to "al" and the call still succeeds. Here the length tells
    // the size of the cut name, while a value search tells the full length.
    EXPECT_EQ(SYS_ConfigSearchFirstChild(section.get(), name, &length), 0);
    EXPECT_EQ(std::string(name).size(), 2u);
    EXPECT_EQ(length, 3);
    EXPECT_EQ(SYS_ConfigSearchFirstChild(file.get(), name, &length), -1);
}

TEST_F(ConfigFile, SystemPathsHaveARootOfTheirOwn) {
    // VC_PATH must have no effect on system paths; only VC_SYSTEM_PATH moves their root.
    const test::ScopedEnv root("VC_PATH", "/elsewhere");
    EXPECT_EQ(VC::SystemConfigPath("sem.cnf"), "/etc/VellumClient/sem.cnf");
    const test::ScopedEnv systemRoot("VC_SYSTEM_PATH", "/trial");
    EXPECT_EQ(VC::SystemConfigPath("p11mux/conf"), "/trial/p11mux/conf");
}

TEST_F(ConfigFile, UpdateReplacesEveryLineOfTheKeyAndNothingElse) {
    // "Key:1" is replaced although a search wouldn't find it without the blank, while "#Key",
    // "Key2" and "Key :" are other keys. A replaced line ends in a plain line break; the untouched
    // "Key2" line keeps its carriage return.
    const Config config = Open("#Key: 1\nKey: 1\r\nKey2: 1\r\n\nKey:1\nother\nKey : 1\nLast: 1");
    EXPECT_EQ(SYS_ConfigUpdateString(config.get(), "Key", "a: b", 0), 0);
    EXPECT_EQ(test::ReadFile(m_path),
              "#Key: 1\nKey: a: b\nKey2: 1\r\n\nKey: a: b\nother\nKey : 1\nLast: 1");
    // The handle that made the update reads the new content without being opened again.
    EXPECT_EQ(Find(SYS_ConfigSearchNextString, config, "Key"), "a: b");
    // The last line had no line break; replacing it adds one.
    EXPECT_EQ(SYS_ConfigUpdateInt(config.get(), "Last", -2147483647 - 1), 0);
    EXPECT_EQ(test::ReadFile(m_path),
              "#Key: 1\nKey: a: b\nKey2: 1\r\n\nKey: a: b\nother\nKey : 1\nLast: -2147483648\n");
}

TEST_F(ConfigFile, UpdateKeepsLinkModeAndOwner) {
    // Root can give the file to foreign ids, which shows that an update keeps them. Anybody else
    // may only name his own.
    const bool isRoot = geteuid() == 0;
    const uid_t user = isRoot ? 1234 : geteuid();
    const gid_t group = isRoot ? 2345 : getegid();
    test::WriteFile(m_directory / "real/file", "Key: 1\n");
    // The target is relative to the directory of the link. chown and chmod below follow the link
    // and so change the real file.
    fs::create_symlink("real/file", m_path);
    ASSERT_EQ(chown(m_path.c_str(), user, group), 0);
    ASSERT_EQ(chmod(m_path.c_str(), 0664), 0);
    EXPECT_EQ(SYS_ConfigUpdateInt(Reopen().get(), "Key", 2), 0);
    EXPECT_TRUE(fs::is_symlink(m_path));
    EXPECT_EQ(test::ReadFile(m_directory / "real/file"), "Key: 2\n");
    struct stat status;
    ASSERT_EQ(stat(m_path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0664u);
    EXPECT_EQ(status.st_uid, user);
    EXPECT_EQ(status.st_gid, group);
}

TEST_F(ConfigFile, RefusedUpdateLeavesTheFileAlone) {
    const Config config = Open("Key: 1\n");
    struct stat before;
    ASSERT_EQ(stat(m_path.c_str(), &before), 0);
    // A line holds at most 1023 characters. "Key: " takes 5, so a value of 1018 fits and one of
    // 1019 doesn't.
    const std::string tooLong(1019, 'v');
    // A line break in a value would start a line of its own: "2\nAbsent: 3" would add a second
    // entry. A key that isn't there is refused as well.
    const struct {
        const char* key;
        const char* value;
    } cases[] = {
        {"Absent", "2"}, {"Key", "2\nAbsent: 3"}, {"Key", "2\r"}, {"Key", tooLong.c_str()}};
    for (const auto& [key, value] : cases)
        EXPECT_EQ(SYS_ConfigUpdateString(config.get(), key, value, 0), -1) << key << value;
    struct stat after;
    ASSERT_EQ(stat(m_path.c_str(), &after), 0);
    // The same inode means that the file wasn't even replaced by an equal copy.
    EXPECT_EQ(after.st_ino, before.st_ino);
    EXPECT_EQ(test::ReadFile(m_path), "Key: 1\n");

    EXPECT_EQ(SYS_ConfigUpdateString(config.get(), "Key", tooLong.c_str() + 1, 0), 0);
    EXPECT_EQ(Find(SYS_ConfigSearchString, config, "Key"), tooLong.substr(1));
}

TEST_F(ConfigFile, FullDiskLeavesTheOldFileAndNoOther) {
    const std::string content = "Key: 1\n" + std::string(10000, '\n');
    const Config config = Open(content);
    // A write beyond the limit raises SIGXFSZ, which would end the test program. When it is
    // ignored, the write fails with an error, as on a full disk.
    signal(SIGXFSZ, SIG_IGN);
    rlimit before;
    ASSERT_EQ(getrlimit(RLIMIT_FSIZE, &before), 0);
    // Only the soft limit falls, to 5000 of the 10007 bytes needed, so it can be raised again
    // below.
    const rlimit small{5000, before.rlim_max};
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &small), 0);
    EXPECT_EQ(SYS_ConfigUpdateInt(config.get(), "Key", 2), -1);
    ASSERT_EQ(setrlimit(RLIMIT_FSIZE, &before), 0);
    EXPECT_EQ(test::ReadFile(m_path), content);
    // The settings file is the only entry, so no half-written new file is left behind.
    EXPECT_EQ(std::distance(fs::directory_iterator(m_directory.Path()), {}), 1);
    EXPECT_EQ(Find(SYS_ConfigSearchString, config, "Key"), "1");
}

TEST_F(ConfigFile, OpensForWriteOnlyWithTheOwnersPermission) {
    Open("Key: 1\n");
    // The owner may only read, while group and others may write. Root is refused as well, though
    // the kernel would let it open the file.
    ASSERT_EQ(chmod(m_path.c_str(), 0466), 0);
    EXPECT_EQ(Reopen(), nullptr);
}

TEST_F(ConfigFile, MakesTheSettingsOfAUser) {
    const test::ScopedEnv root("VC_PATH", m_directory.Path());
    // Opens the settings anew each time, without creating them, so it sees what has reached the
    // disk.
    const auto finger = [] {
        const Config config(SYS_ConfigOpenUserSettings("Settings/"));
        return config ? Find(SYS_ConfigSearchString, config, "Finger") : "no settings";
    };
    EXPECT_EQ(finger(), "no settings");
    // The first round creates the file and adds the key; the second finds both and replaces the
    // value.
    for (const int value : {3, 7}) {
        const Config config(SYS_ConfigOpenCreateUserSettings("Settings/"));
        EXPECT_EQ(SYS_ConfigUpdateInt(config.get(), "Finger", value), 0);
        // Read back, this line would have the key "No", so a key with a colon isn't added.
        EXPECT_EQ(SYS_ConfigUpdateInt(config.get(), "No: key", value), -1);
        EXPECT_EQ(finger(), std::to_string(value));
    }
    EXPECT_EQ(test::ReadFile(m_directory / "Settings/" + std::to_string(geteuid())), "Finger: 7\n");

    // Here conf exists and this user may write it, so the update goes there and not into a file
    // named after the user. The missing line break is added before the new line.
    test::WriteFile(m_directory / "Shared/conf", "Finger: 1");
    const Config shared(SYS_ConfigOpenCreateUserSettings("Shared"));
    EXPECT_EQ(SYS_ConfigUpdateInt(shared.get(), "Other", 2), 0);
    EXPECT_EQ(test::ReadFile(m_directory / "Shared/conf"), "Finger: 1\nOther: 2\n");
}

// What an access list beside the mode looks like on a file: the owner and this user may read and
// write, everybody else may not.
std::string AccessListFor(uid_t user) {
    const struct {
        std::uint16_t tag, permissions;
        std::uint32_t id;
    } entries[] = {{0x01, 6, ~0U}, {0x02, 6, user}, {0x04, 0, ~0U}, {0x10, 6, ~0U}, {0x20, 0, ~0U}};
    // The four bytes contain zeros, hence the explicit length. Five entries of 8 bytes make 44 in
    // all, which fits the 100 bytes that Rights reads.
    return std::string("\2\0\0\0", 4)
        .append(reinterpret_cast<const char*>(entries), sizeof entries);
}

// The file of a case, which another user may write, in a directory of a given mode.
class SharedConfigFile : public ConfigFile {
protected:
    static constexpr uid_t kUser = 1234; // whose group has the same number
    static constexpr char kAccessList[] = "system.posix_acl_access";

    void SetUp() override {
        SKIP_WITHOUT_ROOT();
        // Other users have to pass through this directory to reach the file.
        ASSERT_EQ(chmod(m_directory.Path().c_str(), 0755), 0);
    }

    // A failed ASSERT leaves only this method; the test that called it goes on.
    void Create(const std::string& content, uid_t owner, gid_t group, mode_t mode,
                mode_t directoryMode) const {
        test::WriteFile(m_file, content);
        ASSERT_EQ(chown(m_file.c_str(), owner, group), 0);
        ASSERT_EQ(chmod(m_file.c_str(), mode), 0);
        ASSERT_EQ(chmod((m_directory / "shared").c_str(), directoryMode), 0);
    }

    // Whether an update by that user succeeds and reads back through the same handle.
    bool Update(uid_t user, const std::string& value,
                const std::function<void()>& prepare = nullptr) const {
        // A process of its own can take on the user and the limits set by prepare without changing
        // the test program. Exit codes 1, refused, and 2, read back wrongly, both give false.
        test::ChildProcess child(
            [&](const auto&) {
                if (prepare)
                    prepare();
                const Config config(SYS_ConfigOpenForWrite(m_file.c_str()));
                if (SYS_ConfigUpdateString(config.get(), "Key", value.c_str(), 0) != 0)
                    return 1;
                return Find(SYS_ConfigSearchNextString, config, "Key") == value ? 0 : 2;
            },
            user);
        return child.Join() == 0;
    }

    // Owner, group, mode and access list.
    std::string Rights() const {
        struct stat status {};
        EXPECT_EQ(stat(m_file.c_str(), &status), 0);
        char list[100];
        // Gives -1 for a file without a list, which becomes an empty text below.
        const ssize_t length = getxattr(m_file.c_str(), kAccessList, list, sizeof list);
        return std::to_string(status.st_uid) + ":" + std::to_string(status.st_gid) + " " +
               std::to_string(status.st_mode) + " " +
               test::ToHex(reinterpret_cast<unsigned char*>(list),
                           static_cast<std::size_t>(std::max<ssize_t>(length, 0)));
    }

    std::string m_file = m_directory / "shared/settings";
};

TEST_F(SharedConfigFile, WhoeverMayWriteItUpdatesItAndChangesNobodysRights) {
    // A new file made by the user would belong to him, so files of other owners or groups show
    // whether an update keeps their rights. In a directory of mode 0755 he can't make one at all.
    // In the last case he could replace the file but may not write it, and so must be refused.
    const struct {
        uid_t owner;
        gid_t group;
        mode_t mode, directoryMode;
        bool isUpdated;
    } cases[] = {
        {kUser, 4321, 0640, 0777, true}, // installed by root for the user
        {0, kUser, 0660, 0777, true},    // of root, for the user's group
        {4321, kUser, 0660, 0777, true},
        {kUser, kUser, 0600, 0755, true}, // the directory is root's
        {0, 0, 0644, 0777, false},
    };
    for (const auto& [owner, group, mode, directoryMode, isUpdated] : cases) {
        SCOPED_TRACE(testing::Message() << owner << ":" << group << " " << std::oct << mode);
        Create("Key: 12345\nOther: 1\nLast: 2", owner, group, mode, directoryMode);
        const std::string rights = Rights();
        // One value is shorter than "12345" and one longer, so the lines behind it have to move
        // both ways without leaving old bytes at the end.
        for (const std::string value : {"12", "1234567890"}) {
            EXPECT_EQ(Update(kUser, value), isUpdated);
            EXPECT_EQ(test::ReadFile(m_file),
                      "Key: " + (isUpdated ? value : "12345") + "\nOther: 1\nLast: 2");
        }
        EXPECT_EQ(Rights(), rights);
        EXPECT_EQ(std::distance(fs::directory_iterator(m_directory / "shared"), {}), 1);
    }
}

TEST_F(SharedConfigFile, UsersHaveSettingsOfTheirOwn) {
    const test::ScopedEnv root("VC_PATH", m_directory.Path());
    // With mode 01777 everybody may add files to the directory, but a user can't remove or rename
    // those of others. The shared file is readable for all and writable only for root.
    Create("Key: shared\n", 0, 0, 0644, 01777);
    fs::rename(m_file, m_directory / "shared/conf");
    // What another user has put in the place of his file doesn't count.
    test::WriteFile(m_directory / "shared/4321", "Key: 0\n");
    // Gives 1 for an update that reads back as 5, 0 for a refused one that still reads the shared
    // value, and 2 for anything else.
    const auto update = [](uid_t user) {
        test::ChildProcess child(
            [](const auto&) {
                const Config config(SYS_ConfigOpenCreateUserSettings("shared"));
                const bool isUpdated = SYS_ConfigUpdateInt(config.get(), "Key", 5) == 0;
                const Config found(SYS_ConfigOpenUserSettings("shared"));
                return Find(SYS_ConfigSearchString, found, "Key") == (isUpdated ? "5" : "shared")
                           ? isUpdated
                           : 2;
            },
            user);
        return child.Join();
    };
    EXPECT_EQ(update(kUser), 1);
    // The file named 4321 was written by root, so this user gets neither settings of his own nor
    // the 0 in that file.
    EXPECT_EQ(update(4321), 0);
    EXPECT_EQ(test::ReadFile(m_directory / "shared/conf"), "Key: shared\n");

    // Nobody reads from another user's pipe, which would last for ever.
    fs::remove(m_directory / "shared/conf");
    const std::string pipe = m_directory / "shared/conf";
    ASSERT_EQ(mkfifo(pipe.c_str(), 0666), 0);
    ASSERT_EQ(chown(pipe.c_str(), kUser, kUser), 0);
    EXPECT_EQ(Config(SYS_ConfigOpenUserSettings("shared")), nullptr);
    EXPECT_NE(Config(SYS_ConfigOpenCreateUserSettings("shared")), nullptr);
}

TEST_F(SharedConfigFile, KeepsItsAccessList) {
    Create("Key: 1\n", 0, 0, 0600, 0777);
    const std::string list = AccessListFor(kUser);
    if (setxattr(m_file.c_str(), kAccessList, list.data(), list.size(), 0) != 0)
        GTEST_SKIP() << "the file system has no access lists";
    // Taken after the list is set, because its mask also changes the group bits of the mode.
    const std::string rights = Rights();
    // The user may write only through the list, while root owns the file. Neither way may lose the
    // list.
    for (const uid_t user : {kUser, uid_t{0}}) {
        EXPECT_TRUE(Update(user, "by " + std::to_string(user)));
        EXPECT_EQ(Rights(), rights);
    }
}

TEST_F(SharedConfigFile, FullDiskLeavesTheOldContent) {
    // 4998 bytes, just below the limit of 5000. The new value has 14 characters in place of 1,
    // which makes 5011.
    const std::string content = "Key: 1\n" + std::string(4990, '#') + "\n";
    Create(content, 0, kUser, 0660, 0755);
    // The user can't make a new file in this directory, so the old one has to be written in place
    // and must still survive the failure.
    EXPECT_FALSE(Update(kUser, "a longer value", [] {
        signal(SIGXFSZ, SIG_IGN);
        const rlimit small{5000, 5000};
        setrlimit(RLIMIT_FSIZE, &small);
    }));
    EXPECT_EQ(test::ReadFile(m_file), content);
}

TEST(ConfigHandle, NullIsRefused) {
    char buffer[8];
    int length = sizeof buffer;
    std::int32_t number;
    SYS_ConfigEntry entry;
    // A failed open gives null, so a caller that passes it on unchecked must get -1 and not a
    // crash.
    for (const Search search :
         {SYS_ConfigSearchString, SYS_ConfigSearchFirstString, SYS_ConfigSearchNextString})
        EXPECT_EQ(search(nullptr, "Key", buffer, &length), -1);
    EXPECT_EQ(SYS_ConfigSearchInt(nullptr, "Key", &number), -1);
    EXPECT_EQ(SYS_ConfigSearchFirstValue(nullptr, &entry), -1);
    EXPECT_EQ(SYS_ConfigSearchFirstChild(nullptr, buffer, &length), -1);
    EXPECT_EQ(SYS_ConfigUpdateInt(nullptr, "Key", 1), -1);
    EXPECT_EQ(SYS_ConfigClose(nullptr), -1);
}

} // namespace
