#include "BioPeer.h"
#include "Catalogues.h"
#include "Desktop.h"
#include "DialogBridge/Biometry/BioDialog.h"
#include "DialogBridge/Process/ChildProgram.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <functional>
#include <mutex>

using namespace std::chrono_literals;
using test::Desktop;

namespace {

constexpr char kCapture[] = "Fingerprint Capture";
constexpr char kAuthentication[] = "User authentication";
constexpr char kMessage[] = "Vellum Client - Message";
constexpr int kDialog = 1;
constexpr unsigned kFingerNames[] = {8126, 8125, 8124, 8122, 8121, 8114, 8115, 8116, 8117, 8118};

// For a login with a finger: the left and the right index finger are on the card.
BIODLG_DATA FingerData() {
    enum State { Missing = 1, Blocked = 2, Usable = 3 };
    BIODLG_DATA data = {};
    data.title = 8063;
    data.instruction = 8119;
    for (auto& finger : data.fingers)
        finger.state = Missing;
    data.fingers[3].state = data.fingers[6].state = Usable;
    data.fingers[7].state = Blocked;
    return data;
}

// For a login with a PIN or a finger, at one of two sensors.
BIODLG_DATA PinData() {
    BIODLG_DATA data = FingerData();
    data.title = 8057;
    data.instruction = 8120;
    data.selectedFinger = 3;
    data.fingerName = kFingerNames[3];
    data.pinLabel = 7050;
    data.combination = 8140;
    data.unitCount = 2;
    std::strcpy(data.unitNames[0], "Built-in sensor");
    std::strcpy(data.unitNames[1], "Sensor on the desk");
    return data;
}

// The library's side, which answers the choice of a finger as a login does.
class Login {
public:
    explicit Login(const BIODLG_DATA& data, bool hasChoices = true) : m_data(data) {
        int handle = 0;
        if (!BioDlgPopUp(&m_data, OnPin, OnUnit, OnFinger, nullptr, OnExit, this, &handle,
                         hasChoices, hasChoices))
            throw std::runtime_error("no window");
    }
    ~Login() { BioDlgClose(kDialog, 4); }
    Login(const Login&) = delete;
    Login& operator=(const Login&) = delete;

    void Select(int finger) {
        Change([finger](BIODLG_DATA& data) {
            data.selectedFinger = static_cast<unsigned>(finger);
            data.fingerName = kFingerNames[finger];
        });
    }
    void Change(const std::function<void(BIODLG_DATA&)>& change) {
        const std::lock_guard<std::mutex> hold(m_lock);
        change(m_data);
        BioDlgUpdate(kDialog, &m_data);
    }

    // What the user does, a word for each step.
    void ExpectToHear(const std::string& words) {
        EXPECT_TRUE(test::Becomes([&] { return Words() == words; })) << Words();
    }

private:
    std::string Words() {
        const std::lock_guard<std::mutex> hold(m_lock);
        return m_words;
    }
    static Login& Hear(void* context, const std::string& word) {
        Login& login = *static_cast<Login*>(context);
        const std::lock_guard<std::mutex> hold(login.m_lock);
        login.m_words += (login.m_words.empty() ? "" : " ") + word;
        return login;
    }
    static int OnPin(void* context, char* pin, int length) {
        Hear(context, "pin:" + std::string(pin, static_cast<std::size_t>(length)));
        return 0;
    }
    static void OnUnit(void* context, int unit) { Hear(context, "unit:" + std::to_string(unit)); }
    static int OnFinger(void* context, int finger) {
        Hear(context, "finger:" + std::to_string(finger)).Select(finger);
        return 0;
    }
    static void OnExit(void* context, int code) { Hear(context, "exit:" + std::to_string(code)); }

    std::mutex m_lock;
    std::string m_words;
    BIODLG_DATA m_data;
};

class BioPrompter : public testing::Test {
protected:
    std::string Picture(const std::string& name, const char* title) {
        const std::string file = PICTURES "/" + name + ".png";
        m_desktop.SavePicture(file, title);
        return test::ReadFile(file);
    }

