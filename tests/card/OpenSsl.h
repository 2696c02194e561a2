// OpenSSL's objects and numbers for the card's side of the protocols.
#pragma once

#include "CardKeys.h"

#include <openssl/bn.h>
#include <openssl/evp.h>

#include <cstddef>
#include <memory>
#include <stdexcept>

namespace test {

template <typename T>
using Handle = std::unique_ptr<T, void (*)(T*)>;
using Number = Handle<BIGNUM>;

inline void Require(bool condition, const char* failure) {
    if (!condition)
        throw std::invalid_argument(failure);
}

inline Number NumberFrom(const Bytes& bytes) {
    return {BN_bin2bn(bytes.data(), static_cast<int>(bytes.size()), nullptr), BN_free};
}

inline Bytes BytesOf(const BIGNUM* number, std::size_t length) {
    Bytes bytes(length);
    BN_bn2binpad(number, bytes.data(), static_cast<int>(length));
    return bytes;
}

// A number of the key, by OpenSSL's name for it, without leading zeros.
inline Bytes Parameter(const Key& key, const char* name) {
    BIGNUM* number = nullptr;
    Require(EVP_PKEY_get_bn_param(key.get(), name, &number) == 1, "no such number in the key");
    const Number owner(number, BN_free);
    return BytesOf(number, BN_num_bytes(number));
}

inline Bytes Digest(const EVP_MD* algorithm, const Bytes& message) {
    Bytes digest(EVP_MD_get_size(algorithm));
    EVP_Digest(message.data(), message.size(), digest.data(), nullptr, algorithm, nullptr);
    return digest;
}

} // namespace test
