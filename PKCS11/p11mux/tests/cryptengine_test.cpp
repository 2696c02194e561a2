/*
 * Checks the software crypto of the engine against published vectors and against OpenSSL as an
 * independent peer. Block ciphers and MACs are compared byte by byte. For RSA, RsaPeer holds the
 * private key and decrypts or signs, while the engine encrypts or verifies with the public half;
 * for elliptic curves, CEcCrypto signs or a published signature is used. Each test also feeds in
 * wrong lengths, keys or encodings and expects a certain error code or at least a refusal. The
 * fixture around them makes sure that failures stay silent.
 */
#include "p11mux/crypto/cryptengine.h"

#include "CryptLib/EcCrypto.h"
#include "CryptoTools/crypto_openssl.h"
#include "CryptoTools/openssl_support.h"
#include "CryptoTools/tests/published_vectors.h"
#include "TestSupport.h"

#include <gtest/gtest.h>
#include <openssl/core_names.h>
#include <openssl/err.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <climits>
#include <memory>

using crypto::SecretVector;
using test::Bytes;
using test::FromHex;
using test::ToHex;

namespace {

SecretVector Secret(const Bytes& bytes) {
    return {bytes.begin(), bytes.end()};
}

Bytes operator+(Bytes a, const Bytes& b) {
    a.insert(a.end(), b.begin(), b.end());
    return a;
}

// The mechanism only points to the parameter, which has to live as long as the mechanism is used.
// Taking a reference that isn't const keeps temporaries out.
template <typename Parameter>
CK_MECHANISM Mechanism(CK_MECHANISM_TYPE type, Parameter& parameter) {
    return {type, &parameter, sizeof parameter};
}

// Chosen over the template for byte strings, where sizeof would give the size of the vector object
// instead of its contents. An empty string gives length 0, as ECB needs.
CK_MECHANISM Mechanism(CK_MECHANISM_TYPE type, Bytes& parameter) {
    return {type, parameter.data(), parameter.size()};
}

// What OpenSSL's own ciphers make of the same data.
Bytes Encipher(const EVP_CIPHER* cipher, const Bytes& key, const Bytes& iv, const Bytes& plain) {
    // The padding block would come from a final call, which isn't made. The input therefore has to
    // be whole blocks, and the output is as long as the input.
    Bytes output(plain.size() + 16);
    int length = 0;
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    EVP_EncryptInit_ex(context, cipher, nullptr, key.data(), iv.data());
    EVP_EncryptUpdate(context, output.data(), &length, plain.data(),
                      static_cast<int>(plain.size()));
    EVP_CIPHER_CTX_free(context);
    output.resize(plain.size());
    return output;
}

// In parts that don't fall on the blocks.
Bytes InParts(CK_MECHANISM_TYPE type, const Bytes& key, Bytes iv, const Bytes& input,
              bool isEncrypting) {
    BlockCipher cipher;
    EXPECT_EQ(cipher.Init(Mechanism(type, iv), isEncrypting), CKR_OK);
    Bytes output;
    // Steps of 11 match neither 8 nor 16: an input of 24 bytes goes in as 11, 11 and 2, while
    // blocks of 8 end at 8, 16 and 24. The cipher has to carry the rest over from part to part.
    for (std::size_t start = 0; start < input.size(); start += 11) {
        const Bytes part(input.begin() + static_cast<long>(start),
                         input.begin() + static_cast<long>(std::min(start + 11, input.size())));
        // Asked anew before each part, since the output depends on what is still pending as well
        // as on the part itself.
        Bytes written(cipher.OutputLength(part.size()));
        EXPECT_EQ(cipher.Update(Secret(key), part.data(), part.size(), written.data()), CKR_OK);
        output = output + written;
    }
    // Whole blocks went in, so nothing may be left waiting at the end.
    EXPECT_EQ(cipher.PendingLength(), 0U);
    return output;
}

// An RSA key whose private half works in OpenSSL.
class RsaPeer {
public:
    // The public numbers are set in the body because they are declared before m_key, and an
    // initializer for them would run before the key exists.
    explicit RsaPeer(unsigned int bits = 1024) : m_key(EVP_RSA_gen(bits)) {
        key.modulus = Number(OSSL_PKEY_PARAM_RSA_N);
        key.exponent = Number(OSSL_PKEY_PARAM_RSA_E);
    }