    const test::ScopedEnv m_language{"LANGUAGE", "en"};
    const test::ScopedEnv m_path{"PATH", PROMPTER_DIRECTORY ":/usr/bin:/bin"};
    Desktop& m_desktop = Desktop::Get();
};

} // namespace

TEST_F(BioPrompter, TakesPinsSensorsAndFingersByKeyboard) {
    const struct {
        const char* name;
        const char* keys;
        const char* words;
    } cases[] = {
        {"PIN", "1 a Return", "pin:1a"},
        {"no PIN at first", "Return 1 2 BackSpace Return 3 Return", "pin:1 pin:3"},
        {"umlaut, then what can't be entered", "udiaeresis Return 1 ctrl+v Return BackSpace Return",
         "pin:\u00FC pin:1"},
        {"finger that the card has", "shift+Tab Right Left", "finger:6 finger:3"},
        {"sensor", "shift+Tab shift+Tab Down", "unit:1"},
        {"Cancel", "1 Tab Tab space", "exit:2"},
        {"Escape", "Escape", "exit:2"},
    };
    for (const auto& item : cases) {
        SCOPED_TRACE(item.name);
        Login login(PinData());
        m_desktop.WaitForWindow(kAuthentication);
        m_desktop.Press(item.keys);
        login.ExpectToHear(item.words);
    }
}

TEST_F(BioPrompter, LeadsToAllFingersWithTheArrows) {
    BIODLG_DATA data = FingerData();
    for (auto& finger : data.fingers)
        finger.state = 0; // the card may take it
    Login login(data, false);
    m_desktop.WaitForWindow(kCapture);
    std::string words;
    for (int finger = 1; finger < 10; ++finger) {
        m_desktop.Press("Right");
        words += (words.empty() ? "finger:" : " finger:") + std::to_string(finger);
        login.ExpectToHear(words);
    }
}

TEST_F(BioPrompter, TakesFingersByMouseFromAWindowWithoutButtons) {
    Login login(FingerData(), false);
    login.Select(3);
    m_desktop.WaitForWindow(kCapture);
    m_desktop.Click(kCapture, 0.68, 0.45); // right index finger
    m_desktop.Click(kCapture, 0.76, 0.45); // blocked
    m_desktop.Click(kCapture, 0.32, 0.45); // left index finger
    m_desktop.Press("1 Return Escape");
    login.ExpectToHear("finger:6 finger:3 exit:2");
}

TEST_F(BioPrompter, HasItsButtonsOnTheScreenWithLargeLetters) {
    const test::ScopedEnv letters("QT_FONT_DPI", "240");
    Login login(PinData());
    m_desktop.WaitForWindow(kAuthentication);
    m_desktop.Click(kAuthentication, 0.85, 0.93); // Cancel
    login.ExpectToHear("exit:2");
}

TEST_F(BioPrompter, ShowsWhatTheLibrarySays) {
    const struct {
        const char* name;
        std::function<void(BIODLG_DATA&)> change;
    } cases[] = {
        {"place", [](BIODLG_DATA& data) { data.instruction = 8119; }},
        {"finger", [](BIODLG_DATA& data) { data.fingerName = 8114; }},
        {"chosen finger", [](BIODLG_DATA& data) { data.selectedFinger = 6; }},
        {"state of a finger", [](BIODLG_DATA& data) { data.fingers[0].state = 3; }},
        {"AND", [](BIODLG_DATA& data) { data.combination = 8139; }},
        {"chosen sensor", [](BIODLG_DATA& data) { data.selectedUnit = 1; }},
        {"blocked PIN", [](BIODLG_DATA& data) { data.pinState = 7029; }},
        {"PIN pad", [](BIODLG_DATA& data) { data.pinState = 8053; }},
    };
    Login login(PinData());
    m_desktop.WaitForWindow(kAuthentication);
    m_desktop.Press("Tab"); // no cursor blinks
    std::string before = Picture("Change", kAuthentication);
    for (const auto& item : cases) {
        SCOPED_TRACE(item.name);
        login.Change(item.change);
        EXPECT_TRUE(test::Becomes([&] { return Picture("Change", kAuthentication) != before; }));
        before = Picture("Change", kAuthentication);
    }
    m_desktop.Press("1 2 3 4 Return Escape"); // there is no PIN to enter any more
    login.ExpectToHear("exit:2");
}

