#include "TokenPKCS15/TokenGeneric/Classes/TokAdmin.h"

#include "CardTracker/CardState.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <optional>

// ---- Sessions ----

CK_RV CTokAdmin::Open(CTokInterface& token) {
    // Close has given up the card.
    if (!token.IsSessionOpen() && token.getIsTokenRecognized() &&
        HasUsableCard(token.getStatus().dwState) && SCU::SCUFactory::AreReadersEnabled())
        token.OpenSession(OwnerOfCard(token));
    const CK_RV rv = CheckCard(token);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    const CTokTransaction transaction(token);
    return TOK_RESULT(transaction ? RepairSession(token) : CKR_TOKEN_NOT_PRESENT);
}

CK_RV CTokAdmin::Close(CTokInterface& token) {
    const CK_RV rv = CheckPresence(token);
    if (rv != CKR_OK)
        return TOK_RESULT(rv);
    std::optional<CTokTransaction> transaction;
    if (!token.isCardBusy()) // nobody waits for a card that he gives up
        transaction.emplace(token);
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

// What has happened to a token's card since the token took it in.
struct CTokAdmin::Event {
    Event(CTokInterface& slot, const PCSCStatus& status, bool isBroken);

    CTokInterface& token;
    const bool wasThere;
    const bool wasPlugged;
    const bool hasMoved;
    const bool hasGone;
    const bool hasCome;
    CardIdentity known{}; // that has gone
};

CTokAdmin::Event::Event(CTokInterface& slot, const PCSCStatus& status, bool isBroken)
    : token(slot), wasThere(HasUsableCard(slot.getStatus().dwState)),
      wasPlugged(IsPlugged(slot.getStatus())),
      hasMoved(!HasUsableCard(status.dwState) ||
               CardMoved(slot.getStatus().dwState, status.dwState)),
      hasGone(wasThere && (hasMoved || isBroken)),
      hasCome(HasUsableCard(status.dwState) && (!wasThere || hasMoved || isBroken)) {}

// What all processes know of the card ends when it goes. This may be long after that, and others
// have logged in again.
void CTokAdmin::ProcessRemoval(Event& event) {
    CTokInterface& token = event.token;
    event.known = token.identity();
    token.remembered() = {};
    if (event.hasMoved)
        token.endCardLock();
    token.ProcessCardRemoveEvent();
    token.setLastEvent(CKF_EVENT_CARD_REMOVAL);
}

void CTokAdmin::ProcessInsertion(const Event& event) {
    CTokInterface& token = event.token;
    token.setIsTokenRecognized(true);
    if (!event.wasThere)
        token.setLastEvent(CKF_EVENT_CARD_INSERTION);
    token.ProcessCardInsertEvent(OwnerOfCard(token));
    // The card that was there all the time isn't searched again: its user may have logged in by
    // then.
    token.setIsNew(event.hasMoved || event.known.IsEmpty() ||
                   event.known.application != token.identity().application);
}

// All slots of a reader give up the card before the first one takes in the next: it would wait for
// their transactions.
void CTokAdmin::TakeEvents(const std::string& reader, bool isBroken) {
    const PCSCStatus status = StatusOf(reader);
    std::vector<Event> events;
    // The reader's first slot has the card object that the others share.
    for (const bool isVirtual : {false, true}) {
        for (const auto& [id, token] : m_slots) {
            if (token->getIsVirtualSlot() == isVirtual && token->getStatus().strReader == reader)
                events.emplace_back(*token, status, isBroken);
        }
    }
    const auto forEach = [&](auto work) {
        for (Event& event : events) {
            try {
                work(event);
            } catch (const VC::CardFrameworkException& e) {
                TOK_ERROR(e.GetDebugMessage(), 0);
            }
        }
    };
    forEach([&](Event& event) {
        if (event.hasGone)
            ProcessRemoval(event);
    });
    forEach([&](Event& event) { event.token.setStatus(status); });
    forEach([&](Event& event) {
        if (event.hasCome)
            ProcessInsertion(event);
        if (event.wasPlugged != IsPlugged(status))
            event.token.setLastEvent(event.wasPlugged ? CKF_EVENT_READER_UNPLUG
                                                      : CKF_EVENT_READER_PLUG);
    });
}

CK_RV CTokAdmin::GetDeviceStatus(CTokInterface& token, DEVICE_STATUS& status) {
    status = {};
    status.LastEvent = token.getLastEvent();
    token.setLastEvent(0);
    if (status.LastEvent != 0) // with which callers forget the objects, also those of the new card
        token.BeginSearch();
    status.bTokenPresent = token.IsSlotPresent();
    status.bUserLogged = token.isAtLeastOneUserLogged() || token.getUserLoggedStatus();
    status.bCacheRefreshed = token.takeCacheRefreshed() || status.LastEvent != 0;
    status.DeviceID = token.getDeviceId();
    status.EventsCounter = token.getEventsCounter();
    return TOK_RESULT(CKR_OK);
}
