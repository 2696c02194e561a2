// The crypto operations of one session, on the card or in software.
#pragma once

#include "p11mux/objects/slot_state.h"

#include <memory>

class SessionOperation;

// One operation runs at a time: from its Init to its last step or its first failure. It goes on
// after a question for a length, CKR_BUFFER_TOO_SMALL, a call that belongs to another operation,
// and an empty part to decipher. Ciphers and digests that were given a part are finished by Final
// only; the call for the whole is a failure then. Operations are the PKCS#11 functions of the same
// names without the session handle, unless said otherwise.
class CCryptoManager {
public:
    explicit CCryptoManager(SlotState& slot); // which outlives it
    ~CCryptoManager();
    CCryptoManager(const CCryptoManager&) = delete;
    CCryptoManager& operator=(const CCryptoManager&) = delete;

    CK_RV SignInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
    CK_RV Sign(CK_BYTE* data, CK_ULONG length, CK_BYTE* signature, CK_ULONG* signatureLength);
    CK_RV SignUpdate(CK_BYTE* part, CK_ULONG length);
    CK_RV SignFinal(CK_BYTE* signature, CK_ULONG* signatureLength);
    CK_RV SignRecoverInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
    CK_RV SignRecover(CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                      CK_ULONG* signatureLength);

    CK_RV VerifyInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
    CK_RV Verify(CK_BYTE* data, CK_ULONG length, CK_BYTE* signature, CK_ULONG signatureLength);
    CK_RV VerifyUpdate(CK_BYTE* part, CK_ULONG length);
    CK_RV VerifyFinal(CK_BYTE* signature, CK_ULONG signatureLength);
    CK_RV VerifyRecoverInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
    CK_RV VerifyRecover(CK_BYTE* signature, CK_ULONG length, CK_BYTE* data, CK_ULONG* dataLength);

    CK_RV EncryptInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
    CK_RV Encrypt(CK_BYTE* data, CK_ULONG length, CK_BYTE* output, CK_ULONG* outputLength);
    CK_RV EncryptUpdate(CK_BYTE* part, CK_ULONG length, CK_BYTE* output, CK_ULONG* outputLength);
    CK_RV EncryptFinal(CK_BYTE* output, CK_ULONG* outputLength);

    CK_RV DecryptInit(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
    CK_RV Decrypt(CK_BYTE* data, CK_ULONG length, CK_BYTE* output, CK_ULONG* outputLength);
    CK_RV DecryptUpdate(CK_BYTE* part, CK_ULONG length, CK_BYTE* output, CK_ULONG* outputLength);
    CK_RV DecryptFinal(CK_BYTE* output, CK_ULONG* outputLength);

    CK_RV DigestInit(CK_MECHANISM* mechanism);
    CK_RV Digest(CK_BYTE* data, CK_ULONG length, CK_BYTE* digest, CK_ULONG* digestLength);
    CK_RV DigestUpdate(CK_BYTE* part, CK_ULONG length);
    CK_RV DigestFinal(CK_BYTE* digest, CK_ULONG* digestLength);

    CK_RV SeedRandom(CK_BYTE* seed, CK_ULONG length);
    CK_RV GenerateRandom(CK_BYTE* data, CK_ULONG length);

    // Make the values of key objects that are there already. The caller removes the objects after a
    // failure.
    CK_RV GenerateKey(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
    CK_RV GenerateKeyPair(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE publicKey,
                          CK_OBJECT_HANDLE privateKey);
    CK_RV DeriveKey(CK_MECHANISM* mechanism, CK_OBJECT_HANDLE baseKey, CK_OBJECT_HANDLE key);

    // Makes the module's one operation this session's again, if another one has taken its place: a
    // CKU_CONTEXT_SPECIFIC login is for the module's operation. CKR_OPERATION_NOT_INITIALIZED when
    // this session has none.
    CK_RV ReclaimModule();

private:
    SlotState& m_slot;
    std::unique_ptr<SessionOperation> m_operation; // null while none runs
    bool m_usesOwnRandom = false; // the card's generator is left alone from then on
};
