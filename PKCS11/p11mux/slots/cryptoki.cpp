#include "p11mux/slots/cryptoki.h"

#include "TokenModule/texts.h"
#include "p11mux/base/internal_error.h"
#include "p11mux/base/settings.h"
#include "p11mux/base/token_function.h"

#include <algorithm>
#include <utility>

namespace {

constexpr CK_ULONG kSlotOfSession = 0xF; // the bits of a session handle that name its slot

// Calls are kept apart with the system's own locks, and no thread is ever started.
CK_RV CheckArguments(const CK_C_INITIALIZE_ARGS& args) {
    const int functions = (args.CreateMutex != nullptr) + (args.DestroyMutex != nullptr) +
                          (args.LockMutex != nullptr) + (args.UnlockMutex != nullptr);
    if (args.pReserved != nullptr || functions % 4 != 0)
        return CKR_ARGUMENTS_BAD;
    return functions == 0 || (args.flags & CKF_OS_LOCKING_OK) != 0 ? CKR_OK : CKR_CANT_LOCK;
}

// How much speaks for it that both are the same slot of the application.
enum Likeness {
    kOtherReader = 0,
    kReader = 1,
    kId = 1, // readers may look alike; the module's id, which may change, tells them apart
    kModule = 2,
    kSame = kReader + kId + kModule,
};

int LikenessOf(const ModuleSlot& a, const ModuleSlot& b) {
    const bool isSameModule = a.module == b.module;
    if (a.application != b.application ||
        !(isSameModule ? HasSameDescription(a, b) : IsSameReader(a, b)))
        return kOtherReader;
    return kReader + (isSameModule ? kModule : 0) + (isSameModule && a.id == b.id ? kId : 0);
}

} // namespace

Cryptoki::Cryptoki() = default;

Cryptoki::~Cryptoki() {
    std::unique_lock<std::mutex> state = HoldState();
    EndWaits(state);
}

CK_RV Cryptoki::Initialize(void* args) {
    if (m_bInitialized)
        return CKR_CRYPTOKI_ALREADY_INITIALIZED;
    CK_RV rv = args == nullptr ? CKR_OK : CheckArguments(*static_cast<CK_C_INITIALIZE_ARGS*>(args));
    if (rv == CKR_OK)
        rv = ReadOptionalSettings();
    if (rv == CKR_OK)
        rv = m_modules.InitializeTokenDlls();
    m_bInitialized = rv == CKR_OK;
    return LOGGED(rv);
}

