// EC_KEY is deprecated, but nothing else takes a curve object as it stands, new generator included.
#define OPENSSL_SUPPRESS_DEPRECATED

#include "CryptLib/EcCrypto.h"

#include <openssl/ec.h>
#include <openssl/objects.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>

#include <algorithm>
#include <iterator>
#include <tuple>

#include "CoreLib/CardFrameworkException.h"
#include "CryptLib/CurveTable.h"
#include "CryptoTools/openssl_support.h"

namespace VC {

namespace {

using crypto::ReleaseWith;
using Number = std::unique_ptr<BIGNUM, ReleaseWith<BN_clear_free>>;
using Group = std::unique_ptr<EC_GROUP, ReleaseWith<EC_GROUP_free>>;
using CurvePoint = std::unique_ptr<EC_POINT, ReleaseWith<EC_POINT_clear_free>>;
using Provider = std::unique_ptr<OSSL_PROVIDER, ReleaseWith<OSSL_PROVIDER_unload>>;
using Signature = std::unique_ptr<ECDSA_SIG, ReleaseWith<ECDSA_SIG_free>>;

// Stands at the head of every operation that calls OpenSSL.
class OpenSslCall {
    // Declared before the guard because members are constructed in this order: when OpenSSL isn't
    // available, the exception comes before m_errors is built.
    struct Available {
        Available() { Require(crypto::OpenSslAvailable()); }
    } m_available;
    crypto::ErrorQueueGuard m_errors;
};

// Without a key object no curve has been set, which is the caller's mistake and gets its own
// exception. The result belongs to the key and is valid only until m_key is replaced.
const EC_GROUP* CurveOf(const EC_KEY* key) {
    Require(key != nullptr, ExcFunctionNotAllowed);
    return EC_KEY_get0_group(key);
}

// A missing curve and a key with only its public half give the same exception. The scalar still
// belongs to the key.
const BIGNUM* ScalarOf(const EC_KEY* key) {
    const BIGNUM* scalar = key != nullptr ? EC_KEY_get0_private_key(key) : nullptr;
    Require(scalar != nullptr, ExcFunctionNotAllowed);
    return scalar;
}

// Rounds up to whole bytes: a field of 521 bits takes 66.
int FieldLength(const EC_GROUP* curve) {
    return (EC_GROUP_get_degree(curve) + 7) / 8;
}

Number NewNumber() {
    Number number(BN_new());
    Require(number != nullptr);
    return number;
}

// Takes the bytes as an unsigned number, highest byte first. An empty vector gives zero, so
// callers that can't accept that must check for it.
Number ToNumber(const ByteVector& bytes) {
    Number number(BN_bin2bn(bytes.begin(), bytes.size(), nullptr));
    Require(number != nullptr);
    return number;
}

// Pads with zeros in front up to the length, but never cuts: 1234 becomes 00001234 for a length of
// 4. With length 0 the result is as short as the number allows.
ByteVector ToBytes(const BIGNUM* number, int length) {
    auto bytes = ByteVector::Zeros(std::max(BN_num_bytes(number), length));
    Require(BN_bn2binpad(number, bytes.begin(), bytes.size()) == bytes.size());
    return bytes;
}

CurvePoint NewPoint(const EC_GROUP* curve) {
    CurvePoint point(EC_POINT_new(curve));
    Require(point != nullptr);
    return point;
}

// OpenSSL refuses a point that isn't on the curve.
CurvePoint ToPoint(const EC_GROUP* curve, const ByteVector& x, const ByteVector& y) {
    CurvePoint point = NewPoint(curve);
    Require(EC_POINT_set_affine_coordinates(curve, point.get(), ToNumber(x).get(),
                                            ToNumber(y).get(), nullptr) == 1);
    return point;
}

// Fails for the point at infinity, which has no affine coordinates. So operations that end there
// throw instead of returning a pair of zeros.
CEcCrypto::Point Coordinates(const EC_GROUP* curve, const EC_POINT* point, int length) {
    const Number x = NewNumber();
    const Number y = NewNumber();
    Require(EC_POINT_get_affine_coordinates(curve, point, x.get(), y.get(), nullptr) == 1);
    return {ToBytes(x.get(), length), ToBytes(y.get(), length)};
}

// Takes the same time for every scalar up to the order.
CEcCrypto::Point Product(const EC_GROUP* curve, const BIGNUM* scalar, const CEcCrypto::Point& point,
                         int length) {
    const CurvePoint factor = ToPoint(curve, point.first, point.second);
    const CurvePoint product = NewPoint(curve);
    // The first scalar belongs to the generator and is left out, so only scalar times factor is
    // computed.
    Require(EC_POINT_mul(curve, product.get(), nullptr, factor.get(), scalar, nullptr) == 1);
    return Coordinates(curve, product.get(), length);
}

int FieldType(CEcCrypto::Field field) {
    return field == CEcCrypto::Prime ? NID_X9_62_prime_field : NID_X9_62_characteristic_two_field;
}

// Compares numbers and not bytes, so leading zeros in the parameters make no difference. Generator
// and order aren't looked at; the caller sets them anyway.
bool HasEquation(const EC_GROUP* curve, CEcCrypto::Field field, const Number& p, const Number& a,
                 const Number& b) {
    const Number itsP = NewNumber();
    const Number itsA = NewNumber();
    const Number itsB = NewNumber();
    return EC_GROUP_get_field_type(curve) == FieldType(field) &&
           EC_GROUP_get_curve(curve, itsP.get(), itsA.get(), itsB.get(), nullptr) == 1 &&
           BN_cmp(itsP.get(), p.get()) == 0 && BN_cmp(itsA.get(), a.get()) == 0 &&
           BN_cmp(itsB.get(), b.get()) == 0;
}

// OpenSSL's own curve is much faster than an equal one made from its numbers.
Group NewCurve(int nid, CEcCrypto::Field field, const Number& p, const Number& a, const Number& b) {
    // The nid is only a hint and may be unknown or come from an earlier name. The curve is taken
    // only if its equation matches; otherwise one is made from the numbers.
    Group known(EC_GROUP_new_by_curve_name(nid));
    if (known && HasEquation(known.get(), field, p, a, b))
        return known;
    const auto create =
        field == CEcCrypto::Prime ? EC_GROUP_new_curve_GFp : EC_GROUP_new_curve_GF2m;
    Group curve(create(p.get(), a.get(), b.get(), nullptr));
    Require(curve != nullptr);
    return curve;
}

// The key gets its own copy of the curve, so the caller still frees the one passed in. The caller
// also owns the returned key.
EC_KEY* NewKey(const EC_GROUP* curve) {
    std::unique_ptr<EC_KEY, ReleaseWith<EC_KEY_free>> key(EC_KEY_new());
    Require(key && EC_KEY_set_group(key.get(), curve) == 1);
    return key.release();
}

// Turns "1.2.840" into "1 2 840"; a name without dots stays as it is.
std::string WithBlanksForDots(std::string name) {
    std::replace(name.begin(), name.end(), '.', ' ');
    return name;
}

template <typename Object>
ByteVector Encode(int (*encode)(const Object*, unsigned char**), const Object* object) {
    // The first call only measures. The second advances end past the last byte, which is why
    // der.begin() isn't passed itself.
    const int length = encode(object, nullptr);
    Require(length > 0);
    auto der = ByteVector::Zeros(length);
    unsigned char* end = der.begin();
    Require(encode(object, &end) == length);
    return der;
}

// Holds plain encodings, not OpenSSL objects, because the library context they would depend on is
// gone once ParseP12 returns.
struct P12Content {
    ByteVector key;
    ByteVector certificate;
};

P12Content ParseP12(const ByteVector& p12, const std::string& password) {
    // Old files need the legacy algorithms, which must not appear in the host's own context.
    const std::unique_ptr<OSSL_LIB_CTX, ReleaseWith<OSSL_LIB_CTX_free>> context(OSSL_LIB_CTX_new());
    Require(context != nullptr);
    // Once a provider is loaded by hand, the default one no longer loads by itself, so both are
    // named. They are declared after the context and thus unloaded before it is freed. Nothing is
    // required of the legacy provider here, so files with current algorithms open without it.
    const Provider standard(OSSL_PROVIDER_load(context.get(), "default"));
    const Provider legacy(OSSL_PROVIDER_load(context.get(), "legacy"));

    // Made beforehand so that decoding keeps to this context. If d2i_PKCS12 fails, it frees the
    // object it was given, so ownership is taken only after it has succeeded.
    PKCS12* decoded = PKCS12_init_ex(NID_pkcs7_data, context.get(), nullptr);
    const unsigned char* data = p12.begin();
    Require(decoded && d2i_PKCS12(&decoded, &data, p12.size()) != nullptr);
    const std::unique_ptr<PKCS12, ReleaseWith<PKCS12_free>> file(decoded);

    EVP_PKEY* parsedKey = nullptr;
    X509* parsedCertificate = nullptr;
    Require(PKCS12_parse(decoded, password.c_str(), &parsedKey, &parsedCertificate, nullptr) == 1);
    // Both results are owned before the type is checked, so that a file with another kind of key
    // leaks nothing.
    const std::unique_ptr<EVP_PKEY, ReleaseWith<EVP_PKEY_free>> key(parsedKey);
    const std::unique_ptr<X509, ReleaseWith<X509_free>> certificate(parsedCertificate);
    Require(key && EVP_PKEY_is_a(key.get(), "EC") == 1);
    // The certificate is optional: without one its bytes stay empty.
    return {Encode(i2d_PrivateKey, key.get()),
            certificate ? Encode(i2d_X509, certificate.get()) : ByteVector()};
}

// KDF1 to KDF3 differ in the first counter and in what is hashed before and after it.
ByteVector Derive(const ByteVector& before, unsigned long counter, const ByteVector& after,
                  int length, CDigest::Algorithm algorithm) {
    Require(length >= 0, ExcIllegalParameter);
    // The part before the counter is the same for each block, so it is hashed once and the state
    // is copied.
    const CDigest start(algorithm, before);
    auto derived = ByteVector::Zeros(length);
    // Makes as many blocks as the length needs, the last perhaps in part: 50 bytes with a digest
    // of 20 take three. The long counter leaves room for the final step past the length, where
    // long is wider than int.
    for (long done = 0; done < length; done += start.length()) {
        ByteVector encodedCounter;
        encodedCounter.Append(counter++);
        CDigest block(start);
        block.update(encodedCounter);
        block.update(after);
        derived.ReplacetAtByteVector(static_cast<int>(done), ByteVector(block));
    }
    return derived;
}

} // namespace

// Without OpenSSL the key is left as it is, as there is nothing to free it with. A destructor also
// can't throw as OpenSslCall does.
void CEcCrypto::ReleaseKey::operator()(ec_key_st* key) const {
    if (crypto::OpenSslAvailable())
        EC_KEY_free(key);
}

CEcCrypto::CEcCrypto() = default;
CEcCrypto::~CEcCrypto() = default;

void CEcCrypto::AddSeed(const ByteVector& seed) {
    SYS_RAND_seed(seed.begin(), seed.size());
}

// An unknown name isn't an error here; it gives the undefined nid, with which NewCurve falls back
// to the numbers.
void CEcCrypto::SetNid(const std::string& name) {
    const OpenSslCall call;
    m_nid = OBJ_txt2nid(name.c_str());
}

// Looks for the name among OpenSSL's curves first, then in the table, and throws when neither has
// it. The new key object holds only the curve, so an earlier key pair is gone.
void CEcCrypto::SetParameters(const std::string& name) {
    const OpenSslCall call;
    SetNid(name);
    if (const Group curve(EC_GROUP_new_by_curve_name(m_nid)); curve) {
        m_key.reset(NewKey(curve.get()));
        m_name = WithBlanksForDots(name);
        return;
    }
    // The table is searched by the exact text of the identifier; other names don't match.
    const auto* entry = std::find_if(std::begin(kCurveTable), std::end(kCurveTable),
                                     [&](const CurveNumbers& c) { return name == c.oid; });
    Require(entry != std::end(kCurveTable), ExcIllegalParameter);
    SetParameters(Prime, ByteVector(entry->p), ByteVector(entry->a), ByteVector(entry->b),
                  ByteVector(entry->generatorX), ByteVector(entry->generatorY),
                  ByteVector(entry->order), 1);
}

// Builds and checks the curve completely before m_key is replaced, so refused parameters leave the
// former curve and key in use. On success the key pair is gone, as it belonged to the old curve.
void CEcCrypto::SetParameters(Field field, const ByteVector& p, const ByteVector& a,
                              const ByteVector& b, const ByteVector& generatorX,
                              const ByteVector& generatorY, const ByteVector& order,
                              unsigned long cofactor) {
    Require(field == Prime || field == Binary, ExcIllegalParameter);
    // An empty vector would otherwise pass as the number zero.
    for (const ByteVector* number : {&p, &a, &b, &generatorX, &generatorY, &order})
        Require(!number->empty(), ExcIllegalParameter);
    Require(cofactor != 0, ExcIllegalParameter);

    const OpenSslCall call;
    const Number modulus = ToNumber(p);
    // OpenSSL takes any size here, and some versions write out of bounds for an even polynomial.
    Require(BN_num_bits(modulus.get()) <= OPENSSL_ECC_MAX_FIELD_BITS && BN_is_odd(modulus.get()),
            ExcIllegalParameter);
    const Number cofactorNumber = NewNumber();
    Require(BN_set_word(cofactorNumber.get(), cofactor) == 1);

    const Group curve = NewCurve(m_nid, field, modulus, ToNumber(a), ToNumber(b));
    const CurvePoint generator = ToPoint(curve.get(), generatorX, generatorY);
    Require(EC_GROUP_set_generator(curve.get(), generator.get(), ToNumber(order).get(),
                                   cofactorNumber.get()) == 1);
    // With a wrong order the search for a key may never end.
    Require(EC_GROUP_check(curve.get(), nullptr) == 1);
    m_key.reset(NewKey(curve.get()));
    // Numbers carry no name, and that of the former curve must not remain.
    m_name.clear();
}

// The values are padded to the field length so that they can be joined without separators. The
// order may be a byte longer: secp160r1 has a field of 20 bytes and an order of 161 bits, which
// takes 21.
void CEcCrypto::GetParameters(ByteVector& p, ByteVector& a, ByteVector& b, ByteVector& generatorX,
                              ByteVector& generatorY, ByteVector& order,
                              unsigned long& cofactor) const {
    const OpenSslCall call;
    const EC_GROUP* curve = CurveOf(m_key.get());
    const int length = FieldLength(curve);
    const Number numbers[] = {NewNumber(), NewNumber(), NewNumber()};
    Require(EC_GROUP_get_curve(curve, numbers[0].get(), numbers[1].get(), numbers[2].get(),
                               nullptr) == 1);
    const BIGNUM* itsCofactor = EC_GROUP_get0_cofactor(curve);
    // BN_get_word can't report a number that is too large by an exception, so the size is checked
    // first.
    Require(BN_num_bytes(itsCofactor) <= static_cast<int>(sizeof cofactor));
    std::tie(generatorX, generatorY) = Coordinates(curve, EC_GROUP_get0_generator(curve), length);
    p = ToBytes(numbers[0].get(), length);
    a = ToBytes(numbers[1].get(), length);
    b = ToBytes(numbers[2].get(), length);
    order = ToBytes(EC_GROUP_get0_order(curve), length);
    cofactor = BN_get_word(itsCofactor);
}

CEcCrypto::Field CEcCrypto::GetField() const {
    return EC_GROUP_get_field_type(CurveOf(m_key.get())) == FieldType(Prime) ? Prime : Binary;
}

std::string CEcCrypto::GetName() const {
    // Called only for its exception when no curve is set; an empty name alone wouldn't show that.
    CurveOf(m_key.get());
    return m_name;
}

// In bits. Gives 0 without a curve, unlike GetOrderSize, which throws.
int CEcCrypto::GetFieldSize() const {
    return m_key ? EC_GROUP_get_degree(EC_KEY_get0_group(m_key.get())) : 0;
}

int CEcCrypto::GetOrderSize() const {
    return EC_GROUP_order_bits(CurveOf(m_key.get()));
}

void CEcCrypto::GenerateKey() {
    const OpenSslCall call;
    CurveOf(m_key.get());
    Require(EC_KEY_generate_key(m_key.get()) == 1);
}

// ToPoint refuses coordinates off the curve. A private key that is already there stays unchanged.
void CEcCrypto::SetPublicKey(const ByteVector& x, const ByteVector& y) {
    const OpenSslCall call;
    const CurvePoint point = ToPoint(CurveOf(m_key.get()), x, y);
    Require(EC_KEY_set_public_key(m_key.get(), point.get()) == 1);
}

// Finds y from the curve equation; the bit chooses between the two solutions. On a prime field it
// is the lowest bit of y, so 0 means the even one. An x without a point on the curve is refused.
void CEcCrypto::SetPublicKey(const ByteVector& x, int yBit) {
    const OpenSslCall call;
    const EC_GROUP* curve = CurveOf(m_key.get());
    Require(yBit == 0 || yBit == 1, ExcFunctionNotAllowed);
    const CurvePoint point = NewPoint(curve);
    Require(EC_POINT_set_compressed_coordinates(curve, point.get(), ToNumber(x).get(), yBit,
                                                nullptr) == 1);
    Require(EC_KEY_set_public_key(m_key.get(), point.get()) == 1);
}

void CEcCrypto::SetPrivateKey(const ByteVector& scalar, bool computePublic) {
    const OpenSslCall call;
    const EC_GROUP* curve = CurveOf(m_key.get());
    const Number number = ToNumber(scalar);
    // A private key lies between 1 and the order minus 1. Zero would give the point at infinity as
    // the public key.
    Require(!BN_is_zero(number.get()) && BN_cmp(number.get(), EC_GROUP_get0_order(curve)) < 0);
    if (computePublic) {
        const CurvePoint point = NewPoint(curve);
        // Here the scalar stands in the generator's place, so the result is the public point that
        // belongs to it. Without computePublic, a public key set earlier stays.
        Require(EC_POINT_mul(curve, point.get(), number.get(), nullptr, nullptr, nullptr) == 1 &&
                EC_KEY_set_public_key(m_key.get(), point.get()) == 1);
    }
    Require(EC_KEY_set_private_key(m_key.get(), number.get()) == 1);
}

void CEcCrypto::GetPublicKey(ByteVector& x, ByteVector& y) const {
    const OpenSslCall call;
    const EC_GROUP* curve = CurveOf(m_key.get());
    const EC_POINT* point = EC_KEY_get0_public_key(m_key.get());
    Require(point != nullptr, ExcFunctionNotAllowed);
    std::tie(x, y) = Coordinates(curve, point, FieldLength(curve));
}

ByteVector CEcCrypto::GetPrivateKey() const {
    const BIGNUM* scalar = ScalarOf(m_key.get());
    return ToBytes(scalar, FieldLength(CurveOf(m_key.get())));
}

// Nothing in this object or in certificate changes until the file is read in full, so a wrong
// password leaves the current key in use. certificate comes back empty when the file has none.
void CEcCrypto::LoadP12(const ByteVector& p12, const std::string& password,
                        ByteVector& certificate) {
    Require(!p12.empty(), ExcIllegalParameter);
    const OpenSslCall call;
    P12Content content = ParseP12(p12, password);
    const unsigned char* der = content.key.begin();
    std::unique_ptr<EC_KEY, ReleaseKey> key(d2i_ECPrivateKey(nullptr, &der, content.key.size()));
    Require(key != nullptr);
    // Must come before the move, after which key is empty.
    m_name = crypto::CurveOid(EC_KEY_get0_group(key.get()));
    m_key = std::move(key);
    certificate = std::move(content.certificate);
}

// Gives the signature in DER, whose length varies. ECDSA_size is the upper limit, 72 bytes for a
// 256-bit order, so the vector is cut to what was written.
ByteVector CEcCrypto::Sign(const ByteVector& hash) const {
    const OpenSslCall call;
    ScalarOf(m_key.get());
    auto signature = ByteVector::Zeros(ECDSA_size(m_key.get()));
    unsigned int length = 0;
    Require(ECDSA_sign(0, hash.begin(), hash.size(), signature.begin(), &length, m_key.get()) == 1);
    signature.resize(static_cast<int>(length), 0);
    return signature;
}

void CEcCrypto::Sign(const ByteVector& hash, ByteVector& r, ByteVector& s) const {
    const OpenSslCall call;
    ScalarOf(m_key.get());
    const Signature signature(ECDSA_do_sign(hash.begin(), hash.size(), m_key.get()));
    Require(signature != nullptr);
    // Both numbers are below the order, so its length fits them, not that of the field. With the
    // padding their lengths are always the same, as card formats that join them need.
    const int length = (GetOrderSize() + 7) / 8;
    r = ToBytes(ECDSA_SIG_get0_r(signature.get()), length);
    s = ToBytes(ECDSA_SIG_get0_s(signature.get()), length);
}

// False covers a wrong signature, a malformed one and a missing public key, since ECDSA_verify
// reports errors with other values than 1. A missing curve throws.
bool CEcCrypto::Verify(const ByteVector& hash, const ByteVector& signature) const {
    const OpenSslCall call;
    CurveOf(m_key.get());
    return ECDSA_verify(0, hash.begin(), hash.size(), signature.begin(), signature.size(),
                        m_key.get()) == 1;
}

bool CEcCrypto::Verify(const ByteVector& hash, const ByteVector& r, const ByteVector& s) const {
    const OpenSslCall call;
    CurveOf(m_key.get());
    const Signature signature(ECDSA_SIG_new());
    Require(signature != nullptr);
    Number first = ToNumber(r);
    Number second = ToNumber(s);
    // The signature takes over both numbers, hence the release. They are made before this, so that
    // a failure with the second still frees the first.
    ECDSA_SIG_set0(signature.get(), first.release(), second.release());
    return ECDSA_do_verify(hash.begin(), hash.size(), signature.get(), m_key.get()) == 1;
}

// Returns the first bytes of the shared x coordinate. It is padded to the field length before the
// cut, so both sides get the same bytes even when x starts with zeros. A key from another curve is
// refused, because its point isn't on this one.
ByteVector CEcCrypto::ComputeKey(const CEcCrypto& other, int length) const {
    const OpenSslCall call;
    const BIGNUM* scalar = ScalarOf(m_key.get());
    const EC_GROUP* curve = CurveOf(m_key.get());
    Point point;
    other.GetPublicKey(point.first, point.second);
    Require(length > 0);
    return Product(curve, scalar, point, FieldLength(curve)).first.substr(0, length);
}

// Returns the whole shared point, with leading zeros left out, so the lengths can vary.
CEcCrypto::Point CEcCrypto::ComputeKey(const CEcCrypto& other) const {
    const OpenSslCall call;
    const BIGNUM* scalar = ScalarOf(m_key.get());
    Point point;
    other.GetPublicKey(point.first, point.second);
    return Product(CurveOf(m_key.get()), scalar, point, 0);
}

// Both points must lie on the curve. Adding a point and its negative throws, as the sum is the
// point at infinity.
CEcCrypto::Point CEcCrypto::Add(const Point& a, const Point& b) const {
    const OpenSslCall call;
    const EC_GROUP* curve = CurveOf(m_key.get());
    const CurvePoint first = ToPoint(curve, a.first, a.second);
    const CurvePoint second = ToPoint(curve, b.first, b.second);
    const CurvePoint sum = NewPoint(curve);
    Require(EC_POINT_add(curve, sum.get(), first.get(), second.get(), nullptr) == 1);
    return Coordinates(curve, sum.get(), 0);
}

// Needs only a curve, no key. A scalar of zero or a multiple of the point's order throws for the
// same reason as in Add.
CEcCrypto::Point CEcCrypto::Multiply(const ByteVector& scalar, const Point& point) const {
    const OpenSslCall call;
    return Product(CurveOf(m_key.get()), ToNumber(scalar).get(), point, 0);
}

ByteVector CEcCrypto::Kdf1(const ByteVector& secret, const ByteVector& otherInfo, int length,
                           CDigest::Algorithm algorithm) {
    // Each block hashes secret, counter and otherInfo in this order, with the counter starting at
    // 0; Kdf2 differs only in starting at 1.
    return Derive(secret, 0, otherInfo, length, algorithm);
}

ByteVector CEcCrypto::Kdf2(const ByteVector& secret, const ByteVector& otherInfo, int length,
                           CDigest::Algorithm algorithm) {
    return Derive(secret, 1, otherInfo, length, algorithm);
}

ByteVector CEcCrypto::Kdf3(const ByteVector& secret, const ByteVector& otherInfo, int length,
                           CDigest::Algorithm algorithm) {
    // Here the counter comes first, so nothing is hashed before it, and secret and otherInfo both
    // follow.
    ByteVector after(secret);
    after += otherInfo;
    return Derive(ByteVector::EmptyByteVector, 1, after, length, algorithm);
}

} // namespace VC
