// The words in which an IAS card, its objects and the token layer speak of rights and algorithms.
#pragma once

#include "IAS/SRC/CardInformation/AccessControlRule.h"

#include <set>

namespace IAS {

// Who may do something with a file or an object: a number of this application's own for each
// security environment that authenticates users. 1 is the user, 2 the administrator, 3 both;
// further ones are 100 and above.
using ProtectionClass = int;
constexpr ProtectionClass PROT_ANY = -3;       // any of them, where a file is looked for
constexpr ProtectionClass PROT_OTHER = -2;     // none of the application's classes
constexpr ProtectionClass PROT_FORBIDDEN = -1; // nobody
constexpr ProtectionClass PROT_FREE = 0;       // everybody

// The same numbers, as those who authenticate.
using AuthRole = ProtectionClass;
constexpr AuthRole kUserRole = 1;
constexpr AuthRole kAdministratorRole = 2;
constexpr AuthRole kUserOrAdministrator = 3;
constexpr AuthRole kSignatureRole = 100;

enum AccessClass : int { ACCESS_PUBLIC = 0, ACCESS_PRIVATE = 1 };

enum AsymKeyType : int { RsaKeyType = 0, EcKeyType = 1 };

// What a card does with its keys, as a kind. New ones go to the end: OperationTable.h tells what is
// behind each of them, and doesn't compile without a row for all.
enum CryptoOperation : int {
    NoOperation = 0,
    RsaPkcsDecrypt = 1,
    RsaPkcsSign = 2,
    RsaPkcsMd5 = 3,
    RsaPkcsSha1 = 4,
    RsaPkcsSha224 = 5,
    RsaPkcsSha256 = 6,
    RsaPkcsSha384 = 7,
    RsaPkcsSha512 = 8,
    RsaPss = 9,
    RsaPssSha1 = 10,
    RsaPssSha224 = 11,
    RsaPssSha256 = 12,
    RsaPssSha384 = 13,
    RsaPssSha512 = 14,
    RsaOaepSha1 = 15,
    RsaOaepSha224 = 16,
    RsaOaepSha256 = 17,
    RsaOaepSha384 = 18,
    RsaOaepSha512 = 19,
    RsaGenerate = 25,
    EcGenerate = 26,
    Ecdsa = 27,
    EcdsaSha1 = 28,
    EcdsaSha224 = 29,
    EcdsaSha256 = 30,
    EcdsaSha384 = 31,
    EcdsaSha512 = 32,
    EcdhDerive = 33,
    NamelessOperation = 34, // no program asks for it
    RandomNumbers = 35,
    AnyRsa = 36,
    AnyEc = 37,
    OperationEnd // none: the number behind the last one
};

// A place for a key pair on the card, and what a key in it can do.
struct KeyPairInfo {
    AsymKeyType keyType = RsaKeyType;
    int keyReference = -1;
    int keySize = 0; // in bits; 0 when the card doesn't tell
    std::set<CryptoOperation> operations;
    ProtectionClass useProtection = PROT_FORBIDDEN;
    bool inUse = false;
    bool notModifiable = false;
    bool alwaysAuthenticate = false;
    bool isPrivate = false;
};

// The conditions of what is free and what is forbidden.
inline CCioSecurityCondition scFree() {
    CCioSecurityCondition always;
    always.setAlways();
    return always;
}
inline CCioSecurityCondition scForbidden() {
    return {};
}
inline bool IsAlways(const CCioSecurityCondition& condition) {
    return condition.type() == CCioSecurityCondition::Always;
}

// Ways to use an object, as bits: those of CCioAccessControlRule::AccessMode and these.
enum FurtherAccessMode : int {
    kAttributeAccess = 0x10,
    kSignAccess = 0x20,
    kVerifyAccess = 0x40,
    kDecipherAccess = 0x80,
    kEncipherAccess = 0x100,
    kInternalAuthAccess = 0x200,
    kExternalAuthAccess = 0x400,
};

// Access to a file, as bits of its compact security attributes. For a folder the second is making a
// file in it.
enum FileAccess : int { kReadFile = 0x01, kUpdateFile = 0x02 };
constexpr unsigned char kNever = 0xFF; // the condition there under which nobody has access

} // namespace IAS
