/*
 * Holds what signatures, ciphers and digests share: copying the mechanism, checking the key
 * against it, finding the output length and choosing between software and the token module. For an
 * operation with a key, CheckInit does the checks and leaves in m_isInSoftware whether software is
 * possible, and Launch then decides. Later calls begin with Resume, which selects the key again,
 * since the table's current object may have changed in between. m_slot.moduleOperation records
 * which operation the module is prepared for, so a method has to claim the module before it relies
 * on that state.
 */
#include "p11mux/crypto/crypto_operation.h"

#include "p11mux/base/settings.h"
#include "p11mux/base/token_function.h"
#include "p11mux/crypto/key_attributes.h"

#include <cstring>

namespace {

struct KindRule {
    OperationKind kind;
    CK_ATTRIBUTE_TYPE usage;
    CK_OBJECT_CLASS keyClass; // of a key that is one of a pair
    // PrepareModule looks the function up by this name and calls it with the type of TOK_SignInit,
    // so a new row needs a function of that signature.
    const char* init;         // the module's function
};

constexpr KindRule kKindRules[] = {
    {kSign, CKA_SIGN, CKO_PRIVATE_KEY, "TOK_SignInit"},
    {kSignRecover, CKA_SIGN_RECOVER, CKO_PRIVATE_KEY, "TOK_SignRecoverInit"},
    {kVerify, CKA_VERIFY, CKO_PUBLIC_KEY, "TOK_VerifyInit"},
    {kVerifyRecover, CKA_VERIFY_RECOVER, CKO_PUBLIC_KEY, "TOK_VerifyRecoverInit"},
    {kEncrypt, CKA_ENCRYPT, CKO_PUBLIC_KEY, "TOK_EncryptInit"},
    {kDecrypt, CKA_DECRYPT, CKO_PRIVATE_KEY, "TOK_DecryptInit"},
};

const KindRule& RuleOf(OperationKind kind) {
    const KindRule* rule = kKindRules;
    // The search has no end check, so the kind must have a row. kDigest has none, which is why
    // Resume and PrepareModule branch on it first.
    while (rule->kind != kind)
        ++rule;
    return *rule;
}

// Only pairs depend on the kind: kVerify with CKK_RSA gives CKO_PUBLIC_KEY, while CKK_DES3 gives
// CKO_SECRET_KEY for signing and deciphering alike.
CK_OBJECT_CLASS KeyClass(OperationKind kind, CK_KEY_TYPE type) {
    const bool isPair = type == CKK_RSA || type == CKK_DSA || type == CKK_EC;
    return isPair ? RuleOf(kind).keyClass : CKO_SECRET_KEY;
}

} // namespace

CK_RV CheckMechanism(const CK_MECHANISM* mechanism) {
    if (mechanism == nullptr)
        return LOGGED(CKR_MECHANISM_INVALID);
    // CopyMechanism relies on this, as it copies ulParameterLen bytes from the pointer without
    // another look.
    if (mechanism->pParameter == nullptr && mechanism->ulParameterLen != 0)
        return LOGGED(CKR_MECHANISM_PARAM_INVALID);
    return CKR_OK;
}

CK_RV CheckStart(const SessionOperation* running, const CK_MECHANISM* mechanism) {
    // An exhausted operation doesn't stand in the way, because the program may never come back to
    // finish it.
    if (running != nullptr && !running->IsExhausted())
        return LOGGED(CKR_OPERATION_ACTIVE);
    return CheckMechanism(mechanism);
}

SessionOperation::~SessionOperation() {
    // Another operation may hold the module by now, and its claim must stay. Without the reset, a
    // later operation at the same address would pass for the prepared one in ClaimModule.
    if (m_slot.moduleOperation == this)
        m_slot.moduleOperation = nullptr;
}

// ---- The beginning ----

CK_RV SessionOperation::Init(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE key) {
    const CK_RV rv = CheckInit(mechanism, key);
    return rv == CKR_OK ? Launch() : rv;
}

