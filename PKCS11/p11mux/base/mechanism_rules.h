// What the library itself knows about mechanisms: whatever isn't here is left to the token module.
#pragma once

#include <p11-kit/pkcs11.h>

enum OperationKind : unsigned {
    kSign = 1,
    kSignRecover = 2,
    kVerify = 4,
    kVerifyRecover = 8,
    kEncrypt = 16,
    kDecrypt = 32,
    kDigest = 64,
};

// The length of a signature, or of an RSA block.
enum class SizeRule {
    Open,
    Modulus,
    Curve,
    Dsa,
    Mac,
    Parameter, // the mechanism's parameter is the length
};

// The data that can be signed.
enum class InputRule {
    Any,
    Padded, // leaves room for PKCS #1 padding in the modulus
    HalfModulus,
    Modulus,
    AnyDigest,
    NamedDigest, // of the digest that the mechanism's parameter names
    Sha1,
    Blocks,
};

struct MechanismRule {
    CK_MECHANISM_TYPE type;
    CK_KEY_TYPE keyType;
    unsigned kinds;   // the operations that follow the rule
    unsigned refused; // those that the mechanism can't do
    SizeRule size;
    InputRule input;
    bool isInSoftware; // with a public key, or a secret one that may be read
};

// Null for a mechanism without a rule.
const MechanismRule* FindMechanismRule(CK_MECHANISM_TYPE type);

struct KeyGeneration {
    CK_MECHANISM_TYPE mechanism;
    CK_KEY_TYPE keyType;
    bool isPair;
    bool isInSoftware; // where the key needn't stay on the card
};

// Null for a mechanism that makes no keys, or whose keys only the module knows.
const KeyGeneration* FindKeyGeneration(CK_MECHANISM_TYPE type);
