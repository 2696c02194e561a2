/*
 * Draws random bytes from SYS_RAND and shapes them for different uses. The form that fills a
 * buffer makes the system call and turns a failure into an exception; the forms that return bytes
 * build on it. Bytes with a limited range come from a filter that draws again until enough have
 * passed.
 */
#include "IAS/SRC/Scu/Random.h"

#include "CoreLib/CardFrameworkException.h"
#include "CryptoTools/crypto_openssl.h"

namespace IASSCU {

namespace {

// Drops unfit bytes instead of converting them: byte % 10 would favour 0 to 5, as 256 isn't a
// multiple of 10. Only 10 of 256 values are digits, so 8 digits take about 26 draws of 8 bytes on
// average.
template <typename Accept>
void GenerateAccepted(int n, VC::ByteVector& buffer, Accept accept) {
    VC::ByteVector accepted = VC::ByteVector::WithRoom(n);
    while (accepted.size() < n) {
        for (const unsigned char byte : GenerateRandom(n))
            if (accepted.size() < n && accept(byte))
                accepted.Append(byte);
    }
    buffer = std::move(accepted);
}

} // namespace

void GenerateRandom(int n, VC::ByteVector& buffer) {
    buffer.clear();
    buffer.resize(n, 0);
    if (SYS_RAND(buffer.begin(), buffer.size()) == 0)
        return;
    // Whoever catches the exception must not find zeros here that look like random bytes.
    buffer.clear();
    throw VC::CardFrameworkException(VC::ExcFail);
}

VC::ByteVector GenerateRandom(int n) {
    VC::ByteVector bytes = VC::ByteVector::WithRoom(n);
    GenerateRandom(n, bytes);
    return bytes;
}

unsigned char GenerateRandom() {
    return GenerateRandom(1)[0];
}

void GenerateNonZeroRandom(int n, VC::ByteVector& buffer) {
    GenerateAccepted(n, buffer, [](unsigned char byte) { return byte != 0; });
}

VC::ByteVector GenerateNonZeroRandom(int n) {
    VC::ByteVector bytes;
    GenerateNonZeroRandom(n, bytes);
    return bytes;
}

void GenerateAsciiNumericRandom(int n, VC::ByteVector& buffer) {
    GenerateAccepted(n, buffer, [](unsigned char byte) { return byte >= '0' && byte <= '9'; });
}

VC::ByteVector GenerateAsciiNumericRandom(int n) {
    VC::ByteVector bytes;
    GenerateAsciiNumericRandom(n, bytes);
    return bytes;
}

void SeedRandom(const VC::ByteVector& seed) {
    SYS_RAND_seed(seed.begin(), seed.size());
}

} // namespace IASSCU
