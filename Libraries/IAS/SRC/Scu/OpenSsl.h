// What the public-key classes of this folder share to call OpenSSL.
#pragma once

#include "CoreLib/ByteVector.h"
#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/openssl_support.h"

#include <openssl/bn.h>

#include <memory>

namespace IASSCU {

using Number = std::unique_ptr<BIGNUM, crypto::ReleaseWith<BN_clear_free>>;
using NumberContext = std::unique_ptr<BN_CTX, crypto::ReleaseWith<BN_CTX_free>>;

using VC::Require;

// Stands at the head of every operation that calls OpenSSL, and leaves the errors that the host
// program has not read yet as they were. Throws when OpenSSL has shut down.
class OpenSslCall {
public:
    // The host's last error must not pass for that of a call that fails without one.
    OpenSslCall() { ERR_raise(ERR_LIB_USER, ERR_R_OPERATION_FAIL); }

    // The last error since then, packed with its library.
    unsigned long Error() const { return ERR_peek_last_error(); }

private:
    struct Available {
        Available() { Require(crypto::OpenSslAvailable()); }
    } m_available;
    crypto::ErrorQueueGuard m_errors;
};

// Numbers are unsigned big-endian bytes, written without leading zeros. Zero is none that a key
// could have, and fails both ways with "An unknown error occurred.".
inline Number ByteVector2BN(const VC::ByteVector& bytes) {
    Number number(BN_bin2bn(bytes.begin(), bytes.size(), nullptr));
    Require(number && !BN_is_zero(number.get()));
    return number;
}

inline VC::ByteVector BN2ByteVector(const BIGNUM* number) {
    Require(number != nullptr && !BN_is_zero(number));
    VC::ByteVector bytes = VC::ByteVector::Zeros(BN_num_bytes(number));
    Require(BN_bn2bin(number, bytes.begin()) == bytes.size());
    return bytes;
}

} // namespace IASSCU
