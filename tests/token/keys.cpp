/*
 * Does the cryptography of the test card with OpenSSL: it signs, decrypts and derives, generates
 * key pairs, and makes and reads certificates. A KeyOperation checks mechanism, key and parameters
 * when it is made; Run then builds an OpenSSL key from the object's attributes and does the work.
 * Keys stay plain attributes between calls, and LoadPrivateKey is the one way from them to
 * OpenSSL, for operations, checks and certificates alike. Errors leave as a Failure with the
 * PKCS#11 code to answer.
 */
#include "keys.h"

#include "CryptoTools/openssl_support.h"
#include "RsaNumbers.h"

#include <openssl/core_names.h>
#include <openssl/param_build.h>
#include <openssl/rand.h>
#include <openssl/x509.h>

#include <algorithm>
#include <cstdint>
#include <memory>
#include <vector>

namespace testtoken {

namespace {

// Require throws in the middle of functions, so what OpenSSL allocates goes into a handle at once.
template <typename T, auto Release>
using Handle = std::unique_ptr<T, crypto::ReleaseWith<Release>>;
using Number = Handle<BIGNUM, BN_clear_free>;
using Key = Handle<EVP_PKEY, EVP_PKEY_free>;
using KeyContext = Handle<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;
using Certificate = Handle<X509, X509_free>;

// Stands at the start of everything that calls OpenSSL.
crypto::ErrorQueueGuard UseOpenSsl() {
    // The caller must keep the returned guard in a variable, or it would end before the first
    // OpenSSL call.
    Require(crypto::OpenSslAvailable(), CKR_GENERAL_ERROR);
    return {};
}

// No copy: the pointer is good only as long as the text it was taken from.
const unsigned char* Bytes(std::string_view text) {
    return reinterpret_cast<const unsigned char*>(text.data());
}

unsigned char* Buffer(std::string& text) {
    return reinterpret_cast<unsigned char*>(text.data());
}

// The DER of an object, by its i2d function.
template <typename T>
std::string ToDer(int (*encode)(const T*, unsigned char**), const T* object) {
    // The first call only measures. A negative answer means failure and gives an empty string.
    std::string der(std::max(encode(object, nullptr), 0), '\0');
    // The encoder moves the pointer it gets to the end of its output, so it needs one of its own.
    unsigned char* end = Buffer(der);
    encode(object, &end);
    return der;
}

// The result of EVP_PKEY_sign or EVP_PKEY_decrypt.
template <typename Function>
std::string Result(Function function, EVP_PKEY_CTX* context, const std::string& input,
                   CK_RV failure) {
    // The first call, without a buffer, asks for the largest size; the second sets the real one. A
    // decrypted text of 20 bytes may need a buffer of 256 for a 2048-bit key, so the result is cut
    // afterwards.
    std::size_t length = 0;
    function(context, nullptr, &length, Bytes(input), input.size());
    std::string result(length, '\0');
    Require(function(context, Buffer(result), &length, Bytes(input), input.size()) == 1, failure);
    result.resize(length);
    return result;
}

// An ECDSA signature as PKCS#11 has it: both numbers, each half of the length.
std::string BareSignature(const std::string& der, std::size_t length) {
    const unsigned char* start = Bytes(der);
    const Handle<ECDSA_SIG, ECDSA_SIG_free> numbers(
        d2i_ECDSA_SIG(nullptr, &start, static_cast<long>(der.size())));
    // DER drops leading zeros, and the bare form needs them back. With a length of 64, r fills
    // bytes 0 to 31 and s bytes 32 to 63, even when one of them has only 31 bytes.
    const int half = static_cast<int>(length / 2);
    std::string bare(length, '\0');
    BN_bn2binpad(ECDSA_SIG_get0_r(numbers.get()), Buffer(bare), half);
    BN_bn2binpad(ECDSA_SIG_get0_s(numbers.get()), Buffer(bare) + half, half);
    return bare;
}

// ---- Keys and their attributes ----

// The only one for which OpenSSL makes keys without being told.
constexpr std::string_view kRsaExponent("\1\0\1", 3);

struct Curve {
    std::string_view parameters;
    const char* name;
    std::size_t length; // of a coordinate
};

// Parameters are compared as bytes. The second has its length written out because it contains a
// zero byte, where a plain literal would end.
constexpr Curve kCurves[] = {
    {kP256, "P-256", 32},
    {{"\x06\x05\x2b\x81\x04\x00\x22", 7}, "P-384", 48},
};

// The result refers to the table, so it outlives the key. Missing parameters match no curve and
// fail like unknown ones.
const Curve& CurveOf(const Object& key) {
    for (const Curve& curve : kCurves) {
        if (curve.parameters == key.Get(CKA_EC_PARAMS))
            return curve;
    }
    throw Failure{CKR_ATTRIBUTE_VALUE_INVALID};
}

// Applications give a point bare or in an OCTET STRING.
std::string_view BarePoint(const Curve& curve, std::string_view point) {
    // An uncompressed point is one byte and two coordinates: 65 bytes on P-256, or 67 with the two
    // bytes of tag and length, which are cut off. Other sizes pass unchanged, for OpenSSL to
    // judge.
    const std::size_t length = 1 + 2 * curve.length;
    return point.size() == length + 2 ? point.substr(2) : point;
}

// Collects the parts of a key under OpenSSL's names, then builds it. One builder serves one key
// and takes one curve at most, since a second point would overwrite the first while a part still
// refers to it.
class KeyBuilder {
public:
    void Add(const char* name, std::string_view number) {
        m_numbers.emplace_back(BN_bin2bn(Bytes(number), static_cast<int>(number.size()), nullptr));
        OSSL_PARAM_BLD_push_BN(m_parts.get(), name, m_numbers.back().get());
    }