    // The data are signed as they are, not hashed here: callers pass a finished digest, or a
    // complete block of the modulus length with RSA_NO_PADDING.
    Bytes Sign(const Bytes& data, int padding, const EVP_MD* digest = nullptr, int saltLength = 0) {
        const Context context(EVP_PKEY_CTX_new(m_key.get(), nullptr));
        EVP_PKEY_sign_init(context.get());
        EVP_PKEY_CTX_set_rsa_padding(context.get(), padding);
        // With a digest, PKCS#1 padding puts the name of the algorithm before the hash. Without
        // one the bare data are padded, which a test uses as a wrong signature.
        if (digest != nullptr)
            EVP_PKEY_CTX_set_signature_md(context.get(), digest);
        // OpenSSL accepts a salt length only once PSS padding is set.
        if (padding == RSA_PKCS1_PSS_PADDING)
            EVP_PKEY_CTX_set_rsa_pss_saltlen(context.get(), saltLength);
        return Run(EVP_PKEY_sign, context, data);
    }
    Bytes Decrypt(const Bytes& data, int padding, const EVP_MD* digest = nullptr) {
        const Context context(EVP_PKEY_CTX_new(m_key.get(), nullptr));
        EVP_PKEY_decrypt_init(context.get());
        EVP_PKEY_CTX_set_rsa_padding(context.get(), padding);
        if (digest != nullptr) {
            // The mask generation takes the same digest unless another is set, which matches the
            // parameters in the test.
            EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), digest);
            // OpenSSL takes ownership of the label and frees it, so it gets a copy made with its
            // own allocator. The length leaves out the terminating zero.
            EVP_PKEY_CTX_set0_rsa_oaep_label(context.get(), OPENSSL_strdup("label"), 5);
        }
        return Run(EVP_PKEY_decrypt, context, data);
    }

    CCryptEngine::RsaPublicKey key;

private:
    using Context = std::unique_ptr<EVP_PKEY_CTX, crypto::ReleaseWith<EVP_PKEY_CTX_free>>;

    SecretVector Number(const char* name) const {
        // Has to be null, so that OpenSSL allocates the number; it is freed below.
        BIGNUM* number = nullptr;
        EVP_PKEY_get_bn_param(m_key.get(), name, &number);
        // The shortest form without leading zeros, most significant byte first. The usual exponent
        // 65537 becomes 01 00 01.
        SecretVector bytes(static_cast<std::size_t>(BN_num_bytes(number)));
        BN_bn2bin(number, bytes.data());
        BN_free(number);
        return bytes;
    }
    // Signing and decrypting have the same parameters in OpenSSL, so one function runs either. The
    // length goes in as the room in the buffer and comes back as the bytes written.
    template <typename Operation>
    static Bytes Run(Operation operation, const Context& context, const Bytes& data) {
        Bytes out(512);
        std::size_t length = out.size();
        EXPECT_EQ(operation(context.get(), out.data(), &length, data.data(), data.size()), 1);
        out.resize(length);
        return out;
    }

    std::unique_ptr<EVP_PKEY, crypto::ReleaseWith<EVP_PKEY_free>> m_key;
};

CK_RV Verify(const CK_MECHANISM& mechanism, const CCryptEngine::RsaPublicKey& key,
             const Bytes& data, const Bytes& signature) {
    return CCryptEngine::Verify_RSA(mechanism, key, data.data(), data.size(), signature.data(),
                                    signature.size());
}

// One hash and the names it has in the mechanisms. The digest is a function because OpenSSL's
// objects don't exist at compile time, and the table is constexpr.
struct DigestCase {
    const EVP_MD* (*digest)();
    CK_MECHANISM_TYPE type;
    CK_MECHANISM_TYPE pkcs1;
    CK_MECHANISM_TYPE pss;
    CK_RSA_PKCS_MGF_TYPE mgf;
};
constexpr DigestCase kDigests[] = {
    {EVP_sha1, CKM_SHA_1, CKM_SHA1_RSA_PKCS, CKM_SHA1_RSA_PKCS_PSS, CKG_MGF1_SHA1},
    {EVP_sha224, CKM_SHA224, CKM_SHA224_RSA_PKCS, CKM_SHA224_RSA_PKCS_PSS, CKG_MGF1_SHA224},
    {EVP_sha256, CKM_SHA256, CKM_SHA256_RSA_PKCS, CKM_SHA256_RSA_PKCS_PSS, CKG_MGF1_SHA256},
    {EVP_sha384, CKM_SHA384, CKM_SHA384_RSA_PKCS, CKM_SHA384_RSA_PKCS_PSS, CKG_MGF1_SHA384},
    {EVP_sha512, CKM_SHA512, CKM_SHA512_RSA_PKCS, CKM_SHA512_RSA_PKCS_PSS, CKG_MGF1_SHA512},
};

Bytes DigestOf(const EVP_MD* digest) {
    // A made-up hash of the right length, 32 bytes for SHA-256. That is enough, because the engine
    // gets finished hashes and can't know what they were made from.
    return Bytes(static_cast<std::size_t>(EVP_MD_get_size(digest)), 0x5A);
}

