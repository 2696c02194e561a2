/*
 * Tests the entry of secrets through the scripted prompter: what is shown, how the replies are
 * taken apart and what reaches the caller's buffers. In an entry the program gets four texts,
 * accepts a connection, says "server_ready" and then answers four-letter requests, first with
 * "dat-" and a number, then with the secrets, until it is told "finished". The tests set their
 * script before they ask, as it decides where an entry goes wrong.
 */
#include "DialogBridge/Dialogs/PinDialog.h"

#include "DialogBridge/Dialogs/DialogFunctions.h"
#include "ScriptedPrompter.h"

#include <sys/socket.h>
#include <sys/un.h>

#include <cstring>

using VC::DialogResult;

namespace {

constexpr char kEntryUntilRequest[] = "texts 4\naccept\nword server_ready\n";
constexpr char kUntouched[] = "untouched";

std::string Repeat(const std::string& text, int count) {
    std::string all;
    while (count-- > 0)
        all += text;
    return all;
}

struct Outputs {
    // Room for 73 characters and the zero, which the longest secret below fills completely.
    char texts[3][74];
    Outputs() {
        for (char* text : {texts[0], texts[1], texts[2]})
            std::strcpy(text, kUntouched);
    }
};

int PopUp(int id, Outputs& out, bool keyboard = false) {
    return PopUpSecureUserEntryForUnix(id, L"title", L"", nullptr, L"Cancel", out.texts[0],
                                       out.texts[1], out.texts[2], keyboard);
}

} // namespace

TEST(PinDialog, BringsWhatWasEntered) {
    const std::string longest = std::string(72, '-') + "9";
    // The secret lies between the hyphen after the code and the last one, so "ppin-dat-1--" gives
    // "dat-1-". For an MRZ the number after "dat-" decides about the third line: with 1 or 2 the
    // requests end at "mrz2", with 3 "mrz3" is asked for too.
    const struct {
        int id;
        bool keyboard;
        std::string arguments;
        std::vector<std::string> requests;
        std::vector<std::string> replies;
        std::vector<std::string> secrets;
    } cases[] = {
        {8109, false, "CSD_0", {"pcsd", "pcsd"}, {"dat-1", "pcsd-1-"}, {"1"}},
        {8110, true, "PACE_CAN_1", {"pcan", "pcan"}, {"dat-1", "pcan-0123456789-"}, {"0123456789"}},
        {8133, false, "PACE_PIN1_0", {"ppin", "ppin"}, {"dat-1", "ppin-dat-1--"}, {"dat-1-"}},
        {8137,
         true,
         "PACE_PIN2_1",
         {"ppin", "ppin"},
         {"dat-1", "ppin-" + longest + "-"},
         {longest}},
        {8149, false, "TRANSPORT_PIN_0", {"ptrp", "ptrp"}, {"dat-1", "ptrp--"}, {""}},
        {8132,
         false,
         "PACE_MRZ_0",
         {"mrzx", "mrz1", "mrz2"},
         {"dat-1", "mrz1-A<-", "-"},
         {"A<", "", ""}},
        {8132,
         false,
         "PACE_MRZ_0",
         {"mrzx", "mrz1", "mrz2"},
         {"dat-2", "mrz1-A-", "mrz2-B-"},
         {"A", "B", ""}},
        {8132,
         false,
         "PACE_MRZ_0",
         {"mrzx", "mrz1", "mrz2", "mrz3"},
         {"dat-3", "mrz1-A-", "mrz2-B-", "mrz3-C-"},
         {"A", "B", "C"}},
    };
    test::ScriptedPrompter prompter;
    for (const auto& c : cases) {
        SCOPED_TRACE(c.arguments + " " + c.replies[0]);
        std::string script = kEntryUntilRequest;
        std::string record =
            c.arguments + "\ntext title\ntext \ntext \ntext Cancel\nclient_ready\n";
        for (std::size_t i = 0; i < c.replies.size(); ++i) {
            script += "request\nsecret " + c.replies[i] + "\n";
            record += c.requests[i] + "\n";
        }
        prompter.Play(script + "finish\n");
        Outputs out;
        EXPECT_EQ(PopUp(c.id, out, c.keyboard), 0);
        // An entry of one secret leaves the other two buffers as they were, while one for an MRZ
        // empties those it doesn't fill.
        for (std::size_t i = 0; i < 3; ++i)
            EXPECT_EQ(out.texts[i], i < c.secrets.size() ? c.secrets[i] : kUntouched);
        EXPECT_EQ(prompter.Record(), record + "finished\n");
        EXPECT_TRUE(test::HasNoChildren());
    }
}

