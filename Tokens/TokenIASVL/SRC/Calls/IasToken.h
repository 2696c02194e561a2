// The module's calls after their trace: each finds its slot, gets the card for itself and answers
// with a return value.
#pragma once

#include "TokenIASVL/SRC/Slots/SlotRegistry.h"
#include "TokenModule/token_module.h"

#include <unistd.h>

#include <map>

namespace TokenIAS {

// The functions are those of TokenModule/token_module.h. None throws. The readers are looked for at
// the first call that needs a slot.
class CIasToken {
public:
    // False in a forked child, where the object can neither be used nor destroyed.
    bool IsOfThisProcess() const { return m_process == getpid(); }
    // Gives up all cards. False when the object can't be destroyed yet, as a thread still uses it.
    bool End() { return m_slots.end(); }

    CK_RV GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* slots, CK_ULONG* count);
    CK_RV GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info, CK_BYTE* applicationName);
    CK_RV GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info);
    CK_RV Open(CK_SLOT_ID slot);
    CK_RV Close(CK_SLOT_ID slot) { return Open(slot); }
    CK_RV GetDeviceStatus(CK_SLOT_ID slot, DEVICE_STATUS* status);
    CK_RV GetDeviceError(CK_SLOT_ID slot, CK_ULONG* error);
    CK_RV GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count);
    CK_RV GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info);
    CK_RV GetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG* length, CK_BYTE* value);
    CK_RV SetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG length, const CK_BYTE* value);

    CK_RV InitToken(CK_SLOT_ID slot, const CK_UTF8CHAR* pin, CK_ULONG length,
                    const CK_UTF8CHAR* label);
    CK_RV Login(CK_SLOT_ID slot, CK_USER_TYPE user, const CK_UTF8CHAR* pin, CK_ULONG length);
    CK_RV Logout(CK_SLOT_ID slot);
    CK_RV InitPIN(CK_SLOT_ID slot, const CK_UTF8CHAR* pin, CK_ULONG length);
    CK_RV SetPIN(CK_SLOT_ID slot, CK_USER_TYPE user, const CK_UTF8CHAR* oldPin, CK_ULONG oldLength,
                 const CK_UTF8CHAR* newPin, CK_ULONG newLength);

    CK_RV FindObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, const CK_OBJECT_CLASS* objectClass,
                     const CK_BBOOL* isPrivate);
    CK_RV ReadObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes,
                     CK_ULONG* count, CK_ULONG maxCount);
    CK_RV WriteObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, const CK_ATTRIBUTE* attributes,
                      CK_ULONG count);
    CK_RV DestroyObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle);

    CK_RV SignInit(CK_SLOT_ID slot, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
    CK_RV DecryptInit(CK_SLOT_ID slot, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
    CK_RV Sign(CK_SLOT_ID slot, const CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
               CK_ULONG* signatureLength);
    CK_RV Decrypt(CK_SLOT_ID slot, const CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                  CK_ULONG* outputLength, CK_BBOOL isLast);
    CK_RV DeriveKey(CK_SLOT_ID slot, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE baseKey,
                    CK_BYTE* value, CK_ULONG* length);
    CK_RV GenerateKeyPair(CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
                          CK_OBJECT_HANDLE publicKey, CK_OBJECT_HANDLE privateKey);

private:
    // How often a call may do its work; a look is one that mostly answers from what is known.
    enum Kind { kOnce, kTwice, kLook };

    template <typename Work>
    CK_RV OnSlot(CK_SLOT_ID id, Work work);
    template <typename Work>
    CK_RV OnToken(CK_SLOT_ID id, Work work, Kind kind = kOnce);
    template <typename Work>
    CK_RV OnToldToken(CK_SLOT_ID id, Work work, Kind kind = kOnce);
    template <typename Work>
    CK_RV Operate(CK_SLOT_ID id, CK_FLAGS type, const CK_BYTE* out, Work work);

    const pid_t m_process = getpid();
    SlotRegistry m_slots;
    std::map<CK_SLOT_ID, CK_ULONG> m_toldCards; // by GetDeviceStatus
};

} // namespace TokenIAS