// Nothing may reach the terminal or the error queue of the host program, whatever fails.
class CryptEngine : public testing::Test {
protected:
    // From here on, whatever OpenSSL or the engine prints is caught and compared with nothing at
    // the end.
    void SetUp() override { testing::internal::CaptureStderr(); }
    void TearDown() override {
        EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
        // Looks at the oldest error without removing it, so one left behind also fails the tests
        // that follow in the same process. The peer's own calls have to succeed for the same
        // reason.
        EXPECT_EQ(ERR_peek_error(), 0U);
    }
};

} // namespace

TEST_F(CryptEngine, BlockCiphersWorkInParts) {
    const Bytes desPlain = FromHex(vectors::desPlain);
    const Bytes desIv = FromHex(vectors::desIv);
    const Bytes key1 = FromHex("0123456789abcdef");
    const Bytes key2 = FromHex("23456789abcdef01");
    const Bytes key3 = FromHex("456789abcdef0123");
    struct Case {
        CK_MECHANISM_TYPE type;
        Bytes key, iv, plain, expected;
    };
    // A triple DES key of 16 bytes uses its first half again as the third key, which is what
    // OpenSSL's two-key cipher does.
    std::vector<Case> cases = {
        {CKM_DES_ECB, key1, {}, desPlain, FromHex(vectors::desEcb)},
        {CKM_DES_CBC, key1, desIv, desPlain, FromHex(vectors::desCbc)},
        {CKM_DES3_ECB,
         key1 + key2 + key3,
         {},
         FromHex(vectors::des3Plain),
         FromHex(vectors::des3Ecb)},
        {CKM_DES3_CBC, key1 + key2 + key3, desIv, desPlain,
         Encipher(EVP_des_ede3_cbc(), key1 + key2 + key3, desIv, desPlain)},
        {CKM_DES3_CBC, key1 + key2, desIv, desPlain,
         Encipher(EVP_des_ede_cbc(), key1 + key2, desIv, desPlain)},
    };
    for (const vectors::Aes& v : vectors::aes) {
        const Bytes plain = FromHex(vectors::aesPlain);
        cases.push_back({CKM_AES_ECB, FromHex(v.key), {}, plain, FromHex(v.ecb)});
        cases.push_back(
            {CKM_AES_CBC, FromHex(v.key), FromHex(vectors::aesIv), plain, FromHex(v.cbc)});
    }
    for (Case& c : cases) {
        SCOPED_TRACE(testing::Message() << c.type << " " << ToHex(c.key));
        EXPECT_EQ(ToHex(InParts(c.type, c.key, c.iv, c.plain, true)), ToHex(c.expected));
        // Decrypting the expected text must lead back, which also shows mistakes that encryption
        // and decryption don't share.
        EXPECT_EQ(ToHex(InParts(c.type, c.key, c.iv, c.expected, false)), ToHex(c.plain));

        // Two parts in place.
        const std::size_t block = BlockCipher::BlockSize(c.type);
        Bytes data = c.expected;
        BlockCipher cipher;
        ASSERT_EQ(cipher.Init(Mechanism(c.type, c.iv), false), CKR_OK);
        cipher.Update(Secret(c.key), data.data(), block, data.data());
        // In CBC the second block is decrypted with the first cipher block, which the call before
        // has already overwritten with plain text. This works only if the cipher has kept a copy.
        // The data have to be longer than one block.
        cipher.Update(Secret(c.key), &data[block], data.size() - block, &data[block]);
        EXPECT_EQ(ToHex(data), ToHex(c.plain));
    }
}

TEST_F(CryptEngine, BlockCiphersRefuseWrongKeysAndParameters) {
    // The lengths lie around the valid ones: 8 for DES, 16 or 24 for triple DES, and 16, 24 or 32
    // for AES.
    const struct {
        CK_MECHANISM_TYPE type;
        std::vector<std::size_t> wrongKeys;
    } cases[] = {{CKM_DES_CBC, {0, 7, 16}}, {CKM_DES3_CBC, {0, 8, 25}}, {CKM_AES_CBC, {0, 20, 40}}};
    Bytes data(16);
    for (const auto& c : cases) {
        SCOPED_TRACE(c.type);
        BlockCipher cipher;
        // One byte too short: 7 for DES and 15 for AES. The next check has the right length but no
        // address.
        Bytes iv(BlockCipher::BlockSize(c.type) - 1);
        EXPECT_EQ(cipher.Init(Mechanism(c.type, iv), true), CKR_MECHANISM_PARAM_INVALID);
        EXPECT_EQ(cipher.Init({c.type, nullptr, iv.size() + 1}, true), CKR_MECHANISM_PARAM_INVALID);
        iv.push_back(0);
        // The key comes only with Update, so Init succeeds here and a wrong key shows up later.
        ASSERT_EQ(cipher.Init(Mechanism(c.type, iv), true), CKR_OK);
        for (std::size_t length : c.wrongKeys)
            EXPECT_EQ(cipher.Update(SecretVector(length), data.data(), data.size(), data.data()),
                      CKR_FUNCTION_FAILED)
                << length;
    }
}