    void AddCurve(const Curve& curve, std::string_view point) {
        OSSL_PARAM_BLD_push_utf8_string(m_parts.get(), OSSL_PKEY_PARAM_GROUP_NAME, curve.name, 0);
        m_point = BarePoint(curve, point);
        // A private key may lack its public point. The part is then left out instead of being
        // passed empty.
        if (!m_point.empty())
            OSSL_PARAM_BLD_push_octet_string(m_parts.get(), OSSL_PKEY_PARAM_PUB_KEY, m_point.data(),
                                             m_point.size());
    }

    // The selection says what the parts must make up: a whole pair, or for the other side of a
    // derivation just the public key.
    Key Build(const char* type, int selection) const {
        const Handle<OSSL_PARAM, OSSL_PARAM_free> parts(OSSL_PARAM_BLD_to_param(m_parts.get()));
        const KeyContext context(EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr));
        EVP_PKEY* key = nullptr;
        EVP_PKEY_fromdata_init(context.get());
        // Values that OpenSSL can't make a key of end here, and CheckPrivateKey relies on that.
        Require(EVP_PKEY_fromdata(context.get(), &key, selection, parts.get()) == 1,
                CKR_ATTRIBUTE_VALUE_INVALID);
        return Key(key);
    }

private:
    // The parts point to the values until they are built.
    Handle<OSSL_PARAM_BLD, OSSL_PARAM_BLD_free> m_parts{OSSL_PARAM_BLD_new()};
    // The vector may move its handles when it grows, but the numbers themselves stay where the
    // parts point.
    std::vector<Number> m_numbers;
    // A copy, so the part doesn't depend on the view that AddCurve was given.
    std::string m_point;
};

Key LoadPrivateKey(const Object& object) {
    KeyBuilder builder;
    if (object.Number(CKA_KEY_TYPE) == CKK_EC) {
        builder.AddCurve(CurveOf(object), object.Get(CKA_PUBLIC_POINT));
        builder.Add(OSSL_PKEY_PARAM_PRIV_KEY, object.Get(CKA_VALUE));
        return builder.Build("EC", EVP_PKEY_KEYPAIR);
    }
    // Parts that the object lacks are skipped, so that OpenSSL doesn't get them as zeros.
    for (const auto& [type, name] : test::kRsaNumbers) {
        if (!object.Get(type).empty())
            builder.Add(name, object.Get(type));
    }
    return builder.Build("RSA", EVP_PKEY_KEYPAIR);
}

// The number as big-endian bytes, with zeros in front up to the given length. An EC private key of
// 31 bytes becomes 32 on P-256; RSA numbers pass no length and keep their natural size.
std::string PartOf(const Key& key, const char* name, std::size_t length = 0) {
    BIGNUM* part = nullptr;
    Require(EVP_PKEY_get_bn_param(key.get(), name, &part) == 1, CKR_FUNCTION_FAILED);
    // OpenSSL has allocated the number, and the handle takes it over before anything else can
    // throw.
    const Number number(part);
    std::string bytes(std::max<std::size_t>(length, BN_num_bytes(part)), '\0');
    BN_bn2binpad(part, Buffer(bytes), static_cast<int>(bytes.size()));
    return bytes;
}

void GenerateRsa(Object& publicKey, Object& privateKey) {
    const CK_ULONG bits = publicKey.Number(CKA_MODULUS_BITS);
    Require(bits >= kMinRsaBits && bits <= kMaxRsaBits, CKR_KEY_SIZE_RANGE);
    const std::string_view exponent = publicKey.Get(CKA_PUBLIC_EXPONENT);
    // The public exponent may be left out. If given, it must be exactly these three bytes: the
    // same number with a zero in front is refused.
    Require(exponent.empty() || exponent == kRsaExponent, CKR_ATTRIBUTE_VALUE_INVALID);
    // The function has variable arguments and reads the size as a size_t, so an int must not be
    // passed here.
    const Key key(EVP_PKEY_Q_keygen(nullptr, nullptr, "RSA", bits));
    Require(key != nullptr, CKR_FUNCTION_FAILED);
    // The private key gets all the numbers, and the public key then copies its two from there.
    for (const auto& [type, name] : test::kRsaNumbers)
        privateKey.attributes[type] = PartOf(key, name);
    for (const auto type : {CKA_MODULUS, CKA_PUBLIC_EXPONENT})
        publicKey.attributes[type] = privateKey.attributes[type];
}

void GenerateEc(Object& publicKey, Object& privateKey) {
    const Curve& curve = CurveOf(publicKey);
    const Key key(EVP_PKEY_Q_keygen(nullptr, nullptr, "EC", curve.name));
    Require(key != nullptr, CKR_FUNCTION_FAILED);
    // On P-256 these are 2 + 1 + 64 = 67 bytes, and the length byte says 65. On P-384 it says 97.
    // One byte is enough for lengths below 128; a curve with longer points would need another
    // header.
    std::string point(2 + 1 + 2 * curve.length, '\0');
    point[0] = 4; // an OCTET STRING
    point[1] = static_cast<char>(point.size() - 2);
    EVP_PKEY_get_octet_string_param(key.get(), OSSL_PKEY_PARAM_PUB_KEY, Buffer(point) + 2,
                                    point.size() - 2, nullptr);
    publicKey.attributes[CKA_EC_POINT] = point;
    // Kept with the private key so that LoadPrivateKey can build the whole pair without the public
    // object.
    privateKey.attributes[CKA_PUBLIC_POINT] = point;
    privateKey.attributes[CKA_EC_PARAMS] = std::string(curve.parameters);
    privateKey.attributes[CKA_VALUE] = PartOf(key, OSSL_PKEY_PARAM_PRIV_KEY, curve.length);
}

// ---- Parameters of mechanisms ----

struct Digest {
    CK_MECHANISM_TYPE type;
    CK_RSA_PKCS_MGF_TYPE mask;
    // A function, because the digest itself can't be had in a constant expression.
    const EVP_MD* (*digest)();
};

constexpr Digest kDigests[] = {
    {CKM_SHA_1, CKG_MGF1_SHA1, EVP_sha1},
    {CKM_SHA256, CKG_MGF1_SHA256, EVP_sha256},
    {CKM_SHA384, CKG_MGF1_SHA384, EVP_sha384},
    {CKM_SHA512, CKG_MGF1_SHA512, EVP_sha512},
};

// The member chooses the column to search: CKM_SHA256 is found by type and CKG_MGF1_SHA256 by
// mask, and both give EVP_sha256.
template <auto Member>
const EVP_MD* FindDigest(CK_ULONG type) {
    for (const Digest& entry : kDigests) {
        if (entry.*Member == type)
            return entry.digest();
    }
    throw Failure{CKR_MECHANISM_PARAM_INVALID};
}

template <typename T>
const T& ParameterOf(const CK_MECHANISM& mechanism) {
    // The size must fit exactly before the cast. The result still lies in the caller's memory, so
    // whatever is needed later has to be copied.
    Require(mechanism.pParameter != nullptr && mechanism.ulParameterLen == sizeof(T),
            CKR_MECHANISM_PARAM_INVALID);
    return *static_cast<const T*>(mechanism.pParameter);
}

} // namespace

