#include "TokenPKCS15/TokenGeneric/Classes/TokCrypto.h"

#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokTransaction.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokenChecks.h"
#include "TokenPKCS15/TokenGeneric/HelperClasses/TokLog.h"

#include <algorithm>
#include <vector>

namespace {

// The card's numbers for algorithms.
struct Algorithm {
    CK_MECHANISM_TYPE mechanism;
    CK_ULONG number;
};
constexpr Algorithm kSigning[] = {
    {CKM_RSA_PKCS, 0x02},
    {CKM_MD5_RSA_PKCS, 0x02},
    {CKM_SHA1_RSA_PKCS, 0x12},
    {CKM_SHA256_RSA_PKCS, 0x42},
};
constexpr Algorithm kDecryption[] = {
    {CKM_RSA_PKCS, 0x1A},        {CKM_MD5_RSA_PKCS, 0x1A}, {CKM_SHA1_RSA_PKCS, 0x1A},
    {CKM_SHA256_RSA_PKCS, 0x1A}, {CKM_RSA_9796, 0x0A},     {CKM_RSA_X_509, 0x0A},
};

// 0 when it isn't there.
template <std::size_t count>
CK_ULONG NumberOf(const Algorithm (&algorithms)[count], CK_MECHANISM_TYPE mechanism) {
    for (const Algorithm& algorithm : algorithms) {
        if (algorithm.mechanism == mechanism)
            return algorithm.number;
    }
    return 0;
}

template <std::size_t count>
CK_RV Prepare(const Algorithm (&algorithms)[count], CK_MECHANISM_TYPE mechanism,
              CK_OBJECT_HANDLE key, SOperation& operation) {
    const CK_ULONG number = NumberOf(algorithms, mechanism);
    if (number == 0)
        return CKR_MECHANISM_INVALID;
    operation = {key, number, mechanism};
    return CKR_OK;
}

CK_RV CheckSession(CTokInterface& token) {
    CK_RV rv = CheckCard(token);
    if (rv == CKR_OK)
        rv = RepairSession(token);
    return rv == CKR_OK && !token.IsSessionOpen() ? CKR_SESSION_HANDLE_INVALID : rv;
}

// Not one that another process has deleted: a new key may be in its place.
CK_RV FindKey(CTokInterface& token, CK_OBJECT_HANDLE handle, CTokObject*& key) {
    CTokFactory::getInstance().getTokObjectManager().TakeChanges(token);
    key = token.GetObjectFromHandle(handle);
    return key == nullptr ? CKR_OBJECT_HANDLE_INVALID : CheckUser(token, *key);
}

// With the key and the card for what was prepared.
template <typename Work>
CK_RV Perform(CTokInterface& token, const SOperation operation, Work work) {
    const CTokTransaction transaction(token);
    CK_RV rv = CheckSession(token);
    if (rv != CKR_OK)
        return rv;
    if (operation.algorithm == 0)
        return CKR_OPERATION_NOT_INITIALIZED;
    // The card's objects may have been read anew since it was prepared.
    CTokObject* key = nullptr;
    rv = FindKey(token, operation.key, key);
    return rv == CKR_OK ? work(*key, operation) : rv;
}

} // namespace

// ---- Preparing ----

CK_ULONG CTokCrypto::SigningAlgorithm(CK_MECHANISM_TYPE mechanism) {
    return NumberOf(kSigning, mechanism);
}

CK_RV CTokCrypto::CheckKey(CTokInterface& token, const CK_MECHANISM& mechanism,
                           CK_OBJECT_HANDLE key) {
    CK_RV rv = CheckSession(token);
    if (rv != CKR_OK)
        return rv;
    // Where the card can't be told of a new PIN the user would have to change it each time.
    unsigned char mustBeChanged = 0;
    if (token.getIsLoginRequired() && token.GetFirstPinFlag(mustBeChanged) == CKR_OK &&
        mustBeChanged == 1 && token.CanSetFirstPinFlag())
        return CKR_USER_PIN_NOT_INITIALIZED;
    CTokObject* object = nullptr;
    rv = FindKey(token, key, object);
    if (rv != CKR_OK)
        return rv;
    std::vector<CK_MECHANISM_TYPE> mechanisms;
    if (token.GetMechanismList(mechanisms) != CKR_OK) {
        TOK_ERROR("Unable to get mechanism list", CKR_MECHANISM_INVALID);
        return CKR_MECHANISM_INVALID;
    }
    const bool isKnown =
        std::find(mechanisms.begin(), mechanisms.end(), mechanism.mechanism) != mechanisms.end();
    return isKnown ? CKR_OK : CKR_MECHANISM_INVALID;
}

CK_RV CTokCrypto::SignInit(CTokInterface& token, const CK_MECHANISM& mechanism,
                           CK_OBJECT_HANDLE key) {
    token.signing() = {};
    const CTokTransaction transaction(token);
    const CK_RV rv = CheckKey(token, mechanism, key);
    return TOK_RESULT(rv != CKR_OK ? rv
                                   : Prepare(kSigning, mechanism.mechanism, key, token.signing()));
}

CK_RV CTokCrypto::DecryptInit(CTokInterface& token, const CK_MECHANISM& mechanism,
                              CK_OBJECT_HANDLE key) {
    token.decryption() = {};
    const CTokTransaction transaction(token);
    const CK_RV rv = CheckKey(token, mechanism, key);
    return TOK_RESULT(
        rv != CKR_OK ? rv : Prepare(kDecryption, mechanism.mechanism, key, token.decryption()));
}

// ---- Working ----

CK_RV CTokCrypto::Sign(CTokInterface& token, const VC::ByteVectorBase& data, CK_BYTE* signature,
                       CK_ULONG* length) {
    return TOK_RESULT(
        Perform(token, token.signing(), [&](CTokObject& key, const SOperation& operation) {
            return SignWith(token, key, operation, data, signature, length);
        }));
}

CK_RV CTokCrypto::SignWith(CTokInterface& token, CTokObject& key, const SOperation& operation,
                           const VC::ByteVectorBase& data, CK_BYTE* signature, CK_ULONG* length) {
    return token.Sign(key, operation, data, signature, length);
}

CK_RV CTokCrypto::Decrypt(CTokInterface& token, const VC::ByteVectorBase& data, CK_BYTE* plaintext,
                          CK_ULONG* length) {
    return TOK_RESULT(
        Perform(token, token.decryption(), [&](CTokObject& key, const SOperation& operation) {
            return token.Decrypt(key, operation, data, plaintext, length);
        }));
}

CK_RV CTokCrypto::GenerateKeyPair(CTokInterface& token, CK_OBJECT_HANDLE publicKey,
                                  CK_OBJECT_HANDLE privateKey) {
    const CTokTransaction transaction(token);
    if (!transaction)
        return TOK_RESULT(CKR_TOKEN_NOT_PRESENT);
    CTokObject* key = nullptr;
    const CK_RV rv = FindKey(token, publicKey, key);
    return TOK_RESULT(rv == CKR_OK ? FindKey(token, privateKey, key) : rv);
}