TEST_F(CryptEngine, MacIsTheBeginningOfTheLastCbcBlock) {
    const Bytes key = FromHex("0123456789abcdef 23456789abcdef01 456789abcdef0123");
    const Bytes data = FromHex(vectors::desPlain);
    // Eight zeros, as a MAC starts from a zero block.
    const Bytes iv(8);
    const Bytes des3 = Encipher(EVP_des_ede3_cbc(), key, iv, data);
    const Bytes des2 = Encipher(EVP_des_ede_cbc(), key, iv, data);
    // FIPS 113, appendix: "7654321 Now is the time for ".
    const Bytes published =
        FromHex("37363534333231204e6f77206973207468652074696d6520666f722000000000");
    // The key is always the beginning of the same 24 bytes. Position 16 is where the third block
    // starts, and the MAC is its first four bytes. The refusals cover keys of the wrong length for
    // the mechanism, data that aren't whole blocks, and no data.
    const struct {
        CK_MECHANISM_TYPE type;
        std::size_t keyLength;
        Bytes data;
        std::string expected; // empty for a refusal
    } cases[] = {
        {CKM_DES_MAC, 8, published, "f1d30f68"},
        {CKM_DES3_MAC, 24, data, ToHex(&des3[16], 4)},
        {CKM_DES3_MAC, 16, data, ToHex(&des2[16], 4)},
        {CKM_DES_MAC, 16, data, ""},
        {CKM_DES3_MAC, 8, data, ""},
        {CKM_DES_MAC, 8, Bytes(9), ""},
        {CKM_DES_MAC, 8, {}, ""},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.type << " " << c.keyLength << " " << c.data.size());
        CK_BYTE mac[CCryptEngine::kMacLength];
        const CK_RV rv = CCryptEngine::ComputeMac(c.type, {key.data(), key.data() + c.keyLength},
                                                  c.data.data(), c.data.size(), mac);
        EXPECT_EQ(rv, c.expected.empty() ? CKR_FUNCTION_FAILED : CKR_OK);
        // Compares the MAC only after a success, because after a refusal the buffer may never have
        // been written.
        EXPECT_EQ(rv == CKR_OK ? ToHex(mac, sizeof mac) : "", c.expected);
    }
}

TEST_F(CryptEngine, RsaEncryptionIsReadByPeer) {
    // 1536 bits are 192 bytes, enough for OAEP with SHA-512, which needs 2 * 64 + 2 = 130 bytes
    // for itself. A key of 1024 bits has only 128.
    RsaPeer peer(1536);
    const std::size_t size = peer.key.modulus.size();
    Bytes output(size);
    const auto encrypt = [&](const CK_MECHANISM& mechanism, const Bytes& data) {
        return CCryptEngine::Encrypt_RSA(mechanism, peer.key, data.data(), data.size(),
                                         output.data());
    };

    const CK_MECHANISM pkcs1 = {CKM_RSA_PKCS, nullptr, 0};
    // PKCS#1 needs 11 bytes besides the data, so 181 of the 192 are the most that fit, and 182 are
    // refused.
    ASSERT_EQ(encrypt(pkcs1, Bytes(size - 11, 7)), CKR_OK);
    EXPECT_EQ(peer.Decrypt(output, RSA_PKCS1_PADDING), Bytes(size - 11, 7));
    EXPECT_EQ(encrypt(pkcs1, Bytes(size - 10)), CKR_DATA_LEN_RANGE);

    const CK_MECHANISM raw = {CKM_RSA_X_509, nullptr, 0};
    // Without padding the data are a number, so three bytes are encrypted as if 189 zeros stood
    // before them.
    for (std::size_t length : {std::size_t{3}, size}) {
        ASSERT_EQ(encrypt(raw, Bytes(length, 7)), CKR_OK);
        EXPECT_EQ(peer.Decrypt(output, RSA_NO_PADDING), Bytes(size - length) + Bytes(length, 7));
    }
    EXPECT_EQ(encrypt(raw, Bytes(size + 1)), CKR_DATA_LEN_RANGE);
    // Has the right length, but as a number it is larger than the modulus, which is a different
    // error from data that are too long.
    EXPECT_EQ(encrypt(raw, Bytes(size, 0xFF)), CKR_FUNCTION_FAILED);

    char label[] = "label";
    for (const DigestCase& c : kDigests) {
        SCOPED_TRACE(c.type);
        CK_RSA_PKCS_OAEP_PARAMS parameter = {c.type, c.mgf, CKZ_DATA_SPECIFIED, label, 5};
        const CK_MECHANISM oaep = Mechanism(CKM_RSA_PKCS_OAEP, parameter);
        // The longest message of OAEP: 192 - 2 * 32 - 2 = 126 bytes with SHA-256 and 62 with
        // SHA-512. One byte more has to be refused.
        const std::size_t limit = size - 2 * DigestOf(c.digest()).size() - 2;
        ASSERT_EQ(encrypt(oaep, Bytes(limit, 7)), CKR_OK);
        EXPECT_EQ(peer.Decrypt(output, RSA_PKCS1_OAEP_PADDING, c.digest()), Bytes(limit, 7));
        EXPECT_EQ(encrypt(oaep, Bytes(limit + 1, 7)), CKR_DATA_LEN_RANGE);
    }
}

