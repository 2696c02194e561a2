/*
 * Tries message boxes against the scripted prompter: answers, time limits, cancelling, several
 * threads at once, and the host's own signals and children. The script set by Play() decides how
 * far the program gets; the test then compares results, the record or whether a child process is
 * left. Boxes that ask something wait for a word from the program, while one of style 3, or a
 * CMsgBox without a timer, returns with its window still open.
 */
#include "DialogBridge/Unused/CMsgBox.h"
#include "ScriptedPrompter.h"
#include "Soon.h"

#include <algorithm>
#include <csignal>
#include <future>
#include <vector>

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// Takes its two texts and stays for a minute, without ever opening the socket for an answer.
constexpr char kBoxWithoutAnswer[] = "texts 2\nsleep 60000\n";
// Goes one step further: the connection for the answer stands, but no word comes.
constexpr char kUnanswered[] = "texts 2\naccept\nsleep 60000\n";

void OnSignal(int /*signal*/) {}

std::future<int> AskInAnotherThread() {
    return std::async(std::launch::async, [] { return ShowMessageBox(L"t", L"question", 4, 0); });
}

} // namespace

TEST(MessageDialog, AnswersWhatWasPressed) {
    // An unknown word is passed over: after "something" the box still waits and takes
    // "retry_pressed", which gives 3.
    const struct {
        int style;
        std::string words;
        int result;
    } cases[] = {
        {1, "word ok_pressed\n", 0},
        {4, "word canceled_user\n", 2},
        {2, "word retry_pressed\n", 3},
        {5, "word something\nword retry_pressed\n", 3},
    };
    test::ScriptedPrompter prompter;
    for (const auto& c : cases) {
        prompter.Play("texts 2\naccept\n" + c.words + "finish\n");
        EXPECT_EQ(ShowMessageBox(L"", L"50 %s", c.style, 0), c.result);
        // The empty title arrives as a single blank, and "%s" in the text is not taken as a
        // format.
        EXPECT_EQ(prompter.Record(), "MODALMSGPLAIN|" + std::to_string(c.style) +
                                         "\ntext  \ntext 50 %s\nclient_ready\nfinished\n");
        EXPECT_TRUE(test::HasNoChildren());
    }
}

TEST(MessageDialog, ClosesABoxWithoutAnswerWhenItsTimeIsOver) {
    // A time of -1 closes the box at once, 1000 after two seconds at the earliest, and the last
    // case ends long before its 30000 because the script is over. Each may take up to ten seconds
    // more.
    const struct {
        std::string script;
        int timeout;
        Clock::duration time;
    } cases[] = {
        {kBoxWithoutAnswer, -1, 0s},
        {kBoxWithoutAnswer, 1000, 2s},
        {"texts 2\n", 30000, 0s}, // closed by the user
    };
    test::ScriptedPrompter prompter;
    PINPrompter::CMsgBox box;
    for (const auto& c : cases) {
        prompter.Play(c.script);
        box.SetTimer(c.timeout);
        const auto start = Clock::now();
        EXPECT_EQ(box.Show(L"title", L"text", L"", false, 0, nullptr, 0, 0), 0);
        EXPECT_GE(Clock::now() - start, c.time);
        EXPECT_LT(Clock::now() - start, c.time + 10s);
        EXPECT_TRUE(test::HasNoChildren());
    }
}

TEST(MessageDialog, LeavesABoxOpenUntilItIsClosedOrReplaced) {
    test::ScriptedPrompter prompter;
    prompter.Play(kBoxWithoutAnswer);
    PINPrompter::CMsgBox box;
    EXPECT_EQ(box.Show(L"title", L"text", nullptr, false, 0, "my card", 0, 0xFFAB00), 0);
    prompter.WaitForRecord("text text\n");
    EXPECT_EQ(prompter.Record(), "MODALMSGLABEL|my card|FFAB00\ntext title\ntext text\n");
    // A forked process neither closes it nor waits for it.
    test::ChildProcess forked([](const test::ChildProcess::Parent&) {
        CancelDialogUnix();
        return 7;
    });
    EXPECT_EQ(forked.Join(), 7);
    EXPECT_FALSE(test::HasNoChildren());

    // The second box takes the place of the first, so a single Close() must leave no child.
    EXPECT_EQ(ShowMessageBox(L"title", L"text", 3, 0), 0);
    EXPECT_FALSE(test::HasNoChildren());
    box.Close();
    EXPECT_TRUE(test::HasNoChildren()) << "the first box is still there";
    box.Close();
}

