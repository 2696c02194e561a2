// Random bytes for keys, challenges and PINs.
#pragma once

#include "CoreLib/ByteVector.h"

namespace IASSCU {

// All throw VC::CardFrameworkException "An unknown error occurred." when the system has no random
// bytes to give; a buffer is then empty. Any thread may call them.
void GenerateRandom(int n, VC::ByteVector& buffer);
VC::ByteVector GenerateRandom(int n);
unsigned char GenerateRandom();

// Without bytes 00, and the digits "0" to "9" only; each value is as likely as the others.
void GenerateNonZeroRandom(int n, VC::ByteVector& buffer);
VC::ByteVector GenerateNonZeroRandom(int n);
void GenerateAsciiNumericRandom(int n, VC::ByteVector& buffer);
VC::ByteVector GenerateAsciiNumericRandom(int n);

// Adds to the generator's entropy, which doesn't depend on it.
void SeedRandom(const VC::ByteVector& seed);

} // namespace IASSCU