TEST_F(CryptEngine, RefusesWrongPssAndOaepParameters) {
    int digest = 0;
    // The parameter is a copy that lives until the check returns, so the table's entries can be
    // passed although they are const.
    const auto check = [&](CK_MECHANISM_TYPE type, CK_RSA_PKCS_PSS_PARAMS parameter) {
        return CCryptEngine::CheckPssParameter(Mechanism(type, parameter), &digest);
    };
    EXPECT_EQ(check(CKM_SHA256_RSA_PKCS_PSS, {CKM_SHA256, CKG_MGF1_SHA256, 32}), CKR_OK);
    EXPECT_EQ(digest, SYS_HASH_SHA256);
    // In turn: a hash that isn't the mechanism's, a mask from another hash, a signature mechanism
    // in place of a hash, a hash without a mask function, and two impossible salt lengths. Both of
    // those become -2 in an int, which OpenSSL understands as "find out the length", so they have
    // to be stopped before any conversion.
    const struct {
        CK_MECHANISM_TYPE type;
        CK_RSA_PKCS_PSS_PARAMS parameter;
    } wrong[] = {
        {CKM_SHA256_RSA_PKCS_PSS, {CKM_SHA_1, CKG_MGF1_SHA1, 20}},
        {CKM_RSA_PKCS_PSS, {CKM_SHA256, CKG_MGF1_SHA1, 32}},
        {CKM_RSA_PKCS_PSS, {CKM_SHA256_RSA_PKCS, CKG_MGF1_SHA256, 32}},
        {CKM_RSA_PKCS_PSS, {CKM_MD5, 0, 16}},
        {CKM_RSA_PKCS_PSS, {CKM_SHA256, CKG_MGF1_SHA256, static_cast<CK_ULONG>(-2)}},
        {CKM_RSA_PKCS_PSS, {CKM_SHA256, CKG_MGF1_SHA256, 0xFFFFFFFE}},
    };
    for (const auto& w : wrong)
        EXPECT_EQ(check(w.type, w.parameter), CKR_MECHANISM_PARAM_INVALID) << &w - wrong;

    CK_BYTE label = 0;
    // The last length is one more than an int can hold, while the label is a single byte. It has
    // to be refused before anything is read.
    const CK_RSA_PKCS_OAEP_PARAMS wrongOaep[] = {
        {CKM_SHA256, CKG_MGF1_SHA1, CKZ_DATA_SPECIFIED, nullptr, 0},
        {CKM_SHA256, CKG_MGF1_SHA256, 0, nullptr, 0},
        {CKM_SHA256, CKG_MGF1_SHA256, CKZ_DATA_SPECIFIED, nullptr, 1},
        {CKM_SHA256, CKG_MGF1_SHA256, CKZ_DATA_SPECIFIED, &label, CK_ULONG{INT_MAX} + 1},
    };
    for (CK_RSA_PKCS_OAEP_PARAMS parameter : wrongOaep)
        EXPECT_EQ(
            CCryptEngine::CheckOaepParameter(Mechanism(CKM_RSA_PKCS_OAEP, parameter), &digest),
            CKR_MECHANISM_PARAM_INVALID);

    // A parameter shorter than the structure, and one with the structure's size of 24 but no
    // address: neither may be read.
    Bytes tooShort(8);
    for (const CK_MECHANISM& mechanism :
         {Mechanism(CKM_RSA_PKCS_PSS, tooShort), CK_MECHANISM{CKM_RSA_PKCS_PSS, nullptr, 24}})
        EXPECT_EQ(CCryptEngine::CheckPssParameter(mechanism, &digest), CKR_MECHANISM_PARAM_INVALID);
}

