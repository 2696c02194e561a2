// The logs of a program that uses a test card through the PKCS#11 library and a token module.
#pragma once

#include "TestLog.h"

#include <string>

namespace test {

// Everything is switched on for all components, and goes to one file. The installation makes the
// program's other settings in a directory, for the token module at a path.
template <typename Installation>
class ProgramLogs {
public:
    ProgramLogs(const std::string& tokenComponent, const std::string& module)
        : m_installation(m_log.Root().Path(), module) {
        std::string list = "#Signature=@\n";
        for (const std::string& component :
             {std::string(kLibrary), tokenComponent, std::string("SCU")}) {
            list += component + ": 1\n";
            WriteFile(m_log.Root() / "LOG/" + component + "/conf", ReadFile(m_log.Settings()));
        }
        WriteFile(m_log.Root() / "LOG/conf", SignedLogList(list));
    }
    std::string Text() const { return m_log.Text(); }

private:
    static constexpr const char* kLibrary = "p11mux";

    const TestLog m_log{kLibrary};
    const Installation m_installation;
};

} // namespace test
