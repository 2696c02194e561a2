// The driver of the test's readers. It passes all on to the driver of the virtual readers, and
// gives the reader that tests plug in and out another port and a single slot.
#include <dlfcn.h>
#include <sys/mman.h>

#include <atomic>
#include <chrono>
#include <fstream>
#include <string>
#include <string_view>
#include <thread>

// Made for C, and the service must find the functions.
#pragma GCC visibility push(default)
extern "C" {
#include <ifdhandler.h>
}
#pragma GCC visibility pop

namespace {

// A copy: the library itself keeps one set of readers for the whole service.
void* LoadVirtualReader() {
    const std::string copy = "/proc/self/fd/" + std::to_string(memfd_create("driver", MFD_CLOEXEC));
    std::ofstream(copy) << std::ifstream("/usr/lib/pcsc/drivers/serial/libifdvpcd.so").rdbuf();
    return dlopen(copy.c_str(), RTLD_NOW);
}

// The service may number the reader anew each time that it is plugged in.
std::atomic<DWORD> g_pluggedReader{~DWORD{0}};

void* DriverOf(DWORD lun) {
    static void* const drivers[] = {LoadVirtualReader(), LoadVirtualReader()};
    return drivers[lun == g_pluggedReader ? 1 : 0];
}

template <typename Function, typename... Arguments>
RESPONSECODE Forward(Function*, const char* name, DWORD lun, Arguments... arguments) {
    void* const driver = DriverOf(lun);
    void* const function = driver != nullptr ? dlsym(driver, name) : nullptr;
    return function != nullptr ? reinterpret_cast<Function*>(function)(lun, arguments...)
                               : IFD_COMMUNICATION_ERROR;
}
#define FORWARD(function, ...) return Forward(function, #function, __VA_ARGS__)

} // namespace

RESPONSECODE IFDHCreateChannelByName(DWORD lun, LPSTR name) {
    if (std::string_view(name).substr(0, 4) != "usb:")
        FORWARD(IFDHCreateChannelByName, lun, name);
    g_pluggedReader = lun;
    char port[] = "/dev/null:35995";
    const RESPONSECODE result =
        Forward(IFDHCreateChannelByName, "IFDHCreateChannelByName", lun, static_cast<LPSTR>(port));
    // A reader may have its card in it when it is plugged in. Here the card needs a moment to find
    // the reader.
    for (int i = 0; i < 20 && IFDHICCPresence(lun) != IFD_ICC_PRESENT; ++i)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    return result;
}
RESPONSECODE IFDHCreateChannel(DWORD, DWORD) {
    return IFD_NOT_SUPPORTED;
}
RESPONSECODE IFDHCloseChannel(DWORD lun) {
    FORWARD(IFDHCloseChannel, lun);
}
RESPONSECODE IFDHGetCapabilities(DWORD lun, DWORD tag, PDWORD length, PUCHAR value) {
    if (tag != TAG_IFD_SLOTS_NUMBER || lun != g_pluggedReader)
        FORWARD(IFDHGetCapabilities, lun, tag, length, value);
    *length = 1;
    *value = 1;
    return IFD_SUCCESS;
}
RESPONSECODE IFDHSetCapabilities(DWORD lun, DWORD tag, DWORD length, PUCHAR value) {
    FORWARD(IFDHSetCapabilities, lun, tag, length, value);
}
RESPONSECODE IFDHSetProtocolParameters(DWORD lun, DWORD protocol, UCHAR flags, UCHAR pts1,
                                       UCHAR pts2, UCHAR pts3) {
    FORWARD(IFDHSetProtocolParameters, lun, protocol, flags, pts1, pts2, pts3);
}
RESPONSECODE IFDHPowerICC(DWORD lun, DWORD action, PUCHAR atr, PDWORD atrLength) {
    FORWARD(IFDHPowerICC, lun, action, atr, atrLength);
}
RESPONSECODE IFDHTransmitToICC(DWORD lun, SCARD_IO_HEADER sendPci, PUCHAR command, DWORD length,
                               PUCHAR answer, PDWORD answerLength, PSCARD_IO_HEADER receivePci) {
    FORWARD(IFDHTransmitToICC, lun, sendPci, command, length, answer, answerLength, receivePci);
}
RESPONSECODE IFDHICCPresence(DWORD lun) {
    FORWARD(IFDHICCPresence, lun);
}
// Readers without keys have nothing to tell. The virtual one refuses to be asked, and the service
// reports that as an error.
RESPONSECODE IFDHControl(DWORD, DWORD, PUCHAR, DWORD, PUCHAR, DWORD, PDWORD returned) {
    *returned = 0;
    return IFD_SUCCESS;
}
