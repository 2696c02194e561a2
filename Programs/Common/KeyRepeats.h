// Tells whether the user has pressed a key or it repeats by itself, as it does while it is held
// down, and on a desktop that is held up also when it isn't.
#pragma once

#include <QtGlobal>

#include <bitset>
#include <deque>
#include <memory>

class QKeyEvent;
class QWindow;
struct _XDisplay;

namespace prompter {

class KeyRepeats {
public:
    KeyRepeats();

    // For a window that isn't on the screen yet.
    void Watch(const QWindow& window);

    // Wants to see every key that is pressed, as the desktop sends them to that window.
    bool Has(const QKeyEvent& event);

private:
    struct Press {
        quint32 key;
        ulong time;
        bool isRepeat;
    };
    void ReadPresses();

    std::unique_ptr<_XDisplay, int (*)(_XDisplay*)>
        m_display; // null where the desktop itself tells
    std::bitset<256> m_down;
    std::deque<Press> m_presses; // that the window hasn't seen yet
};

} // namespace prompter
