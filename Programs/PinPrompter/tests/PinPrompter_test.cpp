#include "Desktop.h"
#include "Prompter.h"

#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <functional>
#include <memory>
#include <stdexcept>

using test::Desktop;
using Secrets = std::vector<std::string>;
using Actions = std::function<void(Desktop&)>;

namespace {

constexpr char kTitle[] = "Vellum Client";
const std::vector<std::u32string> kEntry = {U"Vellum Client", U"Enter the PIN code:", U"OK",
                                            U"Cancel"};
const std::vector<std::u32string> kPad = {
    U"Vellum Client", U"Please authenticate by entering PIN code", U"Enter PIN", U"Close"};
const std::vector<std::u32string> kMessage = {U"Vellum Client",
                                              U"<b>Do you</b> want\nto try again?"};

Actions Keys(const std::string& keys) {
    return [keys](Desktop& desktop) { desktop.Press(keys); };
}

Actions Type(const std::string& text) {
    return [text](Desktop& desktop) {
        desktop.Type(text);
        desktop.Press("Return");
    };
}

// The keys of the PIN pad are numbered in reading order; the last one is in the middle.
void ClickKey(Desktop& desktop, int key) {
    const int place = key == 9 ? 10 : key;
    desktop.Click(kTitle, 0.19 + 0.31 * (place % 3), 0.315 + 0.14 * (place / 3));
}
void ClickDelete(Desktop& desktop) {
    desktop.Click(kTitle, 0.81, 0.735);
}
void ClickOk(Desktop& desktop) {
    desktop.Click(kTitle, 0.54, 0.93);
}
void ClickClose(Desktop& desktop) {
    desktop.Click(kTitle, 0.81, 0.93);
}

class PinPrompter : public testing::Test {
protected:
    // What the library gets when the user does this. Without actions the window may be gone before
    // anybody sees it.
    Secrets Ask(const std::vector<std::string>& arguments, const std::vector<std::u32string>& texts,
                const std::string& request, const Actions& actions) {
        Prompter prompter(arguments);
        prompter.SendTexts(texts);
        if (actions) {
            m_desktop.WaitForWindow(kTitle);
            actions(m_desktop);
        }
        const Secrets secrets = prompter.Fetch(request);
        EXPECT_EQ(prompter.Join(), 0);
        return secrets;
    }

