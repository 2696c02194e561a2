// OpenSSL as cards and the peers of their tests use it.
#pragma once

#include "CardKeys.h"

#include <openssl/bn.h>
#include <openssl/evp.h>
#include <openssl/rsa.h>

#include <cstddef>
#include <memory>
#include <stdexcept>

namespace test {

// The deleter is a plain function pointer, so OpenSSL's own functions such as BN_free fit without
// a wrapper type. It must be given at construction, as there is no default for it.
template <typename T>
using Handle = std::unique_ptr<T, void (*)(T*)>;
using Number = Handle<BIGNUM>;

// Throws instead of reporting a test failure, so a helper stops before it hands out a buffer that
// was never filled.
inline void Require(bool condition, const char* failure) {
    if (!condition)
        throw std::invalid_argument(failure);
}

// Reads the bytes as an unsigned number, highest byte first: 01 00 gives 256.
inline Number NumberFrom(const Bytes& bytes) {
    return {BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr), BN_free};
}

// Fills up with leading zeros to exactly `length` bytes: 256 in 4 bytes is 00 00 01 00. The number
// must fit.
inline Bytes BytesOf(const BIGNUM* number, std::size_t length) {
    Bytes bytes(length);
    BN_bn2binpad(number, bytes.data(), static_cast<int>(length));
    return bytes;
}

// A number of the key, by OpenSSL's name for it, without leading zeros.
inline Bytes Parameter(const Key& key, const char* name) {
    BIGNUM* number = nullptr;
    // As the pointer starts as null, OpenSSL allocates the number, and the caller has to free it.
    Require(EVP_PKEY_get_bn_param(key.get(), name, &number) == 1, "no such number in the key");
    const Number owner(number, BN_free);
    return BytesOf(number, BN_num_bytes(number));
}

inline Bytes Digest(const EVP_MD* algorithm, const Bytes& message) {
    Bytes digest(EVP_MD_get_size(algorithm));
    EVP_Digest(message.data(), message.size(), digest.data(), nullptr, algorithm, nullptr);
    return digest;
}

// Without an algorithm the data were signed as they stand.
inline bool IsRsaSignature(const Key& key, const EVP_MD* algorithm, const Bytes& digest,
                           const Bytes& signature, int padding = RSA_PKCS1_PADDING) {
    const Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY_verify_init(context.get());
    EVP_PKEY_CTX_set_rsa_padding(context.get(), padding);
    if (algorithm != nullptr)
        EVP_PKEY_CTX_set_signature_md(context.get(), algorithm);
    // 0 means a wrong signature and a negative value an error; both come out as false.
    return EVP_PKEY_verify(context.get(), signature.data(), signature.size(), digest.data(),
                           digest.size()) == 1;
}

// With PKCS #1 padding.
inline Bytes EncryptFor(const Key& key, const Bytes& text) {
    const Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
    Bytes cryptogram(EVP_PKEY_get_size(key.get()));
    // Goes in as the room in the buffer. An RSA cryptogram is as long as the modulus, so the
    // buffer needs no cutting afterwards.
    std::size_t length = cryptogram.size();
    EVP_PKEY_encrypt_init(context.get());
    Require(EVP_PKEY_encrypt(context.get(), cryptogram.data(), &length, text.data(), text.size()) ==
                1,
            "no cryptogram");
    return cryptogram;
}

inline Bytes PointOf(const Key& key) {
    unsigned char* start = nullptr;
    // OpenSSL allocates the encoded point, which is copied so that its buffer can be freed here.
    const std::size_t length = EVP_PKEY_get1_encoded_public_key(key.get(), &start);
    const Bytes point(start, start + length);
    OPENSSL_free(start);
    return point;
}

// What both have in common, on the curve P-256.
inline Bytes SharedSecret(const Key& own, const Key& peer) {
    const Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(own.get(), nullptr), EVP_PKEY_CTX_free);
    // The secret is the X coordinate of a point, 32 bytes on this curve.
    Bytes secret(32);
    std::size_t length = secret.size();
    EVP_PKEY_derive_init(context.get());
    EVP_PKEY_derive_set_peer(context.get(), peer.get());
    Require(EVP_PKEY_derive(context.get(), secret.data(), &length) == 1, "no shared secret");
    return secret;
}

} // namespace test
