// Points of an elliptic curve and what the card's side of a key agreement does with them.
#pragma once

#include "TestSupport.h"

#include <openssl/ec.h>

#include <memory>
#include <string>

namespace test {

// Points are uncompressed, numbers big-endian. Throws std::invalid_argument for what isn't a point
// of the curve, and for the point at infinity.
class EcCurve {
public:
    // By a name that OpenSSL knows: "P-256", "brainpoolP256r1".
    explicit EcCurve(const std::string& name);

    Bytes Generator() const;
    Bytes Multiply(const Bytes& point, const Bytes& factor) const;
    Bytes Add(const Bytes& point, const Bytes& other) const;
    // The point to which the integrated mapping of PACE takes the number. Only for primes that
    // leave 3 when divided by 4.
    Bytes PointOf(const Bytes& number) const;

    Bytes RandomFactor() const;
    std::size_t FieldBits() const;

    // p, a, b, the generator and its order, one after the other.
    Bytes Parameters() const;
    // The same in DER, or the object identifier.
    Bytes Der(bool isExplicit) const;

private:
    using Group = std::unique_ptr<EC_GROUP, void (*)(EC_GROUP*)>;
    using Point = std::unique_ptr<EC_POINT, void (*)(EC_POINT*)>;

    Point NewPoint() const;
    Point Decode(const Bytes& point) const;
    Bytes Encode(const EC_POINT* point) const;

    Group m_group;
};

// The first coordinate.
Bytes XOf(const Bytes& point);

} // namespace test
