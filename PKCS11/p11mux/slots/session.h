// One session that an application has open on a slot.
#pragma once

#include "p11mux/crypto/cryptomanager.h"
#include "p11mux/objects/object_search.h"
#include "p11mux/objects/slot_state.h"

#include <optional>
#include <vector>

// The operations are the PKCS#11 functions of the same names without the session handle. One runs
// at a time.
class CSession {
public:
    // The slot's state outlives the session. The handle, without the slot's number, marks the
    // session's objects.
    CSession(SlotState& slot, CK_SESSION_HANDLE handle, CK_FLAGS flags);
    ~CSession(); // destroys the session's objects
    CSession(const CSession&) = delete;
    CSession& operator=(const CSession&) = delete;

    bool IsReadWrite() const { return (m_flags & CKF_RW_SESSION) != 0; }

    // slotID is left to the caller.
    CK_RV GetSessionInfo(CK_SESSION_INFO* info);

    // ---- PINs ----

    CK_RV Login(CK_USER_TYPE user, CK_UTF8CHAR* pin, CK_ULONG length);
    CK_RV Logout();
    CK_RV InitPIN(CK_UTF8CHAR* pin, CK_ULONG length);
    CK_RV SetPIN(CK_UTF8CHAR* oldPin, CK_ULONG oldLength, CK_UTF8CHAR* newPin, CK_ULONG newLength);

    // ---- Objects ----

    CK_RV CreateObject(CK_ATTRIBUTE* attributes, CK_ULONG count, CK_OBJECT_HANDLE* object);
    CK_RV CopyObject(CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attributes, CK_ULONG count,
                     CK_OBJECT_HANDLE* newObject);
    CK_RV DestroyObject(CK_OBJECT_HANDLE object);
    CK_RV GetObjectSize(CK_OBJECT_HANDLE object, CK_ULONG* size);
    CK_RV GetAttributeValue(CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attributes, CK_ULONG count);
    CK_RV SetAttributeValue(CK_OBJECT_HANDLE object, CK_ATTRIBUTE* attributes, CK_ULONG count);
    CK_RV FindObjectsInit(CK_ATTRIBUTE* attributes, CK_ULONG count);

    // After a failure, count still tells how many handles were written.
    CK_RV FindObjects(CK_OBJECT_HANDLE* objects, CK_ULONG maxCount, CK_ULONG* count);
    CK_RV FindObjectsFinal();

    // ---- Keys ----

    CK_RV GenerateKey(CK_MECHANISM* mechanism, CK_ATTRIBUTE* attributes, CK_ULONG count,
                      CK_OBJECT_HANDLE* key);
    CK_RV GenerateKeyPair(CK_MECHANISM* mechanism, CK_ATTRIBUTE* publicAttributes,
                          CK_ULONG publicCount, CK_ATTRIBUTE* privateAttributes,
                          CK_ULONG privateCount, CK_OBJECT_HANDLE* publicKey,
                          CK_OBJECT_HANDLE* privateKey);
    CK_RV DeriveKey(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE baseKey, CK_ATTRIBUTE* attributes,
                    CK_ULONG count, CK_OBJECT_HANDLE* key);

    // Signs, enciphers and so on for this session.
    CCryptoManager& Crypto() { return m_crypto; }

private:
    class NewKey;
    struct TableSearch {
        CObjectTable* table;
        ObjectSearch search;
    };

    CK_RV TakeTemplate(const CK_ATTRIBUTE* attributes, CK_ULONG count, CObjectTable** table);
    CK_RV CheckKeyCreation(bool isPrivate) const;
    CK_RV InsertKey(CK_OBJECT_CLASS objectClass, const CK_MECHANISM* mechanism,
                    const CK_ATTRIBUTE* attributes, CK_ULONG count, NewKey* key);

    SlotState& m_slot;
    CK_SESSION_HANDLE m_handle;
    CK_FLAGS m_flags;
    CCryptoManager m_crypto;
    std::optional<std::vector<TableSearch>> m_find; // what is left to search, the next table last
};
