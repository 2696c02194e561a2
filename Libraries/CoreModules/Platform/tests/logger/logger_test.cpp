/*
 * Takes loggers from the factory, writes through them and compares the text that arrives: the form
 * of the lines, control characters, levels and outputs, the signed list, consent, and several
 * processes on one file. A logger writes a line when it is created and another when it is
 * destroyed, so its lifetime decides what a test can count. Consent lives outside a single
 * process, which is why those tests let a child process act and wait for its answer.
 */
#include "Platform/VexLoggerFactory.h"

#include "TestLog.h"

#include <gtest/gtest.h>
#include <openssl/crypto.h>
#include <sys/stat.h>
#include <unistd.h>

#include <functional>
#include <memory>

namespace {

// Hands the logger back to the factory that made it. A null logger never gets here, as unique_ptr
// skips it.
struct Destroyer {
    void operator()(IVexLogger* logger) const { CVexLoggerFactory::DestroyVexLogger(logger); }
};
using Logger = std::unique_ptr<IVexLogger, Destroyer>;

// Gives null when the signed list has no entry for "SCU", so tests that change the list check the
// result first.
Logger Create() {
    return Logger(CVexLoggerFactory::CreateVexLogger("LOG", "SCU"));
}

class LoggerTest : public test::LogTest {
protected:
    LoggerTest() : LogTest("SCU") {}

    void WriteList(const std::string& text) { test::WriteFile(m_log->Root() / "LOG/conf", text); }

