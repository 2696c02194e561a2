/*
 * Turns key presses into UTF-8 bytes kept apart from the line edit, which is given only a row of
 * x's. A key goes through TakeKey, which removes, refuses a paste or asks the composer for text;
 * Add then checks each code point and either appends it or has it counted as refused. ShowDots
 * draws from the bytes and that count together, so it has to run after a change to either. After a
 * refusal no byte is added until the count is back at zero.
 */
#include "Common/SecretField.h"

#include <QKeyEvent>

#include <algorithm>

namespace prompter {

namespace {

constexpr std::size_t kLongestCharacter = 4;

// The other bytes of a character look like 10xxxxxx. "é" is C3 A9: C3 passes and A9 doesn't, so
// counting the bytes that pass counts characters.
bool IsFirstOfCharacter(unsigned char byte) {
    return (byte & 0xC0) != 0x80;
}

// Such as Return, which is no part of a character.
bool IsCommand(const QKeyEvent& event) {
    const QString text = event.text();
    return (!text.isEmpty() && text[0].category() == QChar::Other_Control) ||
           event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
}

void AppendUtf8(crypto::SecretVector& bytes, char32_t character) {
    constexpr unsigned char kFirstByte[kLongestCharacter] = {0x00, 0xC0, 0xE0, 0xF0};
    // How many bytes follow the first. U+20AC has 2: E0 | 2 gives E2, then come 82 and AC with six
    // bits each.
    int rest = character < 0x80 ? 0 : character < 0x800 ? 1 : character < 0x10000 ? 2 : 3;
    bytes.push_back(static_cast<unsigned char>(kFirstByte[rest] | character >> 6 * rest));
    while (rest-- > 0)
        bytes.push_back(static_cast<unsigned char>(0x80 | (character >> 6 * rest & 0x3F)));
}

} // namespace

SecretField::SecretField(Characters characters, std::size_t longest)
    : m_characters(characters), m_longest(longest) {
    // Add goes past the limit by one character before it takes that back. With this room the
    // buffer needn't move while the user types.
    m_secret.reserve(longest + kLongestCharacter);
    setEchoMode(Password);
    // Qt brings what input methods make before the keys that still wait.
    setAttribute(Qt::WA_InputMethodEnabled, false);
    setContextMenuPolicy(Qt::NoContextMenu);
    setAcceptDrops(false);
    connect(this, &QLineEdit::selectionChanged, this, &QLineEdit::deselect);
}

QString SecretField::Refusal() const {
    return m_refused == 0 && m_composer.IsAmidCharacter() ? WhatToType() : m_refusal;
}

// The swap leaves an empty buffer of the same capacity for further typing. Clear also forgets a
// refusal, so Refusal() has to be asked before.
crypto::SecretVector SecretField::TakeSecret() {
    crypto::SecretVector secret;
    secret.reserve(m_secret.capacity());
    secret.swap(m_secret);
    Clear();
    ShowDots();
    return secret;
}

bool SecretField::TakeKey(const QKeyEvent& event) {
    if (event.key() == Qt::Key_Backspace || event.key() == Qt::Key_Delete) {
        const bool isAll = event.modifiers() & Qt::ControlModifier;
        isAll ? Clear() : RemoveLast();
    } else if (event.matches(QKeySequence::Paste)) {
        // Tested before IsCommand, for which Ctrl+V is a command: the user would get no message.
        Refuse(tr("Nothing can be pasted here."));
    } else {
        const QString text = IsCommand(event) ? QString() : m_composer.TextOf(event);
        if (text.isEmpty())
            return false;
        Add(text);
    }
    ShowDots();
    return true;
}

void SecretField::keyPressEvent(QKeyEvent* event) {
    // A key that isn't accepted goes on to the parent, which is how Return and Escape get to a
    // dialog.
    event->setAccepted(TakeKey(*event));
}

bool SecretField::Accepts(char32_t character) const {
    if (m_characters == Digits)
        return character >= '0' && character <= '9';
    // The null character that the composer gives for a failed sequence is a control character, so
    // it ends as a refusal. Half a surrogate pair has no UTF-8 form.
    const QChar::Category category = QChar::category(character);
    return category != QChar::Other_Control && category != QChar::Other_Surrogate;
}

QString SecretField::WhatToType() const {
    return m_characters == Digits ? tr("Please type digits only.")
                                  : tr("Please type each character.");
}

void SecretField::Add(const QString& text) {
    for (int i = 0; i < text.size(); ++i) {
        const bool isPair =
            text[i].isHighSurrogate() && i + 1 < text.size() && text[i + 1].isLowSurrogate();
        Add(isPair ? QChar::surrogateToUcs4(text[i], text[i + 1]) : text[i].unicode());
        i += isPair ? 1 : 0;
    }
}

void SecretField::Add(char32_t character) {
    // Later characters are refused as well, or the secret would close the gap that the user still
    // sees as a dot.
    if (m_refused > 0 || !Accepts(character))
        return Refuse(WhatToType());
    const std::size_t before = m_secret.size();
    AppendUtf8(m_secret, character);
    if (m_secret.size() <= m_longest)
        return;
    // The limit is in bytes, so the size is known only after encoding. With a limit of 8 and 7
    // bytes there, "é" makes 9, and both its bytes go.
    m_secret.resize(before);
    Refuse(m_characters == Digits ? tr("The PIN has at most %1 digits.").arg(m_longest)
                                  : tr("This is too long."));
}

// The first reason stays.
void SecretField::Refuse(const QString& reason) {
    if (m_refused++ == 0)
        m_refusal = reason;
}

void SecretField::RemoveLast() {
    // Undoes the newest first: an unfinished character, then the refused ones, then bytes. After
    // "12x4" in a field for digits, two Backspaces clear the refusal and the third removes the 2.
    if (m_composer.IsAmidCharacter())
        return m_composer.Reset();
    if (m_refused > 0) {
        if (--m_refused == 0)
            m_refusal.clear();
        return;
    }
    const auto last = std::find_if(m_secret.rbegin(), m_secret.rend(), IsFirstOfCharacter);
    // base() points one behind the byte that was found. In 61 C3 A9 that byte is C3, and the
    // erasing starts there.
    if (last != m_secret.rend())
        m_secret.erase(last.base() - 1, m_secret.end());
}

void SecretField::Clear() {
    m_composer.Reset();
    m_secret.clear();
    m_refused = 0;
    m_refusal.clear();
}

void SecretField::ShowDots() {
    const auto taken = std::count_if(m_secret.begin(), m_secret.end(), IsFirstOfCharacter);
    setText(QString(static_cast<int>(taken) + m_refused, QLatin1Char('x')));
}

void PressKey(QLineEdit& field, int key, const QString& text) {
    QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text);
    QCoreApplication::sendEvent(&field, &event);
}

} // namespace prompter
