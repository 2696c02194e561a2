#include "MessageBox.h"

#include "DialogBridge/Protocol/PinProtocol.h"

#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

#include <cmath>

namespace prompter {

namespace {

QStyle::StandardPixmap IconOf(int style) {
    switch (style) {
    case VC::InformationStyle:
        return QStyle::SP_MessageBoxInformation;
    case VC::QuestionStyle:
        return QStyle::SP_MessageBoxQuestion;
    default:
        return QStyle::SP_MessageBoxWarning;
    }
}

// As the eye sees it, not as the numbers say: green is far brighter than blue.
double Brightness(const QColor& colour) {
    const auto light = [](double part) { return std::pow(part, 2.2); };
    return 0.21 * light(colour.redF()) + 0.72 * light(colour.greenF()) +
           0.07 * light(colour.blueF());
}

QLabel* NewBand(const QString& text, const QColor& colour) {
    constexpr double kAsFarFromBlackAsFromWhite = 0.18;
    QLabel* band = NewText(text);
    QPalette palette = band->palette();
    palette.setColor(QPalette::Window, colour);
    palette.setColor(QPalette::WindowText,
                     Brightness(colour) > kAsFarFromBlackAsFromWhite ? Qt::black : Qt::white);
    band->setPalette(palette);
    band->setAutoFillBackground(true);
    band->setAlignment(Qt::AlignCenter);
    band->setMargin(QFontMetrics(band->font()).height() / 2);
    band->setFont(Enlarged(band->font(), 1.2));
    return band;
}

} // namespace

MessageBox::MessageBox(const std::vector<QString>& texts, int style) : Window(texts[0]) {
    AddMessage(texts[1], IconOf(style));
    const bool isOnlyOk =
        style == VC::InformationStyle || style == VC::WarningStyle || style == VC::ConfirmStyle;
    if (isOnlyOk || style == VC::QuestionStyle)
        AddButton(tr("OK"), Confirmed)->setFocus();
    else
        AddButton(tr("Retry"), Retried)->setFocus();
    if (!isOnlyOk)
        AddButton(tr("Cancel"), Cancelled);
}

MessageBox::MessageBox(const std::vector<QString>& texts, const QString& label,
                       const QColor& colour)
    : Window(texts[0]) {
    Content()->addWidget(NewBand(label, colour));
    AddMessage(texts[1], QStyle::SP_MessageBoxInformation);
    AddButton(tr("OK"), Confirmed)->setFocus();
}

} // namespace prompter
