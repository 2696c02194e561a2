// Makes characters of several keys, such as "é" of "´" and "e", in the way of the user's language
// or of his own `.XCompose`.
#pragma once

#include <QString>

#include <memory>

class QKeyEvent;
struct xkb_compose_state;

namespace prompter {

class Composer {
public:
    Composer();

    // What a pressed key adds: nothing before its character is complete, and a null character when
    // it makes none with the keys before it.
    QString TextOf(const QKeyEvent& event);

    bool IsAmidCharacter() const;
    void Reset();

private:
    std::unique_ptr<xkb_compose_state, void (*)(xkb_compose_state*)> m_state;
};

} // namespace prompter