TEST(PinDialog, AnswersCancelledAndWritesNothingWithoutAProperReply) {
    // The first exchange goes well, so what follows it fails in the second.
    const std::string first = "request\nsecret dat-1\nrequest\n";
    // After a plain cancel come programs that leave early, then full replies with wrong contents:
    // unreadable, a number outside 1 to 3, another code than "ppin", or no closing hyphen. The
    // last two send 79 of 80 bytes, once ending and once staying, and neither may keep the caller
    // waiting.
    const std::string cases[] = {
        "texts 4\naccept\nword canceled_user\nfinish\n",
        "",
        "texts 3\n",
        "texts 4\n",
        "texts 4\naccept\n",
        "texts 4\naccept\ngarbage 50\n",
        "texts 4\naccept\ngarbage 100\nfinish\n",
        kEntryUntilRequest + std::string("request\ngarbage 80\nfinish\n"),
        kEntryUntilRequest + std::string("request\nsecret dat-0\nfinish\n"),
        kEntryUntilRequest + std::string("request\nsecret dat-4\nfinish\n"),
        kEntryUntilRequest + std::string("request\nsecret ppin-1234-\nfinish\n"),
        kEntryUntilRequest + first + "secret pcan-1234-\nfinish\n",
        kEntryUntilRequest + first + "secret ppin-1234\nfinish\n",
        kEntryUntilRequest + first + "secret ppin-\nfinish\n",
        kEntryUntilRequest + first + "garbage 79\n",
        kEntryUntilRequest + first + "garbage 79\nsleep 60000\n",
    };
    test::ScriptedPrompter prompter;
    for (const std::string& script : cases) {
        SCOPED_TRACE(script);
        prompter.Play(script);
        Outputs out;
        EXPECT_EQ(PopUp(8133, out), 2);
        EXPECT_STREQ(out.texts[0], kUntouched);
        // A script with "finish" waits for the closing word, so even a refused reply must be
        // followed by "finished". Programs that have left early record none.
        EXPECT_EQ(prompter.Record().find("finished") != std::string::npos,
                  script.find("finish") != std::string::npos);
        EXPECT_TRUE(test::HasNoChildren());
    }
}

TEST(PinDialog, GivesThePinPadItsLayoutAndTimes) {
    // A layout that is null or empty becomes a blank, while one with control bytes, "%s" or the
    // separator itself is passed on unchanged. A time that isn't set is 30.
    const struct {
        std::string settings;
        const char* layout;
        std::string arguments;
    } cases[] = {
        {"", "", "SOFT_PIN_ENTRY| |4|12|30|30"},
        {"Timeout2: 7\n", "\x01\xff%s|", "SOFT_PIN_ENTRY|\x01\xff%s||4|12|30|7"},
        {"Timeout1: 5\nTimeout2: 60\n", nullptr, "SOFT_PIN_ENTRY| |4|12|5|60"},
    };
    test::ScriptedPrompter prompter;
    for (const auto& c : cases) {
        // Written again for each case in the same process, so the times must be read anew for each
        // entry.
        test::WriteFile(prompter.Root() / "p11mux/conf", c.settings);
        prompter.Play(kEntryUntilRequest +
                      std::string("request\nsecret dat-1\nrequest\nsecret pcan-1234-\nfinish\n"));
        Outputs out;
        // Each text travels in 1024 bytes, 256 characters of four bytes including the zero, so 255
        // of the 300 arrive.
        const std::wstring longText(300, L'x');
        EXPECT_EQ(SoftPinEntryForUnix(L"title", longText.c_str(), L"PIN", L"Close", out.texts[0], 4,
                                      12, c.layout),
                  1);
        EXPECT_STREQ(out.texts[0], "1234");
        EXPECT_EQ(prompter.Record(), c.arguments + "\ntext title\ntext " + Repeat("x", 255) +
                                         "\ntext PIN\ntext Close\nclient_ready\npcan\npcan\n"
                                         "finished\n");
    }
}

