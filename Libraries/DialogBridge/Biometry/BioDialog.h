// The window of the program BioPrompter in which a user gives a fingerprint or a PIN.
//
// One is open at a time per process; its handle is 1. For other handles, or when none is open, the
// functions answer 0 and leave their outputs alone. All may be called from any thread, also from
// the callbacks. The window must be closed before the library is unloaded.
#pragma once

#include "DialogBridge/Protocol/BioProtocol.h"

#pragma GCC visibility push(default)
extern "C" {

// They run on a thread of the window; results don't count. The PIN, which ends with a zero, is
// wiped afterwards.
using BioPinCallback = int (*)(void* context, char* pin, int length);
using BioUnitCallback = void (*)(void* context, int unit);
using BioFingerCallback = int (*)(void* context, int finger);
using BioUnusedCallback = void (*)(void* context, int value);
using BioExitCallback = void (*)(void* context, int code); // 2: the user cancelled

// False when a window is open or the program doesn't show one.
bool BioDlgPopUp(BIODLG_DATA* data, BioPinCallback onPin, BioUnitCallback onUnit,
                 BioFingerCallback onFinger, BioUnusedCallback unused, BioExitCallback onExit,
                 void* context, int* handle, bool showUnitChoice, bool showCancel);

int BioDlgUpdate(int handle, BIODLG_DATA* data);

// Code 2 is for a window that the user has closed. No callback runs any more when it returns, so
// the caller holds no lock that they take.
int BioDlgClose(int handle, int code);

// What the user chose last, or the last update if that is newer.
int GetSelectedBioUnit(int handle, int* unit);
int BioDlgGetSelectedFinger(int handle, int* finger);

// Shows a warning, one of VC::BioText, in a window of its own, and doesn't wait for the user. The
// process's number, or -1.
int BioModelessMsg(int messageId);

} // extern "C"
#pragma GCC visibility pop

namespace VC::util {

// Starts a program by its name. Its process's number; -1, with a message on standard error, when
// it can't be started. It is collected when it ended.
int SYS_Spawn(const char* program, char** argv);

} // namespace VC::util
