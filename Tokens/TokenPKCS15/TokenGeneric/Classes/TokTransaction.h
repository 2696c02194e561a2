// Keeps other programs away from a token's card for as long as it lives.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

#include <memory>

// Those of one card may lie within each other. While the slot is locked, the transaction stays open
// until it is unlocked.
class CTokTransaction {
public:
    // The card may have been pulled and put back: the token begins anew then. Throws
    // SCU::SCardCommException SCARD_E_TIMEOUT when another program has the card for itself.
    explicit CTokTransaction(CTokInterface& token);
    ~CTokTransaction();
    CTokTransaction(const CTokTransaction&) = delete;
    CTokTransaction& operator=(const CTokTransaction&) = delete;

    // False when there is no card, when it can't be had, and when it is another one than before:
    // that must not get what was meant for the first.
    explicit operator bool() const { return m_hasBegun; }

private:
    bool Begin();
    bool BeginAgain();

    CTokInterface& m_token;
    std::shared_ptr<CardObject> m_card; // to end it in
    bool m_hasBegun = false;
};

// For a call that mostly needs nothing of the card, and may be done twice. While it lives the
// token's transactions don't take the card itself, and what needs that throws SCU::LookInVain: the
// call is to be done again without a look. It does nothing when others may have changed something.
class CTokLook {
public:
    // The card's condition is Ready.
    explicit CTokLook(CTokInterface& token);
    ~CTokLook();
    CTokLook(const CTokLook&) = delete;
    CTokLook& operator=(const CTokLook&) = delete;

private:
    CTokInterface& m_token;
    const std::shared_ptr<CardObject> m_card;
};

// Lets other programs have the card while the user is asked, in the midst of the token's
// transactions: even those that only look for cards would wait. Not while the slot is locked.
class CTokPause {
public:
    explicit CTokPause(CTokInterface& token);
    ~CTokPause(); // ends it
    CTokPause(const CTokPause&) = delete;
    CTokPause& operator=(const CTokPause&) = delete;

    // False when the card has gone: what the user has entered was for that one.
    bool End();

private:
    const std::shared_ptr<CardObject> m_card;
    int m_count = 0;
};