// Null for an unknown mechanism, which callers have to check before they use the result.
const Mechanism* FindMechanism(CK_MECHANISM_TYPE type) {
    for (const Mechanism& mechanism : kMechanisms) {
        if (mechanism.type == type)
            return &mechanism;
    }
    return nullptr;
}

// ---- Using a key ----

KeyOperation::KeyOperation(const CK_MECHANISM& mechanism, CK_FLAGS use, const Object& key)
    : m_mechanism(FindMechanism(mechanism.mechanism)), m_use(use), m_key(key) {
    // The use is a single flag, which the mechanism must allow. The null check has to stand first,
    // since the right side reads the mechanism.
    Require(m_mechanism != nullptr && (m_mechanism->uses & use) != 0, CKR_MECHANISM_INVALID);
    Require(key.Number(CKA_CLASS) == CKO_PRIVATE_KEY &&
                key.Number(CKA_KEY_TYPE) == m_mechanism->keyType,
            CKR_KEY_TYPE_INCONSISTENT);
    // The key's own permission comes on top of the mechanism's: an RSA key may fit a mechanism and
    // still have CKA_DECRYPT set to false.
    const CK_ATTRIBUTE_TYPE permission = use == CKF_SIGN      ? CKA_SIGN
                                         : use == CKF_DECRYPT ? CKA_DECRYPT
                                                              : CKA_DERIVE;
    Require(key.IsTrue(permission), CKR_KEY_FUNCTION_NOT_PERMITTED);

    // PSS and OAEP name their digests in the parameter, so they are tried before the mechanism's
    // own digest.
    if (m_mechanism->padding == RSA_PKCS1_PSS_PADDING)
        ReadPssParameter(mechanism);
    else if (m_mechanism->padding == RSA_PKCS1_OAEP_PADDING)
        ReadOaepParameter(mechanism);
    else if (use == CKF_DERIVE)
        ReadEcdhParameter(mechanism);
    else if (m_mechanism->digest != nullptr)
        m_digest = m_mechanism->digest();
}

