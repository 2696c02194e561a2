/*
 * Checks the library's RSA functions against OpenSSL's own EVP interface. KeyPair generates a key
 * with the library and hands its raw parts to the library's calls, while Peer builds an EVP_PKEY
 * from the same parts. What one side encrypts or signs, the other decrypts or verifies, so a
 * mistake that the library made alike in both directions would still show. The tests of failures
 * also look at what reaches stderr and at OpenSSL's error queue, which belongs to the thread and
 * outlives a call; they clear it where an earlier entry could mislead.
 */
#include "CryptoTools/crypto_openssl.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>

#include <cstring>
#include <memory>

using test::Bytes;

namespace {

int Size(const Bytes& bytes) {
    return static_cast<int>(bytes.size());
}

// The parts are big-endian byte strings without leading length or sign, the form that both the
// library's calls and BN_bin2bn are given.
struct KeyPair {
    // The exponent 01 00 01 is 65537. The other parts are empty until the constructor fills them.
    Bytes e = {1, 0, 1}, d, p, q, dp, dq, qInverse, n;

    // Gives every part the room of the modulus, 128 bytes for 1024 bits, which is enough for the
    // largest of them, and afterwards cuts each to the length reported. The primes and the CRT
    // values take about half of it.
    explicit KeyPair(int bits) {
        // The index ties a part to its length, so this order must be that of the arguments below:
        // d is 0 and n is 6.
        Bytes* const parts[] = {&d, &p, &q, &dp, &dq, &qInverse, &n};
        int lengths[7] = {};
        for (Bytes* part : parts)
            part->resize(static_cast<std::size_t>(bits / 8));
        // EXPECT and not ASSERT, because gtest's fatal assertions can't be used in a constructor.
        EXPECT_EQ(SYS_RSA_generate_key(bits, e.data(), Size(e), d.data(), &lengths[0], p.data(),
                                       &lengths[1], q.data(), &lengths[2], dp.data(), &lengths[3],
                                       dq.data(), &lengths[4], qInverse.data(), &lengths[5],
                                       n.data(), &lengths[6]),
                  0);
        for (int i = 0; i < 7; ++i)
            parts[i]->resize(static_cast<std::size_t>(lengths[i]));
    }

