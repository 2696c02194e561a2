// The crypto of a card. What fails is thrown as a Failure.
#pragma once

#include "card.h"

#include <openssl/evp.h>
#include <openssl/rsa.h>

namespace testtoken {

// CKA_EC_PARAMS of the curve.
constexpr std::string_view kP256 = "\x06\x08\x2a\x86\x48\xce\x3d\x03\x01\x07";

// The public key's point, which an EC private key keeps.
constexpr CK_ATTRIBUTE_TYPE CKA_PUBLIC_POINT = CKA_VENDOR_DEFINED | 4;

constexpr CK_ULONG kMinRsaBits = 1024;
constexpr CK_ULONG kMaxRsaBits = 4096;
constexpr CK_ULONG kMinEcBits = 256;
constexpr CK_ULONG kMaxEcBits = 384;

struct Mechanism {
    CK_MECHANISM_TYPE type;
    CK_KEY_TYPE keyType;
    CK_FLAGS uses;
    int padding = 0;                     // of OpenSSL
    const EVP_MD* (*digest)() = nullptr; // when the card hashes the message
};

constexpr Mechanism kMechanisms[] = {
    {CKM_RSA_PKCS_KEY_PAIR_GEN, CKK_RSA, CKF_GENERATE_KEY_PAIR},
    {CKM_RSA_PKCS, CKK_RSA, CKF_SIGN | CKF_DECRYPT, RSA_PKCS1_PADDING},
    {CKM_RSA_X_509, CKK_RSA, CKF_SIGN | CKF_DECRYPT, RSA_NO_PADDING},
    {CKM_RSA_PKCS_OAEP, CKK_RSA, CKF_DECRYPT, RSA_PKCS1_OAEP_PADDING},
    {CKM_SHA1_RSA_PKCS, CKK_RSA, CKF_SIGN, RSA_PKCS1_PADDING, EVP_sha1},
    {CKM_SHA256_RSA_PKCS, CKK_RSA, CKF_SIGN, RSA_PKCS1_PADDING, EVP_sha256},
    {CKM_SHA384_RSA_PKCS, CKK_RSA, CKF_SIGN, RSA_PKCS1_PADDING, EVP_sha384},
    {CKM_SHA512_RSA_PKCS, CKK_RSA, CKF_SIGN, RSA_PKCS1_PADDING, EVP_sha512},
    {CKM_RSA_PKCS_PSS, CKK_RSA, CKF_SIGN, RSA_PKCS1_PSS_PADDING},
    {CKM_SHA256_RSA_PKCS_PSS, CKK_RSA, CKF_SIGN, RSA_PKCS1_PSS_PADDING, EVP_sha256},
    {CKM_EC_KEY_PAIR_GEN, CKK_EC, CKF_GENERATE_KEY_PAIR},
    {CKM_ECDSA, CKK_EC, CKF_SIGN},
    {CKM_ECDSA_SHA256, CKK_EC, CKF_SIGN, 0, EVP_sha256},
    {CKM_ECDH1_DERIVE, CKK_EC, CKF_DERIVE},
};

// Null for one that the card can't do.
const Mechanism* FindMechanism(CK_MECHANISM_TYPE type);

// One use of a private key. It has copies of all that it needs.
class KeyOperation {
public:
    // The use is CKF_SIGN, CKF_DECRYPT or CKF_DERIVE.
    KeyOperation(const CK_MECHANISM& mechanism, CK_FLAGS use, const Object& key);

    CK_FLAGS Use() const { return m_use; }
    std::size_t MaxLength() const; // of a result

    // The result, of a message, a ciphertext or, for a derived secret, nothing.
    std::string Run(const std::string& input) const;

private:
    void ReadPssParameter(const CK_MECHANISM& mechanism);
    void ReadOaepParameter(const CK_MECHANISM& mechanism);
    void ReadEcdhParameter(const CK_MECHANISM& mechanism);
    void SetPadding(EVP_PKEY_CTX* context) const;
    std::string Sign(EVP_PKEY_CTX* context, std::string message) const;
    std::string Decrypt(EVP_PKEY_CTX* context, const std::string& data) const;
    std::string Derive(EVP_PKEY_CTX* context) const;

    const Mechanism* m_mechanism;
    CK_FLAGS m_use;
    Object m_key;
    const EVP_MD* m_digest = nullptr;
    const EVP_MD* m_maskDigest = nullptr;
    int m_saltLength = 0;
    std::string m_parameter; // the label of OAEP, or the other party's point
};

// Throws unless the object holds a whole private key.
void CheckPrivateKey(const Object& key);

// Makes the keys that the public one describes, and writes them into both.
void GenerateKeyPair(const CK_MECHANISM& mechanism, Object& publicKey, Object& privateKey);

// A certificate for the holder of that key, issued by himself.
std::string MakeCertificate(const Object& privateKey, const std::string& commonName);

// Adds the attributes that repeat what CKA_VALUE says.
void AddCertificateParts(Object& certificate);

} // namespace testtoken
