// A screen of its own for the windows of a test, with a user at its keyboard and mouse.
//
// There is no window manager: a window is where its program puts it, without a frame. Programs that
// the test starts after the object was made show their windows there. All functions that look for a
// window wait for it, and throw std::runtime_error when none comes.
#pragma once

#include "Soon.h"
#include "TestSupport.h"

#include <string>

namespace test {

class Desktop {
public:
    // The screen lasts as long as the process.
    static Desktop& Get();

    // A shown window with exactly this title, and with the focus.
    void WaitForWindow(const std::string& title);
    void WaitForNoWindow(const std::string& title);
    void Focus(const std::string& title); // also brings it to the front

    // Characters, of which the keyboard has those of western Europe, go to the window that has the
    // focus; keys have the names of X, such as "Return", "shift+Tab" or "BackSpace", with blanks
    // between them.
    void Type(const std::string& text);
    void Press(const std::string& keys);
    void Hold(const std::string& key); // returns when it repeats itself
    void LetGo(const std::string& key);
    // The second time at the moment at which it is let go, as after a desktop was held up.
    void PressTwice(const std::string& key);
    // Keys that are pressed but never let go, as from a program that types for its user.
    void Send(const std::string& title, const std::string& keys);

    // The left button, at a part of the window's width and height: 0.5, 0.5 is its middle.
    void Click(const std::string& title, double x, double y);

    // Writes what is on the screen, or only a window, to a PNG file.
    void SavePicture(const std::string& file, const std::string& title = {});

private:
    Desktop();
    ~Desktop();

    TempDir m_directory; // the picture of the screen is a file in it
    pid_t m_server = -1;
};

} // namespace test
