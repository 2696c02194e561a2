// The choice of a finger, on a picture of both hands that also shows which ones the card takes.
#pragma once

#include "DialogBridge/Protocol/BioProtocol.h"

#include <QCoreApplication>
#include <QWidget>

#include <array>
#include <functional>

namespace prompter {

class Hands : public QWidget {
    Q_DECLARE_TR_FUNCTIONS(Hands)

public:
    explicit Hands(const std::function<void(int finger)>& onChoice);

    // The choice isn't reported.
    void Show(const BIODLG_DATA& record);

    // What the marks on fingers mean; empty when there are none.
    QString Legend() const { return m_legend; }

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    class Finger;

    void LetTabReach(int chosen);

    std::array<Finger*, kFingers> m_fingers;
    QString m_legend;
};

} // namespace prompter
