/*
 * Opens the prompter's windows as a host program would and checks what comes back when keys are
 * pressed, time runs out, or the call is cancelled. A call that waits for the user runs in another
 * thread or process, while the test finds its window by the title, presses keys and then compares
 * the result and the texts in Buffers. Around each test the fixture keeps a child and signal
 * handlers of its own, which the dialogs must leave as they are. Tests that look for the dialog's
 * process take the set of children before the call, since only the difference shows which one is
 * new.
 */
#include "DialogBridge/Dialogs/ResourceTexts.h"
#include "DialogBridge/Unused/CMsgBox.h"
#include "Host.h"

#include <linux/sched.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <csignal>
#include <filesystem>
#include <fstream>
#include <memory>
#include <set>
#include <thread>
#include <vector>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using PINPrompter::CMsgBox;

namespace {

// Asks for one text, so the other two outputs are null. The result is 0 when the user confirms and
// 2 after a cancel.
int AskForPin(Buffers& out, const wchar_t* title = kWideTitle) {
    return PopUpSecureUserEntryForUnix(8133, title, L"Enter the PIN code:", L"OK", L"Cancel",
                                       out.texts[0], nullptr, nullptr, false);
}

// Here 1 is the result of a confirmed entry, not 0 as in AskForPin, and 2 that of a closed or
// timed-out pad. The last text has control bytes, a "%s" and a line break in it, and the pad must
// work all the same.
int AskOnPad(Buffers& out) {
    return SoftPinEntryForUnix(kWideTitle, L"Please enter the PIN", L"Enter PIN", L"Close",
                               out.texts[0], 4, 8, "\xFF\x01%s;\x80\n 7-");
}

int ShowBox(int style) {
    return CMsgBox().Show(kWideTitle, L"text", nullptr, false, 0, nullptr, style, 0);
}

// Does nothing, but its address lets TearDown see whether the handler is still in place.
void OnSignal(int /*signal*/) {}

// Linux lists a child under the thread that started it, so the lists of all threads are needed to
// find a program started by a call in another thread.
std::set<pid_t> Children() {
    std::set<pid_t> children;
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        std::ifstream list(thread.path() / "children");
        for (pid_t child = 0; list >> child;)
            children.insert(child);
    }
    return children;
}

// The one that a call in another thread has started since.
pid_t WaitForProgram(const std::set<pid_t>& others) {
    // Looks again without a pause, so that a test can act at the very start of the program. It
    // doesn't give up if none comes.
    for (;;) {
        for (const pid_t child : Children()) {
            if (others.count(child) == 0)
                return child;
        }
    }
}

// A child with this number that sleeps, or -1 if the system doesn't let us choose.
pid_t StartChildWithNumber(pid_t number) {
    clone_args arguments = {};
    // With SIGCHLD as its exit signal the child can be waited for like one of fork. The call fails
    // if the number is still taken or the process lacks the right to choose it.
    arguments.exit_signal = SIGCHLD;
    arguments.set_tid = reinterpret_cast<std::uintptr_t>(&number);
    arguments.set_tid_size = 1;
    const long child = syscall(SYS_clone3, &arguments, sizeof arguments);
    if (child == 0) {
        // The child must not return, or it would run the rest of the test a second time. It lasts
        // until it is killed.
        for (;;)
            pause();
    }
    return static_cast<pid_t>(child);
}

class Dialogs : public Host {
protected:
    // The host's own child ends, and its signals arrive, as if there had been no dialogs.
    void SetUp() override {
        for (const int signal : {SIGCHLD, SIGPIPE})
            std::signal(signal, OnSignal);
        // This child ends at once but stays to be collected until TearDown. A dialog that waited
        // for just any child would take its status, and the waitpid there would fail. _exit keeps
        // the copy from running the exit handlers of the test program.
        m_child = fork();
        if (m_child == 0)
            _exit(42);
    }
    void TearDown() override {
        int status = 0;
        EXPECT_EQ(waitpid(m_child, &status, 0), m_child);
        EXPECT_EQ(WEXITSTATUS(status), 42);
        // std::signal returns the handler it replaces, so one call both checks ours and restores
        // the default.
        for (const int signal : {SIGCHLD, SIGPIPE})
            EXPECT_EQ(std::signal(signal, SIG_DFL), OnSignal);
    }

private:
    pid_t m_child = -1;
};

} // namespace

