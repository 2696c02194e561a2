// Message boxes.
//
// The calls may come from any thread, and CancelDialogs ends them from another one. The texts are
// cut at 255 characters.
#pragma once

#include "DialogBridge/Dialogs/PrompterWindow.h"

#include <string>
#include <string_view>

namespace VC {

// Shows a box of a MessageStyle and waits for the answer.
//
// Boxes that have none, of InformationStyle and WarningStyle, stay until the user, CancelDialogs or
// the next window closes them. With a time-out the call waits for that, and closes the box itself
// after the time-out, rounded up to the next whole second; a negative one closes it at once.
DialogResult ShowMessage(std::wstring_view title, std::wstring_view text, int style,
                         int timeoutMs = 0);

// Shows a box with a label on a coloured ground, 0xRRGGBB, which stays as those without an answer.
DialogResult ShowLabelledMessage(std::wstring_view title, std::wstring_view text,
                                 const std::string& label, unsigned long colour);

} // namespace VC
