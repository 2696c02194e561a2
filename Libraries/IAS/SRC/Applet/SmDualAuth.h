// A way to open a channel, made one that also brings the card back to its applet.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Applet/ISmDualAuth.h"
#include "IAS/SRC/Applet/VlmAppletSelector.h"
#include "IAS/SRC/Commands/IasSecureMessaging.h"

#include <memory>
#include <utility>

namespace IAS {

// T is the way: a CIasSecureMessaging. After `establish` this is the card's channel, also where the
// card wanted one by password: this goes on with that. After a failure, too, but then the card's
// commands go out unprotected. Throws what keeps T or the selector from their work, and "Access
// conditions not met." when no channel is open afterwards.
template <typename T>
class VlmSmDualAuth : public T, public ISmDualAuth {
public:
    explicit VlmSmDualAuth(std::shared_ptr<VlmAppletSelector> selector)
        : m_selector(std::move(selector)) {}

    void establish(CCard& card) override {
        card.setSecureMessageHandler(this);
        card.smon();
        try {
            m_selector->selectAid(true);
            GoOnWithChannelOf(card);
        } catch (...) {
            card.setSecureMessageHandler(this);
            card.smoff();
            throw;
        }
    }
    void establishNoAuth(CCard& card) override { T::establish(card); }

private:
    void GoOnWithChannelOf(CCard& card) {
        CSecureMessaging* const channel = card.secureMessageHandler();
        VC::Require(card.sm() && channel->active(), VC::ExcNoAccess);
        if (channel != this)
            this->restore(channel->save());
        card.setSecureMessageHandler(this);
    }

    std::shared_ptr<VlmAppletSelector> m_selector;
};

} // namespace IAS
