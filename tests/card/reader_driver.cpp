// The driver of the reader that tests plug in and out: the one of the virtual readers on another
// port, and with a single slot.
#include <dlfcn.h>
#include <sys/mman.h>

#include <chrono>
#include <fstream>
#include <string>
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

void* FindInVirtualReader(const char* name) {
    static void* const driver = LoadVirtualReader();
    return driver != nullptr ? dlsym(driver, name) : nullptr;
}

template <typename Function, typename... Arguments>
RESPONSECODE Forward(Function*, const char* name, Arguments... arguments) {
    void* const function = FindInVirtualReader(name);
    return function != nullptr ? reinterpret_cast<Function*>(function)(arguments...)
                               : IFD_COMMUNICATION_ERROR;
}
#define FORWARD(function, ...) return Forward(function, #function, __VA_ARGS__)

} // namespace

RESPONSECODE IFDHCreateChannelByName(DWORD lun, LPSTR) {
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
    if (tag != TAG_IFD_SLOTS_NUMBER)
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
RESPONSECODE IFDHControl(DWORD lun, DWORD code, PUCHAR in, DWORD inLength, PUCHAR out,
                         DWORD outLength, PDWORD returned) {
    FORWARD(IFDHControl, lun, code, in, inLength, out, outLength, returned);
}