CK_RV SessionOperation::CopyMechanism(const CK_MECHANISM& mechanism) {
    m_mechanism = mechanism;
    if (mechanism.ulParameterLen == 0)
        return CKR_OK;
    m_parameter.resize(mechanism.ulParameterLen);
    std::memcpy(m_parameter.data(), mechanism.pParameter, m_parameter.size());
    // The caller may free its parameter once Init returns, but PrepareModule can hand m_mechanism
    // to the module again much later.
    m_mechanism.pParameter = m_parameter.data();

    // Only the OAEP parameter is followed one level deeper, to its label. The size has to match
    // before the cast, or the fields would be read past the end of the buffer.
    if (mechanism.mechanism != CKM_RSA_PKCS_OAEP ||
        m_parameter.size() != sizeof(CK_RSA_PKCS_OAEP_PARAMS))
        return CKR_OK;
    auto* oaep = reinterpret_cast<CK_RSA_PKCS_OAEP_PARAMS*>(m_parameter.data());
    if (oaep->ulSourceDataLen == 0)
        return CKR_OK;
    if (oaep->pSourceData == nullptr)
        return LOGGED(CKR_MECHANISM_PARAM_INVALID);
    m_label.resize(oaep->ulSourceDataLen);
    std::memcpy(m_label.data(), oaep->pSourceData, m_label.size());
    oaep->pSourceData = m_label.data();
    return CKR_OK;
}

CK_RV SessionOperation::CheckInit(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE key) {
    m_key = key;
    CK_RV rv = CopyMechanism(mechanism);
    if (rv == CKR_OK)
        rv = SelectKey();
    if (rv != CKR_OK)
        return rv;
    const MechanismRule* rule = FindMechanismRule(mechanism.mechanism);
    // A refused kind fails here without asking the module.
    if (rule != nullptr && (rule->refused & m_kind) != 0)
        return LOGGED(CKR_MECHANISM_INVALID);
    // Without a rule for this kind only the module can do the work: m_rule stays null, m_size
    // stays 0 and m_isInSoftware stays false.
    if (rule == nullptr || (rule->kinds & m_kind) == 0)
        return CheckModuleKey();

    // Set only now, so a rule that is present also covers this kind. CheckKey and FindSize both
    // read it.
    m_rule = rule;
    rv = CheckKey();
    if (rv == CKR_OK)
        rv = FindSize();
    if (rv != CKR_OK)
        return rv;
    // Software never gets a private key, so an RSA signature is left to the module while an RSA
    // verification may run here. A token key must also be allowed out, as software needs its
    // value; a session key skips that test.
    m_isInSoftware = rule->isInSoftware && m_kind != kVerifyRecover &&
                     KeyClass(m_kind, rule->keyType) != CKO_PRIVATE_KEY &&
                     (m_tokenKey == 0 || MayLeaveToken(*m_keyTable));
    return m_isInSoftware ? CKR_OK : CheckModuleKey();
}

CK_RV SessionOperation::Launch() {
    // Until here m_isInSoftware only meant that software is possible. A session key leaves no
    // other choice, and the setting can prefer software for a token key; the module isn't touched
    // in either case.
    if (m_isInSoftware &&
        (m_tokenKey == 0 || g_settings.cryptoPriority == CryptoPriority::Software))
        return CKR_OK;
    const CK_RV rv = PrepareModule();
    // The module was asked first and may decline the mechanism. Any other error is returned and
    // makes Init fail, rather than being hidden by a second try in software.
    if (m_isInSoftware && IsLeftToSoftware(rv))
        return CKR_OK;
    m_isInSoftware = false;
    return rv;
}

// ---- The key ----

CK_RV SessionOperation::SelectKey() {
    const CK_RV rv = m_slot.SelectKey(m_key, &m_keyTable);
    if (rv != CKR_OK)
        return rv;
    // Since Init the key may have been destroyed and its handle given to another one.
    const std::uint64_t number = m_keyTable->GetCurrentObjectNumber();
    // Zero marks the first call, from Init, which records the number. If that was 7 and the handle
    // now leads to 9, the call fails.
    if (m_keyNumber != 0 && m_keyNumber != number)
        return LOGGED(CKR_KEY_HANDLE_INVALID);
    m_keyNumber = number;
    return m_keyTable->GetCurrentObjectHandle(&m_tokenKey);
}

