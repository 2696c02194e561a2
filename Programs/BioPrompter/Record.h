// What the library wants to be shown, as it travels.
#pragma once

#include "DialogBridge/Protocol/BioProtocol.h"

namespace prompter {

// The flags, which the library sets when it starts the window.
enum Flag { kHasUnitChoice, kHasCancel };

// Whatever the bytes are, there are as many units as the number says, the selected ones exist, and
// names end with a zero. Too few bytes are taken for zeros. The pointers are null.
BIODLG_DATA ReadRecord(const unsigned char* bytes, std::size_t length);

} // namespace prompter
