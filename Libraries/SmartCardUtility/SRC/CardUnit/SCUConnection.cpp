// How a card unit connects to its card, and brings both back after a disturbance.
#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilter.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <winscard.h>

#include <utility>

namespace SCU {

namespace {

// Thrown before a PIN goes to another applet.
constexpr char kNotInSession[] = "The card doesn't select its applet again.";

constexpr unsigned char kSelect = 0xA4;
constexpr unsigned long kAnyProtocol = SCARD_PROTOCOL_T0 | SCARD_PROTOCOL_T1;

// A status word is an ordinary answer for the lifetime of the object.
class CheckOff {
public:
    using Switch = void (SCUBase::*)();

    CheckOff(SCUBase& scu, bool isOn, Switch off, Switch on) : m_rSCU(scu), m_isOn(isOn), m_on(on) {
        if (m_isOn)
            (m_rSCU.*off)();
    }
    ~CheckOff() {
        if (m_isOn)
            (m_rSCU.*m_on)();
    }
    CheckOff(const CheckOff&) = delete;
    CheckOff& operator=(const CheckOff&) = delete;

private:
    SCUBase& m_rSCU;
    const bool m_isOn;
    const Switch m_on;
};

CheckOff No6D00Check(SCUBase& scu) {
    return {scu, scu.Is6D00CheckEnabled_(), &SCUBase::Disable6D00Check_,
            &SCUBase::Enable6D00Check_};
}

CheckOff No6E00Check(SCUBase& scu) {
    return {scu, scu.Is6E00CheckEnabled_(), &SCUBase::Disable6E00Check_,
            &SCUBase::Enable6E00Check_};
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
    const CheckOff no6E00Check = No6E00Check(*this);
    const auto attach = [&](PCSCWrapper& card) {
        if (cardHandle != 0)
            card.AttachByHandle(cardHandle, 0, shareMode, protocol, owned, forbidReconnect);
        else
            card.AttachByReader(readerName, SCARD_SHARE_SHARED, kAnyProtocol);
    };
    m_Status.strReader = readerName;
    m_SmartCardName.clear();
    constexpr int kAttempts = 3;
    for (int i = 1;; ++i) {
        try {
            return Connect(attach, cardHandle == 0);
        } catch (const PCSCResetException&) {
            // As when another program ends in the midst of its work.
            if (i == kAttempts)
                throw;
        }
    }
}

unsigned short SCUBase::Connect(const std::function<void(PCSCWrapper&)>& attach, bool isOwn) {
    PCSCSmartCardComm& comm = GetPCSCSmartCardComm();
    Disconnect();
    PCSCStatus before;
    SCUFactory::GetReaderStatusChange(m_Status.strReader, before);
    try {
        attach(comm.GetPCSCWrapper());
        const PCSCTransaction transaction(comm);
        transaction.Require();
        comm.GetPCSCWrapper().Status(m_Status);
        return JoinSession(before.dwState);
    } catch (...) {
        LeaveContext();
        comm.ReleaseLockAndDetach(isOwn);
        throw;
    }
}

void SCUBase::Disconnect() {
    m_isDisturbed = false;
    m_personalisation.reset();
    m_identity = {};
    LeaveContext();
    GetPCSCSmartCardComm().ReleaseLockAndDetach(true);
}

// Within a transaction. The state is that of the reader before the connection, 0 if unknown.
unsigned short SCUBase::JoinSession(unsigned long readerState) {
    m_hasNoIdentity = false;
    m_isDisturbed = false;
    const std::uint16_t insertion = InsertionOf(readerState);
    unsigned short count = EnterContext();
    if (count > 1 && HasCardChanged(insertion)) {
        ClearContext();
        count = EnterContext();
    }
    SharedContext& context = GetContext();
    if (count > 1)
        m_identity = {context.GetCardSerialNumber(), context.GetChipSerialNumber(),
                      context.GetCardIdentifier()};
    if (count == 1 || !ContinueSession(readerState)) {
        SCU_TRACE(DEBUG, "Card has been changed update info\n");
        context.SetState(State_Connected);
        m_identity = {};
        ReadIdentity();
    }
    context.SetInsertion(insertion);
    m_identifier = m_identity.cardIdentifier;
    GetSecureMessagingSSCFilter().SetExtendedLength(context.HasExtendedLength());
    return count;
}

// Also when the same card was put back: those who had it before end their session when they notice.
bool SCUBase::HasCardChanged(std::uint16_t insertion) {
    SCU_TRACE(DEBUG, "Check Card changed.\n");
    const SharedContext& context = GetContext();
    const VC::ByteVector known = context.GetCardIdentifier();
    VC::ByteVector identifier(0);
    InternalReadCardIdentifier(identifier, true);
    if (identifier != known) {
        SCU_TRACE(DEBUG,
                  "Card has been changed: Old Card Id " << known << " NewCard Id  " << identifier);
        return true;
    }
    const std::uint16_t before = context.GetInsertion();
    return before != 0 && insertion != 0 && before != insertion;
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

void SCUBase::PERSO_Open_(const std::string& readerName) {
    if (IsOpen_(false))
        return;
    Disconnect();
    GetPCSCSmartCardComm().GetPCSCWrapper().AttachByReader(readerName, SCARD_SHARE_SHARED,
                                                           kAnyProtocol);
    m_Status.strReader = readerName;
    m_personalisation.emplace(readerName, CardUse::kStranger);
}

// The session first: whoever opens the card between the two steps must not find one without anybody
// who has the card.
void SCUBase::Close_() {
    m_identifier.clear();
    if (GetCardHandle_() == 0)
        return;
    SCU_TRACE(DEBUG, "Releasing context on reader '" << m_Status.strReader << "'");
    Disconnect();
}

bool SCUBase::IsOpen_(bool handleOnly) {
    if (GetCardHandle_() == 0 || handleOnly)
        return GetCardHandle_() != 0;
    const auto isAlive = [this] {
        PCSCStatus status;
        GetPCSCSmartCardComm().GetPCSCWrapper().Status(status);
        return IsInSession();
    };
    long code = 0;
    try {
        return isAlive();
    } catch (const PCSCException& failure) {
        code = failure.GetReturnCode();
    }
    if (!IsRepairable(code) || ResetCardConnection_(false, false) != 0 || GetCardHandle_() == 0)
        return false;
    try {
        return isAlive();
    } catch (const PCSCException&) {
        return false;
    }
}

void SCUBase::Reconnect_() {
    try {
        const bool isConnected = GetCardHandle_() != 0 && IsInSession();
        const long code = isConnected ? ResetCardConnection_(false, false) : -1;
        if (code == 0 || code == SCARD_W_REMOVED_CARD)
            return;
        const VC::ByteVector identifier = m_identifier;
        Open_(GetReaderName_(), 0, 0, 0, true, false);
        KeepToCard(identifier);
    } catch (const PCSCException& failure) {
        SCU_TRACE(WARNING, failure.GetDebugMessage());
    }
}

void SCUBase::ResetCardHandle_(long cardHandle, unsigned long shareMode, unsigned long protocol,
                               bool owned, bool forbidReconnect) {
    PCSCSmartCardComm& comm = GetPCSCSmartCardComm();
    comm.ReleaseLockAndDetach(true);
    comm.GetPCSCWrapper().AttachByHandle(cardHandle, 0, shareMode, protocol, owned,
                                         forbidReconnect);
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

// ---- Repairs ----

void SCUBase::TakeCard_() {
    if (m_personalisation)
        m_personalisation->Take();
    if (m_bResetOnGoing || m_ContextId.empty())
        return;
    if (!IsInSession())
        return JoinAgain();
    if (m_isDisturbed)
        BringBack(true);
    SharedContext& context = GetContext();
    AID aid = context.GetAppletID();
    const bool isOurs = IsOurApplet(aid);
    if (context.TakeCard() && isOurs && (context.GetState() & State_Selected) != 0)
        return;
    const CheckOff no6D00Check = No6D00Check(*this);
    const SelectionHold selection(GetSharedDataSCCFilter());
    const bool isSelected =
        isOurs ? SelectAppletAgain(aid, false, false) : SelectSupportedApplet_(aid);
    VC::Require(isSelected, kNotInSession);
}

// Not one that another program needed for a while, and left when it ended.
bool SCUBase::IsOurApplet(const AID& aid) {
    if (aid != m_applet && IsAIDSupported_(aid))
        m_applet = aid;
    return !aid.empty() && aid == m_applet;
}

// Somebody has ended the session of all processes, but this one still has its card.
void SCUBase::JoinAgain() {
    const VC::ByteVector identifier = m_identifier;
    const SelectionHold selection(GetSharedDataSCCFilter());
    LeaveContext();
    try {
        JoinSession(0);
        KeepToCard(identifier);
    } catch (...) {
        Disconnect();
        throw;
    }
}

// Applets that aren't in the settings were selected on purpose.
void SCUBase::LeaveOtherApplet() {
    const bool isInApplet = m_bResetOnGoing || m_ContextId.empty() || IsAppletSelected();
    if (!isInApplet && IsAIDSupported_(GetAID_()))
        BringBack(false);
}

void SCUBase::BringBack(bool noReattach) {
    const long code = ResetCardConnection_(false, noReattach);
    VC::Require(code != -1, kNotInSession);
    if (code != 0)
        throw PCSCException(code);
}

long SCUBase::ResetCardConnection_(bool force, bool noReattach) {
    if (m_bResetOnGoing) {
        SCU_TRACE(INFO, "<---> ResetCardConnection_: Reseting card connection: ... already on "
                        "going: Quit\n");
        return -1;
    }
    const FlagHold onGoing(m_bResetOnGoing);
    SCU_TRACE(INFO, "---> ResetCardConnection_: Reseting card connection: BEGIN\n");
    const CheckOff no6E00Check = No6E00Check(*this);
    long result = -1;
    try {
        result = RepairConnection(force, noReattach);
        SCU_TRACE(INFO, "<--- ResetCardConnection_: END\n");
    } catch (const SCardCommException& failure) {
        SCU_TRACE(INFO, "<--- ResetCardConnection_: END\n" << failure.GetDebugMessage());
        if (failure.GetReturnCode() != 0)
            result = failure.GetReturnCode();
    } catch (const VC::CardFrameworkException& failure) {
        SCU_TRACE(INFO, "<--- ResetCardConnection_: END\n" << failure.GetDebugMessage());
    }
    return result;
}

long SCUBase::RepairConnection(bool force, bool noReattach) {
    PCSCStatus status;
    SCUFactory::GetReaderStatusChange(m_Status.strReader, status);
    m_isDisturbed = true; // a new connection isn't told of the reset any more
    if (!noReattach)
        GetPCSCSmartCardComm().Reattach();
    force = force || (status.dwState & SCARD_STATE_INUSE) == 0;
    const PCSCTransaction transaction(GetPCSCSmartCardComm());
    transaction.Require();
    if (!m_ContextId.empty() && !IsInSession()) {
        JoinAgain();
        return 0;
    }
    SharedContext& context = GetContext();
    context.TakeCard();
    const VC::ByteVector path = context.GetSharedPath();
    context.SetSharedPath({});
    const VC::ByteVector identifier = TryToReadIdentifier();
    CheckIfSameCard(identifier);
    if (identifier.empty()) // another card would refuse the channel, and count that
        context.ChangeState(~State_Authenticated, 0);
    const bool isRestored =
        RestoreContext(force || (context.GetState() & State_Selected) == 0, true);
    m_isDisturbed = false;
    if (!isRestored)
        return -1;
    if (identifier.empty()) // the applet had to be selected for that
        CheckIfSameCard(TryToReadIdentifier());
    if (!path.empty())
        SelectFileAgain(path);
    return 0;
}

VC::ByteVector SCUBase::TryToReadIdentifier() {
    VC::ByteVector identifier(0);
    try {
        InternalReadCardIdentifier(identifier, false);
    } catch (const VC::CardFrameworkException&) {
        identifier.clear();
    }
    return identifier;
}

// Another card must not get what was meant for the first one, so the connection ends.
void SCUBase::CheckIfSameCard(const VC::ByteVector& identifier) {
    if (identifier.empty() || !IsIdentifier(m_identifier) || identifier == m_identifier)
        return;
    SCU_TRACE(INFO, "The smart card has changed: current Card's ID is not the same than in the "
                    "shared context");
    if (GetContext().GetCardIdentifier() == m_identifier)
        ClearContext();
    Disconnect();
    throw PCSCException(SCARD_W_REMOVED_CARD);
}

// Of a card that was joined anew, which must be that one if it is known.
void SCUBase::KeepToCard(const VC::ByteVector& identifier) {
    if (IsIdentifier(identifier))
        CheckIfSameCard(std::exchange(m_identifier, identifier));
}

void SCUBase::SelectFileAgain(const VC::ByteVector& path) {
    CommandApdu select(m_cla, kSelect, SelectByPathFromMF, ReturnNothing, path);
    ResponseApdu response;
    GetSecureMessagingSSCFilter().SendCommandAPDU(select, response);
    if (response.IsSuccess())
        GetContext().SetSharedPath(path);
}

bool SCUBase::RestoreContext(bool force, bool clearCache) {
    const CheckOff no6D00Check = No6D00Check(*this);
    SCU_TRACE(DEBUG, "---> RestoreContext: Restoring Card Context if needed: BEGIN\n");
    const SCUState state = GetState_();
    if ((state & State_Selected) == 0 && !force) {
        SCU_TRACE(DEBUG, "<--- RestoreContext: Applet not supposed to be selected: no context "
                         "restore needed: END\n");
        return false;
    }
    const AID aid = GetAID_();
    if (!IsAIDSupported_(aid)) {
        SCU_TRACE(DEBUG, "<--- RestoreContext: Applet not selected by this SCU type: aborting "
                         "restore operation: END\n");
        return false;
    }
    const bool wasAuthenticated = (state & State_Authenticated) != 0;
    if (force || !IsAppletSelected())
        return SelectAppletAgain(aid, wasAuthenticated, clearCache);
    return !wasAuthenticated || RestoreChannel(clearCache);
}

bool SCUBase::IsAppletSelected() {
    try {
        return TestAppletSelection_();
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
}

bool SCUBase::RestoreChannel(bool clearCache) {
    SCU_TRACE(DEBUG, "--- RestoreContext: Authentication is ON, test if it is still valid\n");
    const bool trace = IsLogActivated();
    try {
        if (TestAuthentication(trace)) {
            SCU_TRACE(DEBUG, "<--- RestoreContext: Authentication is still Valid END\n");
            return true;
        }
        SCU_TRACE(DEBUG,
                  "--- RestoreContext: Authentication is OUT, Clear Cache and re-authenticate\n");
        if (clearCache)
            ClearDataCache();
        // The test may have led to a refusal already.
        GetContext().ChangeState(~State_Authenticated, 0);
        GetSecureMessagingSSCFilter().CheckAuthenticated();
        SCU_TRACE(DEBUG, "<--- RestoreContext END");
        return true;
    } catch (const VC::CardServiceException&) {
        SCU_TRACE(DEBUG, "--- RestoreContext: Error occured during Authentication test or restore, "
                         "return to Selected state and clear cache\n");
        SetState_(State_Selected);
        if (clearCache)
            ClearDataCache();
        SCU_TRACE(DEBUG, "<--- RestoreContext END");
        return false;
    }
}

bool SCUBase::SelectAppletAgain(const AID& aid, bool wasAuthenticated, bool clearCache) {
    try {
        SharedContext& context = GetContext();
        context.SetState(State_Connected);
        if (clearCache)
            ClearDataCache();
        context.SetSharedPath({});
        context.SetSessionKeyEnc({});
        context.SetSessionKeyMac({});
        context.SetSSC({});
        // Not through the cache, which still knows the file that its users have selected.
        CommandApdu select(m_cla, kSelect, SelectByName, ReturnFCI, aid);
        ResponseApdu response;
        GetSecureMessagingSSCFilter().SendCommandAPDU(select, response);
        if (!response.IsSuccess()) {
            SCU_TRACE(DEBUG, "<--- RestoreContext: the card refuses the applet: END\n");
            return false;
        }
        SetState_(State_Selected);
        if (wasAuthenticated) {
            SCU_TRACE(INFO, "--- RestoreContext: Authentication is OUT since applet has just been "
                            "selected, re-authenticate\n");
            Authenticate_(IsLogActivated());
        }
        return true;
    } catch (const SCardCommException& failure) {
        if (clearCache)
            ClearDataCache();
        SCU_TRACE(DEBUG, "<--- RestoreContext Failed with SCardCommException: "
                             << failure.GetReturnCode() << " '" << failure.GetDebugMessage()
                             << "' Data cache cleared ! END");
        return false;
    }
}

} // namespace SCU
