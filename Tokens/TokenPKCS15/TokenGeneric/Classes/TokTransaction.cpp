#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"

#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokAdmin.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"

#include <winscard.h>

CTokTransaction::CTokTransaction(CTokInterface& token) {
    const auto locked = token.m_lockedCard.lock();
    m_hasBegun = (locked != nullptr && locked == token.getSCU()) || Begin(token);
}

CTokTransaction::~CTokTransaction() {
    if (m_card != nullptr)
        CTokInterface::EndTransaction(*m_card);
}

bool CTokTransaction::Begin(CTokInterface& token) {
    const auto card = token.getSCU();
    if (card == nullptr || !card->IsOpen(true))
        return false;
    try {
        card->LockCardAccess();
    } catch (const SCU::SCardCommException& e) {
        const long code = e.GetReturnCode();
        return (code == SCARD_W_REMOVED_CARD || code == SCARD_E_INVALID_VALUE) && BeginAgain(token);
    }
    if (token.m_lockCount > 0)
        token.m_lockedCard = card;
    else
        m_card = card;
    return true;
}

bool CTokTransaction::BeginAgain(CTokInterface& token) {
    const CardIdentity before = token.m_identity;
    token.getSCU()->ClearContextAndCache();
    CTokFactory::getInstance().getTokAdmin().processBrokenCard(token.getStatus().strReader);
    const bool isOther = !before.IsEmpty() && token.getSCU() != nullptr &&
                         token.identity().application != before.application;
    return !isOther && Begin(token);
}
