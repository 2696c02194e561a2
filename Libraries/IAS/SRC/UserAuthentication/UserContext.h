// What the ways to authenticate have in common that one CUserAuthentication offers.
#pragma once

#include "IAS/SRC/UserAuthentication/Cancellation.h"

#include <functional>
#include <utility>

namespace IAS {

struct UserContext {
    using DataType = CUserAuthentication::AuthDataType;

    Cancellation cancellation;
    bool showsDialogs = true; // beside those in which something is entered
    bool usesSignPin = false; // in the texts
    VC::ByteVector sessionPin;
    std::pair<int, VC::ByteVector> sessionPinOwner; // its PIN's application and identifier

    // Tells the owner what was verified. Throws nothing.
    std::function<void(const IAuth& auth, DataType type, const VC::ByteVector& data)> report;
    // Whether a condition for the terminal or the channel is met.
    std::function<bool(int cia, const CCioAuthReference& reference)> isMet;
};

} // namespace IAS
