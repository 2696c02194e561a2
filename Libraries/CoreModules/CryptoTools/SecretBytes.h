// Memory on the stack for keys and other secrets.
#pragma once

#include <openssl/crypto.h>

#include <cstddef>

namespace crypto {

// Starts as zeros and is wiped at the end of its life.
template <std::size_t Size>
struct SecretBytes {
    unsigned char bytes[Size] = {};

    SecretBytes() = default;
    ~SecretBytes() { OPENSSL_cleanse(bytes, Size); }
    SecretBytes(const SecretBytes&) = delete;
    SecretBytes& operator=(const SecretBytes&) = delete;
};

} // namespace crypto
