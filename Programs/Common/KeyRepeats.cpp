#include "Common/KeyRepeats.h"

#include <QGuiApplication>
#include <QKeyEvent>

namespace prompter {

namespace {

constexpr ulong kSoonestRepeat = 150; // ms after the key was pressed; usual are 500

} // namespace

// X11 only sends that the key was released and pressed again at the same time. Qt's guess misses
// some of these, and takes a digit for one that was typed twice while nobody could read the
// keyboard.
bool KeyRepeats::Has(const QKeyEvent& event) {
    if (QGuiApplication::platformName() != QLatin1String("xcb"))
        return event.isAutoRepeat();
    const Stroke stroke = {event.nativeScanCode(), event.timestamp()};
    if (event.type() == QEvent::KeyRelease) {
        m_released = stroke;
        return false;
    }
    const bool isAtOnce = stroke.key == m_released.key && stroke.time - m_released.time <= 1;
    const bool isTooSoon =
        stroke.key == m_pressed.key && stroke.time - m_pressed.time < kSoonestRepeat;
    if (isAtOnce && !isTooSoon)
        return true;
    m_pressed = stroke;
    m_released = {};
    return false;
}

} // namespace prompter
