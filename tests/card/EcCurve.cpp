/*
 * Computes with points and numbers given as bytes, using OpenSSL's curves. The methods that take
 * points decode them first, which checks that they lie on the curve, and encode the result, which
 * refuses the point at infinity. PointOf does its own arithmetic in the curve's field with the
 * helper class Field, then has its result checked in the same way. The group is set in the
 * constructor and not changed later, so the order of calls doesn't matter.
 */
#include "EcCurve.h"

#include "OpenSsl.h"
#include "Tlv.h"

#include <openssl/objects.h>

namespace test {

namespace {

Number NewNumber(unsigned value = 0) {
    Number number(BN_new(), BN_free);
    BN_set_word(number.get(), value);
    return number;
}

// Arithmetic modulo a prime.
class Field {
public:
    // Keeps only the pointer: the prime must live longer than the field, as p does in PointOf.
    explicit Field(const BIGNUM* prime) : m_prime(prime), m_context(BN_CTX_new(), BN_CTX_free) {}

    // The result is from 0 to the prime less one, also for a negative number.
    Number Reduce(const Number& x) const {
        Number result = NewNumber();
        BN_nnmod(result.get(), x.get(), m_prime, m_context.get());
        return result;
    }
    Number Sum(const Number& x, const Number& y) const {
        Number result = NewNumber();
        BN_mod_add(result.get(), x.get(), y.get(), m_prime, m_context.get());
        return result;
    }
    Number Product(const Number& x, const Number& y) const {
        Number result = NewNumber();
        BN_mod_mul(result.get(), x.get(), y.get(), m_prime, m_context.get());
        return result;
    }
    Number Power(const Number& x, const Number& exponent) const {
        Number result = NewNumber();
        BN_mod_exp(result.get(), x.get(), exponent.get(), m_prime, m_context.get());
        return result;
    }
    // Subtracts from the fresh zero in the result; zero stays zero.
    Number Negative(const Number& x) const {
        Number result = NewNumber();
        BN_mod_sub(result.get(), result.get(), x.get(), m_prime, m_context.get());
        return result;
    }
    // Throws for zero and other multiples of the prime, which have no inverse.
    Number Inverse(const Number& x) const {
        Number result = NewNumber();
        Require(BN_mod_inverse(result.get(), x.get(), m_prime, m_context.get()) != nullptr,
                "a number without an inverse");
        return result;
    }

private:
    const BIGNUM* m_prime;
    Handle<BN_CTX> m_context;
};

// Tries the NIST names such as "P-256" first, then the names of OpenSSL's objects, such as
// "brainpoolP256r1". An unknown one gives NID_undef, which the constructor turns into an
// exception.
int IdOf(const std::string& name) {
    const int id = EC_curve_nist2nid(name.c_str());
    return id != NID_undef ? id : OBJ_txt2nid(name.c_str());
}

} // namespace

EcCurve::EcCurve(const std::string& name)
    : m_group(EC_GROUP_new_by_curve_name(IdOf(name)), EC_GROUP_free) {
    Require(m_group != nullptr, "no such curve");
}

EcCurve::Point EcCurve::NewPoint() const {
    return {EC_POINT_new(m_group.get()), EC_POINT_free};
}

EcCurve::Point EcCurve::Decode(const Bytes& bytes) const {
    Point point = NewPoint();
    // The first byte is checked here because EC_POINT_oct2point also takes compressed points and
    // the point at infinity. That function itself refuses coordinates that don't fit the curve.
    Require(!bytes.empty() && bytes.front() == POINT_CONVERSION_UNCOMPRESSED &&
                EC_POINT_oct2point(m_group.get(), point.get(), bytes.data(), bytes.size(),
                                   nullptr) == 1,
            "not a point of the curve");
    return point;
}

Bytes EcCurve::Encode(const EC_POINT* point) const {
    Require(EC_POINT_is_at_infinity(m_group.get(), point) == 0, "the point at infinity");
    // A byte for the form and two coordinates of full length: 65 bytes for 256 bits, 133 for 521,
    // where each coordinate is rounded up to 66.
    Bytes bytes(1 + 2 * ((FieldBits() + 7) / 8));
    EC_POINT_point2oct(m_group.get(), point, POINT_CONVERSION_UNCOMPRESSED, bytes.data(),
                       bytes.size(), nullptr);
    return bytes;
}

Bytes EcCurve::Generator() const {
    return Encode(EC_GROUP_get0_generator(m_group.get()));
}

// A factor of zero, or a multiple of the generator's order, leads to infinity, so Encode throws.
Bytes EcCurve::Multiply(const Bytes& point, const Bytes& factor) const {
    const Point product = NewPoint();
    EC_POINT_mul(m_group.get(), product.get(), nullptr, Decode(point).get(),
                 NumberFrom(factor).get(), nullptr);
    return Encode(product.get());
}

// Equal points are doubled; a point and its negative add up to infinity and throw.
Bytes EcCurve::Add(const Bytes& point, const Bytes& other) const {
    const Point sum = NewPoint();
    EC_POINT_add(m_group.get(), sum.get(), Decode(point).get(), Decode(other).get(), nullptr);
    return Encode(sum.get());
}

Bytes EcCurve::PointOf(const Bytes& number) const {
    const Number p = NewNumber();
    const Number a = NewNumber();
    const Number b = NewNumber();
    EC_GROUP_get_curve(m_group.get(), p.get(), a.get(), b.get(), nullptr);
    Require(BN_mod_word(p.get(), 4) == 3, "a curve that integrated mapping can't use");
    const Field field(p.get());

    const Number one = NewNumber(1);
    // 0, 1 and p - 1 throw below, as the sum of alpha and its square is then zero and has no
    // inverse.
    const Number t = field.Reduce(NumberFrom(number));
    const Number square = field.Product(t, t);
    const Number alpha = field.Negative(square);
    const Number fraction = field.Inverse(field.Sum(alpha, field.Product(alpha, alpha)));
    // Divides by a, so a curve whose a is zero throws here.
    const Number x2 =
        field.Product(field.Product(field.Negative(b), field.Inverse(a)), field.Sum(one, fraction));
    // The second candidate for the first coordinate. If h2, the curve's equation at x2, has no
    // square root, the equation at x3 has one, and u helps to find it without a second power.
    const Number x3 = field.Product(alpha, x2);
    const Number cube = field.Product(field.Product(x2, x2), x2);
    const Number h2 = field.Sum(field.Sum(cube, field.Product(a, x2)), b);
    const Number u = field.Product(field.Product(square, t), h2);

    // p - 1 - (p + 1) / 4
    const Number quarter = NewNumber();
    // As p leaves 3 when divided by 4, (p + 1) / 4 is the shifted p plus 1, hence the 2 taken off
    // at the end. For p = 11: 11 >> 2 is 2, and 11 - 2 - 2 = 7, which is 10 - 3.
    BN_rshift(quarter.get(), p.get(), 2);
    const Number exponent = NewNumber();
    BN_sub(exponent.get(), p.get(), quarter.get());
    BN_sub_word(exponent.get(), 2);
    const Number root = field.Power(h2, exponent);

    // The product is 1 just when h2 is a square, and then root times h2 is its square root. With p
    // = 11 and h2 = 3: the root is 3^7 = 9, 9 * 9 * 3 leaves 1, and 9 * 3 leaves 5, whose square
    // leaves 3.
    const bool isFirst = BN_is_one(field.Product(field.Product(root, root), h2).get()) == 1;
    const std::size_t length = (FieldBits() + 7) / 8;
    Bytes point = {POINT_CONVERSION_UNCOMPRESSED};
    Append(point, BytesOf((isFirst ? x2 : x3).get(), length));
    Append(point, BytesOf(field.Product(root, isFirst ? h2 : u).get(), length));
    // The detour through Decode makes sure that the computed point is on the curve.
    return Encode(Decode(point).get());
}

Bytes EcCurve::RandomFactor() const {
    const BIGNUM* const order = EC_GROUP_get0_order(m_group.get());
    // The range starts at zero, which would lead to the point at infinity, so zero is drawn again.
    // The result keeps leading zeros up to the length of the order.
    const Number factor = NewNumber();
    do
        BN_priv_rand_range(factor.get(), order);
    while (BN_is_zero(factor.get()) == 1);
    return BytesOf(factor.get(), BN_num_bytes(order));
}

std::size_t EcCurve::FieldBits() const {
    return EC_GROUP_get_degree(m_group.get());
}

Bytes EcCurve::Parameters() const {
    const Number p = NewNumber();
    const Number a = NewNumber();
    const Number b = NewNumber();
    EC_GROUP_get_curve(m_group.get(), p.get(), a.get(), b.get(), nullptr);
    const Number order(BN_dup(EC_GROUP_get0_order(m_group.get())), BN_free);
    // The order too is written with the length of the field. On P-256 that makes 3 * 32 + 65 + 32
    // = 193 bytes.
    const std::size_t length = (FieldBits() + 7) / 8;
    Bytes parameters;
    for (const Number* number : {&p, &a, &b})
        Append(parameters, BytesOf(number->get(), length));
    Append(parameters, Generator());
    Append(parameters, BytesOf(order.get(), length));
    return parameters;
}

Bytes EcCurve::Der(bool isExplicit) const {
    // The flag is set on a copy, so that this const method leaves the curve's own group as it is.
    const Group group(EC_GROUP_dup(m_group.get()), EC_GROUP_free);
    EC_GROUP_set_asn1_flag(group.get(),
                           isExplicit ? OPENSSL_EC_EXPLICIT_CURVE : OPENSSL_EC_NAMED_CURVE);
    // The first call only measures; the second writes and moves the pointer, so it gets a separate
    // one.
    Bytes der(i2d_ECPKParameters(group.get(), nullptr));
    unsigned char* start = der.data();
    i2d_ECPKParameters(group.get(), &start);
    return der;
}

// Skips the byte for the form and takes half of the rest: bytes 1 to 32 of 65. The point must not
// be empty.
Bytes XOf(const Bytes& point) {
    return {point.begin() + 1, point.begin() + 1 + (point.size() - 1) / 2};
}

} // namespace test