    // The call isn't told how large out is. The caller must have sized it to the modulus, for
    // instance 128 bytes for 1024 bits; this holds for PrivateOperation and Oaep, too.
    int PublicOperation(const Bytes& in, Bytes& out, int padding) const {
        return SYS_RSA_exp(in.data(), Size(in), e.data(), Size(e), n.data(), Size(n), out.data(),
                           padding);
    }
    // Passes no modulus: p and q stand in for it, together with the CRT exponents and the
    // coefficient.
    int PrivateOperation(const Bytes& in, Bytes& out, int padding) const {
        return SYS_RSA_exp_crt(in.data(), Size(in), e.data(), Size(e), d.data(), Size(d), p.data(),
                               Size(p), q.data(), Size(q), dp.data(), Size(dp), dq.data(), Size(dq),
                               qInverse.data(), Size(qInverse), out.data(), padding);
    }
    int Oaep(const Bytes& message, const Bytes& label, int algorithm, Bytes& out) const {
        return SYS_RSA_OAEP_Encrypt(message.data(), Size(message), e.data(), Size(e), n.data(),
                                    Size(n), label.data(), Size(label), algorithm, out.data());
    }
    // Takes a finished hash, not the message. The salt length has to be the signer's exactly; a
    // signature made with 12 is refused for 13.
    int Verify(const Bytes& hash, const Bytes& signature, int saltLength, int algorithm) const {
        return SYS_RSA_PSS_Verify(hash.data(), Size(hash), signature.data(), Size(signature),
                                  e.data(), Size(e), n.data(), Size(n), saltLength, algorithm);
    }
};

// The same key in the hands of OpenSSL's own interface.
class Peer {
public:
    // Gathers the parts in a builder, turns them into parameters and imports these as a key pair.
    // The failing of a step shows in the two expectations, since the calls between them aren't
    // checked.
    explicit Peer(const KeyPair& key) {
        OSSL_PARAM_BLD* builder = OSSL_PARAM_BLD_new();
        const std::pair<const char*, const Bytes*> parts[] = {
            {OSSL_PKEY_PARAM_RSA_N, &key.n},
            {OSSL_PKEY_PARAM_RSA_E, &key.e},
            {OSSL_PKEY_PARAM_RSA_D, &key.d},
            {OSSL_PKEY_PARAM_RSA_FACTOR1, &key.p},
            {OSSL_PKEY_PARAM_RSA_FACTOR2, &key.q},
            {OSSL_PKEY_PARAM_RSA_EXPONENT1, &key.dp},
            {OSSL_PKEY_PARAM_RSA_EXPONENT2, &key.dq},
            {OSSL_PKEY_PARAM_RSA_COEFFICIENT1, &key.qInverse}};
        BIGNUM* numbers[8];
        for (int i = 0; i < 8; ++i) {
            // The builder keeps only a pointer to a pushed number, so all eight must live until
            // OSSL_PARAM_BLD_to_param has run; they are freed after that.
            numbers[i] = BN_bin2bn(parts[i].second->data(), Size(*parts[i].second), nullptr);
            OSSL_PARAM_BLD_push_BN(builder, parts[i].first, numbers[i]);
        }
        OSSL_PARAM* params = OSSL_PARAM_BLD_to_param(builder);
        EVP_PKEY_CTX* maker = EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr);
        EVP_PKEY_fromdata_init(maker);
        EXPECT_EQ(EVP_PKEY_fromdata(maker, &m_key, EVP_PKEY_KEYPAIR, params), 1);
        EVP_PKEY_CTX_free(maker);
        OSSL_PARAM_free(params);
        OSSL_PARAM_BLD_free(builder);
        for (BIGNUM* number : numbers)
            BN_free(number);
        m_context = EVP_PKEY_CTX_new(m_key, nullptr);
        // Proves that the generated parts fit together, for instance that n is the product of p
        // and q. It has its own context, so m_context stays unused until the first operation.
        EVP_PKEY_CTX* checker = EVP_PKEY_CTX_new(m_key, nullptr);
        EXPECT_EQ(EVP_PKEY_check(checker), 1);
        EVP_PKEY_CTX_free(checker);
    }
    ~Peer() {
        EVP_PKEY_CTX_free(m_context);
        EVP_PKEY_free(m_key);
    }
    // A copy would free the same key and context a second time.
    Peer(const Peer&) = delete;
    Peer& operator=(const Peer&) = delete;

