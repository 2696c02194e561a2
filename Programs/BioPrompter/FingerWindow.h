// The window in which the user gives a fingerprint, a PIN, or both.
#pragma once

#include "Common/Window.h"
#include "DialogBridge/Protocol/BioProtocol.h"
#include "DialogBridge/Protocol/SecureSocket.h"

#include <QCoreApplication>

class QComboBox;

namespace prompter {

class Hands;
class SecretField;

class FingerWindow : public Window {
    Q_DECLARE_TR_FUNCTIONS(FingerWindow)

public:
    // Tells the library what the user does, also when he closes the window.
    FingerWindow(const BIODLG_DATA& record, VC::util::ISecureSocket& library);

    // The warning is that of the beginning, and stays.
    void Show(const BIODLG_DATA& record);

    void done(int result) override;

protected:
    void Confirm() override;

private:
    void AddUnits();
    void AddFingers();
    void AddPin();
    void ShowUnits(const BIODLG_DATA& record);
    void ShowFingers(const BIODLG_DATA& record);
    void ShowPin(const BIODLG_DATA& record);
    void Tell(VC::BioMessage type, int value);

    VC::util::ISecureSocket& m_library;
    QWidget* m_unitPart;
    QComboBox* m_units;
    QLabel* m_instruction;
    QLabel* m_fingerName;
    Hands* m_hands;
    QLabel* m_legend;
    QWidget* m_pinPart;
    QLabel* m_combination;
    SecretField* m_pin;
    QLabel* m_pinState;
    QPushButton* m_ok;
    QPushButton* m_cancel;
};

} // namespace prompter