CK_RV Cryptoki::Finalize(CallLock& call, void* reserved) {
    if (!m_bInitialized)
        return LOGGED(CKR_CRYPTOKI_NOT_INITIALIZED);
    if (reserved != nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    EndWaits(call.State());

    for (auto& [id, entry] : m_slots) {
        if (!entry.isOpen)
            continue;
        entry.slot->CloseAllSessions();
        LOGGED(TOKEN_FUNCTION(entry.source.module, TOK_Close)(entry.source.id));
    }
    m_slots.clear();
    m_unplugged.clear();
    m_PendingSlotEvents.clear();
    m_isStatusKnown = false;
    return LOGGED(m_modules.FinalizeTokenDlls());
}

CK_RV Cryptoki::GetInfo(CK_INFO* info) {
    if (info == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    *info = {};
    if (!m_bInitialized)
        return LOGGED(CKR_CRYPTOKI_NOT_INITIALIZED);
    info->cryptokiVersion = {2, 1};
    FillText(info->manufacturerID, "Pellmar");
    FillText(info->libraryDescription, "PKCS#11 Cryptoki");
    info->libraryVersion = {5, 0};
    return LOGGED(CKR_OK);
}

// ---- The list of slots ----

CK_RV Cryptoki::UpdateSlots() {
    std::vector<ModuleSlot> reported;
    const CK_RV rv = ReadModuleSlots(m_modules.Handles(), &reported);
    std::vector<ModuleSlot> found =
        MergeSlots(std::move(reported), g_settings.mergeMode,
                   [this](const ModuleSlot& slot) { return IsRecognized(slot); });
    const bool hasToken = std::any_of(found.begin(), found.end(),
                                      [](const ModuleSlot& slot) { return slot.HasToken(); });
    if (rv != CKR_OK && !hasToken)
        return LOGGED(CKR_HOST_MEMORY);
    MatchSlots(std::move(found));
    return CKR_OK;
}

// Several modules may know a card. It stays with the one through which the application uses it.
bool Cryptoki::IsRecognized(const ModuleSlot& slot) const {
    for (const auto& [id, entry] : m_slots) {
        if (entry.slot != nullptr && entry.slot->HasSessions() && IsSameReader(entry.source, slot))
            return entry.source.module == slot.module;
    }
    return IsRecognizedByModule(slot);
}

void Cryptoki::MatchSlots(std::vector<ModuleSlot> found) {
    Entries before = std::exchange(m_slots, {});
    before.merge(m_unplugged);
    const int least = kReader + (g_settings.mergeMode == MergeMode::NoMerge ? kModule : 0);
    for (int likeness = kSame; likeness >= least; --likeness) {
        for (auto next = before.begin(); next != before.end();) {
            const auto known = next++;
            const auto source = std::find_if(found.begin(), found.end(), [&](const ModuleSlot& s) {
                return LikenessOf(s, known->second.source) == likeness;
            });
            if (source == found.end())
                continue;
            TakeSource(known->first, known->second, std::move(*source));
            found.erase(source);
            m_slots.insert(before.extract(known));
        }
    }

    for (auto& [id, entry] : before) {
        if (entry.isPlugged)
            RecordEvent(id);
        if (entry.isOpen)
            entry.slot->LeaveModule();
        entry.isOpen = entry.isPlugged = false;
    }
    m_unplugged = std::move(before);
    AddSlots(std::move(found));
}

void Cryptoki::TakeSource(CK_SLOT_ID id, Entry& entry, ModuleSlot source) {
    const bool isNew = !entry.isPlugged || source.module != entry.source.module;
    const bool isEmpty = !source.HasToken() && !entry.source.HasToken();
    if (isNew && !(entry.isPlugged && isEmpty)) // programs don't see whose reader it is
        RecordEvent(id);
    if (entry.slot != nullptr && isNew)
        entry.slot->SetModule(source.id, source.module);
    else if (entry.slot != nullptr && source.id != entry.source.id)
        entry.slot->SetSlotID(source.id);
    entry.isOpen = entry.isOpen && !isNew;
    entry.isPlugged = true;
    entry.source = std::move(source);
}

// The lowest that is free, or 0. Applications, which come and go with cards, take a number from an
// unplugged reader only when there is no other.
CK_SLOT_ID Cryptoki::NumberFor(const ModuleSlot& slot) const {
    for (const bool mayTakeAway : {slot.application == 0, true}) {
        for (CK_SLOT_ID id = 1; id <= kMaxSlots; ++id) {
            if (m_slots.count(id) == 0 && (mayTakeAway || m_unplugged.count(id) == 0))
                return id;
        }
    }
    return 0;
}

// Those for which there is no number are left out.
void Cryptoki::AddSlots(std::vector<ModuleSlot> found) {
    for (ModuleSlot& slot : found) {
        const CK_SLOT_ID id = NumberFor(slot);
        if (id == 0)
            return;
        m_unplugged.erase(id);
        m_slots[id].source = std::move(slot);
        RecordEvent(id);
    }
}

CK_RV Cryptoki::GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* slots, CK_ULONG* count) {
    if (!m_bInitialized)
        return LOGGED(CKR_CRYPTOKI_NOT_INITIALIZED);
    if (count == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // The modules may number their slots anew whenever they are asked for them.
    const CK_RV rv = UpdateSlots();
    if (rv != CKR_OK)
        return rv;
    std::vector<CK_SLOT_ID> ids;
    for (const auto& [id, entry] : m_slots) {
        if (!tokenPresent || entry.source.HasToken())
            ids.push_back(id);
    }
    const CK_ULONG room = std::exchange(*count, ids.size());
    if (slots == nullptr)
        return LOGGED(CKR_OK);
    if (room < ids.size())
        return LOGGED(CKR_BUFFER_TOO_SMALL);
    std::copy(ids.begin(), ids.end(), slots);
    return LOGGED(CKR_OK);
}

// ---- One slot ----

// With the module that has the card now. Programs may never list the slots, or only at their start.
CK_RV Cryptoki::FindEntry(CK_SLOT_ID id, Entry** entry) {
    if (!m_bInitialized)
        return LOGGED(CKR_CRYPTOKI_NOT_INITIALIZED);
    auto found = m_slots.find(id);
    if (found == m_slots.end() || !StillHasToken(found->second.source)) {
        const CK_RV rv = UpdateSlots();
        if (rv != CKR_OK)
            return rv;
        found = m_slots.find(id);
    }
    if (found == m_slots.end())
        return LOGGED(CKR_SLOT_ID_INVALID);
    *entry = &found->second;
    return CKR_OK;
}

CK_RV Cryptoki::FindUsedSlot(CK_SLOT_ID id, CSlot** slot) {
    if (!m_bInitialized)
        return LOGGED(CKR_CRYPTOKI_NOT_INITIALIZED);
    const auto found = m_slots.find(id);
    *slot = found != m_slots.end() ? found->second.slot.get() : nullptr;
    return *slot != nullptr ? CKR_OK : LOGGED(CKR_SLOT_ID_INVALID);
}

CK_RV Cryptoki::CreateSlot(Entry& entry) {
    if (entry.isOpen)
        return CKR_OK;
    const ModuleSlot& source = entry.source;
    if (entry.slot == nullptr)
        entry.slot = std::make_unique<CSlot>(source.id, source.module);
    entry.isOpen = true;
    const CK_RV opened = LOGGED(TOKEN_FUNCTION(source.module, TOK_Open)(source.id));
    return IsAboutToken(opened) ? CKR_OK : opened;
}

CK_RV Cryptoki::GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info) {
    std::string applicationName;
    const CK_RV rv = CallSlot(&CSlot::GetSlotInfo, slot, info, &applicationName);
    if (rv == CKR_OK && g_settings.mergeMode == MergeMode::VirtualMerge)
        AppendApplicationName(info, applicationName);
    return rv;
}

CK_RV Cryptoki::GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info) {
    return CallSlot(&CSlot::GetTokenInfo, slot, info);
}