    // The init call comes first because it starts the operation that the settings then belong to.
    // Without a digest the padding takes no hash, as with PKCS #1 v1.5.
    Bytes Decrypt(const Bytes& data, int padding, const EVP_MD* digest = nullptr,
                  const Bytes& label = {}) {
        EVP_PKEY_decrypt_init(m_context);
        EVP_PKEY_CTX_set_rsa_padding(m_context, padding);
        if (digest != nullptr) {
            EVP_PKEY_CTX_set_rsa_oaep_md(m_context, digest);
            // OAEP uses a hash for the label and one for the mask generation. Both are set alike,
            // which is what the tests expect of the library.
            EVP_PKEY_CTX_set_rsa_mgf1_md(m_context, digest);
            // The context takes ownership of the label and frees it with OpenSSL's allocator,
            // hence the duplicate. An unset label means the same as an empty one.
            if (!label.empty())
                EVP_PKEY_CTX_set0_rsa_oaep_label(
                    m_context, OPENSSL_memdup(label.data(), label.size()), Size(label));
        }
        return Run(EVP_PKEY_decrypt, data);
    }
    // Applies the public key and strips the padding. As no signature digest is set, the bare
    // payload comes back, without a check for an encoded hash.
    Bytes RecoverSigned(const Bytes& signature) {
        EVP_PKEY_verify_recover_init(m_context);
        EVP_PKEY_CTX_set_rsa_padding(m_context, RSA_PKCS1_PADDING);
        return Run(EVP_PKEY_verify_recover, signature);
    }
    // The salt length can be set only once the padding is PSS, so the order matters. The hash is
    // signed as given and must have the digest's length.
    Bytes SignPss(const Bytes& hash, const EVP_MD* digest, int saltLength) {
        EVP_PKEY_sign_init(m_context);
        EVP_PKEY_CTX_set_rsa_padding(m_context, RSA_PKCS1_PSS_PADDING);
        EVP_PKEY_CTX_set_signature_md(m_context, digest);
        EVP_PKEY_CTX_set_rsa_pss_saltlen(m_context, saltLength);
        return Run(EVP_PKEY_sign, hash);
    }

private:
    // A template because decrypting, recovering and signing share one signature: context, output,
    // its length, input, its length.
    template <typename Operation>
    Bytes Run(Operation operation, const Bytes& in) {
        // Room for a modulus of up to 4096 bits. The call replaces length by the bytes it wrote.
        Bytes out(512);
        std::size_t length = out.size();
        EXPECT_EQ(operation(m_context, out.data(), &length, in.data(), in.size()), 1);
        out.resize(length);
        return out;
    }

    EVP_PKEY* m_key = nullptr;
    EVP_PKEY_CTX* m_context = nullptr;
};

struct HashCase {
    int algorithm;
    // The function rather than its result, since calling it isn't possible in a constant
    // expression.
    const EVP_MD* (*digest)();
};
constexpr HashCase hashCases[] = {
    {SYS_HASH_MD5, EVP_md5},       {SYS_HASH_SHA1, EVP_sha1},     {SYS_HASH_SHA224, EVP_sha224},
    {SYS_HASH_SHA256, EVP_sha256}, {SYS_HASH_SHA384, EVP_sha384}, {SYS_HASH_SHA512, EVP_sha512},
};

} // namespace

TEST(Rsa, GeneratedKeyWorksWithPeer) {
    const KeyPair key(1024);
    Peer peer(key);
    const Bytes message = {'h', 'e', 'l', 'l', 'o'};
    Bytes result(128);
    ASSERT_EQ(key.PublicOperation(message, result, RSA_PKCS1_PADDING), 0);
    EXPECT_EQ(peer.Decrypt(result, RSA_PKCS1_PADDING), message);
    ASSERT_EQ(key.PrivateOperation(message, result, RSA_PKCS1_PADDING), 0);
    EXPECT_EQ(peer.RecoverSigned(result), message);
}

TEST(Rsa, RefusesBadExponentsOfNewKeys) {
    unsigned char out[128];
    int length = 0;
    // All seven outputs share one buffer and one length, as these calls must fail and nobody reads
    // a key from them.
    const auto generate = [&](const Bytes& e) {
        return SYS_RSA_generate_key(1024, e.data(), Size(e), out, &length, out, &length, out,
                                    &length, out, &length, out, &length, out, &length, out,
                                    &length);
    };
    testing::internal::CaptureStderr();
    // Nine bytes are refused without any output, whereas the exponents below are refused with a
    // message from OpenSSL.
    EXPECT_EQ(generate(Bytes(9, 1)), -1);
    EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
    // Empty, 0, 1 and 4: an RSA exponent must be odd and greater than 1.
    for (const Bytes& e : {Bytes{}, Bytes{0}, Bytes{1}, Bytes{4}}) {
        testing::internal::CaptureStderr();
        EXPECT_EQ(generate(e), -1);
        EXPECT_EQ(testing::internal::GetCapturedStderr().rfind("OpenSSL error: error:", 0), 0U);
    }
}

