/*
 * Tests how an exception logs its debug text, keeps a shortened copy and finds an error code in
 * it. The logger is reached through the global g_ppCorelibLogger, which points to a pointer, so
 * both levels can be null. FakeLogger takes the place of the real one and collects each message as
 * a line, or throws when told to.
 */
#include "CoreLib/CardFrameworkException.h"

#include <gtest/gtest.h>

#include <cstdarg>
#include <stdexcept>
#include <string>
#include <vector>

#include "Platform/IVexLogger.h"

using VC::CardFrameworkException;

namespace {

class FakeLogger : public IVexLogger {
public:
    int vex_log_msg(int priority, const char* format, ...) override {
        if (fails)
            throw std::runtime_error("disk full");
        // The arguments have to be read in the order and with the types of the format: file, line,
        // function, text. The line number is fetched only to get past it, so the expected text
        // doesn't depend on it.
        va_list arguments;
        va_start(arguments, format);
        const std::string file = va_arg(arguments, const char*);
        va_arg(arguments, int); // the line number
        const std::string function = va_arg(arguments, const char*);
        const std::string text = va_arg(arguments, const char*);
        va_end(arguments);
        // The format is stored unexpanded, which lets the test compare it as well.
        lines.push_back(std::to_string(priority) + format + file + "|" + function + "|" + text);
        return 0;
    }
    int vex_log_xxd(int, const char*, const unsigned char*, int) override { return -1; }
    int vex_log_msg_xxd(int, const unsigned char*, int, const char*, ...) override { return -1; }
    bool IsInitialized() const override { return true; }
    bool GetLogParams(vex_log_param_tag*) const override { return false; }
    bool IsActivated() const override { return true; }

    std::vector<std::string> lines;
    bool fails = false;
};

} // namespace

TEST(CardFrameworkException, LogsTheWholeTextAndKeepsItsBeginning) {
    const std::string text(300, 'x');
    FakeLogger logger;
    IVexLogger* holder = nullptr;

    const CardFrameworkException unhooked(text.c_str());
    g_ppCorelibLogger = &holder;
    const CardFrameworkException withoutLogger(text.c_str());
    EXPECT_TRUE(logger.lines.empty());

    holder = &logger;
    const CardFrameworkException logged(text.c_str());
    // A copy must not log again, so there is still one line afterwards.
    const CardFrameworkException copy(logged);
    ASSERT_EQ(logger.lines.size(), 1U);
    EXPECT_EQ(logger.lines[0], "2[%s@%d(%s())] \n%sCardFrameworkException.cpp|SetDebugMessage|"
                               "ERROR\tSetDebugMessage:\t" +
                                   text + "\n");

    // The logger now throws, and the constructor has to swallow that and still keep the text.
    logger.fails = true;
    const CardFrameworkException unlogged(text.c_str());
    // holder and logger end with this test, so the global must not point to them any longer.
    g_ppCorelibLogger = nullptr;

    for (const auto* exception : {&unhooked, &withoutLogger, &logged, &copy, &unlogged})
        EXPECT_EQ(exception->GetDebugMessage(), text.substr(0, 255));
}

TEST(CardFrameworkException, ReadsTheErrorCodeOfItsText) {
    // With the sign added, the text fills the 255 characters that are kept, and nothing follows
    // the sign to be read.
    const std::string full(254, 'x');
    const struct {
        std::string text;
        // Taken from behind the first equals sign, with the base given by the prefix: 010 is octal
        // 8. A number over 32 bits becomes 0xFFFFFFFF, and without a number the code is 0.
        unsigned long code;
    } cases[] = {
        {"SW = 0x6A82, file not found", 0x6A82},
        {"rv = 0xFFFFFFFF1", 0xFFFFFFFF},
        {"a = 12 b = 13", 12},
        {"a = 010", 8},
        {"a = b", 0},
        {"a = ", 0},
        {"a =", 0},
        {full + "=", 0},
        {VC::ExcCardRemoved, 0},
    };
    for (const auto& c : cases)
        EXPECT_EQ(CardFrameworkException(c.text.c_str()).GetErrorCodeFromDebugMessage(), c.code)
            << c.text;
}