TEST_F(BioPrompter, ShowsWarnings) {
    const auto pictureWith = [this](unsigned warning) {
        BIODLG_DATA data = FingerData();
        data.warning = warning;
        const Login login(data, false);
        m_desktop.WaitForWindow(kCapture);
        return Picture("Warning", kCapture);
    };
    const std::string without = pictureWith(0);
    EXPECT_EQ(pictureWith(8119), without);
    for (const unsigned warning : {8054, 7029, 8050})
        EXPECT_NE(pictureWith(warning), without) << warning;
    for (const int warning : {8059, 8054, 7029, 8050}) {
        EXPECT_GT(BioModelessMsg(warning), 0);
        m_desktop.WaitForWindow(kMessage);
        m_desktop.Press("Return");
        m_desktop.WaitForNoWindow(kMessage);
    }
}

TEST_F(BioPrompter, ClosesWhenToldAndTakesAnyRecord) {
    const std::string name = "BioPrompter_test_" + std::to_string(getpid());
    VC::ChildProgram program;
    ASSERT_EQ(program.Start("BioPrompter", {"BioPrompter", name}), 0);
    test::BioPeer library;
    ASSERT_TRUE(program.TryToReach(20s, [&] { return library.Connect(name); }));
    library.Send(0, "short");
    m_desktop.WaitForWindow(kCapture);
    library.Send(1, std::string(618, '\xFF'));
    library.Send(9, "unknown");
    const std::string code("\7\0\0\0", 4);
    library.Send(2, code);
    EXPECT_EQ(library.Receive(), std::string("\6\0\0\0\4", 5) + code + std::string(7, '\0'));
    m_desktop.WaitForNoWindow(kCapture);
    EXPECT_TRUE(program.IsRunning()); // until the library has gone
}

TEST_F(BioPrompter, ListensOnlyToItsLibrary) {
    const std::string name = "BioPrompter_test_" + std::to_string(getpid());
    VC::ChildProgram program;
    ASSERT_EQ(program.Start("BioPrompter", {"BioPrompter", name}), 0);
    const test::ChildProcess stranger([&](const test::ChildProcess::Parent& parent) {
        test::BioPeer peer;
        while (!peer.Connect(name))
            usleep(1000);
        peer.Send(0, "a window of his own");
        parent.Report('s');
        parent.Wait();
        return 0;
    });
    EXPECT_EQ(stranger.Next(), 's');
    test::BioPeer library;
    ASSERT_TRUE(program.TryToReach(5s, [&] { return library.Connect(name); }));
    library.Send(2, "");
    EXPECT_NE(library.Receive(), "");
}

TEST_F(BioPrompter, EndsWithItsLibrary) {
    test::ChildProcess library([](const test::ChildProcess::Parent& parent) {
        const Login login(FingerData());
        parent.Wait();
        return 0;
    });
    m_desktop.WaitForWindow(kCapture);
    library.Kill();
    m_desktop.WaitForNoWindow(kCapture);
}

TEST_F(BioPrompter, SpeaksTheLanguagesOfPinPrompter) {
    test::CheckCatalogues(SOURCES);
    for (const auto& file :
         std::filesystem::directory_iterator(SOURCES "/../PinPrompter/translations"))
        EXPECT_TRUE(std::filesystem::exists(std::filesystem::path(SOURCES "/translations") /
                                            file.path().filename()));
}

// The picture in the program's README.
TEST_F(BioPrompter, LooksGood) {
    const Login login(PinData());
    m_desktop.WaitForWindow(kAuthentication);
    m_desktop.Type("1234");
    EXPECT_GT(Picture("FingerWindow", kAuthentication).size(), 1000u);
}
