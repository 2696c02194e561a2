/*
 * Computes digests either in a software hash context, fed part by part, or on the token module,
 * for which Update gathers the parts in m_message and Final sends them whole. Init chooses by the
 * mechanism alone, and Digest is an Update and a Final in one call.
 */
#include "p11mux/base/token_function.h"
#include "p11mux/crypto/crypto_operation.h"

#include <algorithm>

namespace {

constexpr CK_MECHANISM_TYPE kSoftwareDigests[] = {CKM_MD5,    CKM_SHA_1,  CKM_SHA224,
                                                  CKM_SHA256, CKM_SHA384, CKM_SHA512};

} // namespace

CK_RV DigestOperation::Init(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE) {
    const auto* end = std::end(kSoftwareDigests);
    // A listed digest never goes to the module, so its mechanism isn't copied.
    m_isInSoftware = std::find(std::begin(kSoftwareDigests), end, mechanism.mechanism) != end;
    if (!m_isInSoftware) {
        const CK_RV rv = CopyMechanism(mechanism);
        return rv == CKR_OK ? PrepareModule() : rv;
    }
    const int algorithm = hashAlgorithm(mechanism.mechanism);
    if (SYS_Hash_Init(algorithm, &m_hash) != 0)
        return LOGGED(CKR_FUNCTION_FAILED);
    m_outputLength = static_cast<std::size_t>(SYS_Hash_Algo_Length(algorithm));
    return CKR_OK;
}

CK_RV DigestOperation::Digest(CK_BYTE* data, CK_ULONG length, CK_BYTE* digest,
                              CK_ULONG* digestLength) {
    if (m_hasParts)
        return LOGGED(CKR_OPERATION_NOT_INITIALIZED);
    if (digestLength == nullptr || (data == nullptr && length != 0))
        return LOGGED(CKR_ARGUMENTS_BAD);
    // This has to come before Update: the hash context can't give data back, and a repeated call
    // would hash it twice.
    if (m_isInSoftware) {
        if (const auto answer = AnswerLength(m_outputLength, digest, digestLength))
            return *answer;
    }
    CK_RV rv = Update(data, length);
    if (rv == CKR_OK)
        rv = Final(digest, digestLength);
    // A call that has to be repeated brings the data again.
    m_message.clear();
    // Otherwise the repeated call would be refused as one that follows DigestUpdate.
    m_hasParts = false;
    return rv;
}

CK_RV DigestOperation::Update(CK_BYTE* part, CK_ULONG length) {
    if (part == nullptr && length != 0)
        return LOGGED(CKR_ARGUMENTS_BAD);
    if (!m_isInSoftware)
        m_message.insert(m_message.end(), part, part + length);
    else if (length != 0 && SYS_Hash_Update(&m_hash, part, length) != 0)
        return LOGGED(CKR_FUNCTION_FAILED);
    m_hasParts = true;
    m_goesOn = true;
    return LOGGED(CKR_OK);
}

CK_RV DigestOperation::Final(CK_BYTE* digest, CK_ULONG* digestLength) {
    // Digest comes here straight from Update, which has set this to true.
    m_goesOn = false;
    if (digestLength == nullptr)
        return LOGGED(CKR_ARGUMENTS_BAD);
    if (m_isInSoftware) {
        if (const auto answer = AnswerLength(m_outputLength, digest, digestLength))
            return *answer;
        *digestLength = m_outputLength;
        return LOGGED(SYS_Hash_Final(digest, &m_hash) == 0 ? CKR_OK : CKR_FUNCTION_FAILED);
    }
    // The module is needed only now that the message is complete, so losing it to another
    // operation earlier costs no input.
    CK_RV rv = ClaimModule();
    if (rv != CKR_OK)
        return rv;
    rv = TOKEN_FUNCTION(m_slot.module, TOK_Digest)(m_slot.slot, m_message.data(), m_message.size(),
                                                   digest, digestLength);
    // A question for the length keeps the operation for the real call; Continue itself sees to
    // CKR_BUFFER_TOO_SMALL.
    m_goesOn = rv == CKR_OK && digest == nullptr;
    return LOGGED(rv);
}
