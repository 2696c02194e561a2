// Says for a while whether the signature PIN takes the place of the user's.
#pragma once

#include "IAS/SRC/Card/ICard.h"

namespace IAS {

// Afterwards the card object is as before: programs may have chosen the signature PIN themselves.
class SignaturePinUse {
public:
    SignaturePinUse(ICard& card, bool use) : m_card(card), m_wasUsed(card.isUsingSignPin()) {
        m_card.setUseSignPin(use);
    }
    ~SignaturePinUse() { m_card.setUseSignPin(m_wasUsed); }
    SignaturePinUse(const SignaturePinUse&) = delete;
    SignaturePinUse& operator=(const SignaturePinUse&) = delete;

private:
    ICard& m_card;
    const bool m_wasUsed;
};

} // namespace IAS
