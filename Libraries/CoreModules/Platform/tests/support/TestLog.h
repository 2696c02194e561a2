// A log that is switched on for one test.
#pragma once

#include "Platform/LogConfigurator.h"
#include "Platform/shared_memory.h"
#include "TestSupport.h"

#include <fnmatch.h>
#include <gtest/gtest.h>

#include <cctype>
#include <memory>
#include <string>
#include <utility>

namespace test {

// The text with the signature of the logger's list of components in the place of "@".
inline std::string SignedLogList(const std::string& text) {
    const std::size_t place = text.find('@');
    const auto with = [&](const std::string& digits) {
        return std::string(text).replace(place, 1, digits);
    };
    return with(SignatureOf(with(std::string(128, '0')), LOGGER_PRIVATE_KEY));
}

// Compares log text with a shell pattern: "*" stands for any characters, "?" for one.
inline testing::AssertionResult Matches(const std::string& text, const std::string& pattern) {
    if (fnmatch(pattern.c_str(), text.c_str(), 0) == 0)
        return testing::AssertionSuccess();
    return testing::AssertionFailure() << text << "\ndoesn't match\n" << pattern;
}

// Whether so many bytes of the secret stand in the text, as they are or in hexadecimal.
inline bool Shows(const std::string& text, const std::string& secret, std::size_t length = 4) {
    std::string digits;
    for (const char c : text)
        if (c != ' ')
            digits += static_cast<char>(std::tolower(static_cast<unsigned char>(c)));
    for (std::size_t i = 0; i + length <= secret.size(); ++i) {
        const std::string part = secret.substr(i, length);
        if (text.find(part) != std::string::npos ||
            digits.find(ToHex({part.begin(), part.end()})) != std::string::npos)
            return true;
    }
    return false;
}

// A configuration root with everything switched on for one component, and the user's consent. That
// belongs to all his programs: the tests of such a program are EXCLUSIVE logging-consent.
class TestLog {
public:
    // A build that was given somebody else's public key can't switch a log on.
    static bool IsPossible() { return *LOGGER_PRIVATE_KEY != '\0'; }

    explicit TestLog(const std::string& component)
        : m_settings(m_root / "LOG/" + component + "/conf"),
          m_environment("VC_PATH", m_root.Path()) {
        WriteFile(m_root / "LOG/conf", SignedLogList("#Signature=@\n" + component + ": 1\n"));
        WriteFile(m_settings, "Output.Type.TextFile: 1\nOutput.Location: " + m_root / "log" +
                                  "\nLog.Level.DEBUG: 1\nLog.Level.INFO: 1\nLog.Level.ERROR: 1\n"
                                  "Log.Level.CRITICAL: 1\n");
        LogConfigurator::SetUserConsent(true, true, true);
    }
    ~TestLog() { ForgetConsent(); }
    TestLog(const TestLog&) = delete;
    TestLog& operator=(const TestLog&) = delete;

    void ForgetConsent() {
        SYS_shm_delete(std::exchange(m_consent, nullptr));
        LogConfigurator::FreeTriggerSharedMem();
    }
    const TempDir& Root() const { return m_root; }
    const std::string& Settings() const { return m_settings; } // the component's file
    std::string Text() const { return ReadFile(m_root / "log"); }

private:
    TempDir m_root;
    std::string m_settings;
    ScopedEnv m_environment;
    // Outlives the loggers, like the consent that another program keeps alive.
    SYS_ShmHandle* m_consent = SYS_shm_create("user_consent_status", 3);
};

// The fixture of tests with such a log.
class LogTest : public testing::Test {
protected:
    explicit LogTest(const char* component) : m_component(component) {}
    void SetUp() override {
        if (!TestLog::IsPossible())
            GTEST_SKIP() << "the private key belongs to somebody else";
        m_log = std::make_unique<TestLog>(m_component);
    }

    std::unique_ptr<TestLog> m_log;

private:
    const char* m_component;
};

} // namespace test
