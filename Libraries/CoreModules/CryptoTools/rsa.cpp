// Raw RSA with a padding number and bare key components exists in the low-level calls only.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "crypto_openssl.h"
#include "openssl_support.h"

#include <openssl/bn.h>
#include <openssl/rsa.h>

#include <cstdio>
#include <memory>

namespace {

using crypto::ReleaseWith;
using Number = std::unique_ptr<BIGNUM, ReleaseWith<BN_clear_free>>;
using Key = std::unique_ptr<RSA, ReleaseWith<RSA_free>>;

constexpr int largestModulus = OPENSSL_RSA_MAX_MODULUS_BITS / 8;

// Reports why an RSA call failed, and leaves the error queue as it was.
class RsaErrors {
public:
    int Fail() const {
        // Errors that the host left unread would come first: then only the newest is surely ours.
        const unsigned long error = m_wasEmpty ? ERR_peek_error() : ERR_peek_last_error();
        char text[256];
        ERR_error_string_n(error, text, sizeof text);
        std::fprintf(stderr, "OpenSSL error: %s\n", text);
        return -1;
    }

private:
    bool m_wasEmpty = ERR_peek_error() == 0;
    crypto::ErrorQueueGuard m_guard;
};

// A component of a key. None is ever zero; an empty one would make OpenSSL answer nonsense.
Number Component(const unsigned char* bytes, std::int32_t length) {
    Number number(length > 0 ? BN_bin2bn(bytes, length, nullptr) : nullptr);
    if (number && !BN_is_zero(number.get()))
        return number;
    ERR_raise(ERR_LIB_RSA, RSA_R_VALUE_MISSING);
    return nullptr;
}

Key PublicKey(const unsigned char* exponent, std::int32_t exponentLength,
              const unsigned char* modulus, std::int32_t modulusLength) {
    Number e = Component(exponent, exponentLength);
    Number n = Component(modulus, modulusLength);
    Key key(RSA_new());
    if (!e || !n || !key || RSA_set0_key(key.get(), n.get(), e.get(), nullptr) != 1)
        return nullptr;
    n.release();
    e.release();
    return key;
}

// The modulus p * q.
Number Product(const Number& p, const Number& q) {
    const std::unique_ptr<BN_CTX, ReleaseWith<BN_CTX_free>> context(BN_CTX_new());
    Number product(BN_new());
    if (!p || !q || !context || !product ||
        BN_mul(product.get(), p.get(), q.get(), context.get()) != 1)
        return nullptr;
    return product;
}

// Writes the number without leading zeros.
void Write(const BIGNUM* number, unsigned char* output, std::int32_t* length) {
    *length = BN_bn2bin(number, output);
}

} // namespace

int SYS_RSA_exp(const unsigned char* input, std::int32_t inputLength, const unsigned char* exponent,
                std::int32_t exponentLength, const unsigned char* modulus,
                std::int32_t modulusLength, unsigned char* output, int padding) {
    if (inputLength < 0 || !crypto::OpenSslAvailable())
        return -1;
    const RsaErrors errors;
    const Key key = PublicKey(exponent, exponentLength, modulus, modulusLength);
    if (!key || RSA_public_encrypt(inputLength, input, output, key.get(), padding) < 0)
        return errors.Fail();
    return 0;
}

int SYS_RSA_exp_crt(const unsigned char* input, std::int32_t inputLength,
                    const unsigned char* publicExponent, std::int32_t publicExponentLength,
                    const unsigned char* privateExponent, std::int32_t privateExponentLength,
                    const unsigned char* p, std::int32_t pLength, const unsigned char* q,
                    std::int32_t qLength, const unsigned char* pExponent,
                    std::int32_t pExponentLength, const unsigned char* qExponent,
                    std::int32_t qExponentLength, const unsigned char* coefficient,
                    std::int32_t coefficientLength, unsigned char* output, int padding) {
    if (inputLength < 0 || !crypto::OpenSslAvailable())
        return -1;
    const RsaErrors errors;
    Number e = Component(publicExponent, publicExponentLength);
    Number d = Component(privateExponent, privateExponentLength);
    Number prime1 = Component(p, pLength);
    Number prime2 = Component(q, qLength);
    Number exponent1 = Component(pExponent, pExponentLength);
    Number exponent2 = Component(qExponent, qExponentLength);
    Number inverse = Component(coefficient, coefficientLength);
    Number n = Product(prime1, prime2);
    const Key key(RSA_new());
    if (!e || !d || !exponent1 || !exponent2 || !inverse || !n || !key)
        return errors.Fail();

    // The setters take the numbers over and mark the secret ones for constant-time arithmetic.
    if (RSA_set0_key(key.get(), n.get(), e.get(), d.get()) != 1)
        return errors.Fail();
    n.release();
    e.release();
    d.release();
    if (RSA_set0_factors(key.get(), prime1.get(), prime2.get()) != 1)
        return errors.Fail();
    prime1.release();
    prime2.release();
    if (RSA_set0_crt_params(key.get(), exponent1.get(), exponent2.get(), inverse.get()) != 1)
        return errors.Fail();
    exponent1.release();
    exponent2.release();
    inverse.release();

    if (RSA_private_encrypt(inputLength, input, output, key.get(), padding) < 0)
        return errors.Fail();
    return 0;
}

