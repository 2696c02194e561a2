// A field that shows a dot for each character and keeps the characters to itself.
//
// They can be added and taken away at the end only, by keys: nothing gets them to the clipboard or
// to the history of changes.
#pragma once

#include "CryptoTools/SecretBytes.h"

#include <QLineEdit>

namespace prompter {

class SecretField : public QLineEdit {
public:
    enum Characters { Digits, Printable };

    // More characters than `longest` are not taken.
    SecretField(Characters characters, std::size_t longest);

    const crypto::SecretVector& Secret() const { return m_secret; }
    crypto::SecretVector TakeSecret(); // leaves the field empty

    // False for a key that doesn't change the entry.
    bool TakeKey(const QKeyEvent& event);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void inputMethodEvent(QInputMethodEvent* event) override;
    void mousePressEvent(QMouseEvent*) override {}
    void mouseReleaseEvent(QMouseEvent*) override {}
    void mouseDoubleClickEvent(QMouseEvent*) override {}

private:
    bool Accepts(QChar character) const;
    void Add(const QString& text);
    void ShowDots();

    Characters m_characters;
    std::size_t m_longest;
    crypto::SecretVector m_secret;
};

// Presses a key in a field, as if on the keyboard.
void PressKey(QLineEdit& field, int key, const QString& text = {});

} // namespace prompter
