// For tests that check with OpenSSL what a card has done.
#pragma once

#include "CryptoTools/openssl_support.h"
#include "TestSupport.h"

#include <openssl/ecdsa.h>

#include <memory>

namespace test {

template <typename T, auto Release>
using Handle = std::unique_ptr<T, crypto::ReleaseWith<Release>>;

// PKCS#11 has both numbers of an ECDSA signature side by side, OpenSSL wants them in DER.
inline Bytes ToDer(const Bytes& signature) {
    const int half = static_cast<int>(signature.size() / 2);
    const Handle<ECDSA_SIG, ECDSA_SIG_free> numbers(ECDSA_SIG_new());
    ECDSA_SIG_set0(numbers.get(), BN_bin2bn(signature.data(), half, nullptr),
                   BN_bin2bn(signature.data() + half, half, nullptr));
    Bytes der(static_cast<std::size_t>(i2d_ECDSA_SIG(numbers.get(), nullptr)));
    unsigned char* end = der.data();
    i2d_ECDSA_SIG(numbers.get(), &end);
    return der;
}

} // namespace test
