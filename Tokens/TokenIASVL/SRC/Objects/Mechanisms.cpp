/*
 * Holds the table that ties each operation of the card to its key type, its PKCS#11 mechanism and
 * the usage flags of both halves of a pair. Small constexpr helpers build the rows that follow a
 * pattern. FindMechanism looks up a row by operation, and the two flag functions gather a column
 * over all rows of a key type. A check at compile time keeps the table in step with the card's own
 * list of operations.
 */
#include "TokenIASVL/SRC/Objects/Mechanisms.h"

#include "IAS/SRC/Card/OperationTable.h"

namespace TokenIAS {

namespace {

// Shared by all EC rows; RSA rows have 0 in that column.
constexpr CK_FLAGS kCurve = CKF_EC_F_P | CKF_EC_NAMEDCURVE | CKF_EC_UNCOMPRESS;

constexpr MechanismRow Pair(IAS::CryptoOperation operation, IAS::AsymKeyType type,
                            CK_MECHANISM_TYPE mechanism, CK_FLAGS curve) {
    // Generating concerns the pair as a whole, so both halves carry the same flag.
    return {operation, type, mechanism, CKF_GENERATE_KEY_PAIR, CKF_GENERATE_KEY_PAIR, curve};
}
constexpr MechanismRow RsaSignature(IAS::CryptoOperation operation, CK_MECHANISM_TYPE mechanism) {
    return {operation, IAS::RsaKeyType, mechanism, CKF_SIGN, CKF_VERIFY, 0};
}
// The mechanism is the same for every hash, so it can't tell these rows apart; only the operation
// does.
constexpr MechanismRow Oaep(IAS::CryptoOperation operation) {
    return {operation, IAS::RsaKeyType, CKM_RSA_PKCS_OAEP, CKF_DECRYPT, CKF_ENCRYPT, 0};
}
constexpr MechanismRow EcSignature(IAS::CryptoOperation operation, CK_MECHANISM_TYPE mechanism) {
    return {operation, IAS::EcKeyType, mechanism, CKF_SIGN, CKF_VERIFY, kCurve};
}

// `flags` picks the column. For EC keys and privateKeyFlags the result is CKF_GENERATE_KEY_PAIR,
// CKF_SIGN and CKF_DERIVE together. A type without rows gives 0.
CK_FLAGS FlagsOf(IAS::AsymKeyType type, CK_FLAGS MechanismRow::*flags) {
    CK_FLAGS all = 0;
    for (const MechanismRow& row : CryptOperMap)
        if (row.keyType == type)
            all |= row.*flags;
    return all;
}

} // namespace

// The size must follow the rows, here and in the header. A row too many doesn't compile, but one
// too few would leave a zeroed row at the end. The order matters as well: a search for
// CKM_RSA_PKCS meets decryption before signing.
constexpr std::array<MechanismRow, 28> CryptOperMap = {{
    Pair(IAS::RsaGenerate, IAS::RsaKeyType, CKM_RSA_PKCS_KEY_PAIR_GEN, 0),
    {IAS::RsaPkcsDecrypt, IAS::RsaKeyType, CKM_RSA_PKCS, CKF_DECRYPT | CKF_UNWRAP,
     CKF_ENCRYPT | CKF_WRAP, 0},
    {IAS::RsaPkcsSign, IAS::RsaKeyType, CKM_RSA_PKCS, CKF_SIGN | CKF_SIGN_RECOVER,
     CKF_VERIFY | CKF_VERIFY_RECOVER, 0},
    RsaSignature(IAS::RsaPkcsMd5, CKM_MD5_RSA_PKCS),
    RsaSignature(IAS::RsaPkcsSha1, CKM_SHA1_RSA_PKCS),
    RsaSignature(IAS::RsaPkcsSha224, CKM_SHA224_RSA_PKCS),
    RsaSignature(IAS::RsaPkcsSha256, CKM_SHA256_RSA_PKCS),
    RsaSignature(IAS::RsaPkcsSha384, CKM_SHA384_RSA_PKCS),
    RsaSignature(IAS::RsaPkcsSha512, CKM_SHA512_RSA_PKCS),
    RsaSignature(IAS::RsaPss, CKM_RSA_PKCS_PSS),
    RsaSignature(IAS::RsaPssSha1, CKM_SHA1_RSA_PKCS_PSS),
    RsaSignature(IAS::RsaPssSha224, CKM_SHA224_RSA_PKCS_PSS),
    RsaSignature(IAS::RsaPssSha256, CKM_SHA256_RSA_PKCS_PSS),
    RsaSignature(IAS::RsaPssSha384, CKM_SHA384_RSA_PKCS_PSS),
    RsaSignature(IAS::RsaPssSha512, CKM_SHA512_RSA_PKCS_PSS),
    Oaep(IAS::RsaOaepSha1),
    Oaep(IAS::RsaOaepSha224),
    Oaep(IAS::RsaOaepSha256),
    Oaep(IAS::RsaOaepSha384),
    Oaep(IAS::RsaOaepSha512),
    Pair(IAS::EcGenerate, IAS::EcKeyType, CKM_EC_KEY_PAIR_GEN, kCurve),
    EcSignature(IAS::Ecdsa, CKM_ECDSA),
    EcSignature(IAS::EcdsaSha1, CKM_ECDSA_SHA1),
    EcSignature(IAS::EcdsaSha224, CKM_ECDSA_SHA224),
    EcSignature(IAS::EcdsaSha256, CKM_ECDSA_SHA256),
    EcSignature(IAS::EcdsaSha384, CKM_ECDSA_SHA384),
    EcSignature(IAS::EcdsaSha512, CKM_ECDSA_SHA512),
    {IAS::EcdhDerive, IAS::EcKeyType, CKM_ECDH1_DERIVE, CKF_DERIVE, CKF_DERIVE, kCurve},
}};

// Constexpr so that IsComplete can use it while compiling; FindMechanism offers it to other files.
static constexpr const MechanismRow* Find(IAS::CryptoOperation operation) {
    for (const MechanismRow& row : CryptOperMap)
        if (row.operation == operation)
            return &row;
    return nullptr;
}

static constexpr bool IsComplete() {
    // Operations of no family are exempt. For any other, a missing row stops the build rather than
    // turning up as a null pointer at run time.
    for (const IAS::OperationRow& each : IAS::kOperations)
        if (each.family != IAS::Family::None && Find(each.operation) == nullptr)
            return false;
    return true;
}
static_assert(IsComplete(), "an operation has no mechanism");

const MechanismRow* FindMechanism(IAS::CryptoOperation operation) {
    return Find(operation);
}

CK_FLAGS PrivateKeyFlagsOf(IAS::AsymKeyType type) {
    return FlagsOf(type, &MechanismRow::privateKeyFlags);
}

CK_FLAGS PublicKeyFlagsOf(IAS::AsymKeyType type) {
    return FlagsOf(type, &MechanismRow::publicKeyFlags);
}

} // namespace TokenIAS
