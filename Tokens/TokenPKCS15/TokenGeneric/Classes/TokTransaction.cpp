/*
 * Opens and closes a card's transactions for the guards that callers keep on the stack. They work
 * on counters in the token: a CTokTransaction adds itself to m_transactions, and a CTokPause gives
 * the card back that many times and later takes it as often again. A CTokLook sets m_isLooking
 * instead. Under a lock the transaction passes to the token and outlives its guard.
 */
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"

#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokAdmin.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"

#include <winscard.h>

#include <utility>

CTokTransaction::CTokTransaction(CTokInterface& token) : m_token(token) {
    const auto locked = token.m_lockedCard.lock();
    // When the lock already holds this very card unit, nothing is begun. m_card stays null, so the
    // destructor ends nothing.
    m_hasBegun = (locked != nullptr && locked == token.getSCU()) || Begin();
}

CTokTransaction::~CTokTransaction() {
    if (m_card == nullptr)
        return;
    --m_token.m_transactions;
    CTokInterface::EndTransaction(*m_card);
}

bool CTokTransaction::Begin() {
    const auto card = m_token.getSCU();
    if (card == nullptr || !card->IsOpen(true))
        return false;
    try {
        card->LockCardAccess();
    } catch (const SCU::SCardCommException& e) {
        const long code = e.GetReturnCode();
        if (code == SCARD_E_TIMEOUT)
            throw;
        return (code == SCARD_W_REMOVED_CARD || code == SCARD_E_INVALID_VALUE) && BeginAgain();
    }
    // The first transaction under a lock goes to m_lockedCard, which endCardLock ends; it isn't
    // counted in m_transactions.
    if (m_token.m_lockCount > 0) {
        m_token.m_lockedCard = card;
        return true;
    }
    m_card = card;
    ++m_token.m_transactions;
    return true;
}

bool CTokTransaction::BeginAgain() {
    // Copied from the field, because identity() would empty it once the card is no longer open.
    const CardIdentity before = m_token.m_identity;
    const auto broken = m_token.getSCU();
    broken->ClearContextAndCache();
    CTokFactory::getInstance().getTokAdmin().processBrokenCard(m_token.getStatus().strReader);
    // A token that isn't a slot yet keeps what it has.
    if (m_token.getSCU() == nullptr || m_token.getSCU() == broken)
        return false;
    // Without an earlier identity there is nothing to compare, and the new card is accepted.
    const bool isOther = !before.IsEmpty() && m_token.identity().application != before.application;
    return !isOther && Begin();
}

// ---- Looks ----

// A locked slot keeps its transaction for the calls that follow.
CTokLook::CTokLook(CTokInterface& token) : m_token(token), m_card(token.getSCU()) {
    token.m_isLooking = token.m_lockCount == 0 && m_card != nullptr && m_card->BeginLook();
}

CTokLook::~CTokLook() {
    if (std::exchange(m_token.m_isLooking, false))
        CTokInterface::EndTransaction(*m_card);
}

// ---- Pauses ----

CTokPause::CTokPause(CTokInterface& token) : m_card(token.getSCU()) {
    if (m_card == nullptr)
        return;
    token.RequireCard(); // nobody wants to be asked twice
    // With two nested transactions the card is unlocked twice, and End locks it twice.
    // m_transactions stays at 2, as both guards still live.
    for (; m_count < token.m_transactions; ++m_count)
        CTokInterface::EndTransaction(*m_card);
    if (m_count > 0)
        ++token.m_pauses;
}

CTokPause::~CTokPause() {
    End();
}

bool CTokPause::End() try {
    for (; m_count > 0; --m_count)
        m_card->LockCardAccess();
    return true;
} catch (const VC::CardFrameworkException&) {
    m_count = 0; // what isn't begun needs no end
    return false;
}
