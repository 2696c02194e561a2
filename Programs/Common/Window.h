// What the windows of all programs have in common: they come to the front with the focus, show
// texts as they are, and end with a button. A key that repeats by itself neither confirms nor
// cancels. Except on X11 it also writes only where the user sees it.
#pragma once

#include <QDialog>
#include <QStyle>

#include <memory>
#include <utility>

class QDialogButtonBox;
class QHBoxLayout;
class QLabel;
class QPushButton;
class QVBoxLayout;

namespace prompter {

class Window : public QDialog {
public:
    // What exec() returns.
    enum Result { Cancelled = Rejected, Confirmed = Accepted, Retried };

    bool FitsOnScreen() const;

    // The first result stays, and so do the entries: keys that still wait don't count.
    void done(int result) override;

protected:
    explicit Window(const QString& title);

    QVBoxLayout* Content() const { return m_content; }
    QPushButton* AddButton(const QString& caption, Result result);

    void AddBesideButtons(QWidget* widget);
    void AddMessage(const QString& text, QStyle::StandardPixmap icon);

    // A place in the content for what is wrong with the entry; an empty text clears it. With a
    // field it leads back to that.
    void AddComplaintLine();
    void Complain(const QString& text, QWidget* field = nullptr);

    // Called by the button for Confirmed; the window stays open until done() is called.
    virtual void Confirm() { done(Confirmed); }

    void showEvent(QShowEvent* event) override;
    bool eventFilter(QObject* window, QEvent* event) override;

private:
    bool MayRepeat(int key) const;

    std::pair<quint32, ulong> m_released; // the last key, and when
    QVBoxLayout* m_content;
    QHBoxLayout* m_footer;
    QDialogButtonBox* m_buttons;
    QWidget* m_complaintLine = nullptr;
    QLabel* m_complaint = nullptr;
};

// Makes the letters of later windows smaller; false when they are too small for that.
bool ReduceLetters();

// A user of large letters may have a small screen, and needs the buttons too.
template <typename Kind, typename... Parts>
std::unique_ptr<Kind> NewWindow(Parts&&... parts) {
    for (;;) {
        auto window = std::make_unique<Kind>(parts...);
        if (window->FitsOnScreen() || !ReduceLetters())
            return window;
    }
}

// A text of the library, over several lines where it is long.
QLabel* NewText(const QString& text);

// For those who don't see that a text has appeared or matters more now.
void Announce(QLabel* text);

// For a button: "&" marks no key.
QString AsCaption(QString text);

QFont Enlarged(QFont font, double factor);

} // namespace prompter