    // Where a key is depends on the texts.
    const test::ScopedEnv m_language{"LANGUAGE", "en"};
    Desktop& m_desktop = Desktop::Get();
};

// A file at which nobody listens any more.
bool IsLeftBehind(const std::string& path) {
    sockaddr_un address = {};
    address.sun_family = AF_UNIX;
    path.copy(address.sun_path, sizeof address.sun_path - 1);
    const int client = socket(AF_UNIX, SOCK_STREAM, 0);
    const bool isDead =
        connect(client, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0 &&
        errno == ECONNREFUSED;
    close(client);
    return isDead;
}

} // namespace

TEST_F(PinPrompter, TakesPinsOnThePad) {
    const struct {
        const char* name;
        std::vector<std::string> arguments;
        Actions actions;
        Secrets secrets;
    } cases[] = {
        {"mouse",
         {"0123456789", "4", "8", "30", "30"},
         [](Desktop& desktop) {
             for (int key : {0, 1, 5, 5})
                 ClickKey(desktop, key);
             ClickDelete(desktop);
             ClickKey(desktop, 9);
             ClickOk(desktop);
         },
         {"0159"}},
        {"any ten bytes are a layout",
         {"\xFF-style \x01\x80", "4", "8", "30", "30"},
         [](Desktop& desktop) {
             for (int key : {8, 7, 1, 9, 0})
                 ClickKey(desktop, key);
             ClickOk(desktop);
         },
         {"01289"}},
        {"too short at first, then too long, then no digits",
         {" ", "4", "6", "30", "30"},
         Keys("1 2 3 Return 4 5 6 7 Return BackSpace BackSpace a Return BackSpace 9 Return"),
         {"123459"}},
        {"keys of the pad by keyboard",
         {"0123456789", "1", "6", "30", "30"},
         Keys("Down space Right Down space 7 BackSpace 8 Return"),
         {"048"}},
        {"limits without sense", {"", "0", "99", "x", ""}, Keys("1 Return"), {"1"}},
        {"no arguments", {}, Keys("1 2 3 Return 4 Return"), {"1234"}},
    };
    for (const auto& item : cases) {
        SCOPED_TRACE(item.name);
        std::vector<std::string> arguments = {"SOFT_PIN_ENTRY"};
        arguments.insert(arguments.end(), item.arguments.begin(), item.arguments.end());
        EXPECT_EQ(Ask(arguments, kPad, "pcan", item.actions), item.secrets);
    }
}

TEST_F(PinPrompter, TakesNoPinFromAPadThatIsClosed) {
    const struct {
        const char* name;
        const char* timeToStart;
        const char* timeToEnd;
        Actions actions;
    } cases[] = {{"Escape", "30", "30", Keys("1 2 3 4 Escape")},
                 {"Close", "30", "30", ClickClose},
                 {"no digit in time", "1", "30", {}},
                 {"no end in time", "30", "1", Keys("1 2 3 4")}};
    for (const auto& item : cases) {
        SCOPED_TRACE(item.name);
        EXPECT_EQ(Ask({"SOFT_PIN_ENTRY", " ", "4", "8", item.timeToStart, item.timeToEnd}, kPad,
                      "pcan", item.actions),
                  Secrets{"canceled_user"});
    }
}

TEST_F(PinPrompter, HasItsButtonsOnTheScreenWithLargeLetters) {
    const test::ScopedEnv letters("QT_FONT_DPI", "240");
    const Actions actions = [](Desktop& desktop) {
        desktop.Press("1 2 3 4");
        ClickOk(desktop);
    };
    EXPECT_EQ(Ask({"SOFT_PIN_ENTRY", " ", "4", "8", "10", "10"}, kPad, "pcan", actions),
              Secrets{"1234"});
}

TEST_F(PinPrompter, TakesWhatIsWrittenOnCards) {
    const std::string longest = "-dat- &%$~^'\"\\ " + std::string(58, 'x');
    const std::string umlauts = "Gr\u00FCn1";
    const struct {
        const char* mode;
        const char* request;
        Actions actions;
        Secrets secrets;
    } cases[] = {
        {"CSD_0", "pcsd", Type("aB3 x"), {"aB3 x"}},
        {"PACE_CAN_0", "pcan", Keys("Return 1 2 3 4 5 6 Return"), {"123456"}},
        {"PACE_PIN1_0", "ppin", Type(longest), {longest}},
        {"PACE_PIN1_0",
         "ppin",
         [&](Desktop& desktop) {
             Type(longest + "+")(desktop);
             Type("+")(desktop);
             desktop.Press("BackSpace BackSpace Return");
         },
         {longest}},
        {"PACE_PIN1_0", "ppin", Type(umlauts), {umlauts}},
        {"PACE_PIN1_0",
         "ppin",
         Keys("dead_acute e A 1 dead_acute Caps_Lock e Caps_Lock 2 Return"),
         {"\u00E9A1\u00C92"}},
        // An accent without its letter.
        {"PACE_PIN1_0",
         "ppin",
         Keys("1 dead_acute BackSpace dead_acute 2 Return BackSpace dead_acute Return e Return"),
         {"1\u00E9"}},
        {"PACE_PIN2_1",
         "ppin",
         [](Desktop& desktop) {
             desktop.Click(kTitle, 0.11, 0.34);  // 1
             desktop.Click(kTitle, 0.18, 0.82);  // Shift
             desktop.Click(kTitle, 0.11, 0.455); // Q
             desktop.Click(kTitle, 0.32, 0.82);  // symbols
             desktop.Click(kTitle, 0.07, 0.455); // !
             desktop.Click(kTitle, 0.75, 0.93);  // OK
         },
         {"1Q!"}},
        {"TRANSPORT_PIN_0", "ptrp", Type("1234567890"), {"1234567890"}},
        {"TRANSPORT_PIN_1", "ptrp", Keys("1 Tab Tab space"), {"canceled_user"}},
    };
    for (const auto& item : cases) {
        SCOPED_TRACE(item.mode);
        EXPECT_EQ(Ask({item.mode}, kEntry, item.request, item.actions), item.secrets);
    }
}

// On a busy machine users are faster than the window.
TEST_F(PinPrompter, TakesKeysThatWaitedInTheirOrderAndNoneAfterTheLast) {
    const struct {
        const char* keys;
        const char* secret;
    } cases[] = {
        {"G r dead_diaeresis U n 1 Return", "Gr\u00DCn1"},
        {"1 2 3 4 Return BackSpace 5 dead_acute e Return Escape", "1234"},
        {"1 2 3 4 Escape Return", "canceled_user"},
    };
    for (const auto& item : cases) {
        SCOPED_TRACE(item.keys);
        Prompter prompter({"PACE_PIN1_0"});
        prompter.SendTexts(kEntry);
        m_desktop.WaitForWindow(kTitle);
        prompter.Signal(SIGSTOP);
        m_desktop.Press(item.keys);
        prompter.Signal(SIGCONT);
        EXPECT_EQ(prompter.Fetch("ppin"), Secrets{item.secret});
        EXPECT_EQ(prompter.Join(), 0);
    }
}

TEST_F(PinPrompter, TakesEachDigitButNoCommandThatRepeatsItself) {
    const Actions enterPin = [](Desktop& desktop) {
        desktop.Press("1 2 3 4");
        desktop.Hold("BackSpace");
        desktop.LetGo("BackSpace");
        desktop.PressTwice("5");
        desktop.Send(kTitle, "6 6");
        desktop.Press("Return");
    };
    EXPECT_EQ(Ask({"PACE_PIN1_0"}, kEntry, "ppin", enterPin), Secrets{"5566"});

    for (const char* key : {"Return", "space"}) {
        m_desktop.Hold(key); // in another window
        const Actions cancel = [key](Desktop& desktop) {
            usleep(200000);
            desktop.LetGo(key);
            desktop.Press("Tab Return");
        };
        EXPECT_EQ(Ask({"MODALMSGPLAIN", "2"}, kMessage, "", cancel), Secrets{"canceled_user"});
    }
}

TEST_F(PinPrompter, TakesTheLinesOfDocuments) {
    const struct {
        const char* mode;
        Actions actions;
        Secrets secrets;
    } cases[] = {
        {"PACE_MRZ_0", Type("i<utO 12"), {"I<UTO12"}},
        {"PACE_MRZ_0",
         [](Desktop& desktop) {
             Type(std::string(74, 'x'))(desktop);
             desktop.Press("BackSpace Return");
         },
         {std::string(73, 'X')}},
        {"PACE_MRZ_0", Keys("a Tab b Left c Return"), {"A", "CB"}},
        // The second line is asked for, and gets the focus.
        {"PACE_MRZ_1", Keys("a Tab Tab c Return b Return"), {"A", "B", "C"}},
    };
    for (const auto& item : cases) {
        SCOPED_TRACE(item.mode);
        EXPECT_EQ(Ask({item.mode}, kEntry, "mrzx", item.actions), item.secrets);
    }
}

TEST_F(PinPrompter, ShowsMessages) {
    const struct {
        const char* style;
        const char* keys;
        const char* answer;
    } cases[] = {
        {"1", "Return", "ok_pressed"},        {"4", "Return", "ok_pressed"},
        {"4", "Tab Return", "canceled_user"}, {"2", "space", "retry_pressed"},
        {"77", "Escape", "canceled_user"},
    };
    for (const auto& item : cases) {
        SCOPED_TRACE(item.style);
        EXPECT_EQ(Ask({"MODALMSGPLAIN", item.style}, kMessage, "", Keys(item.keys)),
                  Secrets{item.answer});
    }
    const std::vector<std::string> silent[] = {
        {"MODALMSGPLAIN", "0"}, {"MODALMSGPLAIN", "3"}, {"MODALMSGLABEL", "-style", "FF8800"}};
    for (const auto& arguments : silent) {
        Prompter prompter(arguments);
        prompter.SendTexts(kMessage);
        m_desktop.WaitForWindow(kTitle);
        m_desktop.Press("Return");
        EXPECT_EQ(prompter.Join(), 0);
    }
}

TEST_F(PinPrompter, EndsWithItsLibrary) {
    for (const char* lastWord : {"", "finished"}) {
        Prompter prompter({"PACE_PIN1_0"});
        prompter.SendTexts(kEntry);
        m_desktop.WaitForWindow(kTitle);
        Connection(kControl, prompter.Pid()).Send(std::string("client_ready") + lastWord);
        EXPECT_NE(prompter.Join(), 0);
    }
}

TEST_F(PinPrompter, EndsWhenToldAndLeavesNoPathBehind) {
    for (const bool hasTexts : {false, true}) {
        for (const bool hasLibrary : {false, true}) {
            Prompter prompter({"PACE_PIN1_0"});
            if (hasTexts)
                prompter.SendTexts(kEntry);
            const char* const path = hasTexts ? kControl : kTexts;
            auto library = std::make_unique<Connection>(path, prompter.Pid());
            if (hasLibrary)
                library->Send("client_ready");
            else
                library.reset();
            prompter.Signal(SIGTERM);
            EXPECT_NE(prompter.Join(), 0);
            EXPECT_FALSE(IsLeftBehind(path)) << path;
        }
    }
}

TEST_F(PinPrompter, ListensOnlyToItsLibrary) {
    for (const uid_t user : {geteuid(), uid_t{12345}}) {
        if (user != geteuid() && geteuid() != 0)
            continue;
        SCOPED_TRACE(user);
        Prompter prompter({"PACE_PIN1_0"});
        const auto expectNothingFor = [&](const std::string& words, const char* path) {
            Connection(path, prompter.Pid()); // it is there
            ASSERT_EQ(chmod(path, 0666), 0);
            test::ChildProcess stranger(
                [&](const test::ChildProcess::Parent&) {
                    const Connection connection(path, prompter.Pid());
                    try {
                        connection.Send(words);
                    } catch (const std::runtime_error&) {
                        return 0; // turned away already
                    }
                    return connection.Receive(1).empty() ? 0 : 1;
                },
                user);
            EXPECT_EQ(stranger.Join(), 0);
        };
        expectNothingFor(std::string(4096, '\0'), kTexts);
        prompter.SendTexts(kEntry);
        expectNothingFor("client_ready", kControl);
        m_desktop.WaitForWindow(kTitle);
        m_desktop.Press("1 2 3 4 Return");
        EXPECT_EQ(prompter.Fetch("ppin"), Secrets{"1234"});
    }
}

// The picture in the program's README.
TEST_F(PinPrompter, LooksGood) {
    Ask({"SOFT_PIN_ENTRY", "7283461950", "4", "8", "30", "30"}, kPad, "pcan", [](Desktop& desktop) {
        desktop.Type("1234");
        desktop.SavePicture(PICTURES "/PinPad.png", kTitle);
        desktop.Press("Return");
    });
    EXPECT_GT(test::ReadFile(PICTURES "/PinPad.png").size(), 1000u);
}
