#include "Common/SecretField.h"

#include <QCoreApplication>
#include <QKeyEvent>

#include <algorithm>

namespace prompter {

SecretField::SecretField(Characters characters, std::size_t longest)
    : m_characters(characters), m_longest(longest) {
    m_secret.reserve(longest);
    setEchoMode(Password);
    setContextMenuPolicy(Qt::NoContextMenu);
    setAcceptDrops(false);
    connect(this, &QLineEdit::selectionChanged, this, &QLineEdit::deselect);
}

crypto::SecretVector SecretField::TakeSecret() {
    crypto::SecretVector secret;
    secret.reserve(m_longest);
    secret.swap(m_secret);
    ShowDots();
    return secret;
}

bool SecretField::TakeKey(const QKeyEvent& event) {
    if (event.key() == Qt::Key_Backspace || event.key() == Qt::Key_Delete) {
        const bool isAll = event.modifiers() & Qt::ControlModifier;
        m_secret.resize(isAll || m_secret.empty() ? 0 : m_secret.size() - 1);
        ShowDots();
        return true;
    }
    const QString text = event.text();
    if (text.isEmpty() || !text[0].isPrint() ||
        event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier))
        return false;
    Add(text);
    return true;
}

void SecretField::keyPressEvent(QKeyEvent* event) {
    event->setAccepted(TakeKey(*event));
}

// Characters that take several keys.
void SecretField::inputMethodEvent(QInputMethodEvent* event) {
    Add(event->commitString());
}

bool SecretField::Accepts(QChar character) const {
    return m_characters == Digits ? character >= '0' && character <= '9'
                                  : character >= ' ' && character <= '~';
}

void SecretField::Add(const QString& text) {
    for (const QChar character : text) {
        if (Accepts(character) && m_secret.size() < m_longest)
            m_secret.push_back(static_cast<unsigned char>(character.toLatin1()));
    }
    ShowDots();
}

void SecretField::ShowDots() {
    setText(QString(static_cast<int>(m_secret.size()), QLatin1Char('x')));
}

void PressKey(QLineEdit& field, int key, const QString& text) {
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
    QCoreApplication::sendEvent(&field, &event);
}

} // namespace prompter
