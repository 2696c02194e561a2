// An RSA key pair that OpenSSL makes and uses through its own interface.
#pragma once

#include "CryptoTools/openssl_support.h"
#include "IAS/SRC/Scu/RsaCrypto.h"

#include <gtest/gtest.h>
#include <openssl/core_names.h>
#include <openssl/rsa.h>

#include <memory>

namespace test {

// Each operation makes a context with Start(), sets what it needs beyond the padding and passes it
// to Run(). Failures are reported as failed expectations of the running test, not thrown.
class RsaPeer {
public:
    // The size goes through a variable argument list, where OpenSSL reads a size_t, so the cast is
    // needed.
    explicit RsaPeer(int bits)
        : m_key(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", static_cast<std::size_t>(bits))) {}
    // Shares the caller's key by adding a reference; the caller still has to release its own.
    explicit RsaPeer(EVP_PKEY* key) : m_key(key) { EVP_PKEY_up_ref(key); }

    // Factor 1 is p and factor 2 is q; the exponents and the coefficient follow in the order that
    // SetKeyPair() takes.
    void GiveTo(IASSCU::CRsaCrypto& key) const {
        key.SetKeyPair(Part(OSSL_PKEY_PARAM_RSA_N), Part(OSSL_PKEY_PARAM_RSA_E),
                       Part(OSSL_PKEY_PARAM_RSA_D), Part(OSSL_PKEY_PARAM_RSA_FACTOR1),
                       Part(OSSL_PKEY_PARAM_RSA_FACTOR2), Part(OSSL_PKEY_PARAM_RSA_EXPONENT1),
                       Part(OSSL_PKEY_PARAM_RSA_EXPONENT2), Part(OSSL_PKEY_PARAM_RSA_COEFFICIENT1));
    }

    // The digest is that of OAEP.
    VC::ByteVector Decrypt(const VC::ByteVector& data, int padding, const EVP_MD* digest = nullptr,
                           const VC::ByteVector& label = VC::ByteVector()) const {
        const Context context = Start(EVP_PKEY_decrypt_init, padding);
        // Without a digest the label is ignored, and OAEP keeps its defaults, SHA-1 and no label.
        if (digest != nullptr) {
            EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), digest);
            // The context takes over the label and frees it with OpenSSL's allocator, so it gets a
            // copy made by that.
            EVP_PKEY_CTX_set0_rsa_oaep_label(
                context.get(),
                OPENSSL_memdup(label.begin(), static_cast<std::size_t>(label.size())),
                label.size());
        }
        return Run(context, EVP_PKEY_decrypt, data);
    }

    // With a digest, what is signed names it.
    VC::ByteVector Sign(const VC::ByteVector& data, int padding,
                        const EVP_MD* digest = nullptr) const {
        const Context context = Start(EVP_PKEY_sign_init, padding);
        // With a digest the data must already be a hash of that length; without one it is signed
        // as it is.
        if (digest != nullptr)
            EVP_PKEY_CTX_set_signature_md(context.get(), digest);
        return Run(context, EVP_PKEY_sign, data);
    }
    // The hash is signed as given and not hashed again. The salt length can only be set once PSS
    // padding is chosen, which Start() does.
    VC::ByteVector SignPss(const VC::ByteVector& hash, const EVP_MD* digest, int saltLength) const {
        const Context context = Start(EVP_PKEY_sign_init, RSA_PKCS1_PSS_PADDING);
        EVP_PKEY_CTX_set_signature_md(context.get(), digest);
        EVP_PKEY_CTX_set_rsa_pss_saltlen(context.get(), saltLength);
        return Run(context, EVP_PKEY_sign, hash);
    }
    // Returns what was signed, with the padding taken off if the mode has one.
    VC::ByteVector Open(const VC::ByteVector& signature, int padding) const {
        return Run(Start(EVP_PKEY_verify_recover_init, padding), EVP_PKEY_verify_recover,
                   signature);
    }

private:
    using Context = std::unique_ptr<EVP_PKEY_CTX, crypto::ReleaseWith<EVP_PKEY_CTX_free>>;

    VC::ByteVector Part(const char* name) const {
        // Being null, it makes OpenSSL allocate the number, which is freed below.
        BIGNUM* number = nullptr;
        EXPECT_EQ(EVP_PKEY_get_bn_param(m_key.get(), name, &number), 1) << name;
        // Leading zeros are dropped, so a part can be shorter than its usual size.
        VC::ByteVector bytes = VC::ByteVector::Zeros(BN_num_bytes(number));
        BN_bn2bin(number, bytes.begin());
        BN_free(number);
        return bytes;
    }

    // The operation has to be initialised before the padding, which OpenSSL refuses on a context
    // without one.
    Context Start(int init(EVP_PKEY_CTX*), int padding) const {
        Context context(EVP_PKEY_CTX_new(m_key.get(), nullptr));
        EXPECT_EQ(init(context.get()), 1);
        EXPECT_EQ(EVP_PKEY_CTX_set_rsa_padding(context.get(), padding), 1);
        return context;
    }

    // Deciphering, signing and recovering share one form of call, so the function itself is the
    // parameter.
    template <typename Operation>
    static VC::ByteVector Run(const Context& context, Operation operation,
                              const VC::ByteVector& data) {
        VC::ByteVector result = VC::ByteVector::Zeros(512);
        // Goes in as the room in the buffer and comes out as the length used. 512 bytes are enough
        // for keys of up to 4096 bits.
        std::size_t length = 512;
        EXPECT_EQ(operation(context.get(), result.begin(), &length, data.begin(),
                            static_cast<std::size_t>(data.size())),
                  1);
        result.resize(static_cast<int>(length), 0);
        return result;
    }

    // Holds one reference to the key, so a peer can be moved but not copied.
    std::unique_ptr<EVP_PKEY, crypto::ReleaseWith<EVP_PKEY_free>> m_key;
};

} // namespace test