CK_RV Cryptoki::GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count) {
    return CallSlot(&CSlot::GetMechanismList, slot, list, count);
}

CK_RV Cryptoki::GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) {
    return CallSlot(&CSlot::GetMechanismInfo, slot, type, info);
}

CK_RV Cryptoki::InitToken(CK_SLOT_ID slot, CK_UTF8CHAR* pin, CK_ULONG length, CK_UTF8CHAR* label) {
    return CallSlot(&CSlot::InitToken, slot, pin, length, label);
}

CK_RV Cryptoki::VEX_GetSpecificParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG* length,
                                     CK_BYTE* value) {
    Entry* entry = nullptr;
    const CK_RV rv = FindEntry(slot & kSlotOfSession, &entry);
    if (rv != CKR_OK)
        return rv;
    if (length == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    const ModuleSlot& source = entry->source;
    return LOGGED(TOKEN_FUNCTION(source.module, TOK_GetParam)(source.id, id, length, value));
}

CK_RV Cryptoki::VEX_SetSpecificParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG length,
                                     CK_BYTE* value) {
    Entry* entry = nullptr;
    const CK_RV rv = FindEntry(slot & kSlotOfSession, &entry);
    if (rv != CKR_OK)
        return rv;
    const ModuleSlot& source = entry->source;
    return LOGGED(TOKEN_FUNCTION(source.module, TOK_SetParam)(source.id, id, length, value));
}

// ---- Sessions ----