TEST_F(CryptEngine, HashedRsaSignatures) {
    RsaPeer peer(1536);
    for (const DigestCase& c : kDigests) {
        SCOPED_TRACE(c.type);
        const Bytes hash = DigestOf(c.digest());
        const CK_MECHANISM pkcs1 = {c.pkcs1, nullptr, 0};
        const Bytes signature = peer.Sign(hash, RSA_PKCS1_PADDING, c.digest());
        EXPECT_EQ(Verify(pkcs1, peer.key, hash, signature), CKR_OK);
        EXPECT_EQ(Verify(pkcs1, peer.key, Bytes(hash.size()), signature), CKR_SIGNATURE_INVALID);
        // Signed without a digest, so the block holds the bare hash without the name of its
        // algorithm.
        EXPECT_EQ(Verify(pkcs1, peer.key, hash, peer.Sign(hash, RSA_PKCS1_PADDING)),
                  CKR_SIGNATURE_INVALID);

        CK_RSA_PKCS_PSS_PARAMS parameter = {c.type, c.mgf, 12};
        const CK_MECHANISM pss = Mechanism(c.pss, parameter);
        const Bytes pssSignature = peer.Sign(hash, RSA_PKCS1_PSS_PADDING, c.digest(), 12);
        EXPECT_EQ(Verify(pss, peer.key, hash, pssSignature), CKR_OK);
        EXPECT_EQ(Verify(pss, peer.key, hash, signature), CKR_SIGNATURE_INVALID);
        // One byte short of the hash's length, which would otherwise make the engine read past its
        // end.
        EXPECT_EQ(Verify(pss, peer.key, Bytes(hash.size() - 1, 0x5A), pssSignature),
                  CKR_SIGNATURE_INVALID);
        // The mechanism points to this parameter, so the change reaches it. With SHA-256 the
        // longest salt is 192 - 32 - 2 = 158: a legal value, but not the 12 that were signed.
        parameter.sLen = peer.key.modulus.size() - hash.size() - 2;
        EXPECT_EQ(Verify(pss, peer.key, hash, pssSignature), CKR_SIGNATURE_INVALID);
        // One byte more can't fit any signature of this key, so now the parameter is at fault and
        // not the signature.
        ++parameter.sLen;
        EXPECT_EQ(Verify(pss, peer.key, hash, pssSignature), CKR_MECHANISM_PARAM_INVALID);
    }
    const Bytes md5 = peer.Sign(DigestOf(EVP_md5()), RSA_PKCS1_PADDING, EVP_md5());
    EXPECT_EQ(Verify({CKM_MD5_RSA_PKCS, nullptr, 0}, peer.key, DigestOf(EVP_md5()), md5), CKR_OK);
    const Bytes sha1 = peer.Sign(DigestOf(EVP_sha1()), RSA_PKCS1_PADDING, EVP_sha1());
    // The signature is good, but for another hash than the mechanism names.
    EXPECT_EQ(Verify({CKM_SHA256_RSA_PKCS, nullptr, 0}, peer.key, DigestOf(EVP_sha1()), sha1),
              CKR_SIGNATURE_INVALID);
}

TEST_F(CryptEngine, RsaSignatureBlocks) {
    RsaPeer peer;
    // Begins with 0xBB, the padding byte of the ISO 9796 cases, so removing padding too eagerly
    // would eat into the data.
    const Bytes data = {0xBB, 2, 3};
    const Bytes trailer(21, 0xBC);
    // The block that the signature opens to is start, padding and end, filled up to the 128 bytes
    // of the modulus. The first case has 2 + 122 + 4. The wrong ones change a single thing each,
    // such as the block type, the separator, an early zero in the padding or a byte after the
    // data.
    const struct {
        CK_MECHANISM_TYPE type;
        Bytes start;
        CK_BYTE padding; // up to the modulus length
        Bytes end;
        CK_RV expected;
    } cases[] = {
        {CKM_RSA_PKCS, {0, 1}, 0xFF, Bytes{0} + data, CKR_OK},
        {CKM_RSA_PKCS, {0, 1}, 0xFF, Bytes{1} + data, CKR_SIGNATURE_INVALID},
        {CKM_RSA_PKCS, {0, 2}, 0xFF, Bytes{0} + data, CKR_SIGNATURE_INVALID},
        {CKM_RSA_PKCS, {0, 1}, 0xFF, Bytes{0} + data + Bytes{9}, CKR_SIGNATURE_INVALID},
        {CKM_RSA_PKCS, {0, 1, 0xFF, 0}, 0xFF, Bytes{0} + data, CKR_SIGNATURE_INVALID},
        {CKM_RSA_X_509, {}, 0, data, CKR_OK},
        {CKM_RSA_X_509, {}, 0, data + Bytes{0}, CKR_SIGNATURE_INVALID},
        {CKM_RSA_9796, {0x4B}, 0xBB, Bytes{0xBA} + data + trailer, CKR_OK},
        {CKM_RSA_9796, {0x4A}, 0xBB, data + trailer, CKR_OK},
        {CKM_RSA_9796, {0x4B}, 0xBB, Bytes{0xBA, 0xBA} + data + trailer, CKR_SIGNATURE_INVALID},
        {CKM_RSA_9796, {0x4C}, 0xBB, Bytes{0xBA} + data + trailer, CKR_SIGNATURE_INVALID},
        {CKM_RSA_9796, {0x6A}, 0xBB, data + trailer, CKR_SIGNATURE_INVALID},
        {CKM_SHA_1, {0, 1}, 0xFF, Bytes{0} + data, CKR_SIGNATURE_INVALID},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        const std::size_t filled = peer.key.modulus.size() - c.start.size() - c.end.size();
        // Signing without padding lets the test decide every byte of the block, including blocks
        // that no proper signer would make.
        const Bytes signature =
            peer.Sign(c.start + Bytes(filled, c.padding) + c.end, RSA_NO_PADDING);
        const CK_MECHANISM mechanism = {c.type, nullptr, 0};
        EXPECT_EQ(Verify(mechanism, peer.key, data, signature), c.expected);
        // Only a number stays the same with a zero before it.
        EXPECT_EQ(Verify(mechanism, peer.key, Bytes{0} + data, signature),
                  c.type == CKM_RSA_X_509 ? c.expected : CKR_SIGNATURE_INVALID);
        // Empty data are refused by themselves, before the signature or even the mechanism
        // matters.
        EXPECT_EQ(Verify(mechanism, peer.key, {}, signature), CKR_DATA_INVALID);
    }

    // Data that fill the block, and too short a padding.
    const Bytes message(peer.key.modulus.size() - 22, 0x11);
    EXPECT_EQ(Verify({CKM_RSA_9796, nullptr, 0}, peer.key, message,
                     peer.Sign(Bytes{0x6A} + message + trailer, RSA_NO_PADDING)),
              CKR_OK);
    // 118 bytes leave room for seven bytes of padding, and PKCS#1 demands at least eight.
    const Bytes longest(peer.key.modulus.size() - 10, 0x11);
    EXPECT_EQ(Verify({CKM_RSA_PKCS, nullptr, 0}, peer.key, longest,
                     peer.Sign(Bytes{0, 1} + Bytes(7, 0xFF) + Bytes{0} + longest, RSA_NO_PADDING)),
              CKR_SIGNATURE_INVALID);
}