    // Whether a new logger leaves a line anywhere.
    bool Writes() {
        // Emptied first, so that lines of an earlier logger don't count.
        test::WriteFile(m_log->Root() / "log", "");
        const Logger logger = Create();
        if (!logger)
            return false;
        // The call gives 0 even when logging is switched off, so only the text can tell whether
        // something was written.
        EXPECT_EQ(logger->vex_log_msg(VEX_LOG_ERROR, "line"), 0);
        return !m_log->Text().empty();
    }
};

// The part must not be empty, or the position would never move on. Matches don't overlap.
std::size_t Count(const std::string& text, const std::string& part) {
    std::size_t count = 0;
    for (std::size_t i = 0; (i = text.find(part, i)) != text.npos; i += part.size())
        ++count;
    return count;
}

TEST_F(LoggerTest, WritesNumberedLinesWithLevelAndTime) {
    const unsigned char data[] = {0x01, 0xab};
    {
        // The block ends the logger before the text is read, so that its last line is there.
        const Logger logger = Create();
        ASSERT_TRUE(logger);
        EXPECT_EQ(logger->vex_log_msg(VEX_LOG_DEBUG, "%s %d", "number", 7), 0);
        // This text is no format, so "%s" appears as it is, while vex_log_msg_xxd below fills in
        // its "%d".
        EXPECT_EQ(logger->vex_log_xxd(VEX_LOG_ERROR, "100%s ", data, 2), 0);
        EXPECT_EQ(logger->vex_log_msg_xxd(VEX_LOG_CRITICAL, data, 1, "<%d> ", 1), 0);
        // A refused message uses up no number: the next line is 000004, right after 000003.
        EXPECT_EQ(logger->vex_log_msg(4, "no such priority"), -1);
    }
    EXPECT_TRUE(test::Matches(m_log->Text(),
                              "000000:INFO    :\\[20*-*-* *:*:*.???\\] Logger 'SCU' is created\n"
                              "000001:DEBUG   :\\[*\\] number 7\n"
                              "000002:ERROR   :\\[*\\] 100%s 01 AB \n"
                              "000003:CRITICAL:\\[*\\] <1> 01 \n"
                              "000004:INFO    :\\[*\\] Logger 'SCU' is destroyed\n"));
}

TEST_F(LoggerTest, ShowsControlCharacters) {
    // Printable characters, tabs and even the lone byte FC pass unchanged; control characters and
    // marks that turn or break the text appear as their bytes. A line break stays before "\t100
    // %", but becomes \x0A before "000001:CRITICAL:", where the rest would read as a line of the
    // log.
    const struct {
        std::string text;
        std::string shown;
    } cases[] = {
        {"\u00fc \u20ac \U0001F511 \xFC\n\t100 %", "\u00fc \u20ac \U0001F511 \xFC\n\t100 %"},
        {"\r\033[31m\x7F", R"(\x0D\x1B[31m\x7F)"},
        {"\x9B\u009B31m", R"(\x9B\xC2\x9B31m)"},
        {"\u202E\u2028\u2066", R"(\xE2\x80\xAE\xE2\x80\xA8\xE2\x81\xA6)"},
        {"name\n000001:CRITICAL:", R"(name\x0A000001:CRITICAL:)"},
    };
    const Logger logger = Create();
    for (const auto& [text, shown] : cases) {
        logger->vex_log_msg(VEX_LOG_INFO, "<%s>", text.c_str());
        EXPECT_EQ(Count(m_log->Text(), "] <" + shown + ">\n"), 1U) << shown;
    }
}

// They would lead the program elsewhere, or keep it waiting.
TEST_F(LoggerTest, TakesNoLinkOrPipeThatOthersMayHavePlaced) {
    const std::string folder = m_log->Root() / "for all";
    const std::string file = m_log->Root() / "file", location = folder + "/log";
    test::WriteFile(location, "");
    ASSERT_EQ(chmod(folder.c_str(), 0777), 0);
    test::WriteFile(m_log->Settings(), "Log.Level.ERROR: 1\nOutput.Type.TextFile: 1\n"
                                       "Output.Location: " +
                                           location + "\n");
    const Logger logger = Create();
    const auto write = [&] { return logger->vex_log_msg(VEX_LOG_ERROR, "line"); };
    // A plain file in the open folder is accepted, so the refusals below come from what is put in
    // its place.
    EXPECT_EQ(write(), 0);
    const std::function<int()> place[] = {
        [&] { return symlink(file.c_str(), location.c_str()); },
        [&] { return link(file.c_str(), location.c_str()); },
        [&] { return mkfifo(location.c_str(), 0666); },
    };
    // A hard link needs a file that exists.
    test::WriteFile(file, "");
    for (const auto& each : place) {
        unlink(location.c_str());
        ASSERT_EQ(each(), 0);
        // The same logger is used throughout, so the location is checked at each write and not
        // just when the logger is created.
        EXPECT_EQ(write(), -1);
    }
    EXPECT_EQ(test::ReadFile(file), "");
}

TEST_F(LoggerTest, SettingsChooseLevelsAndOutputs) {
    test::WriteFile(m_log->Settings(),
                    "Log.Level.ERROR: 1\nOutput.Type.StdErr: 1\n"
                    "Output.Type.TextFile: 1\nOutput.TextFile.MaxKByteSize: 3\n");
    const auto written = [] {
        testing::internal::CaptureStderr();
        const Logger logger = Create();
        logger->vex_log_msg(VEX_LOG_INFO, "info");
        logger->vex_log_msg(VEX_LOG_ERROR, "error");
        vex_log_param_tag params;
        EXPECT_TRUE(logger->GetLogParams(&params));
        EXPECT_EQ(params.outputs, vex_log_param_tag::StdErrOutput) << "no file without a location";
        EXPECT_EQ(params.levels, vex_log_param_tag::LevelBit(VEX_LOG_ERROR));
        // The setting counts in units of 1024 bytes: 3 gives 3072.
        EXPECT_EQ(params.maxFileSize, 3072);
        return testing::internal::GetCapturedStderr();
    };
    // Only the exact name "xterm" brings colours; a longer name that starts with it doesn't.
    const test::ScopedEnv plain("TERM", "xterm-256color");
    EXPECT_TRUE(test::Matches(written(), "000000:ERROR   :* error\n\n"));
    const test::ScopedEnv coloured("TERM", "xterm");
    EXPECT_TRUE(test::Matches(written(), "\033\\[35m000000:ERROR   :* error\n\033\\[0m\n"));
}

TEST_F(LoggerTest, WritesOnlyWhatTheSignedListSwitchesOn) {
    const std::string valid = test::SignedLogList("SCU: 1\nTokenIASVL: 0\n# Signature=@");
    // The signature is the last 128 characters, so this is the place of its first digit.
    const std::size_t digits = valid.size() - 128;
    // No signature at all, one digit too few or too many, a blank before the digits, a malformed
    // last signature, a changed name and a changed digit: each must switch logging off as a whole.
    const std::string broken[] = {
        "",
        "SCU: 1\n",
        valid.substr(0, valid.size() - 1),
        valid + "0",
        std::string(valid).insert(digits, " "),
        valid + "\nSignature=00",
        std::string(valid).replace(0, 3, "SCV"),
        std::string(valid).replace(digits, 1, valid[digits] == '0' ? "1" : "0"),
    };
    WriteList(valid);
    EXPECT_TRUE(Writes());
    EXPECT_TRUE(LogConfigurator::CheckLogEnableInFile("LOG"));
    for (const std::string& list : broken) {
        WriteList(list);
        EXPECT_FALSE(Writes()) << list;
        EXPECT_FALSE(LogConfigurator::CheckLogEnableInFile("LOG")) << list;
    }

    WriteList(
        test::SignedLogList("Signature=" + std::string(128, 'A') + "\nSignature=@\nSCU: 1\n"));
    EXPECT_TRUE(Writes()) << "the last signature counts";

    WriteList(test::SignedLogList("Signature=@\nSCU: 0\n"));
    // An entry of 0 still gives a logger, just an inactive one; a missing entry, as below, gives
    // none.
    const Logger off = Create();
    ASSERT_TRUE(off);
    EXPECT_FALSE(off->IsActivated());
    EXPECT_FALSE(LogConfigurator::CheckLogEnableInFile("LOG"));

    WriteList(test::SignedLogList("Signature=@\nTokenIASVL: 1\n"));
    EXPECT_FALSE(Create()) << "not in the list";
    // Another module is switched on, which is enough here: this call doesn't ask for "SCU".
    EXPECT_TRUE(LogConfigurator::CheckLogEnableInFile("LOG"));
}

TEST_F(LoggerTest, ConsentOfAnotherProcessCountsAtOnce) {
    m_log->ForgetConsent();
    EXPECT_FALSE(LogConfigurator::IsLogEnabled());
    EXPECT_EQ(LogConfigurator::FreeTriggerSharedMem(), 11);

    const Logger logger = Create();
    Create(); // its end must not silence the other
    // Logging is enabled as soon as a logger exists, but that isn't consent, which is still
    // missing.
    EXPECT_TRUE(LogConfigurator::IsLogEnabled());
    EXPECT_FALSE(LogConfigurator::GetUserConsent());
    // Each round waits to be told and reports when it is done, so parent and child take strict
    // turns and no message can race with a change of consent.
    test::ChildProcess user([](const test::ChildProcess::Parent& parent) {
        for (const bool consent : {true, false, true}) {
            parent.Wait();
            LogConfigurator::SetUserConsent(true, consent, true);
            parent.Report('.');
        }
        return 0;
    });
    const auto answer = [&] {
        user.Tell();
        EXPECT_EQ(user.Next(), '.');
        EXPECT_TRUE(LogConfigurator::IsUserPrompted());
    };
    logger->vex_log_msg(VEX_LOG_INFO, "before");
    answer();
    logger->vex_log_msg(VEX_LOG_INFO, "agreed");
    answer();
    logger->vex_log_msg(VEX_LOG_INFO, "withdrawn");
    // Only "agreed" was written. The line about the creation is missing as well, because there was
    // no consent yet.
    EXPECT_EQ(Count(m_log->Text(), "\n"), 1U);
    EXPECT_EQ(Count(m_log->Text(), "] agreed\n"), 1U);

    answer();
    // The child has ended before the next message, so consent must not depend on the process that
    // gave it.
    EXPECT_EQ(user.Join(), 0);
    logger->vex_log_msg(VEX_LOG_INFO, "outlasts the program that asked");
    EXPECT_EQ(Count(m_log->Text(), "] outlasts"), 1U);
}

TEST_F(LoggerTest, ConsentCountsForOneUser) {
    SKIP_WITHOUT_ROOT();
    // A child process, because giving up root can't be undone. It asks before and after the
    // change, so the answer has to follow the current user and not a remembered one.
    test::ChildProcess program([](const test::ChildProcess::Parent&) {
        constexpr uid_t nobody = 65534;
        return LogConfigurator::GetUserConsent() && setuid(nobody) == 0 &&
                       !LogConfigurator::GetUserConsent()
                   ? 0
                   : 1;
    });
    EXPECT_EQ(program.Join(), 0);
}

TEST_F(LoggerTest, ProcessesShareOneFileWithoutTearingLines) {
    constexpr int lines = 200;
    const auto write = [](char letter) {
        return [letter](const test::ChildProcess::Parent&) {
            const Logger logger = Create();
            // Each message has 9000 letters, more than the 8192 bytes of a usual stdio buffer, so
            // a line written in pieces could mix with those of the other process.
            for (int i = 0; i < lines; ++i)
                logger->vex_log_msg(VEX_LOG_INFO, "<%s>", std::string(9000, letter).c_str());
            return 0;
        };
    };
    test::ChildProcess first(write('a'));
    test::ChildProcess second(write('b'));
    EXPECT_EQ(first.Join(), 0);
    EXPECT_EQ(second.Join(), 0);
    const std::string text = m_log->Text();
    // Each logger adds a first and a last line to its 200 messages: 2 * 202 = 404.
    EXPECT_EQ(Count(text, "\n"), 2U * (lines + 2));
    EXPECT_EQ(Count(text, "] <" + std::string(9000, 'a') + ">\n"), 1U * lines);
    EXPECT_EQ(Count(text, "] <" + std::string(9000, 'b') + ">\n"), 1U * lines);
}

TEST_F(LoggerTest, IsHarmlessAfterOpenSslHasEnded) {
    // OPENSSL_cleanup can't be undone within a process, so a child makes the call. Both the
    // message and the end of the logger come after it, and neither may crash.
    test::ChildProcess program([](const test::ChildProcess::Parent&) {
        Logger logger = Create();
        OPENSSL_cleanup();
        const int result = logger->vex_log_msg(VEX_LOG_INFO, "late");
        logger.reset();
        return result;
    });
    EXPECT_EQ(program.Join(), 0);
}

} // namespace