void KeyOperation::ReadPssParameter(const CK_MECHANISM& mechanism) {
    const auto& parameter = ParameterOf<CK_RSA_PKCS_PSS_PARAMS>(mechanism);
    m_digest = FindDigest<&Digest::type>(parameter.hashAlg);
    m_maskDigest = FindDigest<&Digest::mask>(parameter.mgf);
    m_saltLength = static_cast<int>(parameter.sLen);
    // The salt is compared as the caller's unsigned number, not as the int above, in which 2^32 +
    // 32 could become 32. A mechanism that hashes by itself must agree with the parameter about
    // the digest; one without a digest accepts each in the table.
    Require(parameter.sLen <= kMaxRsaBits / 8 &&
                (m_mechanism->digest == nullptr || m_mechanism->digest() == m_digest),
            CKR_MECHANISM_PARAM_INVALID);
}

void KeyOperation::ReadOaepParameter(const CK_MECHANISM& mechanism) {
    const auto& parameter = ParameterOf<CK_RSA_PKCS_OAEP_PARAMS>(mechanism);
    m_digest = FindDigest<&Digest::type>(parameter.hashAlg);
    m_maskDigest = FindDigest<&Digest::mask>(parameter.mgf);
    // The label may be empty, even with a null pointer. It is copied because Run comes after the
    // caller's structure was read.
    m_parameter = CopyOf(parameter.pSourceData, parameter.ulSourceDataLen);
}

void KeyOperation::ReadEcdhParameter(const CK_MECHANISM& mechanism) {
    const auto& parameter = ParameterOf<CK_ECDH1_DERIVE_PARAMS>(mechanism);
    // Only the bare secret is offered, without a key derivation function. The other side's point
    // is just copied here; a bad one fails later, in Derive.
    Require(parameter.kdf == CKD_NULL, CKR_MECHANISM_PARAM_INVALID);
    m_parameter = CopyOf(parameter.pPublicData, parameter.ulPublicDataLen);
}

// For a 2048-bit RSA key 256 bytes. On P-256 a signature has 64, two numbers of 32, and a derived
// secret 32, one coordinate.
std::size_t KeyOperation::MaxLength() const {
    if (m_mechanism->keyType == CKK_RSA)
        return m_key.Get(CKA_MODULUS).size();
    return CurveOf(m_key).length * (m_use == CKF_SIGN ? 2 : 1);
}

