// The only way to go on with a digest that somebody else has begun.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "CardKeys.h"

#include "OpenSsl.h"
#include "Tlv.h"

#include <openssl/core_names.h>
#include <openssl/ecdsa.h>
#include <openssl/objects.h>
#include <openssl/pem.h>
#include <openssl/rsa.h>
#include <openssl/sha.h>

#include <algorithm>
#include <stdexcept>

namespace test {

enum class Use { Sign, Decrypt, Derive };

// One row of the table in the constructor: what the low half of an algorithm reference stands for.
struct CardAlgorithm::Scheme {
    std::uint8_t reference; // its low half
    int keyType;
    Use use;
    // For RSA one of OpenSSL's padding constants; 0 for elliptic curves, and Sign then sets none.
    int padding;
};

namespace {

// The high half of the reference selects the digest: 0x42 >> 4 is 4, so SHA-256. Null means that
// the data are taken as they come, and FinishDigest and Digest refuse to work with it.
const EVP_MD* DigestOf(std::uint8_t reference) {
    switch (reference >> 4) {
    case 0:
        return nullptr;
    case 1:
        return EVP_sha1();
    case 3:
        return EVP_sha224();
    case 4:
        return EVP_sha256();
    case 5:
        return EVP_sha384();
    case 6:
        return EVP_sha512();
    default:
        throw std::invalid_argument("no such algorithm");
    }
}

// Those of the chaining value and of the number of bits, as the terminal gives them.
std::vector<SHA_LONG*> WordsOf(SHA_CTX& context) {
    // SHA_CTX has its chaining value in separate fields, so it needs this overload, which the
    // compiler prefers to the template below. Nh comes before Nl because the number of bits
    // arrives with its high part first.
    return {&context.h0, &context.h1, &context.h2, &context.h3,
            &context.h4, &context.Nh, &context.Nl};
}

template <typename Context>
auto WordsOf(Context& context) {
    // The type comes from the context: 32-bit words for SHA-256 and 64-bit words for SHA-512.
    std::vector<decltype(&context.Nh)> words;
    for (auto& word : context.h)
        words.push_back(&word);
    words.insert(words.end(), {&context.Nh, &context.Nl});
    return words;
}

// Puts the terminal's state into a fresh context and hashes the rest from there. As the number of
// bits is part of the state, the final padding covers the whole message: after a block of 512
// bits, a rest of 3 bytes is closed with the length 536.
template <typename Context>
Bytes Finish(int (*init)(Context*), int (*update)(Context*, const void*, std::size_t),
             int (*final)(unsigned char*, Context*), const Bytes& state, const Bytes& rest) {
    Context context;
    // Still needed although the words are replaced: it also sets the count of buffered bytes to
    // zero. The state therefore has to be one after whole blocks.
    init(&context);
    const auto words = WordsOf(context);
    constexpr std::size_t kWidth = sizeof context.Nh;
    // Seven words of 4 bytes make 28 for SHA-1, ten make 40 for SHA-256, and ten of 8 bytes make
    // 80 for SHA-512. The loop below relies on this, as it reads without looking for the end.
    Require(state.size() == words.size() * kWidth, "not the state of this digest");
    auto byte = state.begin();
    for (auto* word : words) {
        *word = 0;
        for (std::size_t i = 0; i < kWidth; ++i)
            *word = *word << 8 | *byte++;
    }
    // Large enough for every digest; FinishDigest cuts it to the right length.
    Bytes digest(EVP_MAX_MD_SIZE);
    update(&context, rest.data(), rest.size());
    final(digest.data(), &context);
    return digest;
}

// Calls the function twice: without a buffer it gives the greatest length possible, with one the
// true length. Decrypting with a 2048-bit key may announce 256 bytes and deliver 16, hence the
// resize at the end.
template <typename Function>
Bytes Result(Function function, EVP_PKEY_CTX* context, const Bytes& input) {
    std::size_t length = 0;
    Require(function(context, nullptr, &length, input.data(), input.size()) == 1,
            "the key refuses the data");
    Bytes result(length);
    Require(function(context, result.data(), &length, input.data(), input.size()) == 1,
            "the key refuses the data");
    result.resize(length);
    return result;
}

Bytes BareSignature(const Bytes& der, int bits) {
    const unsigned char* start = der.data();
    const Handle<ECDSA_SIG> numbers(d2i_ECDSA_SIG(nullptr, &start, static_cast<long>(der.size())),
                                    ECDSA_SIG_free);
    // Rounded up to whole bytes: 256 bits give 32, and 521 give 66. A number with leading zeros
    // still fills its half, so that the receiver can split the signature in the middle.
    const int half = (bits + 7) / 8;
    return Joined({BytesOf(ECDSA_SIG_get0_r(numbers.get()), half),
                   BytesOf(ECDSA_SIG_get0_s(numbers.get()), half)});
}

Bytes DerSignature(const Bytes& bare) {
    const int half = static_cast<int>(bare.size() / 2);
    const Handle<ECDSA_SIG> numbers(ECDSA_SIG_new(), ECDSA_SIG_free);
    // The signature takes over both numbers, so they must not be freed separately.
    ECDSA_SIG_set0(numbers.get(), BN_bin2bn(bare.data(), half, nullptr),
                   BN_bin2bn(bare.data() + half, half, nullptr));
    Bytes der(i2d_ECDSA_SIG(numbers.get(), nullptr));
    // i2d_ECDSA_SIG moves the pointer behind what it wrote, so it gets a copy of the start.
    unsigned char* start = der.data();
    i2d_ECDSA_SIG(numbers.get(), &start);
    return der;
}

} // namespace

Key LoadKey(const std::string& name) {
    const std::string pem = ReadFile(TEST_KEYS "/" + name);
    // The BIO reads from the string without copying it, so pem has to live longer than file.
    const Handle<BIO> file(BIO_new_mem_buf(pem.data(), static_cast<int>(pem.size())), BIO_free_all);
    return Key(PEM_read_bio_PrivateKey(file.get(), nullptr, nullptr, nullptr), EVP_PKEY_free);
}

Key TestRsaKey() {
    return LoadKey("rsa.pem");
}

Key TestEcKey() {
    return LoadKey("ec.pem");
}

Key NewRsaKey(std::size_t bits) {
    // OpenSSL takes the number of bits from variable arguments as a size_t, so its type must stay
    // that.
    return Key(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", bits), EVP_PKEY_free);
}

Key NewEcKey(const char* curve) {
    return Key(EVP_EC_gen(curve), EVP_PKEY_free);
}

Certificate NewCertificate(const std::string& holder, long serialNumber, const Key& key) {
    Certificate certificate(X509_new(), X509_free);
    X509* const x = certificate.get();
    X509_set_version(x, X509_VERSION_3);
    ASN1_INTEGER_set(X509_get_serialNumber(x), serialNumber);
    ASN1_TIME_set_string_X509(X509_getm_notBefore(x), kNotBefore);
    ASN1_TIME_set_string_X509(X509_getm_notAfter(x), kNotAfter);
    X509_NAME* const name = X509_get_subject_name(x);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>(holder.c_str()), -1, -1, 0);
    // The same name as holder and issuer, as fits a certificate signed with its own key.
    X509_set_issuer_name(x, name);
    X509_set_pubkey(x, key.get());
    // Has to come last, because the signature covers all that was set before.
    X509_sign(x, key.get(), EVP_sha256());
    return certificate;
}

Bytes DerOf(const Certificate& certificate) {
    Bytes der(static_cast<std::size_t>(i2d_X509(certificate.get(), nullptr)));
    unsigned char* end = der.data();
    i2d_X509(certificate.get(), &end);
    return der;
}

// Splits the reference: 0x42 gives SHA-256 from its high half, and from its low half RSA
// signatures with PKCS #1 padding. Either half throws if it is unknown.
CardAlgorithm::CardAlgorithm(std::uint8_t reference) : m_digest(DigestOf(reference)) {
    // Static, because m_scheme points into the table after the constructor has returned.
    static constexpr Scheme kSchemes[] = {
        {0x2, EVP_PKEY_RSA, Use::Sign, RSA_PKCS1_PADDING},
        {0x4, EVP_PKEY_EC, Use::Sign, 0},
        {0x5, EVP_PKEY_RSA, Use::Sign, RSA_PKCS1_PSS_PADDING},
        {0xa, EVP_PKEY_RSA, Use::Decrypt, RSA_PKCS1_PADDING},
        {0xb, EVP_PKEY_EC, Use::Derive, 0},
        {0xd, EVP_PKEY_RSA, Use::Decrypt, RSA_PKCS1_OAEP_PADDING},
    };
    m_scheme = std::find_if(std::begin(kSchemes), std::end(kSchemes), [&](const Scheme& scheme) {
        return scheme.reference == (reference & 0x0f);
    });
    Require(m_scheme != std::end(kSchemes), "no such algorithm");
}

bool CardAlgorithm::Signs() const {
    return m_scheme->use == Use::Sign;
}

// Compares the kind of key only, not its size or curve.
bool CardAlgorithm::Fits(const Key& key) const {
    return EVP_PKEY_get_base_id(key.get()) == m_scheme->keyType;
}

Bytes CardAlgorithm::FinishDigest(const Bytes& state, const Bytes& rest) const {
    Require(m_digest != nullptr, "no digest to finish");
    const auto length = static_cast<std::size_t>(EVP_MD_get_size(m_digest));
    // SHA-224 and SHA-384 work like SHA-256 and SHA-512 with other starting values, and these are
    // in the state already. So only the cut differs: 28 of 32 bytes, or 48 of 64.
    Bytes digest = length == SHA_DIGEST_LENGTH
                       ? Finish(SHA1_Init, SHA1_Update, SHA1_Final, state, rest)
                   : length <= SHA256_DIGEST_LENGTH
                       ? Finish(SHA256_Init, SHA256_Update, SHA256_Final, state, rest)
                       : Finish(SHA512_Init, SHA512_Update, SHA512_Final, state, rest);
    digest.resize(length);
    return digest;
}

Bytes CardAlgorithm::Digest(const Bytes& message) const {
    Require(m_digest != nullptr, "no digest to make");
    return test::Digest(m_digest, message);
}

Bytes CardAlgorithm::Sign(const Key& key, const Bytes& digest) const {
    // Without a digest in the reference any length passes here, and the key decides whether it
    // takes the data.
    Require(m_digest == nullptr ||
                digest.size() == static_cast<std::size_t>(EVP_MD_get_size(m_digest)),
            "not such a digest");
    const Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY_sign_init(context.get());
    if (m_scheme->padding != 0)
        EVP_PKEY_CTX_set_rsa_padding(context.get(), m_scheme->padding);
    // With PKCS #1 padding this makes OpenSSL put the digest's identifier in front of it. Without
    // it the data are padded as they are.
    if (m_digest != nullptr)
        EVP_PKEY_CTX_set_signature_md(context.get(), m_digest);
    // Only after the padding is set, since OpenSSL refuses a salt length for any other. The salt
    // is as long as the digest, 32 bytes for SHA-256.
    if (m_scheme->padding == RSA_PKCS1_PSS_PADDING)
        EVP_PKEY_CTX_set_rsa_pss_saltlen(context.get(), RSA_PSS_SALTLEN_DIGEST);
    const Bytes signature = Result(EVP_PKEY_sign, context.get(), digest);
    return m_scheme->keyType == EVP_PKEY_EC ? BareSignature(signature, EVP_PKEY_get_bits(key.get()))
                                            : signature;
}

// A key of the wrong kind throws, but a signature of the wrong length is just not valid. For P-256
// it must have 64 bytes, which are turned into the DER form that OpenSSL expects.
bool CardAlgorithm::Verify(const Key& key, const Bytes& digest, const Bytes& signature) const {
    Require(m_scheme->keyType == EVP_PKEY_EC && Fits(key), "not a key for this algorithm");
    const std::size_t half = (EVP_PKEY_get_bits(key.get()) + 7) / 8;
    if (signature.size() != 2 * half)
        return false;
    const Bytes der = DerSignature(signature);
    const Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
    EVP_PKEY_verify_init(context.get());
    // Errors give negative numbers, so only 1 counts as valid.
    return EVP_PKEY_verify(context.get(), der.data(), der.size(), digest.data(), digest.size()) ==
           1;
}

// Depending on the scheme, the cryptogram is an RSA ciphertext or the other party's public point.
Bytes CardAlgorithm::Decipher(const Key& key, const Bytes& cryptogram) const {
    const Handle<EVP_PKEY_CTX> context(EVP_PKEY_CTX_new(key.get(), nullptr), EVP_PKEY_CTX_free);
    if (m_scheme->use == Use::Decrypt) {
        EVP_PKEY_decrypt_init(context.get());
        EVP_PKEY_CTX_set_rsa_padding(context.get(), m_scheme->padding);
        if (m_scheme->padding == RSA_PKCS1_OAEP_PADDING)
            EVP_PKEY_CTX_set_rsa_oaep_md(context.get(), m_digest);
        // Cards refuse a wrong padding. OpenSSL 3.2 and later would make up a text.
        EVP_PKEY_CTX_ctrl_str(context.get(), "rsa_pkcs1_implicit_rejection", "0");
        return Result(EVP_PKEY_decrypt, context.get(), cryptogram);
    }
    const Key peer(EVP_PKEY_new(), EVP_PKEY_free);
    // An encoded point doesn't say which curve it is on, so the curve must be copied from the
    // card's key before the point can be read.
    EVP_PKEY_copy_parameters(peer.get(), key.get());
    Require(EVP_PKEY_set1_encoded_public_key(peer.get(), cryptogram.data(), cryptogram.size()) == 1,
            "not a point of the curve");
    Bytes secret((EVP_PKEY_get_bits(key.get()) + 7) / 8);
    // Tells OpenSSL on entry how much room the buffer has.
    std::size_t length = secret.size();
    EVP_PKEY_derive_init(context.get());
    EVP_PKEY_derive_set_peer(context.get(), peer.get());
    Require(EVP_PKEY_derive(context.get(), secret.data(), &length) == 1, "no shared secret");
    return secret;
}

// RSA keys give modulus and exponent under 81 and 82, the others the curve's object identifier
// under 06 and the public point under 86.
Bytes PublicKeyObjects(const Key& key) {
    Bytes objects;
    if (EVP_PKEY_get_base_id(key.get()) == EVP_PKEY_RSA) {
        Append(objects, Encode(0x81, Parameter(key, OSSL_PKEY_PARAM_RSA_N)));
        Append(objects, Encode(0x82, Parameter(key, OSSL_PKEY_PARAM_RSA_E)));
        return objects;
    }
    char curve[32];
    EVP_PKEY_get_group_name(key.get(), curve, sizeof curve, nullptr);
    const ASN1_OBJECT* name = OBJ_nid2obj(OBJ_txt2nid(curve));
    // These are the identifier's contents without tag and length, which Encode adds. They belong
    // to OpenSSL's table and aren't freed, unlike the point below.
    const unsigned char* const start = OBJ_get0_data(name);
    Append(objects, Encode(0x06, {start, start + OBJ_length(name)}));
    unsigned char* point = nullptr;
    const std::size_t length = EVP_PKEY_get1_encoded_public_key(key.get(), &point);
    Append(objects, Encode(0x86, {point, point + length}));
    OPENSSL_free(point);
    return objects;
}

} // namespace test
