/*
 * Looks mechanisms up in two constant tables: one for those that work with a key, one for those
 * that make keys. Each lookup walks its table and returns a pointer to the row, or null when there
 * is none. No mechanism stands in both tables, so whoever may have either kind has to ask both
 * functions. Nothing writes to the tables: lookups need no lock, and the pointers hold as long as
 * the library is loaded.
 */
#include "p11mux/base/mechanism_rules.h"

namespace {

// Flags that mostly go together in the table. A row that needs one half of a pair names the single
// flag, as CKM_DSA does with kSignRecover and CKM_ECDSA with kVerifyRecover.
constexpr unsigned kSignature = kSign | kVerify;
constexpr unsigned kRecovery = kSignRecover | kVerifyRecover;
constexpr unsigned kCipher = kEncrypt | kDecrypt;

using Size = SizeRule;
using Input = InputRule;

// The two masks of a row have no flag in common. Signature mechanisms that hash the message
// themselves, such as CKM_SHA256_RSA_PKCS, take Input::Any, while CKM_RSA_PKCS_PSS and CKM_ECDSA
// get a finished digest and so have a narrower rule. CKM_DES_MAC_GENERAL has Size::Parameter
// because its caller chooses the length of the MAC in the mechanism's parameter.
constexpr MechanismRule kRules[] = {
    {CKM_RSA_PKCS, CKK_RSA, kSignature | kRecovery | kCipher, 0, Size::Modulus, Input::Padded,
     true},
    {CKM_RSA_X_509, CKK_RSA, kSignature | kRecovery | kCipher, 0, Size::Modulus, Input::Modulus,
     true},
    {CKM_RSA_9796, CKK_RSA, kSignature | kRecovery, 0, Size::Modulus, Input::HalfModulus, true},
    {CKM_RSA_PKCS_OAEP, CKK_RSA, kCipher, 0, Size::Modulus, Input::Any, true},

    {CKM_MD5_RSA_PKCS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::Any, true},
    {CKM_SHA1_RSA_PKCS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::Any, true},
    {CKM_SHA224_RSA_PKCS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::Any, true},
    {CKM_SHA256_RSA_PKCS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::Any, true},
    {CKM_SHA384_RSA_PKCS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::Any, true},
    {CKM_SHA512_RSA_PKCS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::Any, true},

    {CKM_RSA_PKCS_PSS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::NamedDigest, true},
    {CKM_SHA1_RSA_PKCS_PSS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::Any, true},
    {CKM_SHA224_RSA_PKCS_PSS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::Any, true},
    {CKM_SHA256_RSA_PKCS_PSS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::Any, true},
    {CKM_SHA384_RSA_PKCS_PSS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::Any, true},
    {CKM_SHA512_RSA_PKCS_PSS, CKK_RSA, kSignature, kRecovery, Size::Modulus, Input::Any, true},

    {CKM_DSA, CKK_DSA, kSignature, kSignRecover, Size::Dsa, Input::Sha1, false},

    {CKM_ECDSA, CKK_EC, kSignature, kVerifyRecover, Size::Curve, Input::AnyDigest, true},
    {CKM_ECDSA_SHA1, CKK_EC, kSignature, kRecovery, Size::Curve, Input::Any, true},
    {CKM_ECDSA_SHA224, CKK_EC, kSignature, kRecovery, Size::Curve, Input::Any, true},
    {CKM_ECDSA_SHA256, CKK_EC, kSignature, kRecovery, Size::Curve, Input::Any, true},
    {CKM_ECDSA_SHA384, CKK_EC, kSignature, kRecovery, Size::Curve, Input::Any, true},
    {CKM_ECDSA_SHA512, CKK_EC, kSignature, kRecovery, Size::Curve, Input::Any, true},

    {CKM_DES_MAC, CKK_DES, kSignature, kRecovery, Size::Mac, Input::Blocks, true},
    {CKM_DES3_MAC, CKK_DES3, kSignature, kRecovery, Size::Mac, Input::Blocks, true},
    {CKM_DES_MAC_GENERAL, CKK_DES, kSignature, kRecovery, Size::Parameter, Input::Any, false},
    {CKM_DES3_MAC_GENERAL, CKK_DES3, kSignature, kRecovery, Size::Parameter, Input::Any, false},

    {CKM_DES_ECB, CKK_DES, kCipher, 0, Size::Open, Input::Any, true},
    {CKM_DES_CBC, CKK_DES, kCipher, 0, Size::Open, Input::Any, true},
    {CKM_DES3_ECB, CKK_DES3, kCipher, 0, Size::Open, Input::Any, true},
    {CKM_DES3_CBC, CKK_DES3, kCipher, 0, Size::Open, Input::Any, true},
    {CKM_AES_ECB, CKK_AES, kCipher, 0, Size::Open, Input::Any, true},
    {CKM_AES_CBC, CKK_AES, kCipher, 0, Size::Open, Input::Any, true},
};

// The first flag is true just for the mechanisms that make a key pair. Both flags are filled in by
// position, so the compiler doesn't notice when they are swapped.
constexpr KeyGeneration kKeyGenerations[] = {
    {CKM_RSA_PKCS_KEY_PAIR_GEN, CKK_RSA, true, false},
    {CKM_DSA_KEY_PAIR_GEN, CKK_DSA, true, false},
    {CKM_EC_KEY_PAIR_GEN, CKK_EC, true, false},
    {CKM_GENERIC_SECRET_KEY_GEN, CKK_GENERIC_SECRET, false, false},
    {CKM_RC2_KEY_GEN, CKK_RC2, false, false},
    {CKM_DES_KEY_GEN, CKK_DES, false, true},
    {CKM_DES2_KEY_GEN, CKK_DES2, false, true},
    {CKM_DES3_KEY_GEN, CKK_DES3, false, true},
    {CKM_AES_KEY_GEN, CKK_AES, false, true},
};

} // namespace

// The first match wins, so a second row for the same type would never be found. CKM_AES_KEY_GEN
// gives null here, as it has its row in the other table.
const MechanismRule* FindMechanismRule(CK_MECHANISM_TYPE type) {
    for (const MechanismRule& rule : kRules) {
        if (rule.type == type)
            return &rule;
    }
    return nullptr;
}

const KeyGeneration* FindKeyGeneration(CK_MECHANISM_TYPE type) {
    for (const KeyGeneration& generation : kKeyGenerations) {
        if (generation.mechanism == type)
            return &generation;
    }
    return nullptr;
}
