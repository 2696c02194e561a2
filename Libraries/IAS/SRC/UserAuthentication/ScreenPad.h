// PINs that the user enters on a pad in a window, whose keys change their places.
#pragma once

#include "IAS/SRC/UserAuthentication/UserContext.h"

namespace IAS {

// Reports only the session PIN, if the card gives one.
void VerifyOnScreen(UserContext& context, IPin& pin, bool report);

// An old or unblocking value that is empty is asked for, too; the PIN that unblocks may be null
// otherwise. What the card refuses, and new PINs that differ, mark the PIN as used.
void ChangeOnScreen(Cancellation& cancellation, IPin& pin, const VC::ByteVector& oldPin);
void UnblockOnScreen(Cancellation& cancellation, IPin& pin, const IPin* unblockingPin,
                     const VC::ByteVector& unblockingValue);

} // namespace IAS
