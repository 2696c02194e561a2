/*
 * Carries one encryption or decryption from Init through its parts to the end. Update hands the
 * data to one of three runners: RSA, block ciphers in software, or the token's module. Final then
 * refuses a block that was left incomplete and asks the module for what it still holds. The
 * runners share the flags of the operation, above all m_goesOn, which stays set when a call only
 * asked for a length or a further call has to follow.
 */
#include "p11mux/base/token_function.h"
#include "p11mux/crypto/crypto_operation.h"
#include "p11mux/crypto/key_attributes.h"

#include <openssl/rsa.h>

CK_RV CipherOperation::Init(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE key) {
    CK_RV rv = CheckInit(mechanism, key);
    if (rv == CKR_OK && BlockCipher::BlockSize(mechanism.mechanism) != 0)
        rv = m_cipher.Init(m_mechanism, IsEncrypting());
    return rv == CKR_OK ? Launch() : rv;
}

CK_RV CipherOperation::Update(CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                              CK_ULONG* outputLength, bool isLast) {
    // A call that is the first and last at once can't end an operation that has already had parts;
    // Final does that.
    if (isLast && m_hasParts)
        return LOGGED(CKR_OPERATION_NOT_INITIALIZED);
    if (outputLength == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    if (length == 0) {
        m_goesOn = !IsEncrypting(); // programs read to the end of a file, then call Final
        return LOGGED(CKR_ARGUMENTS_BAD);
    }
    // A nonzero length is known before the data are looked at. An answer ends the call ahead of
    // the check of the data pointer.
    if (m_outputLength != 0) {
        if (const auto answer = AnswerLength(m_outputLength, output, outputLength))
            return *answer;
    }
    if (data == nullptr)
        return LOGGED(CKR_DATA_INVALID);
    // RSA is asked for first because RunRsa itself chooses between software and module.
    const auto run = IsRsa()          ? &CipherOperation::RunRsa
                     : m_isInSoftware ? &CipherOperation::RunBlocks
                                      : &CipherOperation::RunOnModule;
    const CK_RV rv = (this->*run)(data, length, output, outputLength, isLast);
    // A call without an output buffer only asks for the length, so it doesn't count as a part.
    m_hasParts |= rv == CKR_OK && output != nullptr;
    return rv;
}

CK_RV CipherOperation::Final(CK_BYTE* output, CK_ULONG* outputLength) {
    if (outputLength == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // No padding is added here. After 20 bytes of AES data, 16 have been written and 4 still wait,
    // which ends in an error.
    if (m_cipher.PendingLength() != 0)
        return PartialBlock();
    if (!m_isInSoftware && !IsRsa()) {
        const CK_RV rv = RunOnModule(nullptr, 0, output, outputLength, true);
        if (rv != CKR_OK)
            return rv;
    } else {
        *outputLength = 0;
    }
    // With no output buffer the caller has only learned the length and must be able to call again.
    m_goesOn = output == nullptr;
    m_isExhausted = *outputLength == 0;
    return LOGGED(CKR_OK);
}

CK_RV CipherOperation::PartialBlock() const {
    return LOGGED(IsEncrypting() ? CKR_DATA_LEN_RANGE : CKR_ENCRYPTED_DATA_LEN_RANGE);
}

// ---- RSA ----

CK_RV CipherOperation::CheckRsaBlock(std::size_t length, bool isLast) const {
    std::size_t padding = 0;
    // PKCS #1 needs at least 11 bytes, so a modulus of 256 bytes takes up to 245 bytes of data.
    if (IsEncrypting() && m_mechanism.mechanism == CKM_RSA_PKCS)
        padding = RSA_PKCS1_PADDING_SIZE;
    if (IsEncrypting() && m_mechanism.mechanism == CKM_RSA_PKCS_OAEP) {
        if (!isLast)
            return LOGGED(CKR_DATA_LEN_RANGE);
        const std::size_t digestLength = NamedDigestLength();
        if (digestLength == 0)
            return LOGGED(CKR_MECHANISM_PARAM_INVALID);
        // With SHA-256 this is 2 * 32 + 2 = 66, which leaves 190 of 256 bytes.
        padding = 2 * digestLength + 2;
    }
    // The lengths are compared before they are subtracted, as the unsigned difference would wrap.
    // Ciphertext must fill the modulus exactly.
    const bool isAccepted =
        IsEncrypting() ? length <= m_size && m_size - length >= padding : length == m_size;
    return isAccepted ? CKR_OK : LOGGED(CKR_DATA_LEN_RANGE);
}

// There is one block only, so the module gets it as the last part whatever the application calls
// it. Nothing is left for Final then.
CK_RV CipherOperation::RunRsa(CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                              CK_ULONG* outputLength, bool isLast) {
    if (m_isRsaDone)
        return LOGGED(CKR_DATA_LEN_RANGE);
    CK_RV rv = CheckRsaBlock(length, isLast);
    if (rv != CKR_OK)
        return rv;
    if (m_isInSoftware) {
        CCryptEngine::RsaPublicKey key;
        rv = ReadRsaKey(&key);
        if (rv == CKR_OK && key.modulus.size() != m_size) // which the output was checked for
            rv = LOGGED(CKR_FUNCTION_FAILED);
        if (rv == CKR_OK)
            rv = CCryptEngine::Encrypt_RSA(m_mechanism, key, data, length, output);
        *outputLength = m_size;
    } else {
        rv = RunOnModule(data, length, output, outputLength, true);
    }
    // Asking for the length leaves the block unused, so the same data can be sent again.
    m_isRsaDone = rv == CKR_OK && output != nullptr;
    m_goesOn = rv == CKR_OK && (output == nullptr || !isLast);
    return rv;
}

// ---- Everything else ----

CK_RV CipherOperation::RunBlocks(CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                                 CK_ULONG* outputLength, bool isLast) {
    const std::size_t whole = m_cipher.OutputLength(length);
    if (isLast && whole != m_cipher.PendingLength() + length)
        return PartialBlock();
    // This comes before the cipher runs, so asking for a length changes neither the waiting bytes
    // nor the chaining value.
    if (const auto answer = AnswerLength(whole, output, outputLength))
        return *answer;
    crypto::SecretVector key;
    CK_RV rv = ReadAttribute(*m_keyTable, CKA_VALUE, &key);
    if (rv == CKR_OK)
        rv = m_cipher.Update(key, data, length, output);
    *outputLength = whole;
    m_goesOn = rv == CKR_OK && !isLast;
    return rv;
}

CK_RV CipherOperation::RunOnModule(CK_BYTE* data, CK_ULONG length, CK_BYTE* output,
                                   CK_ULONG* outputLength, bool isLast) {
    CK_RV rv = ClaimModule();
    if (rv != CKR_OK)
        return rv;
    // Both functions are called through the type of TOK_Encrypt, so their parameters must stay
    // alike.
    const char* function = IsEncrypting() ? "TOK_Encrypt" : "TOK_Decrypt";
    rv = TokenFunction<decltype(TOK_Encrypt)>(m_slot.module, function)(
        m_slot.slot, data, length, output, outputLength, isLast ? CK_TRUE : CK_FALSE);
    m_moduleHasInput |= rv == CKR_OK && output != nullptr;
    m_goesOn = rv == CKR_OK && (output == nullptr || !isLast);
    return LOGGED(rv);
}
