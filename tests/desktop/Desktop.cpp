#include "Desktop.h"

#include <QImage>

#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <array>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <sstream>
#include <stdexcept>
#include <thread>

namespace test {

namespace {

constexpr std::chrono::seconds kPatience(60); // more than a program has to show its window

void Require(bool condition, const std::string& text) {
    if (!condition)
        throw std::runtime_error("desktop: " + text);
}

void WaitUntil(const std::function<bool()>& condition, const std::string& text) {
    const auto end = std::chrono::steady_clock::now() + kPatience;
    while (!condition()) {
        Require(std::chrono::steady_clock::now() < end, text);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
}

std::string Quoted(const std::string& text) {
    std::string result = "'";
    for (const char character : text)
        result += character == '\'' ? std::string("'\\''") : std::string(1, character);
    return result + "'";
}

// What xdotool prints; nothing when it fails.
std::string Xdotool(const std::string& arguments) {
    FILE* const output =
        popen(("LC_ALL=C.UTF-8 exec xdotool " + arguments + " 2>/dev/null").c_str(), "r");
    Require(output, "no shell");
    std::string text;
    std::array<char, 256> line;
    while (std::fgets(line.data(), line.size(), output))
        text += line.data();
    return pclose(output) == 0 ? text : std::string();
}

std::string FindWindow(const std::string& title) {
    std::string pattern;
    for (const char character : title)
        pattern += std::strchr("\\^$.[]|()?*+{}", character) ? std::string("\\") + character
                                                             : std::string(1, character);
    std::istringstream windows(
        Xdotool("search --onlyvisible --name " + Quoted("^" + pattern + "$")));
    std::string window;
    windows >> window;
    return window;
}

std::string ShownWindow(const std::string& title) {
    std::string window;
    WaitUntil([&] { return !(window = FindWindow(title)).empty(); }, "no window " + title);
    return window;
}

struct Area {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
};

Area AreaOf(const std::string& window) {
    Area area;
    std::istringstream lines(Xdotool("getwindowgeometry --shell " + window));
    std::string line;
    while (std::getline(lines, line)) {
        std::sscanf(line.c_str(), "X=%d", &area.x);
        std::sscanf(line.c_str(), "Y=%d", &area.y);
        std::sscanf(line.c_str(), "WIDTH=%d", &area.width);
        std::sscanf(line.c_str(), "HEIGHT=%d", &area.height);
    }
    Require(area.width > 0, "window " + window + " has gone");
    return area;
}

} // namespace

Desktop& Desktop::Get() {
    static Desktop desktop;
    return desktop;
}

Desktop::Desktop() {
    int display[2];
    Require(pipe(display) == 0, "no pipe");
    m_server = fork();
    if (m_server == 0) {
        const std::string channel = std::to_string(display[1]);
        close(display[0]);
        prctl(PR_SET_PDEATHSIG, SIGTERM); // a test that fails early doesn't end it
        if (!std::freopen("/dev/null", "w", stderr))
            _exit(127);
        // It would begin anew whenever the last program leaves, and lose one that comes just then.
        // On a busy machine keys are down for long: they repeat only after two seconds.
        execlp("Xvfb", "Xvfb", "-noreset", "-ardelay", "2000", "-displayfd", channel.c_str(),
               "-screen", "0", "1024x768x24", "-nolisten", "tcp", "-fbdir",
               m_directory.Path().c_str(), nullptr);
        _exit(127);
    }
    close(display[1]);
    std::string number;
    for (char digit = 0; read(display[0], &digit, 1) == 1 && digit != '\n';)
        number += digit;
    close(display[0]);
    Require(!number.empty(), "Xvfb doesn't start");
    setenv("DISPLAY", (":" + number).c_str(), 1);
    setenv("QT_QPA_PLATFORM", "xcb", 1);
    // Keys that the keyboard lacks xdotool adds for moments, and programs that are late don't know
    // them. Servers that load a keyboard at the same time may get in each other's way.
    WaitUntil([] { return std::system("setxkbmap us altgr-intl 2>/dev/null") == 0; },
              "no keyboard");
}

Desktop::~Desktop() {
    kill(m_server, SIGTERM);
    waitpid(m_server, nullptr, 0);
}

void Desktop::WaitForWindow(const std::string& title) {
    const std::string window = ShownWindow(title);
    WaitUntil([&] { return Xdotool("getwindowfocus") == window + "\n"; }, "no focus in " + title);
}

void Desktop::WaitForNoWindow(const std::string& title) {
    WaitUntil([&] { return FindWindow(title).empty(); }, "still there: " + title);
}

void Desktop::Focus(const std::string& title) {
    const std::string window = ShownWindow(title);
    Xdotool("windowraise " + window + " windowfocus --sync " + window);
}

// All at once, as what was typed while a desktop was held up.
void Desktop::Type(const std::string& text) {
    Xdotool("type --delay 0 -- " + Quoted(text));
}

void Desktop::Press(const std::string& keys) {
    Xdotool("key --delay 5 -- " + keys);
}

void Desktop::Hold(const std::string& key) {
    Xdotool("keydown " + key + " sleep 2.2");
}

void Desktop::LetGo(const std::string& key) {
    Xdotool("keyup " + key);
}

void Desktop::PressTwice(const std::string& key) {
    const std::string down = " keydown --delay 0 " + key;
    const std::string up = " keyup --delay 0 " + key;
    Xdotool(down + " sleep 0.3" + up + down + up);
}

void Desktop::Send(const std::string& title, const std::string& keys) {
    const std::string window = ShownWindow(title);
    // For the window that has the focus xdotool would use the keyboard.
    Xdotool("windowfocus 1 keydown --window " + window + " " + keys + " windowfocus --sync " +
            window);
}

void Desktop::Click(const std::string& title, double x, double y) {
    const std::string window = ShownWindow(title);
    const Area area = AreaOf(window);
    Xdotool("mousemove --window " + window + " " + std::to_string(int(area.width * x)) + " " +
            std::to_string(int(area.height * y)) + " click 1");
}

// The screen is a header of 32-bit numbers, the colours and the pixels, as the program xwd writes
// them.
void Desktop::SavePicture(const std::string& file, const std::string& title) {
    Xdotool("mousemove 10000 10000"); // out of the picture
    std::this_thread::sleep_for(std::chrono::milliseconds(100));
    const Area area = title.empty() ? Area() : AreaOf(ShownWindow(title));
    const std::string screen = ReadFile(m_directory / "Xvfb_screen0");
    const auto numberAt = [&](std::size_t place) {
        std::uint32_t number = 0;
        for (std::size_t i = 0; i < 4; ++i)
            number = number << 8 | static_cast<unsigned char>(screen.at(4 * place + i));
        return number;
    };
    constexpr std::size_t kColourSize = 12;
    const std::size_t start = numberAt(0) + kColourSize * numberAt(19);
    const int width = static_cast<int>(numberAt(4));
    const int height = static_cast<int>(numberAt(5));
    const int lineSize = static_cast<int>(numberAt(12));
    Require(screen.size() >= start + std::size_t(lineSize) * std::size_t(height), "no picture");
    const QImage picture(reinterpret_cast<const uchar*>(screen.data() + start), width, height,
                         lineSize, QImage::Format_RGB32);
    const QImage part =
        title.empty() ? picture : picture.copy(area.x, area.y, area.width, area.height);
    Require(part.save(QString::fromStdString(file), "PNG"), "can't write " + file);
}

} // namespace test