CK_RV Cryptoki::FindSlotOfSession(CK_SESSION_HANDLE handle, CSlot** slot) {
    const CK_RV rv = FindUsedSlot(handle & kSlotOfSession, slot);
    return rv == CKR_SLOT_ID_INVALID ? LOGGED(CKR_SESSION_HANDLE_INVALID) : rv;
}

CK_RV Cryptoki::FindSession(CK_SESSION_HANDLE handle, CSession** session) {
    CSlot* slot = nullptr;
    const CK_RV rv = FindSlotOfSession(handle, &slot);
    return rv != CKR_OK ? rv : slot->FindSession(handle, session);
}

CK_RV Cryptoki::OpenSession(CK_SLOT_ID slot, CK_FLAGS flags, void*, CK_NOTIFY,
                            CK_SESSION_HANDLE* handle) {
    const CK_RV rv = CallSlot(&CSlot::OpenSession, slot, flags, handle);
    if (rv == CKR_OK)
        *handle += slot;
    return rv;
}

CK_RV Cryptoki::CloseSession(CK_SESSION_HANDLE handle) {
    CSlot* slot = nullptr;
    const CK_RV rv = FindSlotOfSession(handle, &slot);
    return rv != CKR_OK ? rv : LOGGED(slot->CloseSession(handle));
}

CK_RV Cryptoki::CloseAllSessions(CK_SLOT_ID slot) {
    CSlot* used = nullptr;
    const CK_RV rv = FindUsedSlot(slot & kSlotOfSession, &used);
    return rv != CKR_OK ? rv : LOGGED(used->CloseAllSessions());
}

CK_RV Cryptoki::GetSessionInfo(CK_SESSION_HANDLE handle, CK_SESSION_INFO* info) {
    const CK_RV rv = CallSession(&CSession::GetSessionInfo, handle, info);
    if (rv != CKR_OK || info == nullptr)
        return rv;
    info->slotID = handle & kSlotOfSession;
    if (g_ulInternalError != 0)
        info->ulDeviceError = std::exchange(g_ulInternalError, 0);
    return CKR_OK;
}

template <typename... Parameters>
CK_RV Cryptoki::CallWithPin(CK_RV (CSession::*operation)(Parameters...), CK_SESSION_HANDLE handle,
                            Parameters... arguments) {
    CSlot* slot = nullptr;
    CK_RV rv = FindSlotOfSession(handle, &slot);
    if (rv == CKR_OK) {
        slot->ForgetStatus();
        rv = CallSession(operation, handle, arguments...);
    }
    const auto hasLostSessions = [](const auto& entry) {
        return entry.second.slot != nullptr && entry.second.slot->HasLostSessions();
    };
    const bool isLost = rv == CKR_SESSION_HANDLE_INVALID &&
                        (std::any_of(m_slots.begin(), m_slots.end(), hasLostSessions) ||
                         std::any_of(m_unplugged.begin(), m_unplugged.end(), hasLostSessions));
    return isLost ? LOGGED(CKR_DEVICE_REMOVED) : rv;
}

CK_RV Cryptoki::Login(CK_SESSION_HANDLE handle, CK_USER_TYPE user, CK_UTF8CHAR* pin,
                      CK_ULONG length) {
    return CallWithPin(&CSession::Login, handle, user, pin, length);
}

CK_RV Cryptoki::InitPIN(CK_SESSION_HANDLE handle, CK_UTF8CHAR* pin, CK_ULONG length) {
    return CallWithPin(&CSession::InitPIN, handle, pin, length);
}

CK_RV Cryptoki::SetPIN(CK_SESSION_HANDLE handle, CK_UTF8CHAR* oldPin, CK_ULONG oldLength,
                       CK_UTF8CHAR* newPin, CK_ULONG newLength) {
    return CallWithPin(&CSession::SetPIN, handle, oldPin, oldLength, newPin, newLength);
}

CK_RV Cryptoki::NotSupported(CK_SESSION_HANDLE handle) {
    CSession* session = nullptr;
    const CK_RV rv = FindSession(handle, &session);
    return rv != CKR_OK ? rv : LOGGED(CKR_FUNCTION_NOT_SUPPORTED);
}
