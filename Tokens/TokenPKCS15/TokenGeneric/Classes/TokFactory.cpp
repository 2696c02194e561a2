#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"

#include "CardTracker/CardState.h"
#include "DialogBridge/Dialogs/PrompterWindow.h"
#include "Platform/config_file.h"
#include "SmartCardUtility/SRC/CardUnit/PCSCSmartCardComm.h"
#include "SmartCardUtility/SRC/Readers/BusyCard.h"
#include "SmartCardUtility/SRC/Readers/SCUFactory.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "TokenModule/extensions.h"
#include "TokenPKCS15/TokenGeneric/Classes/AfterChange.h"
#include "TokenPKCS15/TokenGeneric/Classes/P15CardTracker.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/ModuleSettings.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <climits>
#include <utility>

namespace {

// While it lives, the removal of the reader's card ends the dialogs of the call, also those that
// are yet to come.
class ReaderInUse {
public:
    explicit ReaderInUse(const std::string& reader) {
        g_cardTracker->setReaderInUse(reader, &m_dialogs);
    }
    ~ReaderInUse() { g_cardTracker->setReaderInUse("", nullptr); }
    ReaderInUse(const ReaderInUse&) = delete;
    ReaderInUse& operator=(const ReaderInUse&) = delete;

private:
    VC::OwnDialogs m_dialogs;
};

// Bytes of a program. Null is none.
bool IsView(const CK_BYTE* data, CK_ULONG length) {
    return length <= INT_MAX && (data != nullptr || length == 0);
}
VC::ByteVectorBase View(const CK_BYTE* data, CK_ULONG length) {
    return {data, data != nullptr ? static_cast<int>(length) : 0};
}

std::chrono::milliseconds ListLifetime() {
    const VC::ConfigHandle settings(SYS_ConfigOpen(kModuleSettings));
    return std::chrono::milliseconds(VC::ConfigInt(settings.get(), "SlotListTimeoutMs"));
}

} // namespace

// ---- The one factory ----

CTokFactory* CTokFactory::m_lpStaticInstance = nullptr;

CTokFactory& CTokFactory::getInstance() {
    // A forked child can neither use its parent's one nor destroy it.
    if (m_lpStaticInstance == nullptr || m_lpStaticInstance->m_process != getpid())
        m_lpStaticInstance = NewTokFactory().release();
    return *m_lpStaticInstance;
}

void CTokFactory::Release() {
    delete std::exchange(m_lpStaticInstance, nullptr);
}

CTokFactory::CTokFactory() : m_listLifetime(ListLifetime()) {}

CTokFactory::~CTokFactory() = default;

CTokFactory::Managers::Managers(CTokFactory& factory)
    : admin(factory.m_slots), crypto(factory.NewCrypto()), info(admin), objects(factory.m_slots) {}

std::unique_ptr<CTokCrypto> CTokFactory::NewCrypto() {
    return std::make_unique<CTokCrypto>();
}

CK_RV CTokFactory::Initialize(CK_VERSION* version) {
    m_managers.emplace(*this);
    if (version != nullptr)
        *version = TOKEN_API_VERSION;
    return TOK_RESULT(CKR_OK);
}

CK_RV CTokFactory::Finalize() {
    m_slots.clear();
    m_toldStates.clear();
    SCU::SCUFactory::EnableAllReaders(); // whoever starts again has suspended nothing
    m_managers.reset();
    return TOK_RESULT(CKR_OK);
}

// ---- The way to a token ----

template <typename Work>
CK_RV CTokFactory::OnToken(CK_SLOT_ID slot, Work work) {
    if (!m_managers)
        return CKR_HOST_MEMORY;
    ReadCardsAnew();
    const auto found = m_slots.find(slot);
    if (found == m_slots.end())
        return TOK_RESULT(CKR_SLOT_ID_INVALID);
    CTokInterface& token = *found->second;
    const ReaderInUse reader(token.getStatus().strReader);
    return work(token);
}

template <typename Work>
CK_RV CTokFactory::OnCard(CK_SLOT_ID slot, Work work, Kind kind) {
    return OnToken(slot, [&](CTokInterface& token) {
        if (kind == kLook && token.cardCondition() == SCU::CardCondition::Ready) {
            try {
                const CTokLook look(token);
                return work(token);
            } catch (const SCU::LookInVain&) {
                // Somebody may have the card now.
            }
        }
        return token.isCardBusy() ? TOK_RESULT(CKR_CARD_BUSY) : work(token);
    });
}