int SYS_RSA_generate_key(int modulusBits, const unsigned char* publicExponent,
                         std::int32_t publicExponentLength, unsigned char* privateExponent,
                         std::int32_t* privateExponentLength, unsigned char* p,
                         std::int32_t* pLength, unsigned char* q, std::int32_t* qLength,
                         unsigned char* pExponent, std::int32_t* pExponentLength,
                         unsigned char* qExponent, std::int32_t* qExponentLength,
                         unsigned char* coefficient, std::int32_t* coefficientLength,
                         unsigned char* modulus, std::int32_t* modulusLength) {
    if (publicExponentLength > 8 || !crypto::OpenSslAvailable())
        return -1;
    const RsaErrors errors;
    const Number e = Component(publicExponent, publicExponentLength);
    const Key key(RSA_new());
    if (!e || !key || RSA_generate_key_ex(key.get(), modulusBits, e.get(), nullptr) != 1)
        return errors.Fail();
    Write(RSA_get0_d(key.get()), privateExponent, privateExponentLength);
    Write(RSA_get0_p(key.get()), p, pLength);
    Write(RSA_get0_q(key.get()), q, qLength);
    Write(RSA_get0_dmp1(key.get()), pExponent, pExponentLength);
    Write(RSA_get0_dmq1(key.get()), qExponent, qExponentLength);
    Write(RSA_get0_iqmp(key.get()), coefficient, coefficientLength);
    Write(RSA_get0_n(key.get()), modulus, modulusLength);
    return 0;
}

int SYS_RSA_OAEP_Encrypt(const unsigned char* message, std::int32_t messageLength,
                         const unsigned char* exponent, std::int32_t exponentLength,
                         const unsigned char* modulus, std::int32_t modulusLength,
                         const unsigned char* label, std::int32_t labelLength, int algorithm,
                         unsigned char* output) {
    if (messageLength < 0 || labelLength < 0 || modulusLength < 0 || !crypto::OpenSslAvailable())
        return -1;
    const EVP_MD* digest = crypto::DigestOf(algorithm);
    if (digest == nullptr)
        return -1;
    if (modulusLength > largestModulus) {
        ERR_raise(ERR_LIB_RSA, RSA_R_MODULUS_TOO_LARGE);
        return -1;
    }
    crypto::SecretBytes<largestModulus> encoded;
    if (RSA_padding_add_PKCS1_OAEP_mgf1(encoded.bytes, modulusLength, message, messageLength, label,
                                        labelLength, digest, digest) != 1)
        return -1;
    return SYS_RSA_exp(encoded.bytes, modulusLength, exponent, exponentLength, modulus,
                       modulusLength, output, RSA_NO_PADDING);
}

int SYS_RSA_PSS_Verify(const unsigned char* hash, std::int32_t, const unsigned char* signature,
                       std::int32_t signatureLength, const unsigned char* exponent,
                       std::int32_t exponentLength, const unsigned char* modulus,
                       std::int32_t modulusLength, int saltLength, int algorithm) {
    if (signatureLength != modulusLength || !crypto::OpenSslAvailable())
        return -1;
    const crypto::ErrorQueueGuard guard;
    const EVP_MD* digest = crypto::DigestOf(algorithm);
    const Key key = PublicKey(exponent, exponentLength, modulus, modulusLength);
    if (digest == nullptr || !key || RSA_size(key.get()) > largestModulus)
        return -1;
    unsigned char encoded[largestModulus];
    if (RSA_public_encrypt(signatureLength, signature, encoded, key.get(), RSA_NO_PADDING) < 0)
        return -1;
    return RSA_verify_PKCS1_PSS(key.get(), hash, digest, encoded, saltLength) == 1 ? 0 : -1;
}
