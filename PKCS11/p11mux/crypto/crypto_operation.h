// The operations that a session can run: each knows its mechanism and its key, and runs in the
// token module or in software.
#pragma once

#include "CryptoTools/SecretBytes.h"
#include "CryptoTools/crypto_openssl.h"
#include "p11mux/base/mechanism_rules.h"
#include "p11mux/crypto/cryptengine.h"
#include "p11mux/objects/slot_state.h"

#include <cstddef>
#include <cstdint>
#include <optional>

class SessionOperation;

// CKR_MECHANISM_INVALID without a mechanism, CKR_MECHANISM_PARAM_INVALID when it has a length but
// no parameter.
CK_RV CheckMechanism(const CK_MECHANISM* mechanism);

// The same for a new operation; CKR_OPERATION_ACTIVE while another one, which may be null, runs.
CK_RV CheckStart(const SessionOperation* running, const CK_MECHANISM* mechanism);

// Whether the module's answer leaves the work to the library.
inline bool IsLeftToSoftware(CK_RV rv) {
    return rv == CKR_MECHANISM_INVALID || rv == CKR_FUNCTION_NOT_SUPPORTED;
}

// Init comes first and once. Resume begins every later call; the operation is over after the call
// unless it GoesOn or the answer is CKR_BUFFER_TOO_SMALL.
class SessionOperation {
public:
    SessionOperation(SlotState& slot, OperationKind kind) : m_slot(slot), m_kind(kind) {}
    virtual ~SessionOperation();
    SessionOperation(const SessionOperation&) = delete;
    SessionOperation& operator=(const SessionOperation&) = delete;

    // Copies the mechanism. A digest takes no notice of the key.
    virtual CK_RV Init(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE key);

    OperationKind Kind() const { return m_kind; }
    CK_RV Resume();
    bool GoesOn() const { return m_goesOn; }

    // Whether all output has been given, so that a program may not come back for the end.
    bool IsExhausted() const { return m_isExhausted; }

    // Prepares the module again if another operation has taken its place there. An operation in
    // software has none.
    CK_RV ReclaimModule();

protected:
    CK_RV CopyMechanism(const CK_MECHANISM& mechanism);

    // The two halves of Init: the checks, and the choice where the operation runs.
    CK_RV CheckInit(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE key);
    CK_RV Launch();

    // Both make the module's one operation this one. Claim does nothing if it is, and fails when
    // the module has lost input.
    CK_RV PrepareModule();
    CK_RV ClaimModule();

    // The answer to a call whose output can't be written, because it only asks for the length or
    // gives too little room. Nothing when the output fits.
    std::optional<CK_RV> AnswerLength(std::size_t needed, const CK_BYTE* output,
                                      CK_ULONG* outputLength);

    // The length of the digest that a PSS or OAEP parameter names; 0 for none.
    std::size_t NamedDigestLength() const;

    CK_RV ReadRsaKey(CCryptEngine::RsaPublicKey* key) const;

    SlotState& m_slot;
    CObjectTable* m_keyTable = nullptr; // the key is its current object during a call

    CK_MECHANISM m_mechanism{};
    const MechanismRule* m_rule = nullptr; // null when only the module knows the mechanism
    std::size_t m_size = 0;                // of a signature or an RSA block; 0 when it isn't known
    std::size_t m_outputLength = 0;        // 0 when it isn't known in advance

    bool m_isInSoftware = false;
    bool m_moduleHasInput = false; // which another preparation would lose
    bool m_goesOn = false;
    bool m_isExhausted = false;

private:
    CK_RV SelectKey();
    CK_RV CheckKey() const;
    CK_RV CheckModuleKey() const; // the module has no session keys
    CK_RV FindSize();

    OperationKind m_kind;
    CK_OBJECT_HANDLE m_key = 0;
    std::uint64_t m_keyNumber = 0;   // in its table; 0 before Init
    CK_OBJECT_HANDLE m_tokenKey = 0; // the module's handle; 0 for a session object
    crypto::SecretVector m_parameter;
    crypto::SecretVector m_label; // of OAEP
};

// Signs and verifies, also with recovery.
class SignatureOperation : public SessionOperation {
public:
    using SessionOperation::SessionOperation;

    CK_RV Collect(CK_BYTE* part, CK_ULONG length);
    CK_RV Sign(CK_BYTE* data, CK_ULONG length, CK_BYTE* signature, CK_ULONG* signatureLength);
    CK_RV SignFinal(CK_BYTE* signature, CK_ULONG* signatureLength);
    CK_RV Verify(CK_BYTE* data, CK_ULONG length, CK_BYTE* signature, CK_ULONG signatureLength);
    CK_RV VerifyFinal(CK_BYTE* signature, CK_ULONG signatureLength);
    CK_RV VerifyRecover(CK_BYTE* signature, CK_ULONG length, CK_BYTE* data, CK_ULONG* dataLength);

private:
    bool AcceptsLength(std::size_t length) const;
    CK_RV ComputeMac(const CK_BYTE* data, std::size_t length, CK_BYTE* mac) const;
    CK_RV VerifyInSoftware(const CK_BYTE* data, std::size_t length, const CK_BYTE* signature,
                           std::size_t signatureLength) const;

    crypto::SecretVector m_message;
    bool m_hasParts = false;
};

// Enciphers and deciphers.
class CipherOperation : public SessionOperation {
public:
    using SessionOperation::SessionOperation;

    CK_RV Init(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE key) override;
    CK_RV Update(CK_BYTE* data, CK_ULONG length, CK_BYTE* output, CK_ULONG* outputLength,
                 bool isLast);
    CK_RV Final(CK_BYTE* output, CK_ULONG* outputLength);

private:
    bool IsEncrypting() const { return Kind() == kEncrypt; }
    bool IsRsa() const { return m_rule != nullptr && m_rule->keyType == CKK_RSA; }
    CK_RV PartialBlock() const;
    CK_RV CheckRsaBlock(std::size_t length, bool isLast) const;
    CK_RV RunRsa(CK_BYTE* data, CK_ULONG length, CK_BYTE* output, CK_ULONG* outputLength,
                 bool isLast);
    CK_RV RunBlocks(CK_BYTE* data, CK_ULONG length, CK_BYTE* output, CK_ULONG* outputLength,
                    bool isLast);
    CK_RV RunOnModule(CK_BYTE* data, CK_ULONG length, CK_BYTE* output, CK_ULONG* outputLength,
                      bool isLast);

    BlockCipher m_cipher;
    bool m_hasParts = false;
    bool m_isRsaDone = false;
};

class DigestOperation : public SessionOperation {
public:
    using SessionOperation::SessionOperation;
    ~DigestOperation() override { SYS_CLEAN(&m_hash, sizeof m_hash); }

    CK_RV Init(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE key) override;
    CK_RV Digest(CK_BYTE* data, CK_ULONG length, CK_BYTE* digest, CK_ULONG* digestLength);
    CK_RV Update(CK_BYTE* part, CK_ULONG length);
    CK_RV Final(CK_BYTE* digest, CK_ULONG* digestLength);

private:
    SYS_HashContext m_hash{};
    crypto::SecretVector m_message; // for the module, which takes it whole
    bool m_hasParts = false;
};
