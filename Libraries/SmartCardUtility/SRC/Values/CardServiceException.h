// The exceptions of the card services.
#pragma once

#include "CoreLib/CardFrameworkException.h"

namespace VC {

// A missing part of the way to the card, a bad argument or a step that the card refused.
class CardServiceException : public CardFrameworkException {
    using CardFrameworkException::CardFrameworkException;
};

} // namespace VC

namespace SCU {

// Something that the card services don't provide.
class NotImplementedException : public VC::CardFrameworkException {
    using CardFrameworkException::CardFrameworkException;
};

} // namespace SCU
