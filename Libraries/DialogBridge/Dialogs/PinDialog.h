// Asks the user for PINs and other secrets in a window.
//
// The calls last until the user has answered. They may come from any thread, and CancelDialogs ends
// them from another one. The texts are cut at 255 characters.
#pragma once

#include "CryptoTools/SecretBytes.h"
#include "DialogBridge/Dialogs/PrompterWindow.h"

#include <array>
#include <string>
#include <string_view>

namespace VC {

// The window's title, what it asks for, and two captions: those of the buttons that confirm and
// cancel; on the PIN pad those of the field and of the button that closes.
using EntryTexts = std::array<std::wstring_view, 4>;

// The characters that were typed, in UTF-8 and without a terminating zero: at most kLongestSecret
// of PinProtocol.h. All are empty unless the result is Done.
struct Entry {
    DialogResult result = DialogResult::Failed;
    std::array<crypto::SecretVector, 3> secrets; // only an MRZ has more than the first
};

// A window that opens while the user types a PIN into another program's would get the rest of it.
// So it waits until he is through with that, but not longer than for a lock.
enum class OtherPrograms { ComeFirst, DontMatter };

// By the numbers that PopUpSecureUserEntryForUnix takes.
enum class Secret : int {
    Csd = 8109, // contactless secure data
    Can = 8110, // card access number
    Mrz = 8132, // machine readable zone
    Pin = 8133,
    PinAfterCan = 8137,
    TransportPin = 8149,
};

// Asks in a window with a field for each line, and with `keyboard` one on the screen.
Entry AskForSecret(Secret secret, const EntryTexts& texts, bool keyboard = false,
                   OtherPrograms others = OtherPrograms::ComeFirst);

// Asks for a PIN of digits on a pad whose keys change their places. Ten different bytes as the
// layout put them in order; for anything else the order is random. The time the user has comes from
// the settings.
Entry AskOnPinPad(const EntryTexts& texts, int minLength, int maxLength, const std::string& layout,
                  OtherPrograms others = OtherPrograms::ComeFirst);

} // namespace VC
