// The window for what is written on a card or known to its owner, other than by the PIN pad.
#pragma once

#include "Common/Window.h"
#include "CryptoTools/SecretBytes.h"

#include <QCoreApplication>

#include <vector>

class QLineEdit;

namespace prompter {

class EntryWindow : public Window {
    Q_DECLARE_TR_FUNCTIONS(EntryWindow)

public:
    enum Kind { Secret, MachineReadableZone };

    // The texts are the title, the message and the captions of the confirming and the cancelling
    // button.
    EntryWindow(Kind kind, const std::vector<QString>& texts, bool hasKeyboard);

    // One, or up to three lines of the machine readable zone.
    std::vector<crypto::SecretVector> Secrets() const;

protected:
    void Confirm() override;

private:
    void AddSecretField(const QString& name);
    void AddLines();

    std::vector<QLineEdit*> m_fields;
};

} // namespace prompter
