// A secure channel whose protection can be read.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/SecureMessaging.h"

#include <functional>

namespace test {

// Protected data begin with EE. Opening the channel asks for a challenge, and then does what the
// test wants.
class TestChannel : public IAS::CSecureMessaging {
public:
    void setFlags(int flags) override { m_flags = flags; }
    int flags() const override { return m_flags; }
    bool active() const override { return isActive; }
    void reset() override { isActive = false; }
    bool interruptible() const override { return false; }

    // The channel is closed first, so it stays closed if the challenge throws. With opens false
    // the call returns normally but leaves the channel inactive. onOpened runs last and can
    // therefore still change the state.
    void establish(IAS::CCard& card) override {
        isActive = false;
        card.getChallenge(0, 8);
        isActive = opens;
        if (onOpened)
            onOpened();
    }

    // Works on a copy, so the caller's command stays as it was: data 01 02 become EE 01 02.
    IAS::CCardCommand encode(const IAS::CCardCommand& command, unsigned long) override {
        IAS::CCardCommand encoded = command;
        encoded.data.insert(0, 0xEE);
        return encoded;
    }

    // Empty data are refused like a wrong first byte. Only accepted responses are counted, and EE
    // 01 02 gives back 01 02.
    IAS::CCardResponse decode(const IAS::CCardResponse& response) override {
        if (response.data.empty() || response.data.at(0) != 0xEE)
            throw VC::CardFrameworkException(VC::ExcMessageIntegrityError);
        ++decoded;
        return {response.sw, VC::ByteVectorBase(1, response.data)};
    }

    // Has to match the single byte that encode puts in front.
    int commandOverhead() const override { return 1; }
    int responseOverhead() const override { return 1; }

    bool isActive = true;
    bool opens = true;
    int decoded = 0;
    std::function<void()> onOpened;

private:
    int m_flags = CommandMac | ResponseMac | Reestablish | HeaderInMac;
};

} // namespace test
