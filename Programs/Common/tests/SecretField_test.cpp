#include "Common/SecretField.h"
#include "Common/Window.h"

#include <QApplication>
#include <QKeyEvent>
#include <QVBoxLayout>
#include <QWindow>

#include <gtest/gtest.h>

#include <functional>
#include <string>

#ifdef __SANITIZE_ADDRESS__
// Qt keeps its screen for good.
extern "C" __attribute__((visibility("default"))) const char* __lsan_default_suppressions() {
    return "leak:libQt5\nleak:libqoffscreen\n";
}
#endif

using prompter::SecretField;

namespace {

using Actions = std::function<void(SecretField&)>;

void Press(SecretField& field, int key, const QString& text = {},
           Qt::KeyboardModifiers modifiers = Qt::NoModifier) {
    QKeyEvent event(QEvent::KeyPress, key, modifiers, text);
    QCoreApplication::sendEvent(&field, &event);
}

void Type(SecretField& field, const QString& text) {
    for (const uint character : text.toUcs4())
        Press(field, 0, QString::fromUcs4(&character, 1));
}

Actions Typed(const QString& text) {
    return [text](SecretField& field) { Type(field, text); };
}

std::string SecretIn(const SecretField& field) {
    return {field.Secret().begin(), field.Secret().end()};
}

class SecretFieldTest : public testing::Test {
protected:
    static void SetUpTestSuite() {
        static char name[] = "test";
        static char* arguments[] = {name, nullptr};
        static int count = 1;
        qputenv("QT_QPA_PLATFORM", "offscreen");
        static const QApplication application(count, arguments);
    }
};

} // namespace

TEST_F(SecretFieldTest, HasTheBytesThatProgramsGiveToCards) {
    const struct {
        const char* name;
        Actions actions;
        std::string secret;
        int dots;
    } cases[] = {
        {"two to four bytes", Typed(u8"Grün1€😀"), u8"Grün1€😀", 7},
        {"decomposed", Typed(u8"u\u0308"), u8"u\u0308", 2},
        {"joiner", Typed(u8"a\u200Cb"), u8"a\u200Cb", 3},
        {"several by one key", [](auto& field) { Press(field, 0, u8"ü-语"); }, u8"ü-语", 3},
        {"Backspace",
         [](auto& field) {
             Type(field, u8"aü😀");
             Press(field, Qt::Key_Backspace, "\b");
             Press(field, Qt::Key_Backspace, "\b");
         },
         "a", 1},
        {"keys without characters",
         [](auto& field) {
             Press(field, Qt::Key_Backspace, "\b");
             Press(field, Qt::Key_Escape, "\x1B");
             Press(field, Qt::Key_A, "a", Qt::AltModifier);
         },
         "", 0},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        SecretField field(SecretField::AnyCharacters, 15);
        each.actions(field);
        EXPECT_EQ(SecretIn(field), each.secret);
        EXPECT_EQ(field.text().size(), each.dots);
        EXPECT_EQ(field.Refusal(), "");
    }
}

TEST_F(SecretFieldTest, RefusesWhatItCantTakeUntilThatIsRemoved) {
    const struct {
        const char* name;
        SecretField::Characters characters;
        Actions actions;
        int dots;
        std::string taken;
    } cases[] = {
        {"too many digits", SecretField::Digits, Typed("123456"), 6, "1234"},
        {"letter among digits", SecretField::Digits, Typed("12a4"), 4, "12"},
        {"digits of another script", SecretField::Digits, Typed(u8"12\u0663"), 3, "12"},
        {"too many bytes", SecretField::AnyCharacters, Typed(u8"12€4"), 4, "12"},
        {"half a character", SecretField::AnyCharacters,
         [](auto& field) { Press(field, 0, QString("1") + QChar(0xD83D)); }, 2, "1"},
        {"several lines", SecretField::AnyCharacters, [](auto& field) { Press(field, 0, "12\n3"); },
         4, "12"},
        {"pasted", SecretField::AnyCharacters,
         [](auto& field) {
             Type(field, "12");
             Press(field, Qt::Key_V, "\x16", Qt::ControlModifier);
         },
         3, "12"},
    };
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        SecretField field(each.characters, 4);
        each.actions(field);
        EXPECT_EQ(field.text().size(), each.dots);
        for (int i = each.dots; i > static_cast<int>(each.taken.size()); --i) {
            EXPECT_NE(field.Refusal(), "");
            Press(field, Qt::Key_Backspace);
        }
        EXPECT_EQ(field.Refusal(), "");
        EXPECT_EQ(SecretIn(field), each.taken);

        each.actions(field);
        field.TakeSecret();
        EXPECT_EQ(field.text() + field.Refusal(), "");
    }
}

// In its window, on a desktop that tells which keys these are, as all but X11 do.
TEST_F(SecretFieldTest, IsOnlyShortenedByKeysThatRepeatThemselves) {
    struct Entry : prompter::Window {
        Entry() : Window("PIN") {
            Content()->addWidget(field);
            field->setFocus();
            AddButton("OK", Confirmed);
        }
        SecretField* const field = new SecretField(SecretField::Digits, 8);
    } window;
    window.show();
    const auto press = [&](int key, const QString& text, bool isRepeat) {
        QKeyEvent event(QEvent::KeyPress, key, Qt::NoModifier, text, isRepeat);
        QCoreApplication::sendEvent(window.windowHandle(), &event);
    };
    for (const bool isRepeat : {false, false, true})
        press(Qt::Key_1, "1", isRepeat);
    EXPECT_EQ(SecretIn(*window.field), "11");
    press(Qt::Key_Backspace, "\b", true);
    press(Qt::Key_Return, "\r", true);
    EXPECT_EQ(SecretIn(*window.field), "1");
    EXPECT_TRUE(window.isVisible());
    press(Qt::Key_Return, "\r", false);
    EXPECT_FALSE(window.isVisible());
}
