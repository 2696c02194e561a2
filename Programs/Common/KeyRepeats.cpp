#include "Common/KeyRepeats.h"

#include <QCursor>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QWindow>

#include <algorithm>

#include <X11/XKBlib.h>

namespace prompter {

KeyRepeats::KeyRepeats() : m_display(nullptr, XCloseDisplay) {}

// For a key that repeats itself X11 sends Qt that it was released and pressed again, just as for a
// digit that was typed twice while the desktop was held up. Only who asks for it gets the
// difference, and Qt doesn't.
void KeyRepeats::Watch(const QWindow& window) {
    if (m_display || QGuiApplication::platformName() != QLatin1String("xcb"))
        return;
    QCursor::pos(); // once the server answers Qt, it knows the window
    m_display.reset(XOpenDisplay(nullptr));
    Bool isSupported = False;
    if (m_display)
        XkbSetDetectableAutoRepeat(m_display.get(), True, &isSupported);
    if (!isSupported)
        return m_display.reset();
    XSelectInput(m_display.get(), window.winId(), KeyPressMask | KeyReleaseMask | KeymapStateMask);
    XSync(m_display.get(), False);
}

bool KeyRepeats::Has(const QKeyEvent& event) {
    if (!m_display)
        return event.isAutoRepeat();
    ReadPresses();
    const auto press = std::find_if(m_presses.begin(), m_presses.end(), [&](const Press& one) {
        return one.key == event.nativeScanCode() && one.time == event.timestamp();
    });
    if (press == m_presses.end())
        return event.isAutoRepeat();
    const bool isRepeat = press->isRepeat;
    m_presses.erase(m_presses.begin(), press + 1);
    return isRepeat;
}

void KeyRepeats::ReadPresses() {
    XSync(m_display.get(), False); // what Qt has got is there, too
    while (XPending(m_display.get()) > 0) {
        XEvent event;
        XNextEvent(m_display.get(), &event);
        if (event.type == KeymapNotify) { // the window has got the focus
            for (std::size_t key = 0; key < m_down.size(); ++key)
                m_down[key] = event.xkeymap.key_vector[key / 8] >> key % 8 & 1;
        } else if (event.type == KeyPress || event.type == KeyRelease) {
            const quint32 key = event.xkey.keycode & 0xFF;
            if (event.type == KeyPress)
                m_presses.push_back({key, event.xkey.time, m_down[key]});
            m_down[key] = event.type == KeyPress;
        }
    }
}

} // namespace prompter
