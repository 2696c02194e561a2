#include "Hands.h"

#include "Texts.h"

#include <QPainter>
#include <QRadioButton>
#include <QSignalBlocker>

#include <algorithm>

namespace prompter {

namespace {

// What the card says of a finger. It may take those of which it says something else.
enum State : std::uint32_t { Missing = 1, Blocked = 2 };
constexpr QChar kMissingMark(0x2013);
constexpr QChar kBlockedMark(0x00D7);

// The left hand, as its owner sees it; the right one is its mirror image. The unit is the height of
// a line of text.
constexpr double kHandWidth = 10.7;
constexpr double kHandHeight = 8.4;
constexpr double kBetweenHands = 1;
constexpr double kWidth = 1.7; // of a finger
constexpr double kThumbLength = 3.9;
constexpr double kThumbAngle = 35;
constexpr QRectF kPalm(0, 5.2, 7.4, 3.2);
constexpr int kThumb = 4;
constexpr QRectF kPlaces[] = {{0, 1.9, kWidth, 3.1},
                              {1.9, 0.6, kWidth, 4.4},
                              {3.8, 0, kWidth, 5},
                              {5.7, 0.6, kWidth, 4.4},
                              {7.3, 3.5, 3.4, 4}};

QRectF OnScreen(const QRectF& place, bool isRight, double unit) {
    const double mirrored = 2 * kHandWidth + kBetweenHands - place.x() - place.width();
    return {(isRight ? mirrored : place.x()) * unit, place.y() * unit, place.width() * unit,
            place.height() * unit};
}

QRectF Centred(double width, double height) {
    return {-width / 2, -height / 2, width, height};
}

} // namespace

// To the keyboard and to screen readers it is one of ten radio buttons.
class Hands::Finger : public QRadioButton {
public:
    Finger(int index, QWidget* hands)
        : QRadioButton(hands), m_name(Translate(kFingerNames[index])),
          m_unit(hands->fontMetrics().height()) {
        const bool isRight = index > kThumb;
        const int place = isRight ? static_cast<int>(kFingers) - 1 - index : index;
        setGeometry(OnScreen(kPlaces[place], isRight, m_unit).toRect());
        m_length = kPlaces[place].height();
        if (place == kThumb) {
            m_length = kThumbLength;
            m_angle = isRight ? -kThumbAngle : kThumbAngle;
        }
    }

    void Show(std::uint32_t state) {
        m_mark = state == Blocked ? kBlockedMark : state == Missing ? kMissingMark : QChar();
        const QString text = state == Blocked   ? Hands::tr("%1 (blocked)").arg(m_name)
                             : state == Missing ? Hands::tr("%1 (not on the card)").arg(m_name)
                                                : m_name;
        setAccessibleName(text);
        setToolTip(text);
        setEnabled(m_mark.isNull());
        update();
    }

protected:
    bool hitButton(const QPoint& position) const override { return rect().contains(position); }

    void paintEvent(QPaintEvent*) override {
        const double line = m_unit / (hasFocus() ? 6 : 14);
        const QPalette& colours = palette();
        QPainter painter(this);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.translate(QRectF(rect()).center());
        painter.rotate(m_angle);
        painter.setPen(QPen(colours.color(QPalette::WindowText), line));
        if (isChecked())
            painter.setBrush(colours.color(QPalette::Active, QPalette::Highlight));
        else if (isEnabled())
            painter.setBrush(colours.base());
        const double radius = (kWidth * m_unit - line) / 2;
        painter.drawRoundedRect(Centred(2 * radius, m_length * m_unit - line), radius, radius);
        painter.rotate(-m_angle);
        painter.setPen(colours.color(QPalette::Active, isChecked() ? QPalette::HighlightedText
                                                                   : QPalette::WindowText));
        if (!m_mark.isNull())
            painter.drawText(Centred(m_unit, m_unit), Qt::AlignCenter, m_mark);
    }

private:
    const QString m_name;
    const double m_unit;
    double m_length;
    double m_angle = 0;
    QChar m_mark;
};

Hands::Hands(const std::function<void(int finger)>& onChoice) {
    const double unit = fontMetrics().height();
    setFixedSize(OnScreen({0, 0, 2 * kHandWidth + kBetweenHands, kHandHeight}, false, unit)
                     .toAlignedRect()
                     .size());
    for (std::size_t i = 0; i < kFingers; ++i) {
        const int index = static_cast<int>(i);
        m_fingers[i] = new Finger(index, this);
        connect(m_fingers[i], &QRadioButton::toggled, this, [this, onChoice, index](bool isChosen) {
            if (!isChosen)
                return;
            LetTabReach(index);
            onChoice(index);
        });
    }
}

void Hands::Show(const BIODLG_DATA& record) {
    const bool hadFocus = isAncestorOf(window()->focusWidget());
    const auto has = [&record](State state) {
        return std::any_of(std::begin(record.fingers), std::end(record.fingers),
                           [state](const auto& finger) { return finger.state == state; });
    };
    QStringList legend;
    if (has(Missing))
        legend += tr("%1 Not on the card").arg(kMissingMark);
    if (has(Blocked))
        legend += tr("%1 Blocked").arg(kBlockedMark);
    m_legend = legend.join(QStringLiteral("     "));

    for (std::size_t i = 0; i < kFingers; ++i)
        m_fingers[i]->Show(record.fingers[i].state);
    Finger* const chosen = m_fingers[record.selectedFinger];
    const QSignalBlocker unreported(chosen);
    chosen->setChecked(true);
    LetTabReach(static_cast<int>(record.selectedFinger));
    setFocusProxy(chosen);
    if (hadFocus)
        setFocus(); // the arrow keys lead on from there
}

// The other fingers are for the arrow keys.
void Hands::LetTabReach(int chosen) {
    const bool isUsable = m_fingers[static_cast<std::size_t>(chosen)]->isEnabled();
    for (std::size_t i = 0; i < kFingers; ++i)
        m_fingers[i]->setFocusPolicy(!isUsable || static_cast<int>(i) == chosen ? Qt::StrongFocus
                                                                                : Qt::ClickFocus);
}

void Hands::paintEvent(QPaintEvent*) {
    const double unit = fontMetrics().height();
    QPainter painter(this);
    painter.setRenderHint(QPainter::Antialiasing);
    QColor colour = palette().color(QPalette::Mid);
    colour.setAlphaF(0.5);
    painter.setPen(Qt::NoPen);
    painter.setBrush(colour);
    for (const bool isRight : {false, true})
        painter.drawRoundedRect(OnScreen(kPalm, isRight, unit), unit, unit);
}

} // namespace prompter