// For what belongs to a session, such as PINs and handles: there may be another card than that
// which the caller was told of.
template <typename Work>
CK_RV CTokFactory::OnToldToken(CK_SLOT_ID slot, Work work, Kind kind) {
    const auto workWithToldCard = [&](CTokInterface& token) {
        const auto isOther = [&] {
            const auto told = m_toldStates.find(slot);
            return told != m_toldStates.end() && CardMoved(told->second, token.getStatus().dwState);
        };
        if (isOther())
            return TOK_RESULT(CKR_DEVICE_REMOVED);
        // The token may notice only when it uses the card, and before the reader's state tells. Its
        // user is logged out then, also when the same card was put back.
        const CK_ULONG events = token.getEventsCounter();
        const CK_RV rv = work(token);
        const bool isTakenAnew = token.IsSlotPresent() && token.getEventsCounter() != events;
        return isTakenAnew || isOther() ? TOK_RESULT(CKR_DEVICE_REMOVED) : rv;
    };
    return OnCard(slot, workWithToldCard, kind);
}

// For what changes the card, which it then has done, even if it is pulled right after.
template <typename Work>
CK_RV CTokFactory::ChangeToldToken(CK_SLOT_ID slot, Work work) {
    bool isDone = false;
    const CK_RV rv = OnToldToken(slot, [&](CTokInterface& token) {
        const CK_RV result = work(token);
        isDone = result == CKR_OK;
        return result;
    });
    return isDone ? CKR_OK : rv;
}

template <typename Work>
CK_RV CTokFactory::OnWritableToken(CK_SLOT_ID slot, Work work) {
    return ChangeToldToken(slot, [&](CTokInterface& token) {
        return token.getIsWriteProtected() ? TOK_RESULT(CKR_TOKEN_WRITE_PROTECTED) : work(token);
    });
}

// A program that has its slot may never ask for the list again.
void CTokFactory::FollowSlot(CK_SLOT_ID slot) {
    const auto found = m_slots.find(slot);
    if (found != m_slots.end())
        FollowReader(std::string(found->second->getStatus().strReader));
}

// When another process has asked everybody to do so.
void CTokFactory::ReadCardsAnew() {
    if (m_sessions.TakeSessionLock())
        TakeCardsAnew();
}

void CTokFactory::TakeCardsAnew() {
    SCU::StringList readers;
    g_cardTracker->GetCurrentReaderList(readers);
    for (const std::string& reader : readers)
        getTokAdmin().processBrokenCard(reader);
}

bool CTokFactory::IsCardShared(const CTokInterface& token) const {
    return std::any_of(m_slots.begin(), m_slots.end(), [&](const auto& slot) {
        return slot.second.get() != &token && slot.second->getSCU() == token.getSCU();
    });
}

void CTokFactory::SetCardConnectionBroken(CTokInterface& token) {
    const std::string& reader = token.getStatus().strReader;
    if (!m_sessions.IsFirstToReportBreak(reader))
        return;
    CTokInterface::PCSCStatus status;
    status.strReader = reader;
    status.dwState = SCARD_STATE_EMPTY;
    SCU::SCUFactory::CheckDeleteContext(status);
    getTokAdmin().pinCache().DeleteAllPins(token.identity());
}

// ---- Slots and tokens ----

