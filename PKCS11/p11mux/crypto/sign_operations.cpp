/*
 * Carries out signing and verifying, with or without recovery of the data, either on the module or
 * in software. Messages given in parts are gathered in m_message, and SignFinal and VerifyFinal
 * hand the whole of it to Sign and Verify. These check pointers and lengths against m_rule and
 * m_size before m_isInSoftware picks the way. On the module's way ClaimModule must succeed before
 * the token function is called. m_goesOn records whether the operation is still open after a call,
 * as it is after a mere question for the output length.
 */
#include "p11mux/base/token_function.h"
#include "p11mux/crypto/crypto_operation.h"
#include "p11mux/crypto/key_attributes.h"

#include <openssl/crypto.h>
#include <openssl/rsa.h>

#include <algorithm>

// ---- The message ----

CK_RV SignatureOperation::Collect(CK_BYTE* part, CK_ULONG length) {
    if (part == nullptr && length != 0)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // Rules other than Any and Blocks describe an input that comes in one piece. A verification
    // under such a rule takes one call of Collect and refuses the second; signing goes on
    // collecting.
    const bool isOnePart =
        m_rule != nullptr && m_rule->input != InputRule::Any && m_rule->input != InputRule::Blocks;
    if (Kind() == kVerify && isOnePart && m_hasParts)
        return LOGGED(CKR_FUNCTION_FAILED);
    m_message.insert(m_message.end(), part, part + length);
    m_hasParts = true;
    m_goesOn = true;
    return LOGGED(CKR_OK);
}

// Without a rule every length passes. Verification is more lenient than signing for AnyDigest and
// Blocks, where it accepts every length.
bool SignatureOperation::AcceptsLength(std::size_t length) const {
    const auto isDigest = [&] {
        constexpr std::size_t lengths[] = {20, 28, 32, 48, 64};
        return std::find(std::begin(lengths), std::end(lengths), length) != std::end(lengths);
    };
    switch (m_rule != nullptr ? m_rule->input : InputRule::Any) {
    case InputRule::Any:
        return true;
    case InputRule::Padded:
        // The first comparison keeps the unsigned subtraction from wrapping. PKCS #1 v1.5 padding
        // takes at least 11 bytes, so an m_size of 256 leaves room for 245.
        return length <= m_size && m_size - length >= RSA_PKCS1_PADDING_SIZE;
    case InputRule::HalfModulus:
        return length <= m_size / 2;
    case InputRule::Modulus:
        return length <= m_size;
    case InputRule::AnyDigest:
        return Kind() == kVerify || isDigest();
    case InputRule::NamedDigest: {
        // 0 means that the mechanism names no digest; one of the usual digest lengths will do
        // then.
        const std::size_t named = NamedDigestLength();
        return named != 0 ? length == named : isDigest();
    }
    case InputRule::Sha1:
        return length == 20;
    case InputRule::Blocks:
        return Kind() == kVerify || length % 8 == 0;
    }
    return false;
}

// ---- Signing ----

CK_RV SignatureOperation::ComputeMac(const CK_BYTE* data, std::size_t length, CK_BYTE* mac) const {
    // The key is read anew for each MAC and held no longer than this call. m_keyTable must still
    // have it as its current object.
    crypto::SecretVector key;
    const CK_RV rv = ReadAttribute(*m_keyTable, CKA_VALUE, &key);
    return rv == CKR_OK ? CCryptEngine::ComputeMac(m_mechanism.mechanism, key, data, length, mac)
                        : rv;
}

