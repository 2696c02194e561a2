// A program with a user in front of it, whose dialogs are shown by the real PinPrompter.
#pragma once

#include "Desktop.h"
#include "DialogBridge/Dialogs/DialogFunctions.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <future>
#include <string>

constexpr char kTitle[] = "Vellum Client";
constexpr wchar_t kWideTitle[] = L"Vellum Client";

// What a caller gives for the secrets of one dialog.
struct Buffers {
    char texts[3][74] = {};
};

// In VC_SYSTEM_PATH. Other users may be hosts, too, and can't go to every place where the program
// was built.
inline void InstallPrompter() {
    const std::string directory = getenv("VC_SYSTEM_PATH");
    test::WriteFile(directory + "/libconf", "usr: " + directory + "\n");
    std::filesystem::create_directory(directory + "/bin");
    std::filesystem::copy(PROMPTER, directory + "/bin/PinPrompter");
    chmod(directory.c_str(), 0755);
}

class Host : public testing::Test {
protected:
    Host() { InstallPrompter(); }

    // The result of a call that shows a window, in which the user presses these keys.
    template <typename Call>
    int Answer(Call call, const std::string& keys, const std::string& title = kTitle) {
        std::future<int> result = std::async(std::launch::async, call);
        try {
            m_desktop.WaitForWindow(title);
        } catch (...) {
            CancelDialogUnix(); // else the test would wait for the call
            throw;
        }
        m_desktop.Press(keys);
        return result.get();
    }

    test::TempDir m_settings;
    const test::ScopedEnv m_system{"VC_SYSTEM_PATH", m_settings.Path()};
    const test::ScopedEnv m_language{"LANGUAGE", "en"};
    test::Desktop& m_desktop = test::Desktop::Get();
};
