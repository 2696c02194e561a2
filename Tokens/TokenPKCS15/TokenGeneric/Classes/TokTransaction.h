// Keeps other programs away from a token's card for as long as it lives.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

#include <memory>

// Those of one card may lie within each other. While the slot is locked, the transaction stays open
// until it is unlocked.
class CTokTransaction {
public:
    // The card may have been pulled and put back: the token begins anew then.
    explicit CTokTransaction(CTokInterface& token);
    ~CTokTransaction();
    CTokTransaction(const CTokTransaction&) = delete;
    CTokTransaction& operator=(const CTokTransaction&) = delete;

    // False when there is no card, when it can't be had, and when it is another one than before:
    // that must not get what was meant for the first.
    explicit operator bool() const { return m_hasBegun; }

private:
    bool Begin(CTokInterface& token);
    bool BeginAgain(CTokInterface& token);

    std::shared_ptr<CTokInterface::CardObject> m_card; // to end it in
    bool m_hasBegun = false;
};