CK_RV SignatureOperation::Sign(CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                               CK_ULONG* signatureLength) {
    if (signatureLength == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    if (data == nullptr && length != 0)
        return LOGGED(Kind() == kSign ? CKR_ARGUMENTS_BAD : CKR_DATA_INVALID);
    // An answer from AnswerLength ends the call before the input length is checked or the module
    // is claimed.
    if (m_outputLength != 0) {
        if (const auto answer = AnswerLength(m_outputLength, signature, signatureLength))
            return *answer;
    }
    if (!AcceptsLength(length))
        return LOGGED(CKR_DATA_LEN_RANGE);
    if (m_isInSoftware) {
        *signatureLength = CCryptEngine::kMacLength;
        return ComputeMac(data, length, signature);
    }

    CK_RV rv = ClaimModule();
    if (rv != CKR_OK)
        return rv;
    // Both functions take the same arguments, so the type of TOK_Sign serves for either name.
    const char* function = Kind() == kSign ? "TOK_Sign" : "TOK_SignRecover";
    rv = TokenFunction<decltype(TOK_Sign)>(m_slot.module, function)(m_slot.slot, data, length,
                                                                    signature, signatureLength);
    // A successful call without a buffer asked for the length alone, so the operation stays open
    // for the real one.
    m_goesOn = rv == CKR_OK && signature == nullptr;
    return LOGGED(rv);
}

CK_RV SignatureOperation::SignFinal(CK_BYTE* signature, CK_ULONG* signatureLength) {
    return Sign(m_message.data(), m_message.size(), signature, signatureLength);
}

// ---- Verifying ----

CK_RV SignatureOperation::Verify(CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
                                 CK_ULONG signatureLength) {
    if (signature == nullptr || (data == nullptr && length != 0))
        return LOGGED(CKR_ARGUMENTS_BAD);
    // An m_size of 0 means that the signature's length isn't known here, and it is left to the
    // later steps.
    if (m_size != 0 && signatureLength != m_size)
        return LOGGED(CKR_SIGNATURE_LEN_RANGE);
    if (!AcceptsLength(length))
        return LOGGED(CKR_DATA_LEN_RANGE);
    if (m_isInSoftware)
        return VerifyInSoftware(data, length, signature, signatureLength);
    const CK_RV rv = ClaimModule();
    if (rv != CKR_OK)
        return rv;
    return LOGGED(TOKEN_FUNCTION(m_slot.module, TOK_Verify)(m_slot.slot, data, length, signature,
                                                            signatureLength));
}

CK_RV SignatureOperation::VerifyFinal(CK_BYTE* signature, CK_ULONG signatureLength) {
    return Verify(m_message.data(), m_message.size(), signature, signatureLength);
}

CK_RV SignatureOperation::VerifyInSoftware(const CK_BYTE* data, std::size_t length,
                                           const CK_BYTE* signature,
                                           std::size_t signatureLength) const {
    // m_rule is used without a null test from here on, so an operation in software must have a
    // rule.
    if (m_rule->size == SizeRule::Mac) {
        CK_BYTE mac[CCryptEngine::kMacLength];
        const CK_RV rv = ComputeMac(data, length, mac);
        if (rv != CKR_OK)
            return rv;
        // CRYPTO_memcmp takes the same time wherever the bytes differ, so the duration tells
        // nothing about the right MAC.
        return LOGGED(CRYPTO_memcmp(mac, signature, sizeof mac) == 0 ? CKR_OK
                                                                     : CKR_SIGNATURE_INVALID);
    }

    // Has room for the longest digest, the 64 bytes of SHA-512. It is declared outside the if
    // because data may point to it until the end of the method.
    CK_BYTE digest[SHA512_DIGEST_LENGTH];
    // A mechanism without a hash gives 0, and the caller's data is then verified as it is.
    if (const int algorithm = hashAlgorithm(m_mechanism.mechanism)) {
        if (SYS_Hash(algorithm, data, length, digest) != 0)
            return LOGGED(CKR_FUNCTION_FAILED);
        data = digest;
        length = static_cast<std::size_t>(SYS_Hash_Algo_Length(algorithm));
    }

    if (m_rule->keyType == CKK_RSA) {
        CCryptEngine::RsaPublicKey key;
        const CK_RV rv = ReadRsaKey(&key);
        return rv == CKR_OK ? CCryptEngine::Verify_RSA(m_mechanism, key, data, length, signature,
                                                       signatureLength)
                            : rv;
    }
    CCryptEngine::EcPublicKey key;
    CK_RV rv = ReadAttribute(*m_keyTable, CKA_EC_PARAMS, &key.parameters);
    if (rv == CKR_OK)
        rv = ReadAttribute(*m_keyTable, CKA_EC_POINT, &key.point);
    return rv == CKR_OK ? CCryptEngine::Verify_EC(key, data, length, signature, signatureLength)
                        : rv;
}

CK_RV SignatureOperation::VerifyRecover(CK_BYTE* signature, CK_ULONG length, CK_BYTE* data,
                                        CK_ULONG* dataLength) {
    if (signature == nullptr || dataLength == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    // The same mismatch has two names: CKR_SIGNATURE_LEN_RANGE if the output length is known
    // beforehand, CKR_DATA_LEN_RANGE if not.
    if (m_size != 0 && length != m_size)
        return LOGGED(m_outputLength != 0 ? CKR_SIGNATURE_LEN_RANGE : CKR_DATA_LEN_RANGE);
    if (m_outputLength != 0) {
        if (const auto answer = AnswerLength(m_outputLength, data, dataLength))
            return *answer;
    }
    CK_RV rv = ClaimModule();
    if (rv != CKR_OK)
        return rv;
    rv = TOKEN_FUNCTION(m_slot.module, TOK_VerifyRecover)(m_slot.slot, signature, length, data,
                                                          dataLength);
    // As in Sign, a question for the length leaves the operation open.
    m_goesOn = rv == CKR_OK && data == nullptr;
    return LOGGED(rv);
}