CK_RV SessionOperation::CheckKey() const {
    std::optional<CK_OBJECT_CLASS> objectClass;
    std::optional<CK_KEY_TYPE> type;
    std::optional<CK_BBOOL> isAllowed;
    CK_RV rv = ReadAttribute(*m_keyTable, CKA_CLASS, &objectClass);
    if (rv == CKR_OK)
        rv = ReadAttribute(*m_keyTable, CKA_KEY_TYPE, &type);
    if (rv == CKR_OK)
        rv = ReadAttribute(*m_keyTable, RuleOf(m_kind).usage, &isAllowed);
    if (rv != CKR_OK)
        return LOGGED(rv);

    const CK_KEY_TYPE expected = m_rule->keyType;
    const bool isExpected =
        !type || *type == expected || (expected == CKK_DES3 && *type == CKK_DES2);
    // An absent type or usage attribute is accepted, but an absent class is not, because an empty
    // optional equals no class. A double-length DES key passes where a triple-length one is
    // expected.
    if (objectClass != KeyClass(m_kind, expected) || !isExpected ||
        isAllowed.value_or(CK_TRUE) == CK_FALSE)
        return LOGGED(CKR_KEY_TYPE_INCONSISTENT);
    return CKR_OK;
}

CK_RV SessionOperation::CheckModuleKey() const {
    // A session key always fails below; the module is asked only to choose the error. An unknown
    // mechanism is reported as such, and every other answer becomes
    // CKR_KEY_FUNCTION_NOT_PERMITTED.
    if (m_tokenKey != 0)
        return CKR_OK;
    CK_MECHANISM_INFO info{};
    const CK_RV rv = TOKEN_FUNCTION(m_slot.module, TOK_GetMechanismInfo)(
        m_slot.slot, m_mechanism.mechanism, &info);
    return LOGGED(rv == CKR_MECHANISM_INVALID ? rv : CKR_KEY_FUNCTION_NOT_PERMITTED);
}

CK_RV SessionOperation::ReadRsaKey(CCryptEngine::RsaPublicKey* key) const {
    const CK_RV rv = ReadModulus(*m_keyTable, &key->modulus);
    return rv == CKR_OK ? ReadAttribute(*m_keyTable, CKA_PUBLIC_EXPONENT, &key->exponent) : rv;
}

// ---- Lengths ----

CK_RV SessionOperation::FindSize() {
    crypto::SecretVector value;
    CK_RV rv = CKR_OK;
    switch (m_rule->size) {
    case SizeRule::Open:
        return CKR_OK;
    case SizeRule::Dsa:
        m_size = 40;
        break;
    case SizeRule::Mac:
        m_size = CCryptEngine::kMacLength;
        break;
    case SizeRule::Parameter:
        // A parameter of another length leaves m_size at 0, and so does a value of 0; both are
        // refused.
        if (m_parameter.size() == sizeof m_size)
            std::memcpy(&m_size, m_parameter.data(), sizeof m_size);
        if (m_size == 0)
            return LOGGED(CKR_MECHANISM_PARAM_INVALID);
        break;
    case SizeRule::Modulus:
        // ReadModulus drops leading zeros, so a 2048-bit modulus stored in 257 bytes still gives
        // 256.
        rv = ReadModulus(*m_keyTable, &value);
        m_size = value.size();
        break;
    case SizeRule::Curve:
        rv = ReadAttribute(*m_keyTable, CKA_EC_PARAMS, &value);
        // Absent curve parameters fail below for every kind, a curve of unknown length for all but
        // kSign.
        m_size = value.empty() ? 0 : CCryptEngine::EcSignatureLength(value);
        // The module may know the curve all the same: no signature is longer than this one.
        if (m_size == 0 && !value.empty() && m_kind == kSign)
            m_size = 132;
        break;
    }
    // Passed on as it is, so that a vanished key isn't reported as a general failure.
    if (rv == CKR_KEY_HANDLE_INVALID)
        return rv;
    if (rv != CKR_OK || m_size == 0)
        return LOGGED(CKR_FUNCTION_FAILED);

    // What comes out of these is shorter by an unknown padding.
    const bool isPadded =
        m_mechanism.mechanism == CKM_RSA_PKCS || m_mechanism.mechanism == CKM_RSA_PKCS_OAEP;
    // With a 256-byte modulus, CKM_RSA_PKCS gives m_outputLength 256 for signing, but leaves it 0,
    // meaning unknown, for deciphering.
    if (!isPadded || (m_kind & (kDecrypt | kVerifyRecover)) == 0)
        m_outputLength = m_size;
    return CKR_OK;
}

