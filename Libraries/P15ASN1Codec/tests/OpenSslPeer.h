// What the tests need to ask OpenSSL for its opinion.
#pragma once

#include <openssl/crypto.h>

#include <memory>
#include <string>

#include "P15ASN1Codec/owners.h"
#include "TestSupport.h"

namespace test {

template <class Value, auto Free>
using Owned = std::unique_ptr<Value, CodecDeleter<Free>>;

// The DER of a value as hexadecimal digits; `write` is one of the i2d functions.
template <class Value>
std::string WrittenByOpenSsl(const Value* value, int (*write)(const Value*, unsigned char**)) {
    unsigned char* out = nullptr;
    const int length = write(value, &out);
    const std::string hex = ToHex(out, static_cast<std::size_t>(length));
    OPENSSL_free(out);
    return hex;
}

} // namespace test
