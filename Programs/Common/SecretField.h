// A field that shows a dot for each character and keeps the characters to itself.
//
// They can be added and taken away at the end only, and by keys only: nothing gets them to the
// clipboard, to the history of changes or to a program for input.
//
// What the field can't take is shown, too, until the user removes it. There is a refusal as long:
// the secret isn't what the user has entered.
#pragma once

#include "Common/Composer.h"
#include "CryptoTools/SecretBytes.h"

#include <QCoreApplication>
#include <QLineEdit>

namespace prompter {

class SecretField : public QLineEdit {
    Q_DECLARE_TR_FUNCTIONS(SecretField)

public:
    enum Characters { Digits, AnyCharacters };

    // The longest secret, in bytes.
    SecretField(Characters characters, std::size_t longest);

    // What to tell the user of it; empty when all was taken. A character of which a key is missing
    // isn't.
    QString Refusal() const;

    // In UTF-8, with the characters as they came: programs give them to a card in the same way.
    const crypto::SecretVector& Secret() const { return m_secret; }
    crypto::SecretVector TakeSecret(); // leaves the field empty

    // False for a key that doesn't change the entry.
    bool TakeKey(const QKeyEvent& event);

protected:
    void keyPressEvent(QKeyEvent* event) override;
    void inputMethodEvent(QInputMethodEvent*) override {}
    void mousePressEvent(QMouseEvent*) override {}
    void mouseReleaseEvent(QMouseEvent*) override {}
    void mouseDoubleClickEvent(QMouseEvent*) override {}

private:
    bool Accepts(char32_t character) const;
    QString WhatToType() const;
    void Add(const QString& text);
    void Add(char32_t character);
    void Refuse(const QString& reason);
    void RemoveLast();
    void Clear();
    void ShowDots();

    Characters m_characters;
    std::size_t m_longest;
    Composer m_composer;
    crypto::SecretVector m_secret;
    int m_refused = 0; // how many characters: the first one that wasn't taken, and all behind it
    QString m_refusal;
};

// Presses a key in a field, as if on the keyboard.
void PressKey(QLineEdit& field, int key, const QString& text = {});

} // namespace prompter
