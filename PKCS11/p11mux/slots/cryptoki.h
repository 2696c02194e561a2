// The PKCS#11 library behind its exported functions: the slots of all token modules in one list.
#pragma once

#include "p11mux/base/call_lock.h"
#include "p11mux/base/step_log.h"
#include "p11mux/slots/session.h"
#include "p11mux/slots/slot.h"
#include "p11mux/slots/slot_merge.h"
#include "p11mux/slots/token_modules.h"

#include <condition_variable>
#include <map>
#include <memory>
#include <type_traits>
#include <vector>

// The operations are the PKCS#11 functions of the same names, each called with the CallLock held.
// Running out of memory throws.
class Cryptoki {
public:
    static constexpr CK_SLOT_ID kMaxSlots = 15;

    Cryptoki();
    ~Cryptoki(); // ends all waits first; modules stay loaded
    Cryptoki(const Cryptoki&) = delete;
    Cryptoki& operator=(const Cryptoki&) = delete;

    CK_RV Initialize(void* args);
    CK_RV Finalize(CallLock& call, void* reserved);
    CK_RV GetInfo(CK_INFO* info);

    // For the end of the library or the program, in the midst of any calls, also one of this
    // thread, and without a CallLock: gives back what other processes see, tells waits to end and
    // doesn't wait for them. False, with nothing done, while a call is at work.
    bool Abandon();

    // ---- Slots ----

    // A slot number belongs to a reader, or to an application of the card in it, as long as the
    // library knows the reader; without merging also to a module. Who keeps one sees each card that
    // comes there, without listing the slots again.
    CK_RV GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* slots, CK_ULONG* count);

    // The CallLock is of the waiting kind unless CKF_DONT_BLOCK is set.
    CK_RV WaitForSlotEvent(CallLock& call, CK_FLAGS flags, CK_SLOT_ID* slot, void* reserved);
    CK_RV GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info);
    CK_RV GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info);
    CK_RV GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count);
    CK_RV GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info);
    CK_RV InitToken(CK_SLOT_ID slot, CK_UTF8CHAR* pin, CK_ULONG length, CK_UTF8CHAR* label);

    // What TokenModule/extensions.h tells of. A session handle names its slot as well.
    CK_RV VEX_GetSpecificParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG* length, CK_BYTE* value);
    CK_RV VEX_SetSpecificParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG length, CK_BYTE* value);

    // ---- Sessions ----

    CK_RV OpenSession(CK_SLOT_ID slot, CK_FLAGS flags, void* application, CK_NOTIFY notify,
                      CK_SESSION_HANDLE* handle);
    CK_RV CloseSession(CK_SESSION_HANDLE handle);
    CK_RV CloseAllSessions(CK_SLOT_ID slot);
    CK_RV GetSessionInfo(CK_SESSION_HANDLE handle, CK_SESSION_INFO* info);

    // The operations of CSession with a PIN, which must not reach another card than the session's.
    // Whatever the settings say, the module is asked first what is there. After sessions have ended
    // with their card, one that isn't there is CKR_DEVICE_REMOVED until the next is opened: after
    // CKR_SESSION_HANDLE_INVALID, browsers open it by themselves, and pass on the same PIN there.
    CK_RV Login(CK_SESSION_HANDLE handle, CK_USER_TYPE user, CK_UTF8CHAR* pin, CK_ULONG length);
    CK_RV InitPIN(CK_SESSION_HANDLE handle, CK_UTF8CHAR* pin, CK_ULONG length);
    CK_RV SetPIN(CK_SESSION_HANDLE handle, CK_UTF8CHAR* oldPin, CK_ULONG oldLength,
                 CK_UTF8CHAR* newPin, CK_ULONG newLength);

    // The functions that the library doesn't offer, for a session that exists.
    CK_RV NotSupported(CK_SESSION_HANDLE handle);

    // Any other operation of CSession or CCryptoManager, for the session with that handle:
    //
    //     rv = cryptoki.CallSession(&CSession::Logout, handle);
    template <typename Owner, typename... Parameters, typename... Arguments>
    CK_RV CallSession(CK_RV (Owner::*operation)(Parameters...), CK_SESSION_HANDLE handle,
                      Arguments... arguments) {
        CSession* session = nullptr;
        CK_RV rv = FindSession(handle, &session);
        if (rv != CKR_OK)
            return rv;
        if constexpr (std::is_same_v<Owner, CCryptoManager>)
            rv = (session->Crypto().*operation)(arguments...);
        else
            rv = (session->*operation)(arguments...);
        // The reader went meanwhile. Programs expect this only where they name the slot.
        return LOGGED(rv == CKR_SLOT_ID_INVALID ? CKR_DEVICE_REMOVED : rv);
    }

private:
    struct Entry {
        ModuleSlot source;
        std::unique_ptr<CSlot> slot; // null until it is used
        bool isOpen = false;         // in the module
        bool isPlugged = true;
    };

    using Entries = std::map<CK_SLOT_ID, Entry>;

    CK_RV UpdateSlots();
    bool IsRecognized(const ModuleSlot& slot) const;
    void MatchSlots(std::vector<ModuleSlot> found);
    void TakeSource(CK_SLOT_ID id, Entry& entry, ModuleSlot source);
    CK_SLOT_ID NumberFor(const ModuleSlot& slot) const;
    void AddSlots(std::vector<ModuleSlot> found);

    CK_RV FindEntry(CK_SLOT_ID id, Entry** entry);
    CK_RV FindUsedSlot(CK_SLOT_ID id, CSlot** slot);
    CK_RV FindSlotOfSession(CK_SESSION_HANDLE handle, CSlot** slot);
    CK_RV FindSession(CK_SESSION_HANDLE handle, CSession** session);
    static CK_RV CreateSlot(Entry& entry);

    template <typename... Parameters>
    CK_RV CallSlot(CK_RV (CSlot::*operation)(Parameters...), CK_SLOT_ID id,
                   Parameters... arguments) {
        Entry* entry = nullptr;
        CK_RV rv = FindEntry(id, &entry);
        if (rv == CKR_OK)
            rv = CreateSlot(*entry);
        return rv != CKR_OK ? rv : LOGGED((entry->slot.get()->*operation)(arguments...));
    }

    template <typename... Parameters>
    CK_RV CallWithPin(CK_RV (CSession::*operation)(Parameters...), CK_SESSION_HANDLE handle,
                      Parameters... arguments);

    void RecordEvent(CK_SLOT_ID id);
    CK_RV CheckDeviceStatus(bool isRecording);
    CK_RV TakeEvent(CK_SLOT_ID* slot);
    CK_RV AwaitEvent(CallLock& call, CK_SLOT_ID* slot);

    // Uninitialises the library, and returns when the waiting calls are through.
    void EndWaits(std::unique_lock<std::mutex>& state);

    TokenModules m_modules;
    Entries m_slots;             // that applications know
    Entries m_unplugged;         // keep their numbers until somebody needs these
    bool m_bInitialized = false; // waits end when it isn't any more

    std::vector<CK_SLOT_ID> m_PendingSlotEvents; // oldest first
    bool m_isStatusKnown = false;                // what happened before the first wait is no event
    std::condition_variable m_waitsEnd;
};
