// Commands longer than 255 bytes, for the cards and readers that can take them.
#pragma once

#include "CoreLib/ByteVector.h"

#include <functional>

namespace IAS {

class CCard;

// Asks the card how long commands and answers may be. If it takes long ones, `firstUse` shows
// whether the reader does, too: it sends what is needed anyway. When it throws, terminals keep to
// short commands, and the caller sends that again. Throws only what the reader fails with before.
//
// Gives what the card has told if it is true. Other processes that have the card in the same reader
// pass that as `known`, and need to ask and try nothing.
VC::ByteVector SetUpExtendedLength(CCard& card, const std::function<void()>& firstUse,
                                   const VC::ByteVector& known = VC::ByteVector());

} // namespace IAS
