#include "SmartCardUtility/SRC/CardUnit/SCUBase.h"

#include "CoreLib/ByteVectorUtils.h"
#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"
#include "SmartCardUtility/SRC/CardUnit/SecureMessagingSSCFilter.h"
#include "SmartCardUtility/SRC/CardUnit/SharedDataSCCFilter.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"
#include "SmartCardUtility/SRC/SharedState/CacheManager.h"
#include "SmartCardUtility/SRC/SharedState/ContextStore.h"
#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <algorithm>

namespace SCU {

// ---- The shared session ----

SharedContext& SCUBase::GetContext() const {
    return ContextStore::GetContext(m_ContextId);
}

unsigned short SCUBase::GetConnectionCount_() {
    return GetContext().GetRefCount();
}

SCUState SCUBase::GetState_() {
    const SharedContext::Step together;
    return GetContext().GetState();
}

void SCUBase::SetState_(SCUState state) {
    constexpr SCUState kLastUpdate = State_LastUpdateVerified | State_LastUpdateIncremented;
    SharedContext& context = GetContext();
    if (state == State_Disconnected)
        context.SetState(State_Disconnected);
    else if (state == State_Selected)
        context.ChangeState(kLastUpdate, State_Connected | State_Selected);
    else
        context.ChangeState(~State_Disconnected, state);
}

bool SCUBase::IsStateActive_(SCUState state) {
    const SCUState current = GetState_();
    if ((state & current) != 0)
        return true;
    SCU_TRACE(ERROR, "Invalid SCU state.\n\tExpecting:" << SCUStateToString(state) << "\n\tHaving:"
                                                        << SCUStateToString(current));
    return false;
}

AID SCUBase::GetAID_() {
    return GetContext().GetAppletID();
}

void SCUBase::SetAID_(const AID& aid) {
    m_applet = aid;
    GetContext().SetAppletID(aid);
}

VC::ByteVector SCUBase::GetSharedPath_() const {
    const SharedContext::Step together;
    return GetContext().GetSharedPath();
}

void SCUBase::SetSharedPath_(const VC::ByteVectorBase& path) {
    const SharedContext::Step together;
    GetContext().SetSharedPath(path);
    m_hasSelectedFile = !path.empty();
}

bool SCUBase::IsFileSelected_(const VC::ByteVectorBase& path) const {
    return m_hasSelectedFile && GetSharedPath_() == path;
}

VC::ByteVector SCUBase::GetSessionKeyMac_() {
    return GetContext().GetSessionKeyMac();
}

VC::ByteVector SCUBase::GetSessionKeyEnc_() {
    return GetContext().GetSessionKeyEnc();
}

VC::ByteVector SCUBase::GetSSC_() {
    return GetContext().GetSSC();
}

void SCUBase::ClearContext() {
    if (IsInSession())
        ContextStore::InvalidateContext(m_ContextId);
}

void SCUBase::ClearContextAndCache() {
    if (!IsInSession())
        return;
    ClearDataCache();
    ClearContext();
}

void SCUBase::ClearDataCache() {
    try {
        GetContext().ChangeState(~State_LastUpdateVerified, 0); // the process may end half-way
        const VC::ByteVector identifier = GetCardIdentifier_();
        if (const auto files = GetContext().GetFiles())
            files->FlushCache(identifier);
    } catch (const PCSCException&) {
        // A card that can't say who it is has nothing in the cache.
    }
}

// ---- Applets ----

void SCUBase::SelectApplet_(AID aid, ResponseApdu& response) {
    SCU_TRACE(DEBUG, "\t\t\tSCUBase::SelectApplet");
    SelectFile_(SelectByName, ReturnFCI, aid, response);
    if (!response.IsSuccess())
        return;
    SetState_(State_Selected);
    SetAID_(aid);
}

bool SCUBase::SelectSupportedApplet_(AID& aid) {
    std::list<AID> supported;
    GetSupportedAIDList_(supported);
    aid = AID();
    for (const AID& applet : supported) {
        ResponseApdu response;
        SelectApplet_(applet, response);
        if (response.IsSuccess()) {
            aid = applet;
            return true;
        }
    }
    throw VC::CardServiceException("InternalGetSerialNumbers: SelectApplet_ failed.");
}

bool SCUBase::IsAIDSupported_(const AID& aid) {
    std::list<AID> supported;
    GetSupportedAIDList_(supported);
    return std::find(supported.begin(), supported.end(), aid) != supported.end();
}

void SCUBase::GetSupportedAIDList_(std::list<AID>& list) {
    list.clear();
    const std::string section = "SCU/" + GetSCUName_() + "/SupportedAIDs";
    const VC::ConfigHandle config(SYS_ConfigOpen(section.c_str()));
    for (const std::string& name : VC::ConfigChildren(config.get()))
        list.emplace_back(name.c_str());
}

void SCUBase::SelectCardManager_(ResponseApdu&) {
    throw NotImplementedException(
        "SCUBase::SelectCardManager_ is not implemented: implemented in sub-classes");
}

// ---- What reader and card say of themselves ----

void SCUBase::GetReaderStatusChange_(const std::string& readerName, PCSCStatus& status) {
    SCUFactory::GetReaderStatusChange(readerName, status);
}

void SCUBase::LocateCards_(const std::string& readerName, const StringList& cardNames,
                           PCSCStatus& status) {
    SCU_TRACE(DEBUG, "--> Enterring LocateCards_...");
    SCUFactory::LocateCards(readerName, cardNames, status);
    SCU_TRACE(DEBUG, "<-- PCSCWrapperMicrosoftRegulator::LocateCards returned:\n"
                         << status.StateToString());
    SCU_TRACE(DEBUG, "<-- Leaving LocateCards_");
}

VC::ByteVector SCUBase::GetATR_() {
    return m_Status.bufAtr;
}

std::string SCUBase::GetReaderName_() {
    return m_Status.strReader;
}

std::string SCUBase::GetSmartCardName_() {
    if (m_SmartCardName.empty()) {
        try {
            m_SmartCardName = GetPCSCSmartCardComm().GetPCSCWrapper().GetSmartCardName();
        } catch (const VC::CardFrameworkException&) {
            // Asked for again the next time.
        }
    }
    return m_SmartCardName;
}

bool SCUBase::IsIdentifier(const VC::ByteVectorBase& bytes) {
    constexpr int kLength = 8;
    static constexpr unsigned char kUnknown[kLength] = {};
    static constexpr unsigned char kBlank[kLength] = {0xFF};
    if (bytes.size() < kLength)
        return false;
    const VC::ByteVectorBase start(bytes.begin(), kLength);
    return start != VC::ByteVectorBase(kUnknown, kLength) &&
           start != VC::ByteVectorBase(kBlank, kLength);
}

// When the session has ended, another card may be in the reader: only a transaction finds out.
VC::ByteVector SCUBase::Number(VC::ByteVector Identity::*number) {
    if (!m_identity.isKnown || !IsIdentifier(GetContext().GetCardIdentifier())) {
        const SelectionHold selection(GetSharedDataSCCFilter());
        ShareIdentity();
    }
    return m_identity.*number;
}

// The session may end for all processes within a transaction. The card isn't asked again then:
// that selects the applet, and the card would forget what it knows for the next command, such as
// the PIN.
void SCUBase::ShareIdentity() {
    RequireCard();
    const PCSCTransaction transaction(GetPCSCSmartCardComm());
    transaction.Require();
    if (!m_identity.isKnown)
        ReadIdentity();
    SharedContext& context = GetContext();
    context.SetCardSerialNumber(m_identity.cardSerialNumber);
    context.SetChipSerialNumber(m_identity.chipSerialNumber);
    context.SetCardIdentifier(m_identity.cardIdentifier);
}

void SCUBase::ReadIdentity() {
    m_identity.isKnown = true; // the commands for it may need the numbers, too
    try {
        Identity identity;
        InternalGetSerialNumbers(identity.cardSerialNumber, identity.chipSerialNumber,
                                 identity.cardIdentifier);
        identity.isKnown = true;
        m_identity = identity;
    } catch (...) {
        m_identity = {};
        throw;
    }
}

VC::ByteVector SCUBase::GetCardSerialNumber_() {
    return Number(&Identity::cardSerialNumber);
}

VC::ByteVector SCUBase::GetChipSerialNumber_() {
    return Number(&Identity::chipSerialNumber);
}

VC::ByteVector SCUBase::GetCardIdentifier_() {
    return Number(&Identity::cardIdentifier);
}

bool SCUBase::IsCacheVerified(const VC::ByteVectorBase& identifier) const {
    if (!m_identity.isKnown || m_identity.cardIdentifier != identifier)
        return false;
    const SharedContext::Step together;
    const SharedContext& context = GetContext();
    return context.GetCardIdentifier() == identifier &&
           (context.GetState() & State_LastUpdateVerified) != 0;
}

std::uint64_t SCUBase::GetEdition() {
    const auto edition = [this] {
        const SharedContext::Step together;
        return GetContext().GetEdition();
    };
    if (const std::uint64_t known = edition(); known != 0)
        return known;
    RequireCard();
    GetSharedDataSCCFilter().CheckFiles();
    return edition();
}

void SCUBase::CheckFilesAnew() {
    GetSharedDataSCCFilter().CheckFilesAnew();
}

void SCUBase::AnnounceChange() {
    GetSharedDataSCCFilter().AnnounceChange();
}

void SCUBase::EndChange() {
    GetContext().EndChange();
}

void SCUBase::InternalGetSerialNumbers(VC::ByteVector&, VC::ByteVector&, VC::ByteVector&) {}

void SCUBase::InternalReadCardIdentifier(VC::ByteVector&, bool) {}

void SCUBase::GetAppletVersion_(VC::ByteVector&) {
    throw NotImplementedException("SCUBase::GetAppletVersion() is not implemented.");
}

std::string SCUBase::GetAppletVersion_() {
    VC::ByteVector version;
    GetAppletVersion_(version);
    return VC::AsString(version) + '\0';
}

// ---- Commands ----

void SCUBase::SendCommandAPDU_(CommandApdu& command, ResponseApdu& response) {
    GetSmartCardComm().SendCommandAPDU(command, response);
}

void SCUBase::SendDirectPCSCAPDU_(CommandApdu& command, ResponseApdu& response) {
    GetPCSCSmartCardComm().SendDirectly(command, response);
    if (command.GetIns() == Ins::Select)
        SetSharedPath_({});
}

void SCUBase::SendReaderCommand_(unsigned long controlCode, const CommandApdu& command,
                                 ResponseApdu& response) {
    constexpr int kMaxLength = 300;
    VC::ByteVector answer;
    GetPCSCSmartCardComm().GetPCSCWrapper().Control(controlCode, command.GetBytes(), answer,
                                                    kMaxLength);
    response = ResponseApdu(answer);
}

bool SCUBase::GetTransmitCount_(unsigned long& count) {
    try {
        return GetPCSCSmartCardComm().GetPCSCWrapper().GetTransmitCount(count) != 0;
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
}

long SCUBase::GetCardHandle_() {
    return GetPCSCSmartCardComm().GetPCSCWrapper().GetCardHandle();
}

long SCUBase::GetCardContext_() {
    return GetPCSCSmartCardComm().GetPCSCWrapper().GetCardContext();
}

bool SCUBase::BeginLook() {
    return GetPCSCSmartCardComm().BeginLook();
}

void SCUBase::RequireCard() const {
    GetPCSCSmartCardComm().RequireCard();
}

void SCUBase::LockCardAccess_() {
    GetSmartCardComm().LockCardAccess();
}

void SCUBase::UnlockCardAccess_() {
    GetSmartCardComm().UnlockCardAccess();
}

void SCUBase::Disable6D00Check_() {
    GetSmartCardComm().Disable6D00Check();
}

void SCUBase::Enable6D00Check_() {
    GetSmartCardComm().Enable6D00Check();
}

bool SCUBase::Is6D00CheckEnabled_() {
    return GetSmartCardComm().Is6D00CheckEnabled();
}

void SCUBase::Disable6E00Check_() {
    GetSmartCardComm().Disable6E00Check();
}

void SCUBase::Enable6E00Check_() {
    GetSmartCardComm().Enable6E00Check();
}

bool SCUBase::Is6E00CheckEnabled_() {
    return GetSmartCardComm().Is6E00CheckEnabled();
}

void SCUBase::SetLastUpdateParam_(const VC::ByteVector& path, unsigned short offset,
                                  unsigned short length) {
    GetSharedDataSCCFilter().SetLastUpdateParam(path, offset, length);
}

void SCUBase::SetSecurityLevel_(SecurityLevel level) {
    GetSecureMessagingSSCFilter().SetSecurityLevel(level);
}

SecurityLevel SCUBase::GetSecurityLevel_() {
    return GetSecureMessagingSSCFilter().GetSecurityLevel();
}

void SCUBase::ComputeMACApdu_(CommandApdu& command) {
    GetSecureMessagingSSCFilter().ComputeMACApdu(command);
}

void SCUBase::ComputeEncryptedMacApdu_(CommandApdu& command) {
    GetSecureMessagingSSCFilter().ComputeEncryptedMacApdu(command);
}

void SCUBase::ComputeEncryptedDataField_(CommandApdu& command) {
    GetSecureMessagingSSCFilter().ComputeEncryptedDataField(command);
}

} // namespace SCU
