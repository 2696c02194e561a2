// Installs TestPrompter in the place of PinPrompter for one test.
#pragma once

#include "TestSupport.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <filesystem>
#include <string>
#include <thread>

namespace test {

class ScriptedPrompter {
public:
    ScriptedPrompter() {
        WriteFile(m_root / "libconf", "usr: " + m_root.Path() + "\n");
        std::filesystem::create_directory(m_root / "bin");
        std::filesystem::create_symlink(TEST_PROMPTER_PROGRAM, Program());
    }

    // What the next program does, see TestPrompter.cpp; forgets what the ones before recorded.
    void Play(const std::string& script) {
        WriteFile(m_root / "script", script);
        WriteFile(m_root / "record", "");
    }

    // What the programs were told since.
    std::string Record() const { return ReadFile(m_root / "record"); }

    void WaitForRecord(const std::string& text) const {
        while (Record().find(text) == std::string::npos)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }

    std::string Program() const { return m_root / "bin/PinPrompter"; }
    const TempDir& Root() const { return m_root; }

private:
    TempDir m_root;
    ScopedEnv m_system{"VC_SYSTEM_PATH", m_root.Path()};
    ScopedEnv m_script{"TEST_PROMPTER", m_root / "script"};
    ScopedEnv m_record{"TEST_PROMPTER_RECORD", m_root / "record"};
};

// No program runs any more, and none waits to be collected.
inline bool HasNoChildren() {
    return waitpid(-1, nullptr, WNOHANG) == -1 && errno == ECHILD;
}

} // namespace test