TEST(PinDialog, TellsWhyNoWindowCame) {
    test::ScriptedPrompter prompter;
    prompter.Play("");
    Outputs out;
    EXPECT_EQ(PopUp(8000, out), -1);
    EXPECT_EQ(prompter.Record(), "") << "no program for an unknown entry";
    std::filesystem::remove(prompter.Program());
    // Without its program an entry or a question counts as cancelled with 2, whereas a box that
    // waits for no answer gives -1.
    EXPECT_EQ(PopUp(8133, out), 2);
    EXPECT_EQ(SoftPinEntryForUnix(L"", L"", L"", L"", out.texts[0], 4, 8, ""), 2);
    EXPECT_EQ(ShowMessageBox(L"", L"", 4, 0), 2);
    EXPECT_EQ(ShowMessageBox(L"", L"", 3, 0), -1);
    EXPECT_EQ(ShowMessageBoxWithLabel(L"", L"", "", 0), -1);
}

TEST(PinDialog, ProgramsAskOneAfterTheOther) {
    test::ScriptedPrompter prompter;
    prompter.Play("texts 4\naccept\nsleep 300\nword canceled_user\nfinish\n");
    // Takes any arguments, so that it serves both as the body of a child process and as a plain
    // call.
    const auto ask = [](const auto&...) {
        const VC::EntryTexts texts = {L"title", L"", L"", L""};
        return VC::AskForSecret(VC::Secret::Pin, texts).result == DialogResult::Cancelled ? 0 : 1;
    };
    test::ChildProcess other(ask);
    EXPECT_EQ(ask(), 0);
    EXPECT_EQ(other.Join(), 0);
    // Two whole records in a row: had the windows overlapped during the 300 milliseconds, their
    // lines would be mixed.
    EXPECT_EQ(prompter.Record(), Repeat("PACE_PIN1_0\ntext title\ntext \ntext \ntext \n"
                                        "client_ready\nfinished\n",
                                        2));
}

TEST(PinDialog, FailsWhileAnotherUserHasThePath) {
    SKIP_WITHOUT_ROOT();
    for (const int queue : {100, 0}) { // the short one is full soon
        SCOPED_TRACE(queue);
        unlink("/tmp/echo_socket");
        test::ChildProcess other(
            [queue](const test::ChildProcess::Parent& parent) {
                const int server = socket(AF_UNIX, SOCK_STREAM, 0);
                sockaddr_un address = {AF_UNIX, "/tmp/echo_socket"};
                if (bind(server, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 ||
                    listen(server, queue) != 0)
                    return 1;
                // Reported after listen(), so the path is certainly taken when the prompter
                // starts.
                parent.Report('r');
                parent.Wait();
                return 0;
            },
            65534);
        ASSERT_EQ(other.Next(), 'r');
        test::ScriptedPrompter prompter;
        prompter.Play("texts 4\nsleep 300\n"); // the program gives up first
        Outputs out;
        EXPECT_EQ(PopUp(8133, out), -1);
        // The file of a socket outlives the process that bound it and would stand in the way of
        // the next round.
        unlink("/tmp/echo_socket");
    }
}
