// PINs that the user enters on the reader's own keys, while a window tells him how.
#pragma once

#include "IAS/SRC/UserAuthentication/UserContext.h"

#include <string>

namespace IAS {

// Keeps the session PIN that the card may give, and reports that.
void VerifyOnReader(UserContext& context, IPin& pin, bool report);

// Who sees the window needs to know which reader and which card it is about.
struct ReaderNames {
    std::string token;
    std::string reader;
};

// An old or unblocking PIN that is empty is entered there, too. Failures mark the PIN as used.
void ChangeOnReader(IPin& pin, const VC::ByteVector& oldPin, const ReaderNames& names);
void UnblockOnReader(IPin& pin, const VC::ByteVector& unblockingPin, const ReaderNames& names);

// CUserAuthentication::getSlotColor.
long ColourOf(const std::string& token);

} // namespace IAS
