#include "Keyboard.h"

#include "Common/SecretField.h"
#include "Common/Window.h"

#include <QHBoxLayout>
#include <QPushButton>

#include <array>

namespace prompter {

namespace {

constexpr int kLongestRow = 11;
constexpr double kProportion = 1.3; // of a character's key

using Rows = std::array<const char*, 4>;
constexpr Rows kLetters = {"1234567890", "qwertyuiop", "asdfghjkl", "zxcvbnm"};
constexpr Rows kSymbols = {"1234567890", "!\"#$%&'()*+", ",-./:;<=>?@", "[\\]^_`{|}~"};
constexpr Rows kMachineReadable = {"1234567890", "QWERTYUIOP", "ASDFGHJKL", "ZXCVBNM<"};

} // namespace

Keyboard::Keyboard(Characters characters, QLineEdit* first)
    : m_characters(characters), m_field(first) {
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(0, 0, 0, 0);
    for (std::size_t i = 0; i < kLetters.size(); ++i) {
        auto* row = new QHBoxLayout;
        layout->addLayout(row);
        row->addStretch();
        m_rows.emplace_back();
        for (int column = 0; column < kLongestRow; ++column) {
            QPushButton* key = NewKey(QString(), 1);
            connect(key, &QPushButton::clicked, this,
                    [this, key] { PressKey(Field(), 0, key->property("character").toString()); });
            row->addWidget(key);
            m_rows.back().push_back(key);
        }
        row->addStretch();
    }
    auto* last = new QHBoxLayout;
    layout->addLayout(last);
    last->addStretch();
    if (characters == Printable) {
        m_shift = NewSwitch(tr("Shift"), tr("Capital letters"), 2);
        m_symbols = NewSwitch(QStringLiteral("!?#"), tr("Symbols"), 2);
        last->addWidget(m_shift);
        last->addWidget(m_symbols);
        last->addWidget(NewKeyFor(0, tr("Space"), QStringLiteral(" "), 4));
    }
    last->addWidget(NewKeyFor(Qt::Key_Backspace, tr("Delete"), QString(), 2));
    last->addStretch();
    setFixedWidth(layout->sizeHint().width()); // with the keys that only some characters need
    ShowCharacters();
}

// A key leaves the focus in the field.
QPushButton* Keyboard::NewKey(const QString& caption, double width) {
    auto* key = new QPushButton(caption);
    key->setFocusPolicy(Qt::NoFocus);
    key->setAutoDefault(false);
    const int height = fontMetrics().height() * 2;
    key->setFixedSize(static_cast<int>(height * kProportion * width), height);
    return key;
}

QPushButton* Keyboard::NewKeyFor(int code, const QString& caption, const QString& text,
                                 double width) {
    QPushButton* key = NewKey(caption, width);
    connect(key, &QPushButton::clicked, this,
            [this, code, text] { PressKey(Field(), code, text); });
    return key;
}

QPushButton* Keyboard::NewSwitch(const QString& caption, const QString& name, double width) {
    QPushButton* key = NewKey(caption, width);
    key->setCheckable(true);
    key->setAccessibleName(name);
    connect(key, &QPushButton::toggled, this, [this] { ShowCharacters(); });
    return key;
}

void Keyboard::ShowCharacters() {
    const bool hasSymbols = m_symbols && m_symbols->isChecked();
    const Rows& rows = m_characters == MachineReadable ? kMachineReadable
                       : hasSymbols                    ? kSymbols
                                                       : kLetters;
    if (m_shift)
        m_shift->setEnabled(!hasSymbols);
    for (std::size_t i = 0; i < rows.size(); ++i) {
        QString characters = QString::fromLatin1(rows[i]);
        if (m_shift && m_shift->isChecked())
            characters = characters.toUpper();
        for (int column = 0; column < kLongestRow; ++column) {
            QPushButton* key = m_rows[i][static_cast<std::size_t>(column)];
            const QString character = characters.mid(column, 1);
            key->setVisible(!character.isEmpty());
            key->setText(AsCaption(character));
            key->setProperty("character", character);
        }
    }
}

QLineEdit& Keyboard::Field() {
    if (auto* field = qobject_cast<QLineEdit*>(window()->focusWidget()))
        m_field = field;
    return *m_field;
}

} // namespace prompter