// OpenSSL takes these settings only for an operation that has begun, so the matching init call
// must come first.
void KeyOperation::SetPadding(EVP_PKEY_CTX* context) const {
    const int padding = m_mechanism->padding;
    // EC mechanisms have 0 here, and OpenSSL would refuse an RSA setting for their keys.
    if (padding != 0)
        EVP_PKEY_CTX_set_rsa_padding(context, padding);
    if (padding == RSA_PKCS1_OAEP_PADDING) {
        EVP_PKEY_CTX_set_rsa_oaep_md(context, m_digest);
        // The context takes ownership of the label and frees it, so it gets a copy from OpenSSL's
        // own allocator.
        if (!m_parameter.empty())
            EVP_PKEY_CTX_set0_rsa_oaep_label(context,
                                             OPENSSL_memdup(m_parameter.data(), m_parameter.size()),
                                             static_cast<int>(m_parameter.size()));
    } else if (m_digest != nullptr) {
        // With PKCS #1 v1.5 padding this makes OpenSSL put the digest's identifier before the
        // hash. Without a digest the input is padded as it is.
        EVP_PKEY_CTX_set_signature_md(context, m_digest);
    }
    if (m_maskDigest != nullptr)
        EVP_PKEY_CTX_set_rsa_mgf1_md(context, m_maskDigest);
    if (padding == RSA_PKCS1_PSS_PADDING)
        EVP_PKEY_CTX_set_rsa_pss_saltlen(context, m_saltLength);
}

std::string KeyOperation::Run(const std::string& input) const {
    // Declared first, so it is destroyed last, after the key and the context have been freed.
    const auto errors = UseOpenSsl();
    const Key key = LoadPrivateKey(m_key);
    const KeyContext context(EVP_PKEY_CTX_new(key.get(), nullptr));
    switch (m_use) {
    case CKF_SIGN:
        return Sign(context.get(), input);
    case CKF_DECRYPT:
        return Decrypt(context.get(), input);
    default:
        return Derive(context.get());
    }
}

std::string KeyOperation::Sign(EVP_PKEY_CTX* context, std::string message) const {
    // Asks the mechanism and not m_digest: plain PSS has a digest from its parameter, but its
    // input is already a hash and must not be hashed again.
    if (m_mechanism->digest != nullptr) {
        std::string digest(EVP_MD_get_size(m_digest), '\0');
        EVP_Digest(message.data(), message.size(), Buffer(digest), nullptr, m_digest, nullptr);
        message = digest;
    }
    // Raw RSA takes only input as long as the modulus. Zeros in front don't change the number: 20
    // bytes get 236 more for a 2048-bit key. Input that is too long stays so and fails in Result.
    if (m_mechanism->padding == RSA_NO_PADDING && message.size() < MaxLength())
        message.insert(0, MaxLength() - message.size(), '\0');

    EVP_PKEY_sign_init(context);
    SetPadding(context);
    std::string signature = Result(EVP_PKEY_sign, context, message, CKR_DATA_LEN_RANGE);
    return m_mechanism->keyType == CKK_EC ? BareSignature(signature, MaxLength()) : signature;
}

std::string KeyOperation::Decrypt(EVP_PKEY_CTX* context, const std::string& data) const {
    EVP_PKEY_decrypt_init(context);
    SetPadding(context);
    // Cards refuse a wrong padding. OpenSSL 3.2 and later would make up a text.
    EVP_PKEY_CTX_ctrl_str(context, "rsa_pkcs1_implicit_rejection", "0");
    // A wrong length and a wrong padding get the same answer.
    return Result(EVP_PKEY_decrypt, context, data, CKR_ENCRYPTED_DATA_INVALID);
}

std::string KeyOperation::Derive(EVP_PKEY_CTX* context) const {
    KeyBuilder builder;
    // The point is read on this key's own curve, so one from another curve fails when the peer is
    // built.
    builder.AddCurve(CurveOf(m_key), m_parameter);
    const Key peer = builder.Build("EC", EVP_PKEY_PUBLIC_KEY);
    std::string secret(MaxLength(), '\0');
    std::size_t length = secret.size();
    // Each step needs the one before, and the chain stops at the first that fails.
    Require(EVP_PKEY_derive_init(context) == 1 &&
                EVP_PKEY_derive_set_peer(context, peer.get()) == 1 &&
                EVP_PKEY_derive(context, Buffer(secret), &length) == 1,
            CKR_MECHANISM_PARAM_INVALID);
    return secret;
}

