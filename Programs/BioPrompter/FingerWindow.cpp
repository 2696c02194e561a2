#include "FingerWindow.h"

#include "Common/SecretField.h"
#include "Hands.h"
#include "Record.h"
#include "Texts.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

namespace prompter {

namespace {

constexpr std::size_t kLongestPin = 64; // cards take far less

QLabel* NewCentredText() {
    QLabel* label = NewText(QString());
    label->setAlignment(Qt::AlignCenter);
    return label;
}

void ShowText(QLabel* label, const QString& text) {
    const bool isNews = !text.isEmpty() && text != label->text() && label->window()->isVisible();
    label->setText(text);
    label->setVisible(!text.isEmpty());
    if (isNews)
        Announce(label);
}

} // namespace

FingerWindow::FingerWindow(const BIODLG_DATA& record, VC::util::ISecureSocket& library)
    : Window(tr("Fingerprint Capture")), m_library(library) {
    const QString warning = TextOf(record.warning, kWarnings);
    if (!warning.isEmpty())
        AddMessage(warning, QStyle::SP_MessageBoxWarning);
    AddUnits();
    AddFingers();
    AddPin();
    m_ok = AddButton(tr("OK"), Confirmed);
    m_cancel = AddButton(tr("Cancel"), Cancelled);
    Show(record);
    if (m_ok->isHidden())
        m_hands->setFocus();
    else
        m_pin->setFocus();
}

void FingerWindow::Show(const BIODLG_DATA& record) {
    setWindowTitle(record.title == VC::BioAuthentication ? tr("User authentication")
                                                         : tr("Fingerprint Capture"));
    ShowUnits(record);
    ShowFingers(record);
    ShowPin(record);
    m_cancel->setVisible(record.flags[kHasCancel] != 0);
}

void FingerWindow::done(int result) {
    m_pin->TakeSecret();
    Tell(VC::BioExit, VC::kBioCancelled);
    Window::done(result);
}

// The library closes the window when it has all it needs.
void FingerWindow::Confirm() {
    m_pin->setFocus();
    m_pinState->clear(); // what is said again is heard again
    if (!m_pin->Refusal().isEmpty())
        return ShowText(m_pinState, m_pin->Refusal());
    const crypto::SecretVector pin = m_pin->TakeSecret();
    if (pin.empty())
        return ShowText(m_pinState, tr("No PIN has been entered yet."));
    m_library.encryptWrite(VC::BioPinEntered, pin.data(), static_cast<unsigned>(pin.size()));
    ShowText(m_pinState, tr("The PIN has been entered."));
}

void FingerWindow::AddUnits() {
    m_unitPart = new QWidget;
    m_units = new QComboBox;
    auto* layout = new QFormLayout(m_unitPart);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addRow(tr("Fingerprint sensor:"), m_units);
    connect(m_units, QOverload<int>::of(&QComboBox::activated), this,
            [this](int unit) { Tell(VC::BioUnitSelected, unit); });
    Content()->addWidget(m_unitPart);
}

void FingerWindow::AddFingers() {
    m_instruction = NewCentredText();
    m_fingerName = NewCentredText();
    m_fingerName->setFont(Enlarged(font(), 1.4));
    m_hands = new Hands([this](int finger) { Tell(VC::BioFingerSelected, finger); });
    m_legend = NewCentredText();
    Content()->addWidget(m_instruction);
    Content()->addWidget(m_fingerName);
    Content()->addWidget(m_hands, 0, Qt::AlignCenter);
    Content()->addWidget(m_legend);
}

void FingerWindow::AddPin() {
    m_pinPart = new QWidget;
    m_combination = NewCentredText();
    m_pin = new SecretField(SecretField::AnyCharacters, kLongestPin);
    m_pinState = NewText(QString());
    QSizePolicy policy = m_pinState->sizePolicy();
    policy.setRetainSizeWhenHidden(true); // no button moves away from under the mouse
    m_pinState->setSizePolicy(policy);
    auto* layout = new QFormLayout(m_pinPart);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->addRow(m_combination);
    layout->addRow(tr("Enter PIN:"), m_pin);
    layout->addRow(m_pinState);
    connect(m_pin, &QLineEdit::textChanged, this,
            [this] { ShowText(m_pinState, m_pin->Refusal()); });
    Content()->addWidget(m_pinPart);
}

void FingerWindow::ShowUnits(const BIODLG_DATA& record) {
    m_unitPart->setVisible(record.flags[kHasUnitChoice] != 0);
    m_units->clear();
    for (std::uint32_t i = 0; i < record.unitCount; ++i)
        m_units->addItem(QString::fromUtf8(record.unitNames[i]));
    m_units->setCurrentIndex(static_cast<int>(record.selectedUnit));
}

void FingerWindow::ShowFingers(const BIODLG_DATA& record) {
    m_hands->Show(record);
    ShowText(m_legend, m_hands->Legend());
    ShowText(m_instruction, TextOf(record.instruction, kInstructions));
    ShowText(m_fingerName, TextOf(record.fingerName, kFingerNames));
}

// Anything that is said of a PIN means that there is one.
void FingerWindow::ShowPin(const BIODLG_DATA& record) {
    const bool hasPin = record.pinLabel != 0 || record.pinState != 0 || record.combination != 0;
    const QString state = TextOf(record.pinState, kPinStates);
    const bool isAsked = hasPin && state.isEmpty();
    m_pinPart->setVisible(hasPin);
    ShowText(m_combination, TextOf(record.combination, kCombinations));
    if (!isAsked || !m_pin->isEnabled())
        ShowText(m_pinState, state);
    m_pin->setEnabled(isAsked);
    m_ok->setVisible(isAsked);
}

void FingerWindow::Tell(VC::BioMessage type, int value) {
    m_library.encryptWrite(type, reinterpret_cast<const unsigned char*>(&value), sizeof value);
}

} // namespace prompter
