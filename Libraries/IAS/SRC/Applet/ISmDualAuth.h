// A channel whose opening also brings the card back to its applet.
#pragma once

namespace IAS {

class CCard;

class ISmDualAuth {
public:
    virtual ~ISmDualAuth() = default;
    // Opens the channel and nothing else: for those who select the applet themselves.
    virtual void establishNoAuth(CCard& card) = 0;
};

} // namespace IAS
