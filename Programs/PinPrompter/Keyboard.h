// A keyboard on the screen, for the field that has the focus.
#pragma once

#include <QCoreApplication>
#include <QLineEdit>

#include <vector>

class QPushButton;

namespace prompter {

class Keyboard : public QWidget {
    Q_DECLARE_TR_FUNCTIONS(Keyboard)

public:
    enum Characters { Printable, MachineReadable };

    // The keys go to `first` until another field had the focus.
    Keyboard(Characters characters, QLineEdit* first);

private:
    QPushButton* NewKey(const QString& caption, double width); // 1 for a character
    QPushButton* NewKeyFor(int key, const QString& caption, const QString& text, double width);
    QPushButton* NewSwitch(const QString& caption, const QString& name, double width);
    void ShowCharacters();
    QLineEdit& Field();

    Characters m_characters;
    QLineEdit* m_field;
    std::vector<std::vector<QPushButton*>> m_rows;
    QPushButton* m_shift = nullptr;
    QPushButton* m_symbols = nullptr;
};

} // namespace prompter
