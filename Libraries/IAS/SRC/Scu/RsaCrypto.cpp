// Raw RSA and bare key components exist in the low-level calls only.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "IAS/SRC/Scu/RsaCrypto.h"

#include "IAS/SRC/Scu/OpenSsl.h"
#include "IAS/SRC/Scu/Random.h"

#include <openssl/rsa.h>

namespace IASSCU {

namespace {

// A reason of OpenSSL that has a text of its own.
struct KnownFailure {
    int reason;
    const char* text;
};
// Concerns the length only. A number that has the right length but isn't below the modulus has
// another reason in OpenSSL and ends as ExcFail.
constexpr KnownFailure kTooMuchData = {RSA_R_DATA_TOO_LARGE_FOR_KEY_SIZE, VC::ExcWrongDataLength};
// OpenSSL's last word on any fault in the padding.
constexpr KnownFailure kWrongPadding = {RSA_R_PADDING_CHECK_FAILED, VC::ExcEncryptedDataInvalid};

// Compares the library as well, because reason numbers are unique only within one library of
// OpenSSL.
const char* TextOf(const KnownFailure& failure, const OpenSslCall& call) {
    const bool isKnown =
        ERR_GET_LIB(call.Error()) == ERR_LIB_RSA && ERR_GET_REASON(call.Error()) == failure.reason;
    return isKnown ? failure.text : VC::ExcFail;
}

using Operation = int (*)(int, const unsigned char*, unsigned char*, RSA*, int);

// The common path of the public and private operations, which share one signature in OpenSSL. The
// buffer has the size of the modulus, the most that any of them writes.
VC::ByteVector Run(Operation operation, RSA* key, const VC::ByteVector& data, int padding,
                   const KnownFailure& failure) {
    const OpenSslCall call;
    VC::ByteVector result = VC::ByteVector::Zeros(RSA_size(key));
    const int length = operation(data.size(), data.begin(), result.begin(), key, padding);
    // OpenSSL reports failure as -1. A length of 0 is valid: it is an empty message in correct
    // padding.
    Require(length >= 0, TextOf(failure, call));
    result.resize(length, 0);
    return result;
}

const EVP_MD* DigestOf(VC::CDigest::Algorithm algorithm) {
    const EVP_MD* digest = crypto::DigestOf(algorithm);
    Require(digest != nullptr, VC::ExcIllegalParameter);
    return digest;
}

// Reads big-endian bytes: 01 00 01 becomes 1, then 0x100, then 0x10001, which is 65537. No bytes
// give 0.
std::uint64_t ToExponent(const VC::ByteVector& bytes) {
    std::uint64_t exponent = 0;
    for (const unsigned char byte : bytes) {
        // The next shift pushes the top byte out, so it must still be zero. Leading zeros pass in
        // any number, but a ninth significant byte throws.
        Require(exponent >> 56 == 0);
        exponent = exponent << 8 | byte;
    }
    return exponent;
}

Number ToNumber(std::uint64_t value) {
    VC::ByteVector bytes;
    bytes.Append(static_cast<unsigned long>(value >> 32));
    bytes.Append(static_cast<unsigned long>(value));
    return ByteVector2BN(bytes);
}

// The key takes the numbers over.
void SetModulus(RSA* key, const VC::ByteVector& modulus, std::uint64_t exponent, Number d) {
    Number n = ByteVector2BN(modulus);
    Number e = ToNumber(exponent);
    // OpenSSL owns the numbers only after success. Until then they free themselves if something
    // throws; after it they must be released, or they would be freed twice. A public key passes
    // null for d, which OpenSSL accepts once n and e are there.
    Require(RSA_set0_key(key, n.get(), e.get(), d.get()) == 1);
    n.release();
    e.release();
    d.release();
}

} // namespace

// A key may outlive OpenSSL, for instance at the end of the process, and RSA_free must not be
// called then.
void CRsaCrypto::Release::operator()(rsa_st* key) const {
    if (crypto::OpenSslAvailable())
        RSA_free(key);
}

// The only place that changes the fields, so that the length and the exponent always belong to the
// key. Setters call it twice: with nothing at the start, and with the finished key at the end. An
// exception in between therefore leaves no key rather than the old one or half of a new one.
void CRsaCrypto::Replace(Key key, int modulusBytes, std::uint64_t exponent) {
    m_key = std::move(key);
    m_modulusBytes = modulusBytes;
    m_exponent = exponent;
}

// The pointer stays the property of this object and is valid until the next Replace.
rsa_st* CRsaCrypto::RequiredKey() const {
    Require(m_key != nullptr);
    return m_key.get();
}

void CRsaCrypto::SetPublKey(const VC::ByteVector& modulus, std::uint64_t exponent) {
    Replace(nullptr, 0, 0);
    const OpenSslCall call;
    Key key(RSA_new());
    Require(key != nullptr);
    SetModulus(key.get(), modulus, exponent, nullptr);
    Replace(std::move(key), modulus.size(), exponent);
}

void CRsaCrypto::SetPublKey(const VC::ByteVector& modulus, const VC::ByteVector& exponent) {
    // ToExponent can throw before the other overload gets to drop the old key, so it is dropped
    // here already.
    Replace(nullptr, 0, 0);
    SetPublKey(modulus, ToExponent(exponent));
}

// Hands the numbers over in three groups, each released as soon as OpenSSL has taken it. With p =
// 11, q = 5, e = 3 and d = 27, n is 55, dmp1 is 27 mod 10 = 7, dmq1 is 27 mod 4 = 3, and iqmp is
// 9, because 5 * 9 = 45 = 1 mod 11.
void CRsaCrypto::SetKeyPair(const VC::ByteVector& n, const VC::ByteVector& e,
                            const VC::ByteVector& d, const VC::ByteVector& p,
                            const VC::ByteVector& q, const VC::ByteVector& dmp1,
                            const VC::ByteVector& dmq1, const VC::ByteVector& iqmp) {
    Replace(nullptr, 0, 0);
    const OpenSslCall call;
    const std::uint64_t exponent = ToExponent(e);
    Key key(RSA_new());
    Require(key != nullptr);
    SetModulus(key.get(), n, exponent, ByteVector2BN(d));

    Number prime1 = ByteVector2BN(p);
    Number prime2 = ByteVector2BN(q);
    Require(RSA_set0_factors(key.get(), prime1.get(), prime2.get()) == 1);
    prime1.release();
    prime2.release();

    Number exponent1 = ByteVector2BN(dmp1);
    Number exponent2 = ByteVector2BN(dmq1);
    Number inverse = ByteVector2BN(iqmp);
    Require(RSA_set0_crt_params(key.get(), exponent1.get(), exponent2.get(), inverse.get()) == 1);
    exponent1.release();
    exponent2.release();
    inverse.release();
    Replace(std::move(key), n.size(), exponent);
}

// Raw RSA takes only blocks as long as the modulus. Zeros in front keep the value of the number:
// with a modulus of 256 bytes, 20 bytes of data start at offset 236. Callers ask for the key
// first, since without one the length is 0 and the error would be about the data.
VC::ByteVector CRsaCrypto::AsBlock(const VC::ByteVector& data) const {
    Require(data.size() <= m_modulusBytes, VC::ExcWrongDataLength);
    VC::ByteVector block = VC::ByteVector::Zeros(m_modulusBytes);
    block.ReplacetAtByteVector(m_modulusBytes - data.size(), data);
    return block;
}

VC::ByteVector CRsaCrypto::PrivateEncryptRaw(const VC::ByteVector& data) const {
    RSA* key = RequiredKey();
    // A public key has no primes; it is refused here before OpenSSL tries to sign with it.
    Require(RSA_get0_p(key) != nullptr);
    return Run(RSA_private_encrypt, key, AsBlock(data), RSA_NO_PADDING, kTooMuchData);
}

// The block is 00 01, at least eight bytes FF, 00 and the data, so at most the length of the
// modulus less 11 comes back.
VC::ByteVector CRsaCrypto::PublicDecryptPKCS1(const VC::ByteVector& data) const {
    RSA* key = RequiredKey();
    Require(data.size() == m_modulusBytes, VC::ExcWrongEncryptedDataLength);
    return Run(RSA_public_decrypt, key, data, RSA_PKCS1_PADDING, kWrongPadding);
}

VC::ByteVector CRsaCrypto::PublicDecryptRaw(const VC::ByteVector& data) const {
    RSA* key = RequiredKey();
    Require(data.size() == m_modulusBytes, VC::ExcWrongEncryptedDataLength);
    return Run(RSA_public_decrypt, key, data, RSA_NO_PADDING, kWrongPadding);
}

// Works in two steps: the raw operation opens the signature to its encoded block, and OpenSSL then
// compares that block with the hash. Mask generation uses the digest of the hash too.
bool CRsaCrypto::PublicVerifyPSS(const VC::ByteVector& signature, VC::CDigest::Algorithm algorithm,
                                 const VC::ByteVector& hash, int saltLength) const {
    RSA* key = RequiredKey();
    const EVP_MD* digest = DigestOf(algorithm);
    Require(signature.size() == m_modulusBytes, VC::ExcWrongSignatureLength);
    const VC::ByteVector encoded =
        Run(RSA_public_decrypt, key, signature, RSA_NO_PADDING, kWrongPadding);
    const OpenSslCall call;
    // RSA_verify_PKCS1_PSS gets no length for the hash and reads as many bytes as the digest has.
    // A hash of another length must therefore stop here, as a mismatch and not as an exception.
    return hash.size() == VC::CDigest::length(algorithm) &&
           RSA_verify_PKCS1_PSS(key, hash.begin(), digest, encoded.begin(), saltLength) == 1;
}

// ---- For callers to come ----

void CRsaCrypto::AddSeed(const VC::ByteVector& seed) {
    SeedRandom(seed);
}

void CRsaCrypto::GenKeyPair(int bits, std::uint64_t exponent) {
    // Rounds up to whole bytes: 1020 bits make 128 bytes, while 1025 bits make 129, which the next
    // line refuses. That test comes before the old key is dropped; later failures leave no key.
    const int modulusBytes = bits / 8 + (bits % 8 > 0 ? 1 : 0);
    Require(modulusBytes % 2 == 0, VC::ExcIllegalParameter);
    Replace(nullptr, 0, 0);
    const OpenSslCall call;
    Key key(RSA_new());
    const Number e = ToNumber(exponent);
    Require(key && RSA_generate_key_ex(key.get(), bits, e.get(), nullptr) == 1);
    Replace(std::move(key), modulusBytes, exponent);
}

void CRsaCrypto::GetPublKey(VC::ByteVector& modulus, std::uint64_t& exponent) const {
    const OpenSslCall call;
    modulus = BN2ByteVector(RSA_get0_n(RequiredKey()));
    exponent = m_exponent;
}

void CRsaCrypto::GetPrivKey(VC::ByteVector& d, VC::ByteVector& p, VC::ByteVector& q,
                            VC::ByteVector& dmp1, VC::ByteVector& dmq1,
                            VC::ByteVector& iqmp) const {
    const OpenSslCall call;
    const RSA* key = RequiredKey();
    d = BN2ByteVector(RSA_get0_d(key));
    p = BN2ByteVector(RSA_get0_p(key));
    q = BN2ByteVector(RSA_get0_q(key));
    dmp1 = BN2ByteVector(RSA_get0_dmp1(key));
    dmq1 = BN2ByteVector(RSA_get0_dmq1(key));
    iqmp = BN2ByteVector(RSA_get0_iqmp(key));
}

// The padding takes at least 11 bytes, so a modulus of 256 bytes has room for 245 bytes of data.
VC::ByteVector CRsaCrypto::PublicEncryptPKCS1(const VC::ByteVector& data) const {
    return Run(RSA_public_encrypt, RequiredKey(), data, RSA_PKCS1_PADDING, kTooMuchData);
}

VC::ByteVector CRsaCrypto::PublicEncryptRaw(const VC::ByteVector& data) const {
    RSA* key = RequiredKey();
    return Run(RSA_public_encrypt, key, AsBlock(data), RSA_NO_PADDING, kTooMuchData);
}

// Pads here and enciphers raw, because OpenSSL's own OAEP mode in RSA_public_encrypt is fixed to
// SHA-1 and an empty label. Padding takes two digests and 2 bytes: with 256 bytes and SHA-256, 256
// - 64 - 2 = 190 bytes of data fit. The encoded block starts with 00, which keeps its number below
// the modulus.
VC::ByteVector CRsaCrypto::PublicEncryptOAEP(const VC::ByteVector& data,
                                             const VC::ByteVector& label,
                                             VC::CDigest::Algorithm algorithm) const {
    // Called for its exception alone: without a key, the block below would have no bytes.
    RequiredKey();
    const EVP_MD* digest = DigestOf(algorithm);
    const OpenSslCall call;
    VC::ByteVector block = VC::ByteVector::Zeros(m_modulusBytes);
    const int isEncoded =
        RSA_padding_add_PKCS1_OAEP_mgf1(block.begin(), block.size(), data.begin(), data.size(),
                                        label.begin(), label.size(), digest, digest);
    Require(isEncoded == 1, TextOf(kTooMuchData, call));
    return PublicEncryptRaw(block);
}

} // namespace IASSCU
