/*
 * Represents one slot of a token module: its status, the tables of the token in it and up to
 * kMaxSessions sessions. Nearly everything starts with GetDeviceStatus, which asks the module or
 * uses a recent answer; when another card shows up there, sessions, tables and the mechanism list
 * of the former one are dropped on the spot. Any call that asks for the status can therefore end
 * sessions, and pointers to them must be looked up afterwards. Tables are attached when a session
 * is opened, and sessions must have ended before the tables are freed.
 */
#include "p11mux/slots/slot.h"

#include "TokenModule/texts.h"
#include "p11mux/base/settings.h"
#include "p11mux/base/token_function.h"
#include "p11mux/slots/mechanism_list.h"
#include "p11mux/slots/session.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <utility>

namespace {

// Unplugging wins when several bits are set, and what is neither that nor plugging in counts as a
// card event.
DEVICE_EVENT EventIn(const DEVICE_STATUS& status) {
    if ((status.LastEvent & CKF_EVENT_READER_UNPLUG) != 0)
        return kReaderUnplugged;
    return (status.LastEvent & CKF_EVENT_READER_PLUG) != 0 ? kReaderPlugged : kCardEvent;
}

// The last byte is the place of a zero that a module may have left out.
template <std::size_t Size>
std::string TextOf(const CK_BYTE (&buffer)[Size]) {
    // Searches all but the last byte and ends there at the latest: four bytes ABCD without a zero
    // give ABC.
    return {buffer, std::find(buffer, buffer + Size - 1, 0)};
}

// An ID of 0 on either side proves nothing. The same ID with a counter gone from 3 to 4 does count
// as a change.
bool IsOtherToken(const DEVICE_STATUS& known, const DEVICE_STATUS& status) {
    return known.DeviceID != 0 && status.DeviceID != 0 &&
           (known.DeviceID != status.DeviceID || known.EventsCounter != status.EventsCounter);
}

// Makes the handles of sessions differ, also on other slots and after C_Finalize.
CK_ULONG NextNumber() {
    // One counter for all slots, without a lock of its own because calls hold the CallLock.
    // Numbers repeat after 65536 sessions.
    static CK_ULONG next = 0;
    return next++ & 0xFFFF;
}

} // namespace

CSlot::CSlot(CK_SLOT_ID moduleSlot, void* module) {
    m_state.slot = moduleSlot;
    m_state.module = module;
}

// Defined where session.h is included, since destroying the sessions needs the complete CSession.
CSlot::~CSlot() = default;

void CSlot::SetSlotID(CK_SLOT_ID moduleSlot) {
    // For a module that has only renumbered its slots: sessions and tables stay and are told the
    // new number. SetModule, in contrast, drops them all.
    m_state.slot = moduleSlot;
    m_state.moduleOperation = nullptr; // what is prepared there may be another slot's
    for (CObjectTable* table : {m_state.tokenObjects.get(), m_state.sessionObjects.get()}) {
        if (table != nullptr)
            table->SetSlotID(moduleSlot);
    }
}

void CSlot::LeaveModule() {
    // Sessions go first, as ending one still uses the shared table and the session objects.
    LoseSessions();
    ForgetToken();
    m_state.moduleOperation = nullptr;
    // Nothing known of the old module is compared with the first status from the new one.
    m_status = {};
    m_statusTime.reset();
    m_event = kNoEvent;
}

void CSlot::SetModule(CK_SLOT_ID moduleSlot, void* module) {
    // Runs while m_state still names the module that the sessions and tables belong to.
    LeaveModule();
    m_state.slot = moduleSlot;
    m_state.module = module;
}

// ---- Slot and token ----