TEST(Rsa, FailurePrintsItsReasonAndKeepsHostErrors) {
    const KeyPair key(1024);
    const Bytes tooLong(129, 1);
    Bytes out(128);
    for (bool hostHasError : {false, true}) {
        ERR_clear_error();
        if (hostHasError)
            ERR_raise(ERR_LIB_USER, 42);
        // 0 in the first round, the host's own error in the second. Peeking leaves it in the queue
        // for the comparison.
        const unsigned long before = ERR_peek_last_error();
        for (bool isPublic : {true, false}) {
            testing::internal::CaptureStderr();
            EXPECT_EQ(isPublic ? key.PublicOperation(tooLong, out, RSA_NO_PADDING)
                               : key.PrivateOperation(tooLong, out, RSA_NO_PADDING),
                      -1);
            const std::string text = testing::internal::GetCapturedStderr();
            EXPECT_NE(text.find("data too large for key size\n"), std::string::npos) << text;
            EXPECT_EQ(ERR_peek_last_error(), before);
        }
    }
}

TEST(Rsa, OaepIsReadByPeer) {
    // 1024 bits wouldn't do: OAEP with SHA-512 takes 2 * 64 + 2 = 130 bytes, more than such a
    // modulus has.
    const KeyPair key(2048);
    Peer peer(key);
    const Bytes message = {1, 2, 3};
    Bytes encrypted(256);
    for (const HashCase& hash : hashCases) {
        SCOPED_TRACE(hash.algorithm);
        for (const Bytes& label : {Bytes{}, Bytes{7, 8}}) {
            ASSERT_EQ(key.Oaep(message, label, hash.algorithm, encrypted), 0);
            EXPECT_EQ(peer.Decrypt(encrypted, RSA_PKCS1_OAEP_PADDING, hash.digest(), label),
                      message);
        }
    }
    // The longest message for SHA-256: 256 - 2 * 32 - 2 = 190 bytes. One more fails below.
    EXPECT_EQ(key.Oaep(Bytes(190, 1), {}, SYS_HASH_SHA256, encrypted), 0);
    EXPECT_EQ(key.Oaep(message, {}, SYS_HASH_MD2, encrypted), -1);
    // ERR_peek_error shows the oldest entry, so what the MD2 call may have left must go first.
    ERR_clear_error();
    EXPECT_EQ(key.Oaep(Bytes(191, 1), {}, SYS_HASH_SHA256, encrypted), -1);
    EXPECT_EQ(ERR_GET_REASON(ERR_peek_error()), RSA_R_DATA_TOO_LARGE_FOR_KEY_SIZE);
}

TEST(Rsa, PssAcceptsOnlyThePeersSignature) {
    const KeyPair key(2048);
    Peer peer(key);
    for (const HashCase& hash : hashCases) {
        SCOPED_TRACE(hash.algorithm);
        const Bytes digest(static_cast<std::size_t>(SYS_Hash_Algo_Length(hash.algorithm)), 0x5a);
        Bytes signature = peer.SignPss(digest, hash.digest(), 12);
        EXPECT_EQ(key.Verify(digest, signature, 12, hash.algorithm), 0);
        EXPECT_EQ(key.Verify(digest, signature, 13, hash.algorithm), -1);
        EXPECT_EQ(key.Verify(Bytes(digest.size(), 0x5b), signature, 12, hash.algorithm), -1);
        signature.back() ^= 1;
        EXPECT_EQ(key.Verify(digest, signature, 12, hash.algorithm), -1);
        // Drops the byte just altered; the remaining 255 bytes are refused for their length.
        signature.pop_back();
        EXPECT_EQ(key.Verify(digest, signature, 12, hash.algorithm), -1);
    }
    ERR_clear_error();
    // As a number the signature equals the modulus. It has the right length but is out of range,
    // and the refusal must leave no error behind.
    EXPECT_EQ(key.Verify(Bytes(32), key.n, 12, SYS_HASH_SHA256), -1);
    EXPECT_EQ(ERR_peek_error(), 0U);
}