TEST(MessageDialog, IsCancelledFromAnotherThreadAtAnyMoment) {
    // The record tells how far the program is when it is cancelled: started, with its texts read,
    // or connected and waiting. The last one ignores SIGTERM, so a request to end isn't enough,
    // and it gets 1500 instead of 500 milliseconds.
    const struct {
        std::string script;
        std::string reached;
        Clock::duration limit;
    } cases[] = {
        {"sleep 60000\n", "MODALMSGPLAIN", 500ms},
        {"texts 2\nsleep 60000\n", "question\n", 500ms},
        {kUnanswered, "client_ready", 500ms},
        {std::string("stubborn\n") + kUnanswered, "client_ready", 1500ms},
    };
    test::ScriptedPrompter prompter;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.script);
        // A busy machine can hold up one of them, not each.
        Clock::duration shortest = test::kSoon;
        for (int i = 0; i < 5 && shortest >= c.limit; ++i) {
            prompter.Play(c.script);
            std::future<int> answer = AskInAnotherThread();
            prompter.WaitForRecord(c.reached);
            const auto start = Clock::now();
            CancelDialogUnix();
            // The program must be collected by the time CancelDialogUnix() returns, before the
            // asking thread is waited for.
            EXPECT_TRUE(test::HasNoChildren());
            EXPECT_EQ(answer.get(), 2);
            shortest = std::min(shortest, Clock::now() - start);
        }
        EXPECT_LT(shortest, c.limit);
    }
}

TEST(MessageDialog, ShowsTheQuestionsOfSeveralThreadsOneAfterTheOther) {
    test::ScriptedPrompter prompter;
    prompter.Play("texts 2\naccept\nsleep 100\nword ok_pressed\nfinish\n");
    std::vector<std::future<int>> answers;
    for (int i = 0; i < 3; ++i)
        answers.push_back(AskInAnotherThread());
    for (std::future<int>& answer : answers)
        EXPECT_EQ(answer.get(), 0);
    const std::string one = "MODALMSGPLAIN|4\ntext t\ntext question\nclient_ready\nfinished\n";
    EXPECT_EQ(prompter.Record(), one + one + one);

    // Those that wait for their turn don't appear after they were cancelled.
    prompter.Play(kUnanswered);
    // get() has left the futures empty, so assigning to them doesn't wait.
    for (std::future<int>& answer : answers)
        answer = AskInAnotherThread();
    prompter.WaitForRecord("client_ready");
    // Gives the other two threads time to queue up behind the open box.
    std::this_thread::sleep_for(100ms);
    CancelDialogUnix();
    for (std::future<int>& answer : answers)
        EXPECT_EQ(answer.get(), 2);
    EXPECT_EQ(prompter.Record(), one.substr(0, one.find("finished")));
}

TEST(MessageDialog, LeavesTheSignalsAndChildrenOfTheHostAlone) {
    for (const int signal : {SIGCHLD, SIGPIPE})
        std::signal(signal, OnSignal);
    // A child that the library doesn't know. It must stay uncollected until the waitpid() below,
    // so HasNoChildren(), which could collect it, isn't used here.
    const pid_t own = fork();
    if (own == 0)
        _exit(42);
    test::ScriptedPrompter prompter;
    // The programs leave at different points, so that the library meets closed connections and
    // ended children, the occasions for SIGPIPE and SIGCHLD.
    for (const char* script :
         {"texts 1\n", "texts 2\naccept\n", "texts 2\naccept\nword ok_pressed\n"}) {
        prompter.Play(script);
        ShowMessageBox(L"", L"", 4, 0);
    }
    for (const int signal : {SIGCHLD, SIGPIPE}) {
        struct sigaction action = {};
        sigaction(signal, nullptr, &action);
        EXPECT_EQ(action.sa_handler, OnSignal);
    }
    int status = 0;
    EXPECT_EQ(waitpid(own, &status, 0), own);
    EXPECT_EQ(WEXITSTATUS(status), 42);
}
