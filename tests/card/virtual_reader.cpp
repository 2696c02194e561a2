// What the virtual readers lack: readers without keys say so when they are asked for them, or the
// service reports an error. All else is in their driver, which this library loads.
#pragma GCC visibility push(default)
extern "C" {
#include <ifdhandler.h>
}
#pragma GCC visibility pop

RESPONSECODE IFDHControl(DWORD, DWORD, PUCHAR, DWORD, PUCHAR, DWORD, PDWORD returned) {
    *returned = 0;
    return IFD_SUCCESS;
}
