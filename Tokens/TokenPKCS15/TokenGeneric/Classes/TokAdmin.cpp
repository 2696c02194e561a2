#include "TokenPKCS15/TokenGeneric/Classes/TokAdmin.h"

#include "CardTracker/CardState.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

// ---- Sessions ----

CK_RV CTokAdmin::Open(CTokInterface& token) {
    CK_RV rv = CheckCard(token);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    const CTokTransaction transaction(token);
    if (!transaction)
        return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
    rv = RepairSession(token);
    if (rv != CKR_OK || token.IsSessionOpen())
        return TOK_RESULT(rv);
    return TOK_RESULT(token.OpenSession(OwnerOfCard(token)) ? CKR_OK : CKR_FUNCTION_FAILED);
}

CK_RV CTokAdmin::Close(CTokInterface& token) {
    const CK_RV rv = CheckPresence(token);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    const CTokTransaction transaction(token);
    if (!token.IsSessionOpen())
        return TOK_RESULT(CKR_SESSION_HANDLE_INVALID);
    if (!token.CloseSession())
        return TOK_RESULT(CKR_DEVICE_ERROR);
    token.setUserLoggedStatus(false);
    token.remembered().soPin.clear();
    return TOK_RESULT(CKR_OK);
}

// ---- Cards that come and go ----

namespace {

using PCSCStatus = CTokInterface::PCSCStatus;

constexpr unsigned long kNoReader = SCARD_STATE_UNAVAILABLE | SCARD_STATE_EMPTY;

PCSCStatus StatusOf(const std::string& reader) {
    PCSCStatus status;
    try {
        g_cardTracker->GetCardStatus(reader, status);
    } catch (const SCU::SCardCommException&) {
        status.strReader = reader;
        status.dwState = kNoReader;
    }
    return status;
}

bool IsPlugged(const PCSCStatus& status) {
    return (status.dwState & SCARD_STATE_UNAVAILABLE) == 0;
}

} // namespace

// A second card object would wait for the transactions of the first.
CTokInterface* CTokAdmin::OwnerOfCard(const CTokInterface& token) {
    if (!token.getIsVirtualSlot())
        return nullptr;
    for (const auto& [id, other] : m_slots) {
        if (!other->getIsVirtualSlot() &&
            other->getStatus().strReader == token.getStatus().strReader)
            return other.get();
    }
    return nullptr;
}

void CTokAdmin::ProcessEvent(CTokInterface& token, const PCSCStatus& status, bool isBroken) {
    const PCSCStatus before = token.getStatus();
    const bool wasThere = HasUsableCard(before.dwState);
    const bool isThere = HasUsableCard(status.dwState);
    const bool hasMoved = CardMoved(before.dwState, status.dwState);
    const bool isOther = isBroken || hasMoved;
    const bool hasGone = wasThere && (!isThere || isOther);
    const CardIdentity known = hasGone ? token.identity() : CardIdentity();
    if (hasGone) {
        m_pinCache.DeleteAllPins(known);
        token.remembered() = {};
        if (!isThere || hasMoved)
            token.endCardLock();
        token.ProcessCardRemoveEvent();
        token.setLastEvent(CKF_EVENT_CARD_REMOVAL);
    }
    token.setStatus(status);
    if (isThere && (!wasThere || isOther)) {
        token.setIsTokenRecognized(true);
        token.ProcessCardInsertEvent(OwnerOfCard(token));
        // The card that was there all the time isn't searched again: its user may have logged in
        // by then.
        token.setIsNew(hasMoved || known.IsEmpty() ||
                       known.application != token.identity().application);
        if (!wasThere)
            token.setLastEvent(CKF_EVENT_CARD_INSERTION);
    }
    if (IsPlugged(before) != IsPlugged(status))
        token.setLastEvent(IsPlugged(status) ? CKF_EVENT_READER_PLUG : CKF_EVENT_READER_UNPLUG);
}

void CTokAdmin::TakeEvents(const std::string& reader, bool isBroken) {
    const PCSCStatus status = StatusOf(reader);
    // The reader's first slot has the card object that the others share.
    for (const bool isVirtual : {false, true}) {
        for (const auto& [id, token] : m_slots) {
            if (token->getIsVirtualSlot() != isVirtual || token->getStatus().strReader != reader)
                continue;
            try {
                ProcessEvent(*token, status, isBroken);
            } catch (const VC::CardFrameworkException& e) {
                TOK_ERROR(e.GetDebugMessage(), 0);
            }
        }
    }
}

CK_RV CTokAdmin::GetDeviceStatus(CTokInterface& token, DEVICE_STATUS& status) {
    status = {};
    status.LastEvent = token.getLastEvent();
    token.setLastEvent(0);
    status.bTokenPresent = token.IsSlotPresent();
    status.bUserLogged = token.isAtLeastOneUserLogged() || token.getUserLoggedStatus();
    status.bCacheRefreshed = token.takeCacheRefreshed() || status.LastEvent != 0;
    status.DeviceID = token.getDeviceId();
    status.EventsCounter = token.getEventsCounter();
    return TOK_RESULT(CKR_OK);
}
