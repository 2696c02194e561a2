/*
 * Runs small shell scripts through ChildProgram and checks from outside what became of them: by
 * waitpid, by files the scripts leave and by what they write into pipes. The tests also collect
 * children themselves, ignore signals or close a descriptor first, because the class has to work
 * inside processes that do so.
 */
#include "DialogBridge/Process/ChildProgram.h"

#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>
#include <thread>

using namespace std::chrono_literals;
using VC::ChildProgram;

namespace {

void RunScript(ChildProgram& child, const std::string& script) {
    ASSERT_EQ(child.Start("sh", {"any name", "-c", script}), 0);
}

} // namespace

TEST(ChildProgram, LeavesTheOtherChildrenOfTheProcessAlone) {
    const pid_t own = fork();
    // Leaves at once, so that the copy of the test process runs no further tests and flushes no
    // copied buffers.
    if (own == 0)
        _exit(42);
    ChildProgram child;
    RunScript(child, "exit 1");
    EXPECT_TRUE(child.WaitForEnd(5s));
    int status = 0;
    // The status must still be there: a wait for any child inside ChildProgram could have taken
    // the 42.
    EXPECT_EQ(waitpid(own, &status, 0), own);
    EXPECT_EQ(WEXITSTATUS(status), 42);
    EXPECT_EQ(waitpid(-1, &status, WNOHANG), -1); // nothing stays behind
}

TEST(ChildProgram, SignalsNobodyWhenSomebodyElseHasCollectedTheChild) {
    ChildProgram child;
    RunScript(child, "exit 0");
    const pid_t pid = child.Pid();
    EXPECT_EQ(waitpid(pid, nullptr, 0), pid);
    EXPECT_FALSE(child.TryToReach(0s, [] { return true; })); // whoever has its number now
    EXPECT_FALSE(child.IsRunning());
    child.Signal(SIGKILL);
    child.Stop();
    EXPECT_EQ(child.Pid(), 0);
}

TEST(ChildProgram, StopsWhateverSignalsTheProcessAndTheProgramIgnore) {
    std::signal(SIGTERM, SIG_IGN);
    // With SIGCHLD ignored the system collects ended children itself and waitpid finds no status,
    // so the end has to be noticed without one.
    std::signal(SIGCHLD, SIG_IGN);
    ChildProgram child;
    const test::TempDir directory;
    const auto has = [&](const char* file) { return std::filesystem::exists(directory / file); };
    // A shell can't trap what is ignored when it starts.
    RunScript(child, "cd " + directory.Path() +
                         "; trap '> told; exit' TERM; > started; while :; do sleep 0.01; done");
    EXPECT_TRUE(test::Becomes([&] { return has("started"); }));
    EXPECT_FALSE(child.WaitForEnd(50ms));
    child.Stop();
    // The file proves that the script got SIGTERM and had time to run its trap before Stop went
    // further.
    EXPECT_TRUE(has("told"));
    EXPECT_FALSE(child.IsRunning());

    RunScript(child, "trap '' TERM; while :; do sleep 1; done");
    // Time for the shell to set its trap. Before that a plain SIGTERM would end it, and the test
    // wouldn't show that Stop gets past a program ignoring it.
    std::this_thread::sleep_for(100ms);
    child.Stop();
    EXPECT_FALSE(child.IsRunning());
}

TEST(ChildProgram, PassesOnlyTheDescriptorsItIsGiven) {
    int in[2];
    int out[2];
    ASSERT_EQ(pipe(in), 0); // open in the program, if nothing closes them there
    ASSERT_EQ(pipe(out), 0);
    ChildProgram child;
    ASSERT_EQ(child.Start("/bin/sh",
                          {"sh", "-c", "read word; echo $word; ls /proc/self/fd | wc -l"}, in[0],
                          out[1]),
              0);
    ASSERT_EQ(write(in[1], "word\n", 5), 5);
    EXPECT_TRUE(child.WaitForEnd(5s));
    close(out[1]);
    char text[100] = {};
    EXPECT_GT(read(out[0], text, sizeof text - 1), 0);
    // The other three are 0, 1 and 2; a pipe end left open would raise the number. The program has
    // ended, so one read gets both lines.
    EXPECT_STREQ(text, "word\n4\n"); // the directory itself is one
    EXPECT_NE(child.Start("no such program", {"name"}), 0);
    EXPECT_EQ(child.Pid(), 0);
}

TEST(ChildProgram, HasStandardDescriptorsWhenTheProcessHasNone) {
    int out[2];
    ASSERT_EQ(pipe(out), 0);
    const int error = dup(STDERR_FILENO);
    close(STDERR_FILENO);
    ChildProgram child;
    const int result = child.Start("sh", {"sh", "-c", "readlink /proc/$$/fd/2"}, -1, out[1]);
    // Before any assertion, since a failing ASSERT leaves the test and would leave the process
    // without its error output.
    dup2(error, STDERR_FILENO);
    close(error);
    close(out[1]);
    ASSERT_EQ(result, 0);
    char text[100] = {};
    EXPECT_GT(read(out[0], text, sizeof text - 1), 0);
    EXPECT_STREQ(text, "/dev/null\n");
}