CK_RV CTokFactory::GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info, CK_BYTE* applicationName) {
    if (info != nullptr)
        *info = {};
    if (info == nullptr || applicationName == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    FollowSlot(slot);
    return OnToken(slot, [&](CTokInterface& token) {
        return m_managers->info.GetSlotInfo(token, *info, applicationName);
    });
}

CK_RV CTokFactory::GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info, CK_BYTE* extraName) {
    if (info != nullptr)
        *info = {};
    if (info == nullptr || extraName == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    FollowSlot(slot);
    const auto read = [&](CTokInterface& token) {
        const CK_RV rv = m_managers->info.GetTokenInfo(token, *info, extraName);
        m_managers->objects.CheckLook(token);
        return rv;
    };
    return OnCard(slot, read, kLook);
}

CK_RV CTokFactory::GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count) {
    if (count == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    FollowSlot(slot);
    return OnCard(slot, [&](CTokInterface& token) {
        return m_managers->info.GetMechanismList(token, list, *count);
    });
}

CK_RV CTokFactory::GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type,
                                    CK_MECHANISM_INFO* info) {
    if (info == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    FollowSlot(slot);
    return OnToken(slot, [&](CTokInterface& token) {
        return m_managers->info.GetMechanismInfo(token, type, *info);
    });
}

// A card that can't be had now isn't there yet, and one that is connected needs nothing.
CK_RV CTokFactory::Open(CK_SLOT_ID slot) try {
    const SCU::Patience patience(SCU::Patience::Moment);
    return OnToken(slot, [&](CTokInterface& token) {
        return token.isCardBusy() ? TOK_RESULT(CKR_OK) : getTokAdmin().Open(token);
    });
} catch (const SCU::SCardCommException&) {
    return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
}

CK_RV CTokFactory::Close(CK_SLOT_ID slot) {
    return OnToken(slot, [&](CTokInterface& token) { return getTokAdmin().Close(token); });
}

CK_RV CTokFactory::GetDeviceStatus(CK_SLOT_ID slot, DEVICE_STATUS* status) {
    if (status == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    FollowSlot(slot);
    return OnToken(slot, [&](CTokInterface& token) {
        m_managers->objects.checkApplicationUpToDate();
        m_toldStates[slot] = token.getStatus().dwState;
        return getTokAdmin().GetDeviceStatus(token, *status);
    });
}

CK_RV CTokFactory::GetDeviceError(CK_ULONG* error) {
    constexpr CK_ULONG kNone = 0xFFFF9000; // the status word of a success
    if (error == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    *error = kNone;
    return TOK_RESULT(CKR_OK);
}

// Nothing records an error: the code is 0 and the text is empty.
CK_RV CTokFactory::GetLastError(CK_ULONG* code, CK_BYTE* text, CK_ULONG* length) {
    if (code == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    *code = 0;
    if (text == nullptr && length != nullptr)
        *length = 0;
    return TOK_RESULT(CKR_OK);
}

// ---- Settings by number ----

CK_RV CTokFactory::GetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG* length, CK_BYTE* value) {
    if (length == nullptr || value == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    return OnCard(slot, [&](CTokInterface& token) {
        return getTokAdmin().GetParam(token, id, *length, value);
    });
}

CK_RV CTokFactory::SetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG length, const CK_BYTE* value) {
    return OnToken(slot, [&](CTokInterface& token) -> CK_RV {
        switch (id) {
        case TOKPARAM_SUSPEND:
            return Suspend(token);
        case TOKPARAM_RESUME:
            return Resume();
        case TOKPARAM_LOCK:
            token.lockCard();
            return CKR_OK;
        case TOKPARAM_UNLOCK:
            token.unlockCard();
            return CKR_OK;
        default:
            return token.isCardBusy() ? TOK_RESULT(CKR_CARD_BUSY)
                                      : getTokAdmin().SetParam(token, id, length, value);
        }
    });
}

CK_RV CTokFactory::Suspend(CTokInterface& token) {
    token.endCardLock();
    token.ProcessCardRemoveEvent();
    token.ClearLocalCache();
    m_sessions.LockOtherSessions();
    SCU::SCUFactory::FlushAllCaches();
    SCU::SCUFactory::DisableAllReaders();
    return TOK_RESULT(CKR_OK);
}

CK_RV CTokFactory::Resume() {
    SCU::SCUFactory::EnableAllReaders();
    TakeCardsAnew();
    return TOK_RESULT(CKR_OK);
}

// ---- PINs ----

CK_RV CTokFactory::InitToken(CK_SLOT_ID slot, const CK_BYTE* pin, CK_ULONG length,
                             const CK_BYTE* label) {
    if (label == nullptr || !IsView(pin, length))
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    unsigned char text[32];
    std::copy_n(label, sizeof text, text);
    return OnCard(slot, [&](CTokInterface& token) {
        if (token.getIsWriteProtected())
            return TOK_RESULT(CKR_TOKEN_WRITE_PROTECTED);
        const CK_RV rv = getTokAdmin().InitToken(token, View(pin, length), text);
        if (rv == CKR_OK)
            AfterChange([&] { m_managers->objects.ForgetObjects(token); });
        return rv;
    });
}

CK_RV CTokFactory::InitPIN(CK_SLOT_ID slot, const CK_BYTE* pin, CK_ULONG length) {
    if (!IsView(pin, length))
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    return ChangeToldToken(slot, [&](CTokInterface& token) {
        return getTokAdmin().InitPIN(token, View(pin, length));
    });
}

CK_RV CTokFactory::SetPIN(CK_SLOT_ID slot, CK_USER_TYPE user, const CK_BYTE* oldPin,
                          CK_ULONG oldLength, const CK_BYTE* newPin, CK_ULONG newLength) {
    if ((oldPin == nullptr) != (newPin == nullptr) || !IsView(oldPin, oldLength) ||
        !IsView(newPin, newLength))
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    return ChangeToldToken(slot, [&](CTokInterface& token) {
        return getTokAdmin().SetPIN(token, user, View(oldPin, oldLength), View(newPin, newLength));
    });
}

CK_RV CTokFactory::Login(CK_SLOT_ID slot, CK_USER_TYPE user, const CK_BYTE* pin, CK_ULONG length) {
    if (!IsView(pin, length))
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    return OnToldToken(slot, [&](CTokInterface& token) {
        return getTokAdmin().Login(token, user, View(pin, length));
    });
}

CK_RV CTokFactory::Logout(CK_SLOT_ID slot) {
    return OnToken(slot, [&](CTokInterface& token) { return getTokAdmin().Logout(token); });
}

// ---- Objects ----

CK_RV CTokFactory::FindObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle,
                              const CK_OBJECT_CLASS* objectClass, const CK_BBOOL* isPrivate) {
    if (handle == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    const auto find = [&](CTokInterface& token) {
        return m_managers->objects.FindObject(token, *handle, objectClass, isPrivate);
    };
    return OnToldToken(slot, find, kLook);
}

CK_RV CTokFactory::ReadObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes,
                              CK_ULONG* count, CK_ULONG maxCount) {
    if (attributes == nullptr || count == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    const std::vector<CK_ATTRIBUTE> wanted(attributes, attributes + *count);
    const auto read = [&](CTokInterface& token) {
        *count = std::copy(wanted.begin(), wanted.end(), attributes) - attributes;
        return m_managers->objects.ReadObject(token, handle, attributes, *count, maxCount);
    };
    return OnToldToken(slot, read, kLook);
}

CK_RV CTokFactory::WriteObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle,
                               const CK_ATTRIBUTE* attributes, CK_ULONG count) {
    if (handle == nullptr || attributes == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    return OnWritableToken(slot, [&](CTokInterface& token) {
        return m_managers->objects.WriteObject(token, *handle, attributes, count);
    });
}

CK_RV CTokFactory::DestroyObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle) {
    return ChangeToldToken(slot, [&](CTokInterface& token) {
        return m_managers->objects.DestroyObject(token, handle);
    });
}

// ---- Crypto ----

CK_RV CTokFactory::SignInit(CK_SLOT_ID slot, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key) {
    if (mechanism == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    const auto prepare = [&](CTokInterface& token) {
        return m_managers->crypto->SignInit(token, *mechanism, key);
    };
    return OnToldToken(slot, prepare, kLook);
}

CK_RV CTokFactory::Sign(CK_SLOT_ID slot, const CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                        CK_ULONG* signatureLength) {
    if (!IsView(data, length) || signatureLength == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    return OnToldToken(slot, [&](CTokInterface& token) {
        return m_managers->crypto->Sign(token, View(data, length), signature, signatureLength);
    });
}

CK_RV CTokFactory::DecryptInit(CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
                               CK_OBJECT_HANDLE key) {
    if (mechanism == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    const auto prepare = [&](CTokInterface& token) {
        return m_managers->crypto->DecryptInit(token, *mechanism, key);
    };
    return OnToldToken(slot, prepare, kLook);
}

CK_RV CTokFactory::Decrypt(CK_SLOT_ID slot, const CK_BYTE* data, CK_ULONG length,
                           CK_BYTE* plaintext, CK_ULONG* plaintextLength, CK_BBOOL isLast) {
    if (plaintextLength == nullptr || length > INT_MAX || (data == nullptr && !isLast))
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    if (data == nullptr) { // the whole message came before
        *plaintextLength = 0;
        return TOK_RESULT(CKR_OK);
    }
    return OnToldToken(slot, [&](CTokInterface& token) {
        return m_managers->crypto->Decrypt(token, View(data, length), plaintext, plaintextLength);
    });
}

CK_RV CTokFactory::GenerateKeyPair(CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
                                   CK_OBJECT_HANDLE publicKey, CK_OBJECT_HANDLE privateKey) {
    if (mechanism == nullptr)
        return TOK_RESULT(CKR_ARGUMENTS_BAD);
    return OnWritableToken(slot, [&](CTokInterface& token) {
        return m_managers->crypto->GenerateKeyPair(token, publicKey, privateKey);
    });
}

CK_RV CTokFactory::RefuseMechanism(CK_SLOT_ID slot) {
    return OnToken(slot, [](CTokInterface&) { return TOK_RESULT(CKR_MECHANISM_INVALID); });
}
