// The window with keys for a PIN of digits, which is open for a limited time.
#pragma once

#include "Common/Window.h"

#include <QCoreApplication>
#include <QTimer>

#include <array>
#include <string>
#include <vector>

namespace prompter {

class SecretField;

struct PinLimits {
    std::size_t shortest;
    std::size_t longest;
    int secondsToStart;  // until the first digit
    int secondsToFinish; // from then on
};

// The digits of the keys, in reading order. Of ten different bytes each key shows how many of the
// others are smaller than its own; for anything else the order is random.
std::array<int, 10> DigitsOfKeys(const std::string& layout);

class PinPad : public Window {
    Q_DECLARE_TR_FUNCTIONS(PinPad)

public:
    // The texts are the title, the instruction and the captions of the field and of the button that
    // cancels.
    PinPad(const std::vector<QString>& texts, const std::array<int, 10>& digits,
           const PinLimits& limits);

    const SecretField& Field() const { return *m_field; }

protected:
    void Confirm() override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    QLayout* NewKeys(const std::array<int, 10>& digits);
    void OnChange();
    void CountDown();
    void ShowTime();
    static QString TimeLeft(int seconds);

    PinLimits m_limits;
    SecretField* m_field;
    QLabel* m_time;
    QTimer m_clock;
    int m_secondsLeft;
    bool m_hasStarted = false;
};

} // namespace prompter
