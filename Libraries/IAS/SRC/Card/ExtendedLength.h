// Commands longer than 255 bytes, for the cards and readers that can take them.
#pragma once

#include "CoreLib/ByteVector.h"

namespace IAS {

class CCard;

// Asks the card how long commands and answers may be, and tries it. Terminals keep to short ones
// when it fails. Throws only what the reader fails with before that.
//
// Gives what the card has told if it is true. Other processes that have the card in the same reader
// pass that as `known`, and need to ask nothing.
VC::ByteVector SetUpExtendedLength(CCard& card, const VC::ByteVector& known = VC::ByteVector(0));

} // namespace IAS