CK_RV CSlot::GetSlotInfo(CK_SLOT_INFO* info, std::string* applicationName) {
    if (info == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    *info = {};
    // Filled in before the call, so that a field the module leaves alone has a defined text.
    FillText(info->slotDescription, "");
    FillText(info->manufacturerID, "");
    CK_BYTE name[kApplicationNameSize] = {};
    const CK_RV rv = TOKEN_FUNCTION(m_state.module, TOK_GetSlotInfo)(m_state.slot, info, name);
    if (rv == CKR_OK)
        *applicationName = TextOf(name);
    return LOGGED(rv);
}

CK_RV CSlot::GetTokenInfo(CK_TOKEN_INFO* info) {
    std::string extraName;
    return info == nullptr ? LOGGED(CKR_ARGUMENTS_BAD) : ReadTokenInfo(info, &extraName);
}

CK_RV CSlot::ReadTokenInfo(CK_TOKEN_INFO* info, std::string* extraName) {
    *info = {};
    FillText(info->label, "");
    FillText(info->manufacturerID, "");
    FillText(info->model, "");
    FillText(info->serialNumber, "");
    // Exactly 16 characters without an ending zero: 14 blanks for the unknown time, then the two
    // reserved places, which PKCS#11 wants as the digit 0.
    std::memcpy(info->utcTime, "              00", sizeof info->utcTime);
    for (CK_ULONG* unknown :
         {&info->ulMaxPinLen, &info->ulMinPinLen, &info->ulTotalPublicMemory,
          &info->ulFreePublicMemory, &info->ulTotalPrivateMemory, &info->ulFreePrivateMemory})
        *unknown = CK_UNAVAILABLE_INFORMATION;

    CK_BYTE extra[kExtraNameSize] = {};
    const CK_RV rv = TOKEN_FUNCTION(m_state.module, TOK_GetTokenInfo)(m_state.slot, info, extra);
    if (rv != CKR_OK)
        return LOGGED(rv);
    // Sessions are counted by the library, so these replace whatever the module wrote. With 5
    // sessions, 2 of them read-only, ulRwSessionCount is 3.
    info->ulMaxSessionCount = kMaxSessions;
    info->ulMaxRwSessionCount = kMaxSessions;
    info->ulSessionCount = m_state.sessionCount;
    info->ulRwSessionCount = m_state.sessionCount - m_state.readOnlySessionCount;
    *extraName = TextOf(extra);
    return LOGGED(CKR_OK);
}

CK_RV CSlot::InitToken(CK_UTF8CHAR* pin, CK_ULONG length, CK_UTF8CHAR* label) {
    if (label == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // Also makes sure that ForgetToken below finds no open session.
    if (m_state.sessionCount != 0)
        return LOGGED(CKR_SESSION_EXISTS);
    const CK_RV rv =
        TOKEN_FUNCTION(m_state.module, TOK_InitToken)(m_state.slot, pin, length, label);
    if (rv == CKR_OK)
        ForgetToken();
    return LOGGED(rv);
}

CK_RV CSlot::GetMechanismList(CK_MECHANISM_TYPE* list, CK_ULONG* count) {
    if (count == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    const CK_RV rv = ReadMechanisms();
    if (rv != CKR_OK)
        return rv;
    // Takes the caller's room and puts the true count in its place in one step, so the count is
    // right for every answer below: room for 10 with 14 mechanisms gives 14 and
    // CKR_BUFFER_TOO_SMALL.
    const CK_ULONG room = std::exchange(*count, m_mechanisms.size());
    if (list == nullptr)
        return LOGGED(CKR_OK);
    if (room < m_mechanisms.size())
        return LOGGED(CKR_BUFFER_TOO_SMALL);
    std::copy(m_mechanisms.begin(), m_mechanisms.end(), list);
    return LOGGED(CKR_OK);
}

CK_RV CSlot::GetMechanismInfo(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) {
    if (info == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    *info = {CK_UNAVAILABLE_INFORMATION, CK_UNAVAILABLE_INFORMATION, 0};
    CK_RV rv = ReadMechanisms();
    if (rv != CKR_OK)
        return rv;
    if (std::find(m_mechanisms.begin(), m_mechanisms.end(), type) == m_mechanisms.end())
        return LOGGED(CKR_MECHANISM_INVALID);
    rv = TOKEN_FUNCTION(m_state.module, TOK_GetMechanismInfo)(m_state.slot, type, info);
    // A refusal by the module isn't final, as the type may be one that the library adds. The
    // refusal is returned only if AddSoftwareCapabilities doesn't know the type either.
    if (rv != CKR_OK && rv != CKR_MECHANISM_INVALID)
        return LOGGED(rv);
    return LOGGED(AddSoftwareCapabilities(type, info) ? CKR_OK : rv);
}

CK_RV CSlot::ReadMechanisms() {
    // Comes before the look at m_mechanisms, because a change of card noticed here clears that
    // list.
    CK_RV rv = GetDeviceStatus(nullptr);
    if (rv != CKR_OK || !m_mechanisms.empty())
        return rv;
    // More than there are: the number may change between a question for it and one for the list.
    std::vector<CK_MECHANISM_TYPE> mechanisms(1024);
    CK_ULONG count = mechanisms.size();
    rv = TOKEN_FUNCTION(m_state.module, TOK_GetMechanismList)(m_state.slot, mechanisms.data(),
                                                              &count);
    if (rv != CKR_OK)
        return LOGGED(rv);
    // A module may report more than it had room to write; the excess is cut off.
    mechanisms.resize(std::min(count, mechanisms.size()));
    // Makes the list non-empty even for a token that names no mechanism, so an empty m_mechanisms
    // always means not read yet.
    AddSoftwareMechanisms(&mechanisms);
    m_mechanisms = std::move(mechanisms);
    return LOGGED(CKR_OK);
}

// ---- Device status ----

CK_RV CSlot::GetDeviceStatus(DEVICE_EVENT* event) {
    const CK_RV rv = UpdateStatus();
    if (rv != CKR_OK)
        return rv;
    // An event is handed out once. It is passed on before the answer about the token, so a removal
    // arrives together with CKR_TOKEN_NOT_PRESENT.
    if (event != nullptr)
        *event = std::exchange(m_event, kNoEvent);
    return LOGGED(m_status.bTokenPresent ? CKR_OK : CKR_TOKEN_NOT_PRESENT);
}

CK_RV CSlot::UpdateStatus() {
    const auto now = std::chrono::steady_clock::now();
    const std::chrono::milliseconds timeout(g_settings.deviceStatusTimeout);
    // Within the timeout the last answer stands, and a card changed meanwhile goes unnoticed.
    // ForgetStatus before a call forces a real question, as in OpenSession.
    if (m_statusTime && now - *m_statusTime < timeout) {
        TRACE("%s", "Cached call to GetDeviceStatus");
        return CKR_OK;
    }
    TRACE("%s", "Real call to GetDeviceStatus in Token");
    DEVICE_STATUS status = {};
    const CK_RV rv = TOKEN_FUNCTION(m_state.module, TOK_GetDeviceStatus)(m_state.slot, &status);
    // An error about the token is an answer too: the status, zeroed beforehand, is taken as it is.
    // Any other error leaves the old status and its time.
    if (rv != CKR_OK && !IsAboutToken(rv))
        return LOGGED(rv);
    m_statusTime = now;
    TakeStatus(status);
    return CKR_OK;
}

void CSlot::TakeStatus(DEVICE_STATUS status) {
    TRACE("DeviceStatus.DeviceID = 0x%.8lX, DeviceStatus.EventsCounter = 0x%.8lX", status.DeviceID,
          status.EventsCounter);
    const bool isPresent = status.bTokenPresent != 0;
    const bool wasPresent = m_status.bTokenPresent != 0;
    // Must be worked out before LastEvent is made up below and m_status is overwritten. Take ID 7
    // before and after, with a counter gone from 3 to 4 and no event from the module: this is
    // true, an insertion is still noted, and TakeEvent lets the sessions live.
    const bool isSameToken =
        status.LastEvent == 0 && isPresent && status.DeviceID == m_status.DeviceID;
    if (status.LastEvent == 0 && (isPresent != wasPresent || IsOtherToken(m_status, status))) {
        status.LastEvent = isPresent ? CKF_EVENT_CARD_INSERTION : CKF_EVENT_CARD_REMOVAL;
        status.bCacheRefreshed = CK_TRUE;
    }
    m_status = status;

    // The module no longer has the user logged in, so the library's login must not outlast it. The
    // logout's own result is only logged.
    if (!status.bUserLogged && m_state.login != kNobodyLoggedIn) {
        m_state.SetLogin(kNobodyLoggedIn);
        LOGGED(TOKEN_FUNCTION(m_state.module, TOK_Logout)(m_state.slot));
    }
    // Needs m_status to be the new one, which EventIn reads. It may free the shared table, hence
    // the check for null after it.
    if (status.LastEvent != 0)
        TakeEvent(isSameToken);
    if (status.bCacheRefreshed && m_state.shared != nullptr)
        m_state.shared->RefreshTable();
}

void CSlot::TakeEvent(bool isSameToken) {
    // The first event stays until GetDeviceStatus hands it out; later ones don't replace it.
    if (m_event == kNoEvent)
        m_event = EventIn(m_status);

    // Sessions outlive a change that the module didn't find worth an event.
    if (isSameToken && m_state.sessionCount != 0) {
        // The tables exist, since opening a session attached them. What was read from the token is
        // dropped and read again when needed, while session objects stay.
        m_state.tokenObjects->CleanTable();
        m_mechanisms.clear();
        return;
    }
    LoseSessions();
    ForgetToken();
}

// ---- The token's tables ----

CK_RV CSlot::AttachToken() {
    // Makes only what is missing, so it can be repeated after a failure. The shared table has to
    // come first: the token's objects keep a plain pointer to it.
    if (m_state.shared == nullptr) {
        const CK_RV rv = AttachSharedTable();
        if (rv != CKR_OK)
            return rv;
    }
    if (m_state.tokenObjects == nullptr)
        m_state.tokenObjects =
            std::make_unique<CObjectTable>(m_state.slot, m_state.module, m_state.shared.get());
    if (m_state.sessionObjects == nullptr)
        m_state.sessionObjects = std::make_unique<CObjectTable>(m_state.slot, nullptr, nullptr);
    return CKR_OK;
}

CK_RV CSlot::AttachSharedTable() {
    SHARED_MEMORY_DESCRIPTOR descriptor;
    CK_TOKEN_INFO token;
    CK_RV rv = ReadTokenInfo(&token, &descriptor.tokenExtra);
    if (rv != CKR_OK)
        return rv;
    CK_SLOT_INFO slot;
    rv = GetSlotInfo(&slot, &descriptor.slotExtra);
    if (rv != CKR_OK)
        return rv;
    // These texts have a fixed length and no ending zero, so the whole arrays are taken, padding
    // included.
    descriptor.serialNumber.assign(std::begin(token.serialNumber), std::end(token.serialNumber));
    descriptor.slotDescription.assign(std::begin(slot.slotDescription),
                                      std::end(slot.slotDescription));
    // The application's name tells shared tables apart only in this mode; in the others it is left
    // out of the description.
    if (g_settings.mergeMode != MergeMode::VirtualMerge)
        descriptor.slotExtra.clear();

    auto shared = std::make_unique<CSharedMemory>(descriptor);
    // m_state gets the table only when this succeeds, so after a failure shared stays null and the
    // next AttachToken tries again.
    rv = shared->InitializeTable();
    if (rv == CKR_OK)
        m_state.shared = std::move(shared);
    else
        g_ulInternalError = shared->GetLastInternalCode();
    return rv;
}

void CSlot::RenewSharedTable() {
    if (m_state.shared != nullptr && m_state.shared->RenewTable() &&
        m_state.tokenObjects != nullptr)
        m_state.tokenObjects->ShareAnew();
}

// Only while no session is open.
void CSlot::ForgetToken() {
    // The objects go before the shared table that they point to.
    m_state.tokenObjects.reset();
    m_state.shared.reset();
    m_mechanisms.clear();
}

// ---- Sessions ----

CK_RV CSlot::OpenSession(CK_FLAGS flags, CK_SESSION_HANDLE* handle) {
    if (handle == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // A place is free when its handle is 0, not when its session is null: after a card is lost,
    // the place stays taken until the application closes that handle.
    const auto place = std::find_if(m_places.begin(), m_places.end(),
                                    [](const Place& each) { return each.handle == 0; });
    if (place == m_places.end())
        return LOGGED(CKR_SESSION_COUNT);
    ForgetStatus(); // the session is for the card that is there now
    // May end the sessions of a former card. The place found above stays free, as that doesn't
    // touch handles.
    CK_RV rv = GetDeviceStatus(nullptr);
    if (rv != CKR_OK)
        return rv;
    if ((flags & CKF_SERIAL_SESSION) == 0)
        return LOGGED(CKR_SESSION_PARALLEL_NOT_SUPPORTED);
    const bool isReadOnly = (flags & CKF_RW_SESSION) == 0;
    if (isReadOnly && m_state.login == kSecurityOfficerLoggedIn)
        return LOGGED(CKR_SESSION_READ_WRITE_SO_EXISTS);
    rv = AttachToken();
    if (rv != CKR_OK)
        return rv;

    *handle = NextNumber() << 16 | static_cast<CK_ULONG>(place - m_places.begin() + 1) << 4;
    // The handle has the running number from bit 16 up, the place counted from 1 in bits 4 to 15,
    // and four zero bits for the slot's number: number 2 in the third place gives 0x20030.
    place->session = std::make_unique<CSession>(m_state, *handle, flags);
    // Set only once the session exists, so running out of memory leaves the place free.
    place->handle = *handle;
    m_hasLostSessions = false;
    ++m_state.sessionCount;
    if (isReadOnly) {
        ++m_state.readOnlySessionCount;
        m_state.shared->SetROSessionOpened();
    }
    return LOGGED(CKR_OK);
}

CK_RV CSlot::CloseSession(CK_SESSION_HANDLE handle) {
    Place* place = nullptr;
    const CK_RV rv = FindPlace(handle, &place);
    // The status check in FindPlace may itself have ended the session, so the pointer is tested
    // afterwards.
    if (rv == CKR_OK && place->session != nullptr)
        EndSession(place->session);
    // The application is done with a session that ended with its token, whatever the answer is.
    if (place != nullptr && place->session == nullptr)
        place->handle = 0;
    return LOGGED(rv);
}

CK_RV CSlot::CloseAllSessions() {
    // LoseSessions ends sessions in the same way but leaves their handles; here the application
    // gives those up too, also of sessions lost earlier.
    EndSessions();
    for (Place& place : m_places)
        place.handle = 0;
    return LOGGED(CKR_OK);
}

CK_RV CSlot::FindSession(CK_SESSION_HANDLE handle, CSession** session) {
    Place* place = nullptr;
    const CK_RV rv = FindPlace(handle, &place);
    if (rv != CKR_OK)
        return rv;
    *session = place->session.get();
    // A known handle without a session belongs to one that ended with its card.
    return LOGGED(*session != nullptr ? CKR_OK : CKR_SESSION_HANDLE_INVALID);
}

// Null for a handle without a place. CKR_OK only while a token is there.
CK_RV CSlot::FindPlace(CK_SESSION_HANDLE handle, Place** place) {
    constexpr CK_SESSION_HANDLE slotBits = 0xF;
    // Undoes the layout from OpenSession: 0x20035 gives place 3 and index 2. Place 0 wraps round
    // to a huge index and fails the test below.
    const std::size_t index = (handle >> 4 & 0xFFF) - 1;
    // Compares the running number as well, so an old handle doesn't reach a later session in the
    // same place.
    if (index < kMaxSessions && m_places[index].handle == (handle & ~slotBits))
        *place = &m_places[index];
    // The place is set even when no token is there, which CloseSession relies on to free it.
    if (*place == nullptr || GetDeviceStatus(nullptr) != CKR_OK)
        return LOGGED(CKR_SESSION_HANDLE_INVALID);
    RenewSharedTable();
    return CKR_OK;
}

void CSlot::EndSession(std::unique_ptr<CSession>& session) {
    const bool isReadOnly = !session->IsReadWrite();
    // The session's destructor clears its objects from m_state.sessionObjects, so it must run
    // before that table is dropped below. Its flags had to be read before this.
    session.reset();
    --m_state.sessionCount;
    if (isReadOnly) {
        --m_state.readOnlySessionCount;
        m_state.shared->SetROSessionClosed();
    }
    if (m_state.sessionCount != 0)
        return;
    // The login belongs to all sessions of the slot together and ends with the last. The token's
    // tables stay for the next session.
    m_state.SetLogin(kNobodyLoggedIn);
    m_state.sessionObjects.reset();
}

void CSlot::EndSessions() {
    for (Place& place : m_places) {
        if (place.session != nullptr)
            EndSession(place.session);
    }
}

void CSlot::LoseSessions() {
    // Asked before the sessions end, and an earlier loss stays noted until OpenSession succeeds.
    m_hasLostSessions = m_hasLostSessions || HasSessions();
    EndSessions();
}
