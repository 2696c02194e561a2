// How a card unit connects to its card, and joins the session that all processes have with it.
#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/CardUnit/CheckOff.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilter.h"
#include "SmartCardUtility/SRC/Readers/BusyCard.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"

#include <winscard.h>

#include <utility>

namespace SCU {

namespace {

// The two ways to get a connection.
auto ToReader(const std::string& name) {
    return [name](PCSCWrapper& card) {
        card.AttachAfter(card, name, SCARD_SHARE_SHARED, SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1);
    };
}

auto ByHandle(long cardHandle, unsigned long shareMode, unsigned long protocol, bool owned,
              bool forbidReconnect) {
    return [=](PCSCWrapper& card) {
        card.AttachByHandle(cardHandle, 0, shareMode, protocol, owned, forbidReconnect);
    };
}

// The service counts how often a card has come or gone.
std::uint16_t InsertionOf(unsigned long readerState) {
    return static_cast<std::uint16_t>(readerState >> 16);
}

// The codes after which a connection may be saved.
bool IsRepairable(long code) {
    return code == SCARD_W_RESET_CARD || code == SCARD_W_UNPOWERED_CARD ||
           code == SCARD_E_SERVICE_STOPPED;
}

} // namespace

SCUBase::~SCUBase() {
    try {
        SCUBase::Close_();
    } catch (const VC::CardFrameworkException& failure) {
        SCU_TRACE(WARNING, failure.GetDebugMessage());
    }
    LeaveContext();
}

// ---- Opening and closing ----

unsigned short SCUBase::Open_(const std::string& readerName, long cardHandle,
                              unsigned long shareMode, unsigned long protocol, bool owned,
                              bool forbidReconnect) {
    if (IsOpen_(false))
        return 0;
    ChooseReader(readerName);
    if (cardHandle == 0)
        return Connect(ToReader(readerName), true);
    return Connect(ByHandle(cardHandle, shareMode, protocol, owned, forbidReconnect), false);
}

void SCUBase::PERSO_Open_(const std::string& readerName) {
    if (IsOpen_(false))
        return;
    ChooseReader(readerName);
    Disconnect();
    ToReader(readerName)(GetPCSCSmartCardComm().GetPCSCWrapper());
    m_personalisation.emplace(readerName, CardUse::kStranger);
}

// Whatever card is there now.
void SCUBase::ChooseReader(const std::string& readerName) {
    m_Status.strReader = readerName;
    m_SmartCardName.clear();
    m_openedCard.clear();
}

unsigned short SCUBase::Connect(const Attach& attach, bool isOwn) {
    const CheckOff no6E00Check = No6E00Check(*this);
    constexpr int kAttempts = 3;
    for (int i = 1;; ++i) {
        try {
            return ConnectOnce(attach, isOwn);
        } catch (const PCSCResetException&) {
            // As when another program ends in the midst of its work.
            if (i == kAttempts)
                throw;
        }
    }
}

unsigned short SCUBase::ConnectOnce(const Attach& attach, bool isOwn) {
    PCSCSmartCardComm& comm = GetPCSCSmartCardComm();
    Disconnect();
    PCSCStatus before;
    try {
        if (isOwn)
            SCUFactory::GetReaderStatusChange(comm.GetPCSCWrapper(), m_Status.strReader, before);
        else
            SCUFactory::GetReaderStatusChange(m_Status.strReader, before);
        attach(comm.GetPCSCWrapper());
        const PCSCTransaction transaction(comm);
        transaction.Require();
        comm.GetPCSCWrapper().Status(m_Status);
        return JoinSession(before);
    } catch (...) {
        Disconnect(isOwn);
        throw;
    }
}

// The session first: whoever opens the card between the two steps must not find one without anybody
// who has the card.
void SCUBase::Disconnect(bool isOwn) {
    m_personalisation.reset();
    m_identity = {};
    LeaveContext();
    GetPCSCSmartCardComm().ReleaseLockAndDetach(isOwn);
}

void SCUBase::Close_() {
    m_openedCard.clear();
    if (GetCardHandle_() == 0)
        return;
    SCU_TRACE(DEBUG, "Releasing context on reader '" << VC::VisibleText(m_Status.strReader) << "'");
    Disconnect();
}

bool SCUBase::IsOpen_(bool handleOnly) {
    if (GetCardHandle_() == 0 || handleOnly)
        return GetCardHandle_() != 0;
    long code = TestConnection();
    if (IsRepairable(code) && ResetCardConnection_(false, false) == 0)
        code = TestConnection();
    return code == SCARD_S_SUCCESS && IsInSession();
}

long SCUBase::TestConnection() {
    // Only those who are connected learn from the service that a card is busy.
    if (ConditionOf(GetCardHandle_()) == CardCondition::Busy)
        return SCARD_S_SUCCESS;
    try {
        PCSCStatus status;
        GetPCSCSmartCardComm().GetPCSCWrapper().Status(status);
        return SCARD_S_SUCCESS;
    } catch (const PCSCException& failure) {
        return failure.GetReturnCode();
    }
}

void SCUBase::Reconnect_() {
    try {
        const bool isConnected = GetCardHandle_() != 0 && IsInSession();
        const long code = isConnected ? ResetCardConnection_(false, false) : -1;
        if (code != 0 && code != SCARD_W_REMOVED_CARD && !IsOpen_(false))
            Connect(ToReader(GetReaderName_()), true);
    } catch (const PCSCException& failure) {
        SCU_TRACE(WARNING, failure.GetDebugMessage());
    }
}

void SCUBase::ResetCardHandle_(long cardHandle, unsigned long shareMode, unsigned long protocol,
                               bool owned, bool forbidReconnect) {
    const Attach attach = ByHandle(cardHandle, shareMode, protocol, owned, forbidReconnect);
    if (m_ContextId.empty() && !m_openedCard.empty()) { // it may be another card
        Connect(attach, false);
        return;
    }
    PCSCSmartCardComm& comm = GetPCSCSmartCardComm();
    comm.ReleaseLockAndDetach(true);
    attach(comm.GetPCSCWrapper());
    m_isDisturbed = true; // it may have missed a reset
}

// ---- The card's status ----

void SCUBase::GetCardStatus_(PCSCStatus& status) {
    bool hasBeenReset = false;
    GetCardStatus_(status, hasBeenReset);
}

void SCUBase::GetCardStatus_(PCSCStatus& status, bool& hasBeenReset) {
    status.strReader = GetReaderName_();
    hasBeenReset = false;
    try {
        AskCardStatus(status);
    } catch (const SCardCommException& failure) {
        hasBeenReset = failure.GetReturnCode() == SCARD_W_RESET_CARD;
        if (!hasBeenReset || ResetCardConnection_(false, false) != 0)
            throw SCardCommException(failure);
        AskCardStatus(status);
    }
    m_Status = status;
}

void SCUBase::AskCardStatus(PCSCStatus& status) {
    if (GetCardHandle_() == 0)
        throw SCardCommException(SCardCommException::FrameworkPCSC, SCARD_E_INVALID_HANDLE,
                                 "Cannot get card status: card handle is invalide");
    GetPCSCSmartCardComm().GetPCSCWrapper().Status(status);
    if ((status.dwState & SCARD_ABSENT) != 0)
        ClearContext();
}

// ---- The shared session ----

// Within a transaction. The status is that of the reader before the connection; its state is 0 if
// unknown.
unsigned short SCUBase::JoinSession(const PCSCStatus& before) {
    m_isDisturbed = false;
    const std::uint16_t insertion = InsertionOf(before.dwState);
    unsigned short count = EnterContext();
    if (count > 1) {
        SCU_TRACE(DEBUG, "Check Card State");
        SCU_TRACE(DEBUG, "Reader Status:\n" << before.StateToString());
    }
    if (count > 1 && HasCardChanged(insertion)) {
        ClearContext();
        count = EnterContext();
    }
    SharedContext& context = GetContext();
    if (count > 1)
        m_identity = {context.GetCardSerialNumber(), context.GetChipSerialNumber(),
                      context.GetCardIdentifier(), true};
    if (count == 1 || !ContinueSession(before.dwState)) {
        SCU_TRACE(DEBUG, "Card has been changed update info\n");
        context.SetState(State_Connected);
        m_identity = {};
        ShareIdentity();
    }
    CheckIfSameCard(m_identity.cardIdentifier);
    m_openedCard = m_identity.cardIdentifier;
    if (insertion != 0)
        context.SetInsertion(insertion);
    GetSecureMessagingSSCFilter().SetExtendedLength(context.HasExtendedLength());
    return count;
}

// Also when the same card was put back: those who had it before end their session when they notice.
bool SCUBase::HasCardChanged(std::uint16_t insertion) {
    SCU_TRACE(DEBUG, "Check Card changed.\n");
    const SharedContext& context = GetContext();
    const VC::ByteVector known = context.GetCardIdentifier();
    VC::ByteVector identifier;
    InternalReadCardIdentifier(identifier, true);
    if (identifier != known) {
        SCU_TRACE(DEBUG,
                  "Card has been changed: Old Card Id " << known << " NewCard Id  " << identifier);
        return true;
    }
    const std::uint16_t before = context.GetInsertion();
    if (before == 0 || insertion == 0 || before == insertion)
        return false;
    SCU_TRACE(DEBUG, "Card has been removed.\n");
    return true;
}

// The card may have been pulled, changed elsewhere and put back since. When nobody had it before,
// that can't be told from another process that came at the same time: its session must go on.
bool SCUBase::ContinueSession(unsigned long readerState) {
    SharedContext& context = GetContext();
    if ((readerState & SCARD_STATE_INUSE) != 0 &&
        context.GetInsertion() == InsertionOf(readerState))
        return true;
    context.SetSharedPath({});
    context.ChangeState(State_Connected | State_Selected | State_Authenticated, 0);
    return RestoreContext(false, true);
}

unsigned short SCUBase::EnterContext() {
    m_ContextId = ContextStore::CreateContext(m_Status.strReader);
    SharedContext& context = GetContext();
    const unsigned short count = context.AddRefCount();
    m_session = context.GetSession();
    if (auto files = context.GetFiles())
        GetSharedDataSCCFilter().SetCache(std::move(files));
    context.TakeCard();
    SCU_TRACE(DEBUG, "GetRefCount : " << count);
    return count;
}

bool SCUBase::IsInSession() const {
    return m_session != 0 && GetContext().GetSession() == m_session;
}

void SCUBase::LeaveContext() noexcept {
    const std::string key = std::exchange(m_ContextId, {});
    const std::uint64_t session = std::exchange(m_session, 0);
    if (key.empty())
        return;
    try {
        ContextStore::ReleaseContext(key, session);
    } catch (const VC::CardFrameworkException&) {
        // The system takes it back with the process.
    }
}

// Another card must not get what was meant for the first one, so the connection ends.
void SCUBase::CheckIfSameCard(const VC::ByteVector& identifier) {
    if (identifier.empty() || !IsIdentifier(m_openedCard) || identifier == m_openedCard)
        return;
    SCU_TRACE(INFO, "The smart card has changed: current Card's ID is not the same than in the "
                    "shared context");
    if (GetContext().GetCardIdentifier() == m_openedCard)
        ClearContext();
    Disconnect();
    throw PCSCException(SCARD_W_REMOVED_CARD);
}

} // namespace SCU
