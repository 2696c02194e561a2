// Token modules carry the dialogs into programs that load and close them at will.
#include "DialogBridge/Dialogs/ResourceTexts.h"
#include "Host.h"

#include <dlfcn.h>
#include <sys/wait.h>

#include <cerrno>
#include <filesystem>
#include <iterator>

namespace {

// What doesn't come back to where it was is the exit status.
int UseModule(const test::ChildProcess::Parent&) {
    {
        const test::LoadedLibrary module(TOKEN_MODULE);
        module.Find<decltype(InitLocalization)>("InitLocalization")(nullptr, "Pinpad");
        module.Find<decltype(ShowMessageBoxWithLabel)>("ShowMessageBoxWithLabel")(
            kWideTitle, L"text", "token", 0xFF8800);
        Buffers out;
        if (module.Find<decltype(SoftPinEntryForUnix)>("SoftPinEntryForUnix")(
                L"PIN pad", L"text", L"PIN", L"Close", out.texts[0], 4, 8, "") != 1)
            return 1;
        module.Find<decltype(CancelDialogUnix)>("CancelDialogUnix")();
    }
    if (dlopen(TOKEN_MODULE, RTLD_NOW | RTLD_NOLOAD) != nullptr)
        return 2;
    const std::filesystem::directory_iterator threads("/proc/self/task");
    if (std::distance(begin(threads), end(threads)) != 1)
        return 3;
    return waitpid(-1, nullptr, WNOHANG) == -1 && errno == ECHILD ? 0 : 4;
}

using Module = Host;

} // namespace

TEST_F(Module, LeavesNothingInAProgramThatClosesIt) {
    test::ChildProcess host(UseModule);
    m_desktop.WaitForWindow("PIN pad");
    m_desktop.Press("1 2 3 4 Return");
    EXPECT_EQ(host.Join(), 0);
}
