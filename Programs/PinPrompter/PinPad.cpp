#include "PinPad.h"

#include "Common/SecretField.h"

#include <QButtonGroup>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QPushButton>
#include <QRandomGenerator>

#include <algorithm>
#include <numeric>
#include <set>

namespace prompter {

namespace {

constexpr int kColumns = 3;
constexpr int kLastSeconds = 10;

} // namespace

std::array<int, 10> DigitsOfKeys(const std::string& layout) {
    std::array<int, 10> digits;
    const std::set<unsigned char> bytes(layout.begin(), layout.end());
    if (layout.size() != digits.size() || bytes.size() != digits.size()) {
        std::iota(digits.begin(), digits.end(), 0);
        std::shuffle(digits.begin(), digits.end(), *QRandomGenerator::system());
        return digits;
    }
    std::transform(layout.begin(), layout.end(), digits.begin(), [&bytes](char byte) {
        const auto place = bytes.find(static_cast<unsigned char>(byte));
        return static_cast<int>(std::distance(bytes.begin(), place));
    });
    return digits;
}

PinPad::PinPad(const std::vector<QString>& texts, const std::array<int, 10>& digits,
               const PinLimits& limits)
    : Window(texts[0]), m_limits(limits),
      m_field(new SecretField(SecretField::Digits, limits.longest)), m_time(new QLabel),
      m_secondsLeft(limits.secondsToStart) {
    m_field->setAccessibleName(texts[2]);
    m_field->setFont(Enlarged(font(), 1.5));
    m_field->setAlignment(Qt::AlignCenter);
    Content()->addWidget(NewText(texts[1]));
    Content()->addWidget(NewText(texts[2]));
    Content()->addWidget(m_field);
    Content()->addLayout(NewKeys(digits));
    AddComplaintLine();
    AddBesideButtons(m_time);
    AddButton(tr("OK"), Confirmed);
    AddButton(texts[3], Cancelled);
    m_field->setFocus();
    connect(m_field, &QLineEdit::textChanged, this, [this] { OnChange(); });
    connect(&m_clock, &QTimer::timeout, this, [this] { CountDown(); });
    m_clock.start(1000);
    m_time->setMargin(fontMetrics().height() / 4);
    m_time->setText(TimeLeft(std::max(limits.secondsToStart, limits.secondsToFinish)));
    m_time->setMinimumWidth(m_time->sizeHint().width()); // or the buttons would move
    ShowTime();
}

void PinPad::Confirm() {
    const std::size_t length = m_field->Secret().size();
    if (!m_field->Refusal().isEmpty())
        Complain(m_field->Refusal(), m_field);
    else if (length == 0)
        Complain(tr("No digit has been entered yet."), m_field);
    else if (length < m_limits.shortest)
        Complain(tr("The PIN has at least %1 digits.").arg(m_limits.shortest), m_field);
    else
        done(Confirmed);
}

// Digits count wherever the focus is.
void PinPad::keyPressEvent(QKeyEvent* event) {
    if (m_field->hasFocus() && event->key() == Qt::Key_Down)
        focusNextChild();
    else if (m_field->hasFocus() || !m_field->TakeKey(*event))
        Window::keyPressEvent(event);
}

QLayout* PinPad::NewKeys(const std::array<int, 10>& digits) {
    auto* grid = new QGridLayout;
    auto* group = new QButtonGroup(this); // the arrows lead from key to key
    group->setExclusive(false);
    const auto addKey = [&](const QString& caption, int code, const QString& text, int place) {
        auto* key = new QPushButton(caption);
        key->setFont(Enlarged(font(), text.isEmpty() ? 1 : 1.5));
        key->setAutoDefault(false);
        key->setMinimumHeight(fontMetrics().height() * 3);
        connect(key, &QPushButton::clicked, this,
                [this, code, text] { PressKey(*m_field, code, text); });
        group->addButton(key);
        grid->addWidget(key, place / kColumns, place % kColumns);
    };
    for (std::size_t i = 0; i < digits.size(); ++i) {
        const QString digit = QString::number(digits[i]);
        addKey(digit, 0, digit, static_cast<int>(i < 9 ? i : i + 1)); // the last one in the middle
    }
    addKey(tr("Delete"), Qt::Key_Backspace, QString(), 11);
    return grid;
}

void PinPad::OnChange() {
    Complain(m_field->Refusal());
    if (m_hasStarted)
        return;
    m_hasStarted = true;
    m_secondsLeft = m_limits.secondsToFinish;
    m_clock.start(1000);
    ShowTime();
}

void PinPad::CountDown() {
    --m_secondsLeft;
    ShowTime();
    if (m_secondsLeft <= 0)
        reject();
}

void PinPad::ShowTime() {
    const bool isShort = m_secondsLeft <= kLastSeconds;
    m_time->setText(TimeLeft(m_secondsLeft));
    m_time->setAutoFillBackground(isShort);
    m_time->setBackgroundRole(isShort ? QPalette::Highlight : QPalette::NoRole);
    m_time->setForegroundRole(isShort ? QPalette::HighlightedText : QPalette::NoRole);
    if (m_secondsLeft == kLastSeconds)
        Announce(m_time);
}

QString PinPad::TimeLeft(int seconds) {
    return tr("Time left: %1 s").arg(seconds);
}

} // namespace prompter