std::size_t SessionOperation::NamedDigestLength() const {
    const std::size_t expected = m_mechanism.mechanism == CKM_RSA_PKCS_OAEP
                                     ? sizeof(CK_RSA_PKCS_OAEP_PARAMS)
                                     : sizeof(CK_RSA_PKCS_PSS_PARAMS);
    if (m_parameter.size() != expected)
        return 0;
    CK_MECHANISM_TYPE digest = 0; // the first member of both
    std::memcpy(&digest, m_parameter.data(), sizeof digest);
    const int length = SYS_Hash_Algo_Length(hashAlgorithm(digest));
    // A negative length would turn into a huge one in the cast. CKM_SHA256 gives 32.
    return length > 0 ? static_cast<std::size_t>(length) : 0;
}

std::optional<CK_RV> SessionOperation::AnswerLength(std::size_t needed, const CK_BYTE* output,
                                                    CK_ULONG* outputLength) {
    // With 32 bytes needed and room for 20, the caller gets 32 in *outputLength and
    // CKR_BUFFER_TOO_SMALL. When the output fits, *outputLength is left for the caller of this
    // method to set.
    if (output != nullptr && *outputLength >= needed)
        return std::nullopt;
    *outputLength = needed;
    m_goesOn = true;
    return LOGGED(output == nullptr ? CKR_OK : CKR_BUFFER_TOO_SMALL);
}

// ---- Further calls ----

CK_RV SessionOperation::Resume() {
    // Each call starts from false, so a method must set m_goesOn itself to keep the operation
    // alive.
    m_goesOn = false;
    m_isExhausted = false;
    return m_kind == kDigest ? CKR_OK : SelectKey();
}

CK_RV SessionOperation::PrepareModule() {
    m_slot.moduleOperation = nullptr; // a refused preparation may end the one before as well
    const CK_RV rv =
        m_kind == kDigest
            ? TOKEN_FUNCTION(m_slot.module, TOK_DigestInit)(m_slot.slot, &m_mechanism)
            : TokenFunction<decltype(TOK_SignInit)>(m_slot.module, RuleOf(m_kind).init)(
                  m_slot.slot, &m_mechanism, m_tokenKey, nullptr, 0);
    // Recorded only on success, so that after a failure ClaimModule prepares again instead of
    // trusting a state that isn't there.
    if (rv == CKR_OK)
        m_slot.moduleOperation = this;
    return LOGGED(rv);
}

CK_RV SessionOperation::ClaimModule() {
    if (m_slot.moduleOperation == this)
        return CKR_OK;
    // A parameter that only the module understands may point to memory that the caller has freed.
    if (m_moduleHasInput || (m_rule == nullptr && !m_parameter.empty()))
        return LOGGED(CKR_FUNCTION_FAILED);
    return PrepareModule();
}

CK_RV SessionOperation::ReclaimModule() {
    const CK_RV rv = m_isInSoftware ? CKR_OK : ClaimModule();
    // This call is no step of the operation itself, so success must keep it running; a failure
    // ends it.
    m_goesOn = rv == CKR_OK;
    return rv;
}