TEST_F(CryptEngine, RefusesImpossibleRsaSignaturesAndKeys) {
    RsaPeer peer;
    const Bytes data(20, 1);
    const Bytes modulus(peer.key.modulus.begin(), peer.key.modulus.end());
    CK_RSA_PKCS_PSS_PARAMS parameter = {CKM_SHA_1, CKG_MGF1_SHA1, 20};
    const CK_MECHANISM pss = Mechanism(CKM_RSA_PKCS_PSS, parameter);
    const CK_MECHANISM pkcs1 = {CKM_RSA_PKCS, nullptr, 0};
    // The lengths are none, one too few and one too many. The modulus itself has the right length,
    // but a signature has to be a smaller number.
    for (const CK_MECHANISM& mechanism : {pkcs1, pss})
        for (const Bytes& signature : {Bytes{}, Bytes(127, 1), Bytes(129), modulus})
            EXPECT_EQ(Verify(mechanism, peer.key, data, signature), CKR_SIGNATURE_INVALID);

    const Bytes exponent = {1, 0, 1};
    // The moduli are empty, 1, zero, written with a leading zero, even, or over OpenSSL's limit of
    // 16384 bits. The one of 385 bytes is refused for its exponent of 65 bits, as OpenSSL allows
    // 64 for moduli over 3072 bits. The remaining exponents are empty, zero and as large as the
    // modulus.
    const struct {
        Bytes modulus, exponent;
    } keys[] = {
        {{}, exponent},
        {{1}, {1}},
        {Bytes(128), exponent},
        {Bytes{0} + modulus, exponent},
        {Bytes(128, 0x80), exponent},
        {Bytes(2049, 0x81), exponent},
        {Bytes(385, 0x81), Bytes(9, 1)},
        {modulus, {}},
        {modulus, {0}},
        {modulus, modulus},
    };
    for (const auto& k : keys) {
        SCOPED_TRACE(&k - keys);
        const CCryptEngine::RsaPublicKey key = {Secret(k.modulus), Secret(k.exponent)};
        Bytes output(k.modulus.size());
        // The signature is as long as the modulus, so its length can't be the reason. For the
        // empty modulus it is empty too, and the key's error still has to come first.
        for (const CK_MECHANISM& mechanism : {pkcs1, pss})
            EXPECT_EQ(Verify(mechanism, key, data, Bytes(k.modulus.size(), 1)),
                      CKR_FUNCTION_FAILED);
        EXPECT_EQ(CCryptEngine::Encrypt_RSA(pkcs1, key, data.data(), 1, output.data()),
                  CKR_FUNCTION_FAILED);
    }
}

namespace {

// The curve's object identifier in DER: tag 6, length 8 and the eight bytes of
// 1.2.840.10045.3.1.7.
const Bytes kP256 = FromHex("06082a8648ce3d030107");

CK_RV VerifyEc(const Bytes& curve, const Bytes& point, const Bytes& digest,
               const Bytes& signature) {
    return CCryptEngine::Verify_EC({Secret(curve), Secret(point)}, digest.data(), digest.size(),
                                   signature.data(), signature.size());
}

Bytes ToBytes(const VC::ByteVector& bytes) {
    return {bytes.begin(), bytes.end()};
}

} // namespace

