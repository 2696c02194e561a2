// What the user reads when he is asked for a PIN.
//
// In his language once VC::LoadTranslation was called.
#pragma once

#include "IAS/SRC/Card/Authentications.h"

#include <array>
#include <string>
#include <string_view>

namespace IAS {

// Numbers of DialogBridge's texts.
enum class PinText : int {
    Ok = 7045,
    Cancel = 7020,
    EnterPin = 7050,
    Close = 8058,
    Authentication = 8057,
    SignAuthentication = 8151,
    PadEntry = 8034,
    PadChange = 8035,
    PadUnblock = 8037,
};
std::wstring_view TextOf(PinText text);

// Whether it unblocks others, or is the administrator's.
bool IsForAdministration(const IPin& pin);

// What asks for the PIN: in a window with a field, on the pad in a window, and on the reader's
// keys.
std::wstring WindowMessage(const IPin& pin, bool isSignPin);
std::wstring ScreenPadMessage(const IPin& pin);
std::wstring ReaderMessage(const IPin& pin);

// What asks for the old or unblocking PIN, for the new one and for its confirmation. The first is
// empty when that is known.
using PinSteps = std::array<std::wstring_view, 3>;
PinSteps StepsOfChange(const IPin& pin, bool isOldKnown);
PinSteps StepsOfUnblocking(const IPin& pin, bool isUnblockingKnown);

// All steps in one text, for a reader that asks for them.
std::wstring Instructions(const PinSteps& steps);

} // namespace IAS
