// What the user reads when he is asked for a PIN.
//
// In his language once VC::LoadTranslation was called.
#pragma once

#include "DialogBridge/Dialogs/ResourceTexts.h"
#include "IAS/SRC/Card/Authentications.h"

#include <string>

namespace IAS {

// Whether it unblocks others, or is the administrator's.
bool IsForAdministration(const IPin& pin);

// What asks for the PIN: in a window with a field, on the pad in a window, and on the reader's
// keys.
std::wstring WindowMessage(const IPin& pin, bool isSignPin);
std::wstring ScreenPadMessage(const IPin& pin);
std::wstring ReaderMessage(const IPin& pin);

VC::PinSteps StepsOfChange(const IPin& pin, bool isOldKnown);
VC::PinSteps StepsOfUnblocking(const IPin& pin, bool isUnblockingKnown);

} // namespace IAS
