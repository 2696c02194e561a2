// What is behind each CryptoOperation: how a key does it, and with which hash.
#pragma once

#include "CoreLib/Digest.h"
#include "IAS/SRC/Card/CardTypes.h"

#include <optional>

namespace IAS {

enum class Family {
    None, // nothing that one key does
    KeyGeneration,
    Pkcs1Encryption,
    Pkcs1Signature,
    Pss,
    Oaep,
    Ecdsa,
    Ecdh,
};

struct OperationHash {
    VC::CDigest::Algorithm algorithm;
    const char* name; // of the object identifier
};
inline constexpr OperationHash kMd5 = {VC::CDigest::MD5, "1 2 840 113549 2 5"};
inline constexpr OperationHash kSha1 = {VC::CDigest::SHA1, "1 3 14 3 2 26"};
inline constexpr OperationHash kSha224 = {VC::CDigest::SHA224, "2 16 840 1 101 3 4 2 4"};
inline constexpr OperationHash kSha256 = {VC::CDigest::SHA256, "2 16 840 1 101 3 4 2 1"};
inline constexpr OperationHash kSha384 = {VC::CDigest::SHA384, "2 16 840 1 101 3 4 2 2"};
inline constexpr OperationHash kSha512 = {VC::CDigest::SHA512, "2 16 840 1 101 3 4 2 3"};

struct OperationRow {
    CryptoOperation operation;
    Family family = Family::None;
    std::optional<AsymKeyType> keyType{};
    std::optional<unsigned char> cardId{}; // as cards name it, where they know it
    const OperationHash* hash = nullptr;   // null for none, and for any that the caller has made
};

// One row for each operation, that of NoOperation first.
inline constexpr OperationRow kOperations[] = {
    {NoOperation},
    {RsaPkcsDecrypt, Family::Pkcs1Encryption, RsaKeyType, 0x1A},
    {RsaPkcsSign, Family::Pkcs1Signature, RsaKeyType, 0x02},
    {RsaPkcsMd5, Family::Pkcs1Signature, RsaKeyType, {}, &kMd5},
    {RsaPkcsSha1, Family::Pkcs1Signature, RsaKeyType, 0x12, &kSha1},
    {RsaPkcsSha224, Family::Pkcs1Signature, RsaKeyType, 0x32, &kSha224},
    {RsaPkcsSha256, Family::Pkcs1Signature, RsaKeyType, 0x42, &kSha256},
    {RsaPkcsSha384, Family::Pkcs1Signature, RsaKeyType, 0x52, &kSha384},
    {RsaPkcsSha512, Family::Pkcs1Signature, RsaKeyType, 0x62, &kSha512},
    {RsaPss, Family::Pss, RsaKeyType},
    {RsaPssSha1, Family::Pss, RsaKeyType, 0x15, &kSha1},
    {RsaPssSha224, Family::Pss, RsaKeyType, 0x35, &kSha224},
    {RsaPssSha256, Family::Pss, RsaKeyType, 0x45, &kSha256},
    {RsaPssSha384, Family::Pss, RsaKeyType, 0x55, &kSha384},
    {RsaPssSha512, Family::Pss, RsaKeyType, 0x65, &kSha512},
    {RsaOaepSha1, Family::Oaep, RsaKeyType, 0x1D, &kSha1},
    {RsaOaepSha224, Family::Oaep, RsaKeyType, 0x3D, &kSha224},
    {RsaOaepSha256, Family::Oaep, RsaKeyType, 0x4D, &kSha256},
    {RsaOaepSha384, Family::Oaep, RsaKeyType, 0x5D, &kSha384},
    {RsaOaepSha512, Family::Oaep, RsaKeyType, 0x6D, &kSha512},
    {RsaGenerate, Family::KeyGeneration, RsaKeyType, 0x00},
    {EcGenerate, Family::KeyGeneration, EcKeyType},
    {Ecdsa, Family::Ecdsa, EcKeyType},
    {EcdsaSha1, Family::Ecdsa, EcKeyType, 0x14, &kSha1},
    {EcdsaSha224, Family::Ecdsa, EcKeyType, 0x34, &kSha224},
    {EcdsaSha256, Family::Ecdsa, EcKeyType, 0x44, &kSha256},
    {EcdsaSha384, Family::Ecdsa, EcKeyType, 0x54, &kSha384},
    {EcdsaSha512, Family::Ecdsa, EcKeyType, 0x64, &kSha512},
    {EcdhDerive, Family::Ecdh, EcKeyType, 0x0B},
    {NamelessOperation, Family::None, {}, 0x9C},
    {RandomNumbers},
    {AnyRsa, Family::None, RsaKeyType},
    {AnyEc, Family::None, EcKeyType},
};

// For a number that is no operation, the row of NoOperation.
const OperationRow& RowOf(CryptoOperation operation);
// Throws "Illegal parameter in function call." for an operation without one.
const OperationHash& HashOf(CryptoOperation operation);
// NoOperation when the family has none with that hash.
CryptoOperation OperationOf(Family family, VC::CDigest::Algorithm hash);

} // namespace IAS
