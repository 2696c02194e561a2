/*
 * Checks which translations are taken over from the prompter and what becomes of names put into
 * texts. The scripted program answers each English text with its translation or with the text
 * itself, and Text() then looks texts up by number. Until a translation is loaded, and wherever
 * one is refused, the English text stays.
 */
#include "DialogBridge/Dialogs/ResourceTexts.h"

#include "ScriptedPrompter.h"

#include <chrono>
#include <future>

namespace {

std::wstring Text(int id) {
    // A number that isn't known leaves the buffer as it was, which "untouched" makes visible.
    wchar_t text[256] = L"untouched";
    TranslateResourceText(nullptr, id, text);
    return text;
}

} // namespace

TEST(ResourceTexts, TakesOnlyTranslationsThatFitTheirFormats) {
    test::ScriptedPrompter prompter;
    const std::string longest(255, 'x');
    // Refused are an empty text, "%n", a lone percent sign, one "%s" too many, "%s" for "%d" and a
    // missing "%d". The 255 letters just fit the 256 characters of a buffer and are taken.
    prompter.Play("translate\n"
                  "Cancel=Abbrechen\n"
                  "OK=\n"
                  "Close=" +
                  longest +
                  "\n"
                  "Enter PIN=%n\n"
                  "PIN code=PIN 100%\n"
                  "Please authenticate by entering %s=%s eingeben\n"
                  "Please authenticate by entering %s on PIN-pad=%s %s\n"
                  "PIN will be blocked after %d incorrect presentation(s).=noch %s\n"
                  "Card contains one or more certificates that will expire in less than %d day(s).="
                  "bald\n");
    EXPECT_EQ(Text(7020), L"Cancel");
    // Others wait until it is loaded, once for all.
    std::future<void> other = std::async(std::launch::async, [] {
        InitLocalization(nullptr, "GUICore");
        EXPECT_EQ(Text(7020), L"Abbrechen");
    });
    InitLocalization(nullptr, "Pinpad");
    EXPECT_EQ(Text(7020), L"Abbrechen");
    other.get();
    // One "TRANSLATE" line for two calls: the second caller waited for the first instead of
    // starting a program of its own.
    EXPECT_EQ(prompter.Record(), "TRANSLATE\nrequests 71\n");
    EXPECT_TRUE(test::HasNoChildren());

    const struct {
        int id;
        std::wstring text;
    } cases[] = {
        {7045, L"OK"},
        {8058, std::wstring(255, L'x')},
        {7050, L"Enter PIN"},
        {8055, L"PIN code"},
        {8042, L"%s eingeben"},
        {8943, L"Please authenticate by entering %s on PIN-pad"},
        {7049, L"PIN will be blocked after %d incorrect presentation(s)."},
        {8164, L"Card contains one or more certificates that will expire in less than %d day(s)."},
        {8173, L"Fingerprint not captured, please try to clean your scanner and check the "
               L"installation"},
        {9999, L"untouched"},
    };
    for (const auto& c : cases)
        EXPECT_EQ(Text(c.id), c.text);
}

TEST(ResourceTexts, StaysEnglishAtOnceWithoutAProperProgram) {
    test::ScriptedPrompter prompter;
    const auto start = std::chrono::steady_clock::now();
    // One text of 256 letters, one more than fits, is enough to drop the whole translation.
    for (const char* script : {"", "translate\nOK=" /* too long */}) {
        prompter.Play(script + (*script == '\0' ? "" : std::string(256, 'x')));
        EXPECT_TRUE(VC::ReadTranslation().empty());
    }
    std::filesystem::remove(prompter.Program());
    EXPECT_EQ(InitLocalization(nullptr, nullptr), 1);
    EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5))
        << "the time to start";
    EXPECT_EQ(Text(8052), L"Do you want to try again?");
    EXPECT_TRUE(test::HasNoChildren());
}

TEST(ResourceTexts, TakeNamesAsCardsHaveThem) {
    // A name may come as UTF-8 or with one byte a letter, so "\xc3\xbc" and "\xfc" give the same
    // letter. Line breaks become blanks, "%s" stays plain text and 300 letters are cut to 64.
    const struct {
        std::string label;
        std::wstring shown;
    } cases[] = {
        {"Schl\xc3\xbcssel", L"Schl\u00fcssel"},
        {"Schl\xfcssel", L"Schl\u00fcssel"},
        {"a\n\nb", L"a  b"},
        {"%s", L"%s"},
        {std::string(300, 'x'), std::wstring(64, L'x')},
    };
    for (const auto& c : cases)
        EXPECT_EQ(VC::TextWithName(VC::TextId::EnterNamedPinOnPad, VC::FromUtf8(c.label)),
                  L"Please authenticate by entering " + c.shown + L" on PIN-pad");
}