// ---- New keys and certificates ----

void CheckPrivateKey(const Object& key) {
    const auto errors = UseOpenSsl();
    // The key is thrown away at once: what counts is whether building it throws.
    LoadPrivateKey(key);
}

void GenerateKeyPair(const CK_MECHANISM& mechanism, Object& publicKey, Object& privateKey) {
    const auto errors = UseOpenSsl();
    const Mechanism* found = FindMechanism(mechanism.mechanism);
    // The uses must be exactly this flag, so the choice below is just between RSA and EC.
    Require(found != nullptr && found->uses == CKF_GENERATE_KEY_PAIR, CKR_MECHANISM_INVALID);
    (found->keyType == CKK_RSA ? GenerateRsa : GenerateEc)(publicKey, privateKey);
    for (Object* key : {&publicKey, &privateKey}) {
        key->SetNumber(CKA_KEY_GEN_MECHANISM, found->type);
        key->SetFlag(CKA_LOCAL, true);
    }
    // These replace the false that Complete has put in: a new key has had no other state than its
    // present one. A missing flag counts as false, so the key would be never extractable but not
    // always sensitive.
    privateKey.SetFlag(CKA_ALWAYS_SENSITIVE, privateKey.IsTrue(CKA_SENSITIVE));
    privateKey.SetFlag(CKA_NEVER_EXTRACTABLE, !privateKey.IsTrue(CKA_EXTRACTABLE));
}

std::string MakeCertificate(const Object& privateKey, const std::string& commonName) {
    // 315,360,000 seconds, which still fits a long of 32 bits. Leap days aren't counted.
    constexpr long kTenYears = 3650L * 24 * 60 * 60;
    const auto errors = UseOpenSsl();
    const Key key = LoadPrivateKey(privateKey);
    const Certificate certificate(X509_new());
    X509* const x509 = certificate.get();
    std::uint32_t serialNumber = 0;
    RAND_bytes(reinterpret_cast<unsigned char*>(&serialNumber), sizeof serialNumber);
    X509_set_version(x509, X509_VERSION_3);
    ASN1_INTEGER_set_uint64(X509_get_serialNumber(x509), serialNumber);
    X509_gmtime_adj(X509_getm_notBefore(x509), 0);
    X509_gmtime_adj(X509_getm_notAfter(x509), kTenYears);
    // The first -1 lets OpenSSL measure the name up to its zero byte; the second appends the entry
    // at the end.
    X509_NAME_add_entry_by_txt(X509_get_subject_name(x509), "CN", MBSTRING_UTF8, Bytes(commonName),
                               -1, -1, 0);
    // The certificate is self-signed, so issuer and subject are equal. The name is copied and must
    // be complete by now.
    X509_set_issuer_name(x509, X509_get_subject_name(x509));
    X509_set_pubkey(x509, key.get());
    // Signs last, because the signature covers all the fields set above. Success is the
    // signature's size, not 1.
    Require(X509_sign(x509, key.get(), EVP_sha256()) > 0, CKR_FUNCTION_FAILED);
    return ToDer(i2d_X509, x509);
}

void AddCertificateParts(Object& object) {
    const auto errors = UseOpenSsl();
    // This view stays valid while attributes are added below, since a map doesn't move its other
    // entries.
    const std::string_view value = object.Get(CKA_VALUE);
    const unsigned char* start = Bytes(value);
    const Certificate certificate(d2i_X509(nullptr, &start, static_cast<long>(value.size())));
    Require(certificate != nullptr, CKR_ATTRIBUTE_VALUE_INVALID);
    object.SetNumber(CKA_CERTIFICATE_TYPE, CKC_X_509);
    const X509* x509 = certificate.get();
    // What the certificate says replaces any subject, issuer or serial number that the object's
    // maker gave. All three are stored as DER, so the serial number includes its tag and length.
    object.attributes[CKA_SUBJECT] = ToDer(i2d_X509_NAME, X509_get_subject_name(x509));
    object.attributes[CKA_ISSUER] = ToDer(i2d_X509_NAME, X509_get_issuer_name(x509));
    object.attributes[CKA_SERIAL_NUMBER] = ToDer(i2d_ASN1_INTEGER, X509_get0_serialNumber(x509));
}

} // namespace testtoken