TEST_F(Dialogs, BringWhatTheUserEnters) {
    const auto mrz = [](Buffers& out) {
        return PopUpSecureUserEntryForUnix(8132, kWideTitle, L"Enter the data:", L"OK", L"Cancel",
                                           out.texts[0], out.texts[1], out.texts[2], false);
    };
    // Secrets that aren't listed are empty strings, so the loop also expects nothing in the other
    // texts, as for the closed pad, whose four digits must not come back. In the MRZ, "i" is
    // returned as "I", and after "p" a single Tab leads to the second text and the third stays
    // empty.
    const struct {
        const char* name;
        int (*ask)(Buffers& out);
        const char* keys;
        int result;
        std::array<std::string, 3> secrets;
    } cases[] = {
        {"pad", AskOnPad, "1 2 3 4 Return", 1, {"1234"}},
        {"pad closed", AskOnPad, "1 2 3 4 Escape", 2, {}},
        {"PIN", [](Buffers& out) { return AskForPin(out); }, "1 minus a Return", 0, {"1-a"}},
        {"MRZ", mrz, "i Tab less Tab 7 Return", 0, {"I", "<", "7"}},
        {"MRZ of two lines", mrz, "p Tab 8 Return", 0, {"P", "8", ""}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        Buffers out;
        EXPECT_EQ(Answer([&] { return c.ask(out); }, c.keys), c.result);
        for (std::size_t i = 0; i < c.secrets.size(); ++i)
            EXPECT_EQ(out.texts[i], c.secrets[i]);
    }
}

TEST_F(Dialogs, EndWithoutADigitInTime) {
    test::WriteFile(m_settings / "p11mux/conf", "Timeout1: 1\n");
    Buffers out;
    // No key is pressed, so the call can run in this thread and has to end by itself.
    EXPECT_EQ(AskOnPad(out), 2);
    EXPECT_STREQ(out.texts[0], "");
}

TEST_F(Dialogs, TellWhichButtonWasPressed) {
    const struct {
        int style;
        const char* keys;
        int result;
    } cases[] = {{1, "Return", 0}, {2, "Return", 3}, {2, "Escape", 2},
                 {4, "Return", 0}, {4, "Escape", 2}, {3, "Return", 0}};
    for (const auto& c : cases) {
        SCOPED_TRACE(std::to_string(c.style) + c.keys);
        EXPECT_EQ(Answer([&] { return ShowBox(c.style); }, c.keys), c.result);
        // The boxes share a title, so the next round could otherwise find the window of this one.
        m_desktop.WaitForNoWindow(kTitle);
    }
}

TEST_F(Dialogs, SpeakTheLanguageOfTheUser) {
    // Must be set before InitLocalization, which loads the texts for this process.
    const test::ScopedEnv german("LANGUAGE", "de");
    InitLocalization(nullptr, "GUICore");
    const auto text = [](int id) {
        // Filled with zeros, so the text ends where the translation does. The string keeps its
        // full length, hence the c_str() in the comparisons.
        std::wstring buffer(261, L'\0');
        TranslateResourceText(nullptr, id, buffer.data());
        return buffer;
    };
    EXPECT_STREQ(text(7020).c_str(), L"Abbrechen");
    const auto ask = [&] { return ShowMessageBox(text(8057).c_str(), text(8052).c_str(), 2, 0); };
    EXPECT_EQ(Answer(ask, "Escape", "Benutzerauthentisierung"), 2);
}

// As when the card is removed while a reader with keys asks for the PIN.
TEST_F(Dialogs, CloseSoonWhenAnotherThreadSaysSo) {
    CMsgBox box;
    // With these arguments Show returns at once and leaves the box open, so this thread can go on
    // to look for it.
    EXPECT_EQ(box.Show(kWideTitle, L"text", nullptr, false, 0, "token", 0, 0xFF8800), 0);
    m_desktop.WaitForWindow(kTitle);
    const auto start = Clock::now();
    std::thread(CancelDialogUnix).join();
    m_desktop.WaitForNoWindow(kTitle);
    EXPECT_LT(Clock::now() - start, test::kSoon);

    // At any moment of the start, too.
    const std::set<pid_t> others = Children();
    // Nine rounds, from 0 to 360 ms after the program has appeared. The result must be 2 even if
    // the cancel comes before there is a window.
    for (auto wait = 0ms; wait < 400ms; wait += 45ms) {
        Buffers out;
        std::future<int> answer = std::async(std::launch::async, [&] { return AskForPin(out); });
        WaitForProgram(others);
        std::this_thread::sleep_for(wait);
        CancelDialogUnix();
        EXPECT_EQ(answer.get(), 2);
    }
    m_desktop.WaitForNoWindow(kTitle);
}

TEST_F(Dialogs, LeaveOthersAloneThatGetTheNumberOfTheirProgram) {
    const std::set<pid_t> others = Children();
    Buffers out;
    std::future<int> answer = std::async(std::launch::async, [&] { return AskForPin(out); });
    const pid_t program = WaitForProgram(others);
    m_desktop.WaitForWindow(kTitle);
    m_desktop.Press("1 Return");
    EXPECT_EQ(answer.get(), 0);

    const pid_t child = StartChildWithNumber(program);
    if (child == -1)
        GTEST_SKIP() << "can't choose the number of a process";
    CancelDialogUnix();
    std::this_thread::sleep_for(50ms);
    // 0 means that the child still runs. Had the cancel gone to the remembered number, the child
    // would have ended by now.
    EXPECT_EQ(waitpid(child, nullptr, WNOHANG), 0);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
}

TEST_F(Dialogs, OfSeveralProgramsAndUsersGetTheirOwnPins) {
    const struct {
        std::string title;
        std::string pin;
        uid_t user;
    } hosts[] = {{"first", "1111", 0}, {"second", "2222", 0}, {"third", "3333", 12345}};
    // The others are forked while this process has a dialog itself.
    Buffers own;
    std::future<int> answer = std::async(std::launch::async, [&] { return AskForPin(own); });
    m_desktop.WaitForWindow(kTitle);
    std::vector<std::unique_ptr<test::ChildProcess>> processes;
    for (const auto& host : hosts) {
        // Only root can become another user. The host left out is the last one, so the indices of
        // processes and hosts still agree.
        if (host.user != 0 && geteuid() != 0)
            continue;
        processes.push_back(std::make_unique<test::ChildProcess>(
            [&host](const test::ChildProcess::Parent&) {
                Buffers out;
                const std::wstring title(host.title.begin(), host.title.end());
                return AskForPin(out, title.c_str()) == 0 && out.texts[0] == host.pin ? 0 : 1;
            },
            host.user));
    }
    for (std::size_t i = 0; i < processes.size(); ++i)
        m_desktop.Focus(hosts[i].title); // all are there at once
    for (std::size_t i = 0; i < processes.size(); ++i) {
        m_desktop.Focus(hosts[i].title);
        m_desktop.Type(hosts[i].pin);
        m_desktop.Press("Return");
        EXPECT_EQ(processes[i]->Join(), 0) << hosts[i].title;
    }
    // Our own dialog was opened first and is answered last, so it must have outlived those of the
    // others.
    m_desktop.Focus(kTitle);
    m_desktop.Press("4 Return");
    EXPECT_EQ(answer.get(), 0);
    EXPECT_STREQ(own.texts[0], "4");
}

TEST_F(Dialogs, GoWithAProgramThatIsKilled) {
    test::ChildProcess host([](const test::ChildProcess::Parent&) {
        Buffers out;
        return AskForPin(out);
    });
    m_desktop.WaitForWindow(kTitle);
    host.Kill();
    const auto start = Clock::now();
    m_desktop.WaitForNoWindow(kTitle);
    EXPECT_LT(Clock::now() - start, test::kSoon);
}

// As services and sandboxes are started.
TEST_F(Dialogs, ServeProgramsThatCloseAndIgnoreWhatOthersKeep) {
    test::ChildProcess host([](const test::ChildProcess::Parent&) {
        for (const int fd : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
            close(fd);
        // With SIGCHLD ignored the system collects children itself and waitpid finds no status, so
        // the PIN must arrive without it. The closed descriptors mean that new files and pipes may
        // get the numbers 0 to 2.
        std::signal(SIGCHLD, SIG_IGN);
        Buffers out;
        return AskForPin(out) == 0 && out.texts[0] == std::string("1234") ? 0 : 1;
    });
    m_desktop.WaitForWindow(kTitle);
    m_desktop.Press("1 2 3 4 Return");
    EXPECT_EQ(host.Join(), 0);
}
