#include "p11mux/slots/cryptoki.h"

#include "p11mux/base/internal_error.h"
#include "p11mux/base/settings.h"
#include "p11mux/base/token_function.h"

#include <algorithm>
#include <cstring>
#include <string_view>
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

template <std::size_t length>
void WriteText(CK_UTF8CHAR (&field)[length], std::string_view text) {
    std::fill(std::copy(text.begin(), text.end(), field), std::end(field), ' ');
}

template <typename Field>
bool HasSameBytes(const Field& a, const Field& b) {
    return std::memcmp(&a, &b, sizeof(Field)) == 0;
}

// Whether it is the same reader or card application, with any card or none.
bool IsSameSource(const ModuleSlot& a, const ModuleSlot& b) {
    return a.module == b.module && HasSameBytes(a.info.slotDescription, b.info.slotDescription) &&
           HasSameBytes(a.info.manufacturerID, b.info.manufacturerID) &&
           HasSameBytes(a.info.hardwareVersion, b.info.hardwareVersion) &&
           HasSameBytes(a.info.firmwareVersion, b.info.firmwareVersion) &&
           ((a.info.flags ^ b.info.flags) & ~CK_FLAGS{CKF_TOKEN_PRESENT}) == 0;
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
        if (entry.slot == nullptr)
            continue;
        entry.slot->CloseAllSessions();
        LOGGED(TOKEN_FUNCTION(entry.source.module, TOK_Close)(entry.source.id));
    }
    m_slots.clear();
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
    WriteText(info->manufacturerID, "Pellmar");
    WriteText(info->libraryDescription, "PKCS#11 Cryptoki");
    info->libraryVersion = {5, 0};
    return LOGGED(CKR_OK);
}

// ---- The list of slots ----

void Cryptoki::MatchSlots(std::vector<ModuleSlot> found) {
    std::map<CK_SLOT_ID, Entry> before;
    before.swap(m_slots);

    // Readers may look alike. The module's id, which may change, tells them apart when it can.
    for (const bool isIdEqual : {true, false}) {
        for (auto next = before.begin(); next != before.end();) {
            const auto known = next++;
            Entry& entry = known->second;
            const auto source = std::find_if(found.begin(), found.end(), [&](const ModuleSlot& s) {
                return IsSameSource(s, entry.source) && (!isIdEqual || s.id == entry.source.id);
            });
            if (source == found.end())
                continue;
            if (entry.slot != nullptr && !isIdEqual)
                entry.slot->SetSlotID(source->id);
            entry.source = std::move(*source);
            found.erase(source);
            m_slots.insert(before.extract(known));
        }
    }

    for (const auto& [id, entry] : before) {
        if (entry.slot != nullptr)
            RecordEvent(id);
    }
    for (ModuleSlot& source : found) {
        CK_SLOT_ID id = 1;
        while (m_slots.count(id) != 0)
            ++id;
        m_slots[id].source = std::move(source);
        RecordEvent(id);
    }
}

CK_RV Cryptoki::ReadSlots(std::vector<ModuleSlot>* found) const {
    std::vector<ModuleSlot> reported;
    const CK_RV rv = ReadModuleSlots(m_modules.Handles(), &reported);
    *found = MergeSlots(reported, g_settings.mergeMode, IsRecognizedByModule);
    const bool hasToken = std::any_of(found->begin(), found->end(),
                                      [](const ModuleSlot& slot) { return slot.HasToken(); });
    const bool isComplete = found->size() <= kMaxSlots && (rv == CKR_OK || hasToken);
    return isComplete ? CKR_OK : LOGGED(CKR_HOST_MEMORY);
}

CK_RV Cryptoki::GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* slots, CK_ULONG* count) {
    if (!m_bInitialized)
        return LOGGED(CKR_CRYPTOKI_NOT_INITIALIZED);
    if (count == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // Readers without a card are read in any case: their slots and sessions outlast a list that
    // leaves them out.
    std::vector<ModuleSlot> found;
    const CK_RV rv = ReadSlots(&found);
    if (rv != CKR_OK)
        return rv;

    const auto isWanted = [&](const ModuleSlot& slot) { return !tokenPresent || slot.HasToken(); };
    const CK_ULONG room = *count;
    *count = std::count_if(found.begin(), found.end(), isWanted);
    if (slots == nullptr)
        return LOGGED(CKR_OK);
    if (room < *count)
        return LOGGED(CKR_BUFFER_TOO_SMALL);

    MatchSlots(std::move(found));
    for (const auto& [id, entry] : m_slots) {
        if (isWanted(entry.source))
            *slots++ = id;
    }
    return LOGGED(CKR_OK);
}

// ---- One slot ----

CK_RV Cryptoki::FindEntry(CK_SLOT_ID id, Entry** entry) {
    if (!m_bInitialized)
        return LOGGED(CKR_CRYPTOKI_NOT_INITIALIZED);
    // A program that has its slot from a setting may never ask for the list.
    if (m_slots.empty()) {
        std::vector<ModuleSlot> slots;
        const CK_RV rv = ReadSlots(&slots);
        if (rv != CKR_OK)
            return rv;
        MatchSlots(std::move(slots));
    }
    const auto found = m_slots.find(id);
    if (found == m_slots.end())
        return LOGGED(CKR_SLOT_ID_INVALID);
    *entry = &found->second;
    return CKR_OK;
}

CK_RV Cryptoki::FindUsedSlot(CK_SLOT_ID id, CSlot** slot) {
    Entry* entry = nullptr;
    const CK_RV rv = FindEntry(id, &entry);
    if (rv != CKR_OK)
        return rv;
    *slot = entry->slot.get();
    return *slot != nullptr ? CKR_OK : LOGGED(CKR_SLOT_ID_INVALID);
}

CK_RV Cryptoki::CreateSlot(CK_SLOT_ID id, CSlot** slot) {
    Entry* entry = nullptr;
    const CK_RV rv = FindEntry(id, &entry);
    if (rv != CKR_OK)
        return rv;
    const ModuleSlot& source = entry->source;
    const bool isNew = entry->slot == nullptr;
    if (isNew)
        entry->slot = std::make_unique<CSlot>(source.id, source.module);
    *slot = entry->slot.get();
    if (!isNew)
        return CKR_OK;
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

CK_RV Cryptoki::NotSupported(CK_SESSION_HANDLE handle) {
    CSession* session = nullptr;
    const CK_RV rv = FindSession(handle, &session);
    return rv != CKR_OK ? rv : LOGGED(CKR_FUNCTION_NOT_SUPPORTED);
}
