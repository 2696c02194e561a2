/*
 * Runs a set-uid copy of SET_UID_PROGRAM as an unprivileged user and checks what that user can
 * make it do through environment, files and sockets. SetUp installs the copy in a temporary
 * directory and tries it once; if it gains no rights there, the tests are skipped. OutputOf starts
 * it with nothing but the variables given, so each result depends on these alone.
 */
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <future>

namespace {

// A set-uid program of root, with another user as its caller.
class SetUid : public testing::Test {
protected:
    static constexpr uid_t kCaller = 65534;

    void SetUp() override {
        std::filesystem::copy(SET_UID_PROGRAM, m_program);
        chmod(m_program.c_str(), S_ISUID | 0755);
        // The caller is another user and has to get into the directory to start the program.
        chmod(m_directory.Path().c_str(), 0755);
        if (OutputOf("", "/bin/true") == "no rights\n")
            GTEST_SKIP() << "Only root can test it, where the system allows set-uid programs.";
    }

    // What it prints when the caller has only these variables.
    std::string OutputOf(const std::string& variables, const std::string& arguments) const {
        // The shell of popen splits this line, so quotes in the arguments count. env comes after
        // setpriv and clears whatever was inherited.
        const std::string command =
            (geteuid() == 0 ? "setpriv --clear-groups --reuid " + std::to_string(kCaller) : "") +
            " env -i " + variables + " " + m_program + " " + arguments;
        FILE* const output = popen(command.c_str(), "r");
        std::string text;
        // An int, because a char couldn't tell EOF from a byte of the output.
        for (int next = 0; (next = std::fgetc(output)) != EOF;)
            text += static_cast<char>(next);
        pclose(output);
        return text;
    }

    std::string MakeFile(const std::string& name, const std::string& text, uid_t owner) const {
        const std::string path = m_directory / name;
        test::WriteFile(path, text);
        EXPECT_EQ(chown(path.c_str(), owner, 0), 0);
        // Only the owner has rights, so the owner alone decides whether the caller could have read
        // the file.
        EXPECT_EQ(chmod(path.c_str(), 0700), 0);
        return path;
    }

    const test::TempDir m_directory;
    const std::string m_program = m_directory / "program";
};

} // namespace

TEST_F(SetUid, StartsProgramsThatTheCallerCantMislead) {
    const std::string own = MakeFile("own", "own key", kCaller);
    const std::string others = MakeFile("others", "another's key", kCaller + 1);
    MakeFile(".Xauthority", "usual key", kCaller);
    MakeFile("BioPrompter", "#!/bin/sh\necho started\n", 0);
    // The single quotes leave the variable to the inner shell, which sees the environment that the
    // program made. If it is unset, cat reads /dev/null and prints nothing instead of waiting.
    const std::string showKey = "/bin/sh -c 'cat $XAUTHORITY </dev/null'";
    const struct {
        std::string variables;
        std::string program;
        const char* output;
    } cases[] = {
        {"PATH=" + m_directory.Path(), "BioPrompter", ""},
        {"DISPLAY=:7 LANG=de LANGUAGE=../../../tmp/texts QT_PLUGIN_PATH=/tmp HOME=/tmp "
         "DBUS_SESSION_BUS_ADDRESS=unixexec:path=/tmp/program",
         "/usr/bin/env",
         "DBUS_SESSION_BUS_ADDRESS=disabled:\nXCURSOR_PATH=/dev/null\nXCURSOR_THEME=default\n"
         "XCURSOR_CORE=1\nXCURSOR_THEME_CORE=0\nXCURSOR_SIZE=16\nXCURSOR_DITHER=threshold\n"
         "DISPLAY=:7\nLANG=de\n"},
        {"XAUTHORITY=" + own, showKey, "own key"},
        {"HOME=" + m_directory.Path(), showKey, "usual key"},
        {"XAUTHORITY=" + others, showKey, ""},
    };
    for (const auto& [variables, program, output] : cases)
        EXPECT_EQ(OutputOf(variables, program), output) << variables;
}

TEST_F(SetUid, DoesntLetTheCallerPlayTheReader) {
    sockaddr_un address = {AF_UNIX, {}};
    const std::string path = m_directory / "service";
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    const int service = socket(AF_UNIX, SOCK_STREAM, 0);
    ASSERT_EQ(bind(service, reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(listen(service, 1), 0);
    auto visitor = std::async(std::launch::async, [&] {
        const int connection = accept(service, nullptr, nullptr);
        close(connection);
        return connection;
    });
    OutputOf("PCSCLITE_CSOCK_NAME=" + path, "");
    // Wakes the accept that still waits, which then returns -1; without this, get would block for
    // ever when nobody connects. A descriptor instead of -1 means that the program did connect.
    shutdown(service, SHUT_RDWR);
    EXPECT_EQ(visitor.get(), -1);
    close(service);
}

TEST_F(SetUid, MakesLogsThatTheCallerCantChange) {
    const std::string log = m_directory / "log";
    // The program inherits the mask. With the usual 022 a file made with 0666 would also end as
    // 0644 and the test would prove nothing.
    const mode_t mask = umask(0);
    OutputOf("", "log " + log);
    umask(mask);
    EXPECT_EQ(std::filesystem::status(log).permissions(), std::filesystem::perms(0644));
}
