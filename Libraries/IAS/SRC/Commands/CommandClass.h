// Sends a card's commands in its own class, or in the common one, for the lifetime of the object.
#pragma once

#include "IAS/SRC/Commands/Card.h"

namespace IAS {

// The card must outlive it.
class CommandClass {
public:
    CommandClass(CCard& card, bool isProprietary)
        : m_card(card), m_before(card.proprietaryClass()) {
        card.setProprietaryClass(isProprietary);
    }
    ~CommandClass() { m_card.setProprietaryClass(m_before); }
    CommandClass(const CommandClass&) = delete;
    CommandClass& operator=(const CommandClass&) = delete;

private:
    CCard& m_card;
    const bool m_before;
};

} // namespace IAS
