// Tells whether the user has pressed a key or it repeats by itself, as it does while it is held
// down, and on a desktop that is held up also when it isn't.
#pragma once

#include <QtGlobal>

class QKeyEvent;

namespace prompter {

class KeyRepeats {
public:
    // Wants to see every key that is pressed or released, as the desktop sends them.
    bool Has(const QKeyEvent& event);

private:
    struct Stroke {
        quint32 key = 0;
        ulong time = 0; // ms
    };
    Stroke m_pressed;  // by the user
    Stroke m_released; // since then
};

} // namespace prompter
