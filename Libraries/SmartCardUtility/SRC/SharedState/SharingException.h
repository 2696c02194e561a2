#pragma once

#include "CoreLib/CardFrameworkException.h"

namespace SCU {

// The system refuses a lock or memory that processes share. It may give it later: a card that can't
// be used without it is there all the same.
class SharingException : public VC::CardFrameworkException {
public:
    using CardFrameworkException::CardFrameworkException;
};

} // namespace SCU
