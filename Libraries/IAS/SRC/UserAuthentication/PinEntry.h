// Lets the user enter a PIN and gives it to the card.
#pragma once

#include "IAS/SRC/UserAuthentication/UserContext.h"

namespace IAS {

// In whichever way the PIN takes: on the reader's keys, on the pad in a window, or in a window with
// a field. CUserAuthentication tells the failures; those of the card mark the PIN as used.
//
// With `report` the context hears of it, but not of a PIN from the pad in the window: only of the
// session PIN that the card gave for it.
void VerifyPin(UserContext& context, IPin& pin, bool report);

} // namespace IAS