TEST_F(CryptEngine, PublishedEcSignature) {
    // RFC 6979, A.2.5: "sample" with SHA-256.
    const Bytes point = FromHex("0460FED4BA255A9D31C961EB74C6356D68C049B8923B61FA6CE669622E60F29FB6"
                                "7903FE1008B8BC99A41AE9E95628BC64F2F1B20C2D7E9F5177A3C294D4462299");
    const Bytes signature =
        FromHex("EFD48B2AACB6A8FD1140DD9CD45E81D69D2C877B56AAF991C34D0EA84EAF3716"
                "F7CB1C942D657C41D436C7A1B6E29F65F3E900DBB9AFF4064DC4AB2F843ACDA8");
    Bytes digest(32);
    SYS_SHA256("sample", 6, digest.data());

    EXPECT_EQ(VerifyEc(kP256, point, digest, signature), CKR_OK);
    // The same point inside an OCTET STRING, tag 4 and length 65; both forms have to work.
    EXPECT_EQ(VerifyEc(kP256, Bytes{4, 65} + point, digest, signature), CKR_OK);

    EXPECT_EQ(VerifyEc(kP256, point, Bytes(32), signature), CKR_SIGNATURE_INVALID);
    EXPECT_EQ(VerifyEc(kP256, point, {}, signature), CKR_DATA_INVALID);
    // Zeros and 0xFF have the right length, but neither number may be zero or reach the order of
    // the curve. The last one is good except for two bytes too many.
    for (const Bytes& other : {Bytes{}, Bytes(64), Bytes(64, 0xFF), signature + Bytes{0, 0}})
        EXPECT_EQ(VerifyEc(kP256, point, digest, other), CKR_SIGNATURE_INVALID);

    Bytes offCurve = point;
    // Changes the lowest bit of y, so the point has the right form but doesn't fit the equation of
    // the curve.
    offCurve.back() ^= 1;
    // Among these are an OCTET STRING without contents, one that holds the point at infinity, and
    // a compressed point. Only success is ruled out, as the error may differ.
    for (const Bytes& wrong : {Bytes{}, Bytes{4}, Bytes{4, 65}, Bytes{4, 1, 0}, Bytes(65),
                               Bytes{3} + Bytes(32, 1), offCurve})
        EXPECT_NE(VerifyEc(kP256, wrong, digest, signature), CKR_OK) << ToHex(wrong);
    // A tag without length, an empty identifier, an identifier that names no curve, and an empty
    // SEQUENCE. Their signature length is 0.
    for (const Bytes& curve : {Bytes{}, Bytes{6}, Bytes{6, 0}, Bytes{6, 1, 42}, Bytes{48, 0}}) {
        EXPECT_EQ(VerifyEc(curve, point, digest, signature), CKR_FUNCTION_FAILED) << ToHex(curve);
        EXPECT_EQ(CCryptEngine::EcSignatureLength(Secret(curve)), 0U);
    }
}

TEST_F(CryptEngine, EcPointsOfAllForms) {
    const struct {
        const char* name;
        Bytes curve;
        const char* scalar;
        std::size_t signatureLength;
        Bytes header; // of the OCTET STRING around the point
    } cases[] = {
        // The bare point begins 04 3F 04, like an OCTET STRING of that length.
        {"1 2 840 10045 3 1 7", kP256, "4EFC", 64, {4, 65}},
        {"1 3 132 0 35", FromHex("06052b81040023"), "1234", 132, {4, 0x81, 133}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        VC::CEcCrypto peer;
        peer.SetParameters(c.name);
        peer.SetPrivateKey(VC::ByteVector(c.scalar), true);
        VC::ByteVector x, y, r, s;
        peer.GetPublicKey(x, y);
        // The same 20 bytes of 0x5A that are verified below, written in hex.
        peer.Sign(VC::ByteVector("5A5A5A5A5A5A5A5A5A5A5A5A5A5A5A5A5A5A5A5A"), r, s);
        // Joined without lengths, so each coordinate has to come in full width, and so do r and s;
        // a missing leading zero would shift the second half.
        const Bytes point = Bytes{4} + ToBytes(x) + ToBytes(y);
        const Bytes signature = ToBytes(r) + ToBytes(s);
        EXPECT_EQ(CCryptEngine::EcSignatureLength(Secret(c.curve)), c.signatureLength);
        EXPECT_EQ(VerifyEc(c.curve, point, Bytes(20, 0x5A), signature), CKR_OK);
        EXPECT_EQ(VerifyEc(c.curve, c.header + point, Bytes(20, 0x5A), signature), CKR_OK);
    }
}
