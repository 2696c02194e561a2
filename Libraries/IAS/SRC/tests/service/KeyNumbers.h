// The numbers of OpenSSL's keys, as callers pass keys.
#pragma once

#include "CoreLib/ByteVectorUtils.h"
#include "IAS/SRC/Values/KeyBlobs.h"
#include "OpenSsl.h"
#include "VectorOf.h"

#include <openssl/core_names.h>

namespace test {

constexpr char kCurve[] = "1 2 840 10045 3 1 7"; // of all EC keys in the folder keys

inline VC::ByteVector NumberOf(const Key& key, const char* name) {
    return VectorOf(Parameter(key, name));
}

// p belongs with dP and q with dQ, and qInv is the inverse of q modulo p, so swapping the two
// factors alone would spoil the key. The full private exponent is not carried over.
inline IAS::RsaPrivateKeyBlob RsaBlobOf(const Key& key) {
    IAS::RsaPrivateKeyBlob blob;
    blob.modulus = NumberOf(key, OSSL_PKEY_PARAM_RSA_N);
    blob.publicExponent = NumberOf(key, OSSL_PKEY_PARAM_RSA_E);
    blob.p = NumberOf(key, OSSL_PKEY_PARAM_RSA_FACTOR1);
    blob.q = NumberOf(key, OSSL_PKEY_PARAM_RSA_FACTOR2);
    blob.dP = NumberOf(key, OSSL_PKEY_PARAM_RSA_EXPONENT1);
    blob.dQ = NumberOf(key, OSSL_PKEY_PARAM_RSA_EXPONENT2);
    blob.qInv = NumberOf(key, OSSL_PKEY_PARAM_RSA_COEFFICIENT1);
    return blob;
}

// The curve goes in as the text of its identifier and is not read from the key, so the key must
// lie on kCurve. Without d, the rest is a public key.
inline IAS::EcPrivateKeyBlob EcBlobOf(const Key& key) {
    IAS::EcPrivateKeyBlob blob;
    blob.curve = VC::AsByteVector(kCurve);
    blob.x = NumberOf(key, OSSL_PKEY_PARAM_EC_PUB_X);
    blob.y = NumberOf(key, OSSL_PKEY_PARAM_EC_PUB_Y);
    blob.d = NumberOf(key, OSSL_PKEY_PARAM_PRIV_KEY);
    return blob;
}

} // namespace test
