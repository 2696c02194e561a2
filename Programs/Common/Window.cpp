/*
 * Builds a dialog of fixed size from a content column and a footer with buttons, and filters the
 * keys on their way to it. Buttons lead to Confirm, which a subclass may override, or straight to
 * done. From the first showing on, the filter sits on the native window, where keys pass before a
 * widget gets them; it compares a press with the last release and asks MayRepeat whether a repeat
 * may go on. The functions at the end prepare texts and fonts, and ReduceLetters acts on the font
 * of the whole application.
 */
#include "Common/Window.h"

#include <QAccessible>
#include <QApplication>
#include <QCursor>
#include <QDialogButtonBox>
#include <QFontInfo>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QScreen>
#include <QVBoxLayout>
#include <QWindow>

#include <algorithm>

namespace prompter {

namespace {

constexpr int kUsualWidth = 50; // of a text, in characters
constexpr int kLongestWord = 40;
constexpr int kNarrowest = 40;    // window; most complaints fit
constexpr int kWidest = 70;       // for the sake of a title
constexpr int kTitleButtons = 12; // and the icon, beside a title
constexpr QSize kFrame(10, 40);   // about as large as window managers make it

// Lines break only between words, and a word may be longer than the screen is wide.
QString Breakable(const QString& text) {
    QString result;
    int word = 0;
    for (const QChar character : text) {
        word = character.isSpace() ? 0 : word + 1;
        result += character;
        // Allows a break, by a space without width, after the 39th and the 79th character of a
        // word, and so on. It never comes between the halves of a surrogate pair, which would
        // destroy the character.
        if (word % kLongestWord == kLongestWord - 1 && !character.isHighSurrogate())
            result += QChar(0x200B);
    }
    return result;
}

bool IsOnX11() {
    return QGuiApplication::platformName() == QLatin1String("xcb");
}

} // namespace

Window::Window(const QString& title)
    : m_content(new QVBoxLayout), m_footer(new QHBoxLayout), m_buttons(new QDialogButtonBox) {
    setWindowTitle(title);
    setWindowFlags(Qt::Dialog | Qt::WindowTitleHint | Qt::WindowCloseButtonHint |
                   Qt::WindowStaysOnTopHint);
    auto* layout = new QVBoxLayout(this);
    // The window takes the size that its layout wants and follows it when the content changes; the
    // user can't resize it.
    layout->setSizeConstraint(QLayout::SetFixedSize);
    const int margin = fontMetrics().height();
    layout->setContentsMargins(margin, margin, margin, margin);
    layout->setSpacing(margin);
    layout->addLayout(m_content);
    layout->addLayout(m_footer);
    m_content->setSpacing(margin / 2);
    const int character = fontMetrics().averageCharWidth();
    // A strut in a column sets its least width. With characters 8 pixels wide the bounds are 320
    // and 560, and a title of 300 pixels gives 300 + 96 = 396.
    m_content->addStrut(qBound(character * kNarrowest,
                               fontMetrics().horizontalAdvance(title) + character * kTitleButtons,
                               character * kWidest));
    m_footer->addWidget(m_buttons);
}

bool Window::FitsOnScreen() const {
    // There is no screen under the mouse where it is between screens; then the window's own screen
    // counts. The size comes from the layout, so this works before the window is shown.
    const QScreen* withMouse = QGuiApplication::screenAt(QCursor::pos());
    const QSize room = (withMouse ? withMouse : screen())->availableSize() - kFrame;
    const QSize size = layout()->totalSizeHint();
    return size.width() <= room.width() && size.height() <= room.height();
}

void Window::done(int result) {
    // Comes first, so that a key or click that still waits can't press another button. Nothing
    // here enables the window again.
    setEnabled(false);
    QDialog::done(result);
}

QPushButton* Window::AddButton(const QString& caption, Result result) {
    auto* button = m_buttons->addButton(AsCaption(caption), result == Cancelled
                                                                ? QDialogButtonBox::RejectRole
                                                                : QDialogButtonBox::AcceptRole);
    // Only Confirmed goes through Confirm, where a subclass can check the entry and keep the
    // window open. The other results end it at once.
    connect(button, &QPushButton::clicked, this, [this, result] {
        if (result == Confirmed)
            Confirm();
        else
            done(result);
    });
    button->setDefault(result != Cancelled);
    return button;
}

void Window::AddBesideButtons(QWidget* widget) {
    m_footer->insertWidget(0, widget);
}

void Window::AddMessage(const QString& text, QStyle::StandardPixmap icon) {
    auto* row = new QHBoxLayout;
    auto* picture = new QLabel;
    const int size = style()->pixelMetric(QStyle::PM_MessageBoxIconSize);
    picture->setPixmap(style()->standardIcon(icon).pixmap(size));
    row->addWidget(picture, 0, Qt::AlignTop);
    row->addWidget(NewText(text), 1);
    m_content->addLayout(row);
}

// It keeps its room while it is empty: no button moves away from under the mouse.
void Window::AddComplaintLine() {
    m_complaintLine = new QWidget;
    m_complaint = new QLabel;
    auto* icon = new QLabel;
    const int size = fontMetrics().height();
    icon->setPixmap(style()->standardIcon(QStyle::SP_MessageBoxWarning).pixmap(size));
    auto* line = new QHBoxLayout(m_complaintLine);
    line->setContentsMargins(0, 0, 0, 0);
    line->addWidget(icon);
    line->addWidget(m_complaint, 1);
    QSizePolicy policy = m_complaintLine->sizePolicy();
    policy.setRetainSizeWhenHidden(true);
    m_complaintLine->setSizePolicy(policy);
    m_complaintLine->hide();
    m_content->addWidget(m_complaintLine);
}

// Needs AddComplaintLine before it, as both pointers are null until then. The text is set and
// visible before it is announced, so that a screen reader finds it.
void Window::Complain(const QString& text, QWidget* field) {
    m_complaint->setText(text);
    m_complaintLine->setVisible(!text.isEmpty());
    if (!text.isEmpty())
        Announce(m_complaint);
    if (field)
        field->setFocus();
}

void Window::showEvent(QShowEvent* event) {
    QDialog::showEvent(event);
    // The native window exists only from the first showing on, so the constructor can't do this.
    // Installing the same filter again at a later showing doesn't double it.
    windowHandle()->installEventFilter(this); // keys come by there
    raise();
    activateWindow();
}

// For a key that repeats X11 only sends that it was released and pressed at the same time, and Qt
// misses many of these. A digit that was typed twice on a desktop that hung looks the same. Keys
// that a program sends, such as a screen reader, may have no time.
bool Window::eventFilter(QObject*, QEvent* event) {
    if (event->type() != QEvent::KeyPress && event->type() != QEvent::KeyRelease)
        return false;
    const auto& key = static_cast<const QKeyEvent&>(*event);
    const std::pair stroke(key.nativeScanCode(), key.timestamp());
    if (event->type() == QEvent::KeyRelease) {
        m_released = stroke;
        return false;
    }
    // A release of key 24 at time 5000 and a press of 24 at 5000 are a repeat; a press at 5080 is
    // a new one. Without X11 or without a time, Qt's own mark decides.
    const bool isRepeat =
        IsOnX11() && key.timestamp() != 0 ? stroke == m_released : key.isAutoRepeat();
    return isRepeat && !MayRepeat(key.key());
}

bool Window::MayRepeat(int key) const {
    const auto* field = qobject_cast<const QLineEdit*>(focusWidget());
    // On X11 what looks like a repeat may be a digit that the user typed, so it is dropped only
    // for keys that confirm, cancel or press a button. Elsewhere the same holds for fields that
    // show their text, where the user sees what a held key writes.
    if (IsOnX11() || (field && field->echoMode() == QLineEdit::Normal))
        return key != Qt::Key_Return && key != Qt::Key_Enter && key != Qt::Key_Escape &&
               (field || key != Qt::Key_Space); // which presses buttons
    // With hidden text, or no field at all, a held key may only remove.
    return key == Qt::Key_Backspace || key == Qt::Key_Delete;
}

bool ReduceLetters() {
    constexpr double kSmallest = 6;
    const QFont font = QApplication::font();
    // The lower bound also ends the loop in NewWindow. From 12 points, seven steps lead to about
    // 5.7, and the next call returns false.
    if (QFontInfo(font).pointSizeF() <= kSmallest)
        return false;
    QApplication::setFont(Enlarged(font, 0.9));
    return true;
}

QLabel* NewText(const QString& text) {
    auto* label = new QLabel(Breakable(text));
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    const QFontMetrics metrics = label->fontMetrics();
    // A short text asks for no more than its own width on one line, and a long one for 50
    // characters before it wraps. Without this a label that wraps may become much narrower.
    label->setMinimumWidth(
        std::min(metrics.size(0, label->text()).width(), metrics.averageCharWidth() * kUsualWidth));
    return label;
}

void Announce(QLabel* text) {
    QAccessibleEvent alert(text, QAccessible::Alert);
    QAccessible::updateAccessibility(&alert);
}

QString AsCaption(QString text) {
    return text.replace('&', QLatin1String("&&"));
}

QFont Enlarged(QFont font, double factor) {
    // QFontInfo knows the size in points even for a font that was set in pixels, for which the
    // font itself says -1. A factor below 1 makes it smaller.
    font.setPointSizeF(QFontInfo(font).pointSizeF() * factor);
    return font;
}

} // namespace prompter
