// The attributes of a private RSA key, and what OpenSSL calls their values.
#pragma once

#include <openssl/core_names.h>
#include <p11-kit/pkcs11.h>

namespace test {

constexpr struct {
    CK_ATTRIBUTE_TYPE type;
    const char* name;
} kRsaNumbers[] = {
    {CKA_MODULUS, OSSL_PKEY_PARAM_RSA_N}, // the first two are public
    {CKA_PUBLIC_EXPONENT, OSSL_PKEY_PARAM_RSA_E},
    {CKA_PRIVATE_EXPONENT, OSSL_PKEY_PARAM_RSA_D},
    {CKA_PRIME_1, OSSL_PKEY_PARAM_RSA_FACTOR1},
    {CKA_PRIME_2, OSSL_PKEY_PARAM_RSA_FACTOR2},
    {CKA_EXPONENT_1, OSSL_PKEY_PARAM_RSA_EXPONENT1},
    {CKA_EXPONENT_2, OSSL_PKEY_PARAM_RSA_EXPONENT2},
    {CKA_COEFFICIENT, OSSL_PKEY_PARAM_RSA_COEFFICIENT1},
};

} // namespace test
