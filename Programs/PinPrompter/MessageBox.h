// Something to read, and to answer with a button.
#pragma once

#include "Common/Window.h"

#include <QColor>
#include <QCoreApplication>

#include <vector>

namespace prompter {

class MessageBox : public Window {
    Q_DECLARE_TR_FUNCTIONS(MessageBox)

public:
    // The texts are the title and the message; the style is one of VC::MessageStyle.
    MessageBox(const std::vector<QString>& texts, int style);

    // With a label on a band of a colour.
    MessageBox(const std::vector<QString>& texts, const QString& label, const QColor& colour);
};

} // namespace prompter
