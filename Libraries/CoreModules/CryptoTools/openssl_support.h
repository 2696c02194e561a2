// What every source that calls OpenSSL itself shares: the rules that keep the host program safe.
#pragma once

#include "SecretBytes.h"

#include <openssl/crypto.h>
#include <openssl/ec.h>
#include <openssl/err.h>
#include <openssl/evp.h>

#include <string>

namespace crypto {

// False once OpenSSL has shut down: programs still call us from their exit handlers, and most of
// OpenSSL crashes then.
inline bool OpenSslAvailable() {
    return OPENSSL_init_crypto(0, nullptr) == 1;
}

// Removes the errors of our own calls from the queue that the host program reads.
class ErrorQueueGuard {
public:
    ErrorQueueGuard() { ERR_set_mark(); }
    ~ErrorQueueGuard() { ERR_pop_to_mark(); }
    ErrorQueueGuard(const ErrorQueueGuard&) = delete;
    ErrorQueueGuard& operator=(const ErrorQueueGuard&) = delete;
};

// A deleter for std::unique_ptr.
template <auto Release>
struct ReleaseWith {
    template <typename T>
    void operator()(T* handle) const {
        Release(handle);
    }
};

// OpenSSL's digest of a SYS_HashAlgo number, or null.
const EVP_MD* DigestOf(int algorithm);

// The object identifier of a curve, such as "1 2 840 10045 3 1 7"; empty for one without a name.
std::string CurveOid(const EC_GROUP* curve);

} // namespace crypto
