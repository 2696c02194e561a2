// Key pairs that terminals write to a card, number by number, or let it make.
#pragma once

#include "CardKeys.h"

namespace test {

// Both throw std::invalid_argument for a curve that isn't known.

// The parts have the tags of PUT DATA: 92 to 96 and 81, 82 for RSA, 90 and 86 with the curve's name
// for EC. Null when they aren't all there or don't belong together.
Key KeyFrom(const Bytes& privateParts, const Bytes& publicParts);
// Whether a card for keys of that kind can take these parts of another one. A curve's numbers must
// be those of the named curve.
bool CanBePartsOf(const Key& kind, const Bytes& parts, const Bytes& curveName);

// A new pair. The n-th one of RSA with 2048 bits and the usual exponent is always the same, and
// there at once, up to the third.
Key MakeRsaKey(std::size_t bits, const Bytes& exponent, std::size_t n);
Key MakeEcKey(const Bytes& curveName);

} // namespace test
