/*
 * Loads small INI texts and checks what the lookups of an ini object make of them: the grammar,
 * numbers and flags, copies into a buffer, and several files in one object. Load writes its text
 * over the same file, but m_ini keeps what earlier calls have added, so a test that calls it twice
 * sees both texts.
 */
#include "Platform/ini.h"

#include "TestSupport.h"

#include <gtest/gtest.h>

#include <climits>

namespace {

class Ini : public testing::Test {
protected:
    int Load(const std::string& content) {
        test::WriteFile(m_path, content);
        return m_ini.load(m_path.c_str());
    }

    test::TempDir m_directory;
    std::string m_path = m_directory / "file.ini";
    ini m_ini;
};

TEST_F(Ini, FindsValuesByTheGrammar) {
    // With "a=" this makes 255 characters, after which a line is cut. The rest, "b=" and so on,
    // counts as a new line.
    const std::string filler(253, 'x');
    ASSERT_EQ(Load("early = 1\n"
                   "[[ Keys ]]\r\n"
                   "  k = a = b  \r\n"
                   "k = second\n"
                   "=x\n"
                   "\ttab\t=\t1\n"
                   "#hash = 1\n"
                   ";semicolon = 1\n"
                   " #blank = 1\n"
                   "no entry\n"
                   "[Open\n"
                   "[Text] behind = 1\n"
                   "[Keys]\n"
                   "late = 1\n"
                   "[]\n"
                   "hidden = 1\n"
                   "[Long]\n"
                   "a=" +
                   filler + "b=" + filler +
                   "\n"
                   "last=1\r"),
              0);
    // The first match wins, for keys as for sections, so "late" in the second [Keys] isn't found.
    // Blanks are trimmed but tabs are not, and "#" marks a comment only in the first column.
    const struct {
        const char* section;
        const char* key;
        std::string value;
    } cases[] = {
        {"", "early", "1"},      {"Keys", "k", "a = b"},
        {"keys", "k", ""},       {"Keys", "K", ""},
        {"Keys", "", "x"},       {"Keys", "\ttab\t", "\t1"},
        {"Keys", "#hash", ""},   {"Keys", ";semicolon", ""},
        {"Keys", "#blank", "1"}, {"Keys", "[Text] behind", "1"},
        {"Keys", "late", ""},    {"", "hidden", ""},
        {"Long", "a", filler},   {"Long", "b", filler},
        {"Long", "last", "1"},   {"Missing", "k", ""},
    };
    for (const auto& [section, key, value] : cases)
        EXPECT_EQ(m_ini.value(section, key), value) << section << "/" << key;
}

TEST_F(Ini, ReadsNumbersAndFlags) {
    ASSERT_EQ(Load("[n]\nzero=0\none=1\nlarge=300\nnegative=-2x\nword=yes\nhuge=99999999999\n"), 0);
    const struct {
        const char* key;
        int number;
    } cases[] = {{"zero", 0}, {"one", 1},     {"large", 300},   {"negative", -2},
                 {"word", 0}, {"missing", 0}, {"huge", INT_MAX}};
    for (const auto& [key, expected] : cases) {
        int number = -1;
        // Starts as the opposite of what is expected, so a flag that isn't written is noticed.
        bool flag = expected == 0;
        EXPECT_EQ(m_ini.read_int("n", key, &number), 0);
        EXPECT_EQ(m_ini.read_bool("n", key, &flag), 0);
        EXPECT_EQ(number, expected) << key;
        EXPECT_EQ(flag, expected != 0) << key;
    }
}

TEST_F(Ini, CopiesAValueWithoutATerminator) {
    ASSERT_EQ(Load("[s]\nk=abc\n"), 0);
    char buffer[] = "?????";
    char* out = buffer;
    // Without a buffer the call only tells the length.
    EXPECT_EQ(m_ini.read_string("s", "k", nullptr), 3);
    EXPECT_EQ(m_ini.read_string("s", "k", &out), 3);
    EXPECT_EQ(m_ini.read_string("s", "missing", &out), 0);
    // The marks behind "abc" show that no terminator is written and that the missing key has left
    // the buffer alone.
    EXPECT_STREQ(buffer, "abc??");
}

TEST_F(Ini, AddsFilesAndKeepsThemWhenOneCannotBeRead) {
    ASSERT_EQ(Load("[a]\nk=1\n"), 0);
    ASSERT_EQ(Load("k=2\n[b]\nk=3\n"), 0);
    EXPECT_EQ(m_ini.load((m_directory / "missing").c_str()), 1);
    EXPECT_EQ(m_ini.load(m_directory.Path().c_str()), 1);
    EXPECT_EQ(m_ini.load(nullptr), 1);
    EXPECT_EQ(m_ini.value("a", "k"), "1");
    // The second file starts outside of a section, although the first one ended in [a].
    EXPECT_EQ(m_ini.value("", "k"), "2");
    EXPECT_EQ(m_ini.value("b", "k"), "3");
    // The three failed loads have added nothing.
    EXPECT_EQ(m_ini.text(), "[a]\nk=1\nk=2\n[b]\nk=3\n");
}

} // namespace
