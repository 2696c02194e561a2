/*
 * Turns the numbers that a terminal writes into OpenSSL key pairs, and makes new pairs. KeyFrom
 * tells RSA from EC by the tags that are there; RsaKeyFrom and EcKeyFrom collect the numbers, and
 * Build makes the key and checks that its halves match. Parts that don't match give null, while
 * bytes that aren't an object identifier throw. CanBePartsOf judges parts without building a key
 * from them.
 */
#include "WrittenKeys.h"

#include "OpenSsl.h"
#include "Tlv.h"

#include <openssl/core_names.h>
#include <openssl/ec.h>
#include <openssl/objects.h>
#include <openssl/param_build.h>
#include <openssl/rsa.h>

#include <algorithm>
#include <initializer_list>
#include <string>

namespace test {

namespace {

constexpr std::uint32_t kName = 0x06;

using Context = Handle<BN_CTX>;

// An object with an empty value counts as missing, since ValueOf doesn't tell the two apart.
bool HasAll(const Bytes& objects, std::initializer_list<std::uint32_t> tags) {
    return std::none_of(tags.begin(), tags.end(),
                        [&](std::uint32_t tag) { return ValueOf(tag, objects).empty(); });
}

Number Part(std::uint32_t tag, const Bytes& objects) {
    return NumberFrom(ValueOf(tag, objects));
}

int CurveOf(const Bytes& name) {
    // The name comes without its tag and length, but d2i_ASN1_OBJECT wants the whole object, so
    // they are put in front again.
    const Bytes der = Encode(kName, name);
    const unsigned char* next = der.data();
    const Handle<ASN1_OBJECT> object(d2i_ASN1_OBJECT(nullptr, &next, static_cast<long>(der.size())),
                                     ASN1_OBJECT_free);
    Require(object != nullptr, "not an object identifier");
    return OBJ_obj2nid(object.get());
}

Handle<EC_GROUP> GroupOf(const Bytes& name) {
    Handle<EC_GROUP> group(EC_GROUP_new_by_curve_name(CurveOf(name)), EC_GROUP_free);
    Require(group != nullptr, "not a known curve");
    return group;
}

// Null when the numbers don't fit each other.
Key Build(const char* type, const Handle<OSSL_PARAM_BLD>& numbers) {
    const Handle<OSSL_PARAM> parameters(OSSL_PARAM_BLD_to_param(numbers.get()), OSSL_PARAM_free);
    const Handle<EVP_PKEY_CTX> maker(EVP_PKEY_CTX_new_from_name(nullptr, type, nullptr),
                                     EVP_PKEY_CTX_free);
    EVP_PKEY* made = nullptr;
    if (EVP_PKEY_fromdata_init(maker.get()) != 1 ||
        EVP_PKEY_fromdata(maker.get(), &made, EVP_PKEY_KEYPAIR, parameters.get()) != 1)
        return nullptr;
    // From here on the key is freed on every way out, also when the check fails.
    const Key key(made, EVP_PKEY_free);
    const Handle<EVP_PKEY_CTX> checker(EVP_PKEY_CTX_new(made, nullptr), EVP_PKEY_CTX_free);
    // OpenSSL may accept numbers that make no pair. This check finds a private half that doesn't
    // go with the public one.
    return EVP_PKEY_pairwise_check(checker.get()) == 1 ? key : nullptr;
}

Key RsaKeyFrom(const Bytes& privateParts, const Bytes& publicParts) {
    const Number n = Part(0x81, publicParts);
    const Number e = Part(0x82, publicParts);
    const Number p = Part(0x92, privateParts);
    const Number q = Part(0x93, privateParts);
    const Number inverse = Part(0x94, privateParts);
    const Number dP = Part(0x95, privateParts);
    const Number dQ = Part(0x96, privateParts);
    const Context context(BN_CTX_new(), BN_CTX_free);
    const Number product(BN_new(), BN_free);
    BN_mul(product.get(), p.get(), q.get(), context.get());
    // The modulus comes with the public parts and the primes with the private ones, so this shows
    // whether both are of the same key.
    if (BN_cmp(product.get(), n.get()) != 0)
        return nullptr;

    // Cards do without this one; OpenSSL doesn't.
    const Number d(BN_new(), BN_free);
    // Becomes (p - 1)(q - 1), worked out as n - p - q + 1. With p = 11 and q = 5 that is 55 - 11 -
    // 5 + 1 = 40, and e = 3 then gives d = 27, as 81 is 2 * 40 + 1.
    const Number order(BN_new(), BN_free);
    BN_sub(order.get(), n.get(), p.get());
    BN_sub(order.get(), order.get(), q.get());
    BN_add_word(order.get(), 1);
    // There is no inverse when e and the order share a factor, as 5 and 40 do.
    if (BN_mod_inverse(d.get(), e.get(), order.get(), context.get()) == nullptr)
        return nullptr;

    // The builder keeps just references to the numbers until Build turns them into parameters, so
    // they must live until then. The same goes for the point in EcKeyFrom.
    const Handle<OSSL_PARAM_BLD> numbers(OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    for (const auto& [name, number] : {std::pair(OSSL_PKEY_PARAM_RSA_N, &n),
                                       {OSSL_PKEY_PARAM_RSA_E, &e},
                                       {OSSL_PKEY_PARAM_RSA_D, &d},
                                       {OSSL_PKEY_PARAM_RSA_FACTOR1, &p},
                                       {OSSL_PKEY_PARAM_RSA_FACTOR2, &q},
                                       {OSSL_PKEY_PARAM_RSA_EXPONENT1, &dP},
                                       {OSSL_PKEY_PARAM_RSA_EXPONENT2, &dQ},
                                       {OSSL_PKEY_PARAM_RSA_COEFFICIENT1, &inverse}})
        OSSL_PARAM_BLD_push_BN(numbers.get(), name, number->get());
    return Build("RSA", numbers);
}

Key EcKeyFrom(const Bytes& privateParts, const Bytes& publicParts) {
    const Bytes name = ValueOf(kName, privateParts);
    // Both halves name their curve. Build gets one name only, so a difference has to be found
    // here.
    if (name != ValueOf(kName, publicParts))
        return nullptr;
    const Number scalar = Part(0x90, privateParts);
    const Bytes point = ValueOf(0x86, publicParts);
    const Handle<OSSL_PARAM_BLD> numbers(OSSL_PARAM_BLD_new(), OSSL_PARAM_BLD_free);
    OSSL_PARAM_BLD_push_utf8_string(numbers.get(), OSSL_PKEY_PARAM_GROUP_NAME,
                                    OBJ_nid2sn(CurveOf(name)), 0);
    OSSL_PARAM_BLD_push_BN(numbers.get(), OSSL_PKEY_PARAM_PRIV_KEY, scalar.get());
    OSSL_PARAM_BLD_push_octet_string(numbers.get(), OSSL_PKEY_PARAM_PUB_KEY, point.data(),
                                     point.size());
    return Build("EC", numbers);
}

// The curve's number with that tag; empty for what belongs to the key.
Bytes DomainNumber(const EC_GROUP* group, std::uint32_t tag) {
    // Whole bytes for one coordinate: 32 for 256 bits, 66 for 521.
    const std::size_t length = (EC_GROUP_get_degree(group) + 7) / 8;
    const Number p(BN_new(), BN_free);
    const Number a(BN_new(), BN_free);
    const Number b(BN_new(), BN_free);
    EC_GROUP_get_curve(group, p.get(), a.get(), b.get(), nullptr);
    switch (tag) {
    case 0x81:
        return BytesOf(p.get(), length);
    case 0x82:
        return BytesOf(a.get(), length);
    case 0x83:
        return BytesOf(b.get(), length);
    case 0x84: {
        // An uncompressed point is the byte 04 and two coordinates, 65 bytes with 256 bits.
        Bytes point(1 + 2 * length);
        EC_POINT_point2oct(group, EC_GROUP_get0_generator(group), POINT_CONVERSION_UNCOMPRESSED,
                           point.data(), point.size(), nullptr);
        return point;
    }
    case 0x85:
        return BytesOf(EC_GROUP_get0_order(group), length);
    case 0x87:
        return BytesOf(EC_GROUP_get0_cofactor(group), 1);
    default:
        return {};
    }
}

std::size_t BitsOf(const Key& key) {
    return static_cast<std::size_t>(EVP_PKEY_get_bits(key.get()));
}

} // namespace

Key KeyFrom(const Bytes& privateParts, const Bytes& publicParts) {
    // Looks at the tags alone; whether the numbers fit is left to the two functions.
    if (HasAll(privateParts, {0x92, 0x93, 0x94, 0x95, 0x96}) && HasAll(publicParts, {0x81, 0x82}))
        return RsaKeyFrom(privateParts, publicParts);
    if (HasAll(privateParts, {kName, 0x90}) && HasAll(publicParts, {kName, 0x86}))
        return EcKeyFrom(privateParts, publicParts);
    return nullptr;
}

bool CanBePartsOf(const Key& kind, const Bytes& parts, const Bytes& curveName) {
    const std::vector<Tlv> objects = ReadTlvs(parts);
    if (EVP_PKEY_get_base_id(kind.get()) == EVP_PKEY_RSA)
        return std::all_of(objects.begin(), objects.end(), [&](const Tlv& part) {
            // A curve's name has no place in an RSA key. Numbers may be shorter than the modulus
            // but not longer, and the curve name passed in isn't looked at.
            return part.tag != kName &&
                   BN_num_bits(NumberFrom(part.value).get()) <= EVP_PKEY_get_bits(kind.get());
        });
    const Handle<EC_GROUP> group = GroupOf(curveName);
    // Only the sizes must agree, not the curves: a key on one curve with 256 bits can be followed
    // by one on another.
    return std::size_t(EC_GROUP_get_degree(group.get())) == BitsOf(kind) &&
           std::all_of(objects.begin(), objects.end(), [&](const Tlv& part) {
               const Bytes number = DomainNumber(group.get(), part.tag);
               // Empty means that the part isn't one of the curve's numbers, and it's let through.
               // The others must match byte by byte, leading zeros included.
               return number.empty() || number == part.value;
           });
}

Key MakeRsaKey(std::size_t bits, const Bytes& exponent, std::size_t n) {
    constexpr std::size_t kReadyKeys = 3;
    const Number e = NumberFrom(exponent);
    // Counts from 0: n = 0 loads made-1.pem and n = 2 made-3.pem. From 3 on, or with another size
    // or exponent, the key is generated, which takes time and differs with each run.
    if (bits == 2048 && BN_is_word(e.get(), RSA_F4) && n < kReadyKeys)
        return LoadKey("made-" + std::to_string(n + 1) + ".pem");
    const Handle<EVP_PKEY_CTX> maker(EVP_PKEY_CTX_new_from_name(nullptr, "RSA", nullptr),
                                     EVP_PKEY_CTX_free);
    EVP_PKEY* made = nullptr;
    Require(EVP_PKEY_keygen_init(maker.get()) == 1 &&
                EVP_PKEY_CTX_set_rsa_keygen_bits(maker.get(), static_cast<int>(bits)) == 1 &&
                EVP_PKEY_CTX_set1_rsa_keygen_pubexp(maker.get(), e.get()) == 1 &&
                EVP_PKEY_generate(maker.get(), &made) == 1,
            "not an exponent for a key");
    return Key(made, EVP_PKEY_free);
}

// Unlike the first RSA keys these are new each time, so tests can't rely on their values.
Key MakeEcKey(const Bytes& curveName) {
    const Key key(EVP_EC_gen(OBJ_nid2sn(CurveOf(curveName))), EVP_PKEY_free);
    Require(key != nullptr, "not a known curve");
    return key;
}

} // namespace test
