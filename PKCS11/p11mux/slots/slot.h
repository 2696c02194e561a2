// One slot of the application's list: its token, and the sessions that are open on it.
#pragma once

#include "TokenModule/token_module.h"
#include "p11mux/objects/slot_state.h"

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class CSession;

// What happened in a slot since somebody last asked.
enum DEVICE_EVENT : std::uint32_t { kNoEvent, kReaderPlugged, kReaderUnplugged, kCardEvent };

// The operations answer what the module answers and are called by one PKCS#11 call at a time.
// Session handles are those of the application, or the same without the slot's number in the lowest
// 4 bits. For a long time no session of the process gets the handle of another one.
class CSlot {
public:
    static constexpr CK_ULONG kMaxSessions = 4095;

    // The module must outlive the slot.
    CSlot(CK_SLOT_ID moduleSlot, void* module);
    ~CSlot(); // forgets the sessions without a word to the module
    CSlot(const CSlot&) = delete;
    CSlot& operator=(const CSlot&) = delete;

    // The module's slot from now on.
    void SetSlotID(CK_SLOT_ID moduleSlot);

    // Ends all sessions, as the module doesn't have the slot any more; it isn't asked. SetModule
    // does so, too, and gives the slot to another one.
    void LeaveModule();
    void SetModule(CK_SLOT_ID moduleSlot, void* module);

    // ---- Slot and token ----

    // Also gives the name of the slot's card application, or an empty one.
    CK_RV GetSlotInfo(CK_SLOT_INFO* info, std::string* applicationName);
    CK_RV GetTokenInfo(CK_TOKEN_INFO* info);
    CK_RV InitToken(CK_UTF8CHAR* pin, CK_ULONG length, CK_UTF8CHAR* label);

    // The module's mechanisms and those that the library adds.
    CK_RV GetMechanismList(CK_MECHANISM_TYPE* list, CK_ULONG* count);
    CK_RV GetMechanismInfo(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info);

    // CKR_OK with a token, CKR_TOKEN_NOT_PRESENT without one. Sessions end when their token is
    // gone, also if it has come back or another one is there, and with every event that the module
    // reports. The event may be null; otherwise it is reported once.
    CK_RV GetDeviceStatus(DEVICE_EVENT* event);

    // Makes the next look at the device a real one, whatever DeviceStatusTimeoutMs says.
    void ForgetStatus() { m_statusTime.reset(); }

    // ---- Sessions ----

    // The login ends with the last session. The module isn't told.
    CK_RV OpenSession(CK_FLAGS flags, CK_SESSION_HANDLE* handle);
    CK_RV CloseSession(CK_SESSION_HANDLE handle);
    CK_RV CloseAllSessions();
    bool HasSessions() const { return m_state.sessionCount != 0; }

    // Whether sessions have ended with their token, and no other one was opened since.
    bool HasLostSessions() const { return m_hasLostSessions; }

    // An open session whose token is there, else CKR_SESSION_HANDLE_INVALID. It is valid for the
    // current call.
    CK_RV FindSession(CK_SESSION_HANDLE handle, CSession** session);

private:
    // A session that ended with its token keeps its place until the application has closed it.
    struct Place {
        CK_SESSION_HANDLE handle = 0; // 0 for a free place
        std::unique_ptr<CSession> session;
    };

    CK_RV ReadTokenInfo(CK_TOKEN_INFO* info, std::string* extraName);
    CK_RV ReadMechanisms();

    CK_RV UpdateStatus();
    void TakeStatus(DEVICE_STATUS status);
    void TakeEvent(bool isSameToken);

    CK_RV AttachToken();
    CK_RV AttachSharedTable();
    void RenewSharedTable();
    void ForgetToken();

    CK_RV FindPlace(CK_SESSION_HANDLE handle, Place** place);
    void EndSession(std::unique_ptr<CSession>& session);
    void EndSessions();
    void LoseSessions();

    SlotState m_state;
    std::vector<CK_MECHANISM_TYPE> m_mechanisms; // empty until they are asked for

    DEVICE_STATUS m_status = {};
    std::optional<std::chrono::steady_clock::time_point> m_statusTime;
    DEVICE_EVENT m_event = kNoEvent;

    std::array<Place, kMaxSessions> m_places;
    bool m_hasLostSessions = false;
};
