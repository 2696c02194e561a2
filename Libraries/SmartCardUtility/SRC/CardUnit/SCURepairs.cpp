// How a card unit brings its card back to the session after a disturbance.
#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/CardUnit/CheckOff.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilter.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <winscard.h>

namespace SCU {

namespace {

// Thrown before a PIN goes to another applet.
constexpr char kNotInSession[] = "The card doesn't select its applet again.";

} // namespace

void SCUBase::TakeCard_() {
    m_hasSelectedFile = false;
    if (m_personalisation)
        m_personalisation->Take();
    const auto take = [](SharedContext& context) { return context.TakeCard(); };
    if (m_bResetOnGoing || m_ContextId.empty() || IsInSessionAfter(take))
        return;
    if (!IsInSession())
        return JoinAgain();
    if (m_isDisturbed)
        BringBack();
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

bool SCUBase::IsAsLeft_() {
    const auto look = [](const SharedContext& context) { return context.IsCardAsLeft(); };
    const SharedContext::Step together;
    return !m_personalisation && !m_bResetOnGoing && IsInSessionAfter(look) &&
           (GetState_() & State_LastUpdateVerified) != 0;
}

// Mostly the card is where the session says, and all that is known with a single lock. `others`
// tells whether it was left alone by other users.
bool SCUBase::IsInSessionAfter(const std::function<bool(SharedContext&)>& others) {
    const SharedContext::Step together;
    SharedContext& context = GetContext();
    return !m_isDisturbed && m_session != 0 && context.GetSession() == m_session &&
           IsOurApplet(context.GetAppletID()) && others(context) &&
           (context.GetState() & State_Selected) != 0;
}

// Not one that another program needed for a while, and left when it ended.
bool SCUBase::IsOurApplet(const AID& aid) {
    if (aid != m_applet && IsAIDSupported_(aid))
        m_applet = aid;
    return !aid.empty() && aid == m_applet;
}

// Somebody has ended the session of all processes, but this one still has its card.
void SCUBase::JoinAgain() {
    const SelectionHold selection(GetSharedDataSCCFilter());
    LeaveContext();
    try {
        JoinSession({});
    } catch (...) {
        Disconnect();
        throw;
    }
}

// Applets that aren't in the settings were selected on purpose.
void SCUBase::LeaveOtherApplet() {
    const bool isInApplet = m_bResetOnGoing || m_ContextId.empty() || IsAppletSelected();
    if (!isInApplet && IsAIDSupported_(GetAID_()))
        BringBack();
}

void SCUBase::BringBack() {
    const long code = ResetCardConnection_(false, false);
    VC::Require(code != -1, kNotInSession);
    ThrowIfFailed(code);
}

long SCUBase::ResetCardConnection_(bool force, bool noReattach) {
    RequireCard();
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
    const bool wasUnused = (status.dwState & SCARD_STATE_INUSE) == 0;
    const PCSCTransaction transaction(GetPCSCSmartCardComm());
    transaction.Require();
    if (!m_ContextId.empty() && !IsInSession()) {
        JoinAgain();
        return 0;
    }
    return RestoreSession(force || wasUnused) ? 0 : -1;
}

// Whether the card is back where the session says.
bool SCUBase::RestoreSession(bool force) {
    SharedContext& context = GetContext();
    context.TakeCard();
    // The card may have been elsewhere, and another program have selected its applet since.
    context.ChangeState(~(State_LastUpdateVerified | State_LastUpdateIncremented), 0);
    if (!IsOurApplet(context.GetAppletID()))
        context.SetAppletID(m_applet);
    const VC::ByteVector path = context.GetSharedPath();
    context.SetSharedPath({});
    VC::ByteVector identifier = TryToReadIdentifier();
    CheckIfSameCard(identifier);
    if (identifier.empty()) // another card would refuse the channel, and count that
        context.ChangeState(~State_Authenticated, 0);
    const bool isRestored =
        RestoreContext(force || (context.GetState() & State_Selected) == 0, true);
    if (isRestored && identifier.empty()) { // the applet had to be selected for that
        identifier = TryToReadIdentifier();
        CheckIfSameCard(identifier);
    }
    m_isDisturbed = identifier.empty() && IsIdentifier(m_openedCard); // it may be another card
    if (!isRestored || m_isDisturbed)
        return false;
    if (!path.empty())
        SelectFileAgain(path);
    return true;
}

VC::ByteVector SCUBase::TryToReadIdentifier() {
    VC::ByteVector identifier;
    try {
        InternalReadCardIdentifier(identifier, false);
    } catch (const VC::CardFrameworkException&) {
        identifier.clear();
    }
    return identifier;
}

void SCUBase::SelectFileAgain(const VC::ByteVector& path) {
    CommandApdu select(m_cla, Ins::Select, SelectByPathFromMF, ReturnNothing, path);
    ResponseApdu response;
    GetSecureMessagingSSCFilter().SendCommandAPDU(select, response);
    if (response.IsSuccess())
        SetSharedPath_(path);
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
    if (wasAuthenticated)
        return RestoreChannel(clearCache);
    SCU_TRACE(DEBUG, "<--- RestoreContext END");
    return true;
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
        CommandApdu select(m_cla, Ins::Select, SelectByName, ReturnFCI, aid);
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
