/*
 * Checks a signature that stands inside the very text it covers. The digits are decoded first and
 * then blanked in the function's own copy, since the digest is taken over the text with zeros in
 * their place. The RSA result has to equal, byte for byte, a block that is built here from that
 * digest, so nothing is ever parsed out of the signature.
 */
#include "Platform/text_signature.h"

#include "CryptoTools/crypto_openssl.h"
#include "Platform/hex.h"

#include <openssl/rsa.h>

#include <algorithm>
#include <cstring>
#include <iterator>

namespace {

constexpr std::size_t kLength = sizeof VC::SignatureKey::modulus;

// The EMSA-PKCS1-v1_5 encoding of a SHA-1 digest.
void Encode(const unsigned char (&digest)[SHA_DIGEST_LENGTH], unsigned char (&block)[kLength]) {
    static constexpr unsigned char PkcsSha1DigestIdentifier[] = {
        0x30, 0x21, 0x30, 0x09, 0x06, 0x05, 0x2b, 0x0e, 0x03, 0x02, 0x1a, 0x05, 0x00, 0x04, 0x14};
    // Filled from the end: 20 bytes of digest from 44, 15 of identifier from 29, a zero at 28. The
    // 0xff stays in bytes 2 to 27.
    std::fill(std::begin(block), std::end(block), 0xff);
    unsigned char* const digestStart = std::end(block) - sizeof digest;
    unsigned char* const identifier = digestStart - sizeof PkcsSha1DigestIdentifier;
    block[0] = 0;
    block[1] = 1;
    identifier[-1] = 0;
    std::copy(std::begin(PkcsSha1DigestIdentifier), std::end(PkcsSha1DigestIdentifier), identifier);
    std::copy(std::begin(digest), std::end(digest), digestStart);
}

} // namespace

int VC::CheckTextSignature(std::string text, std::string_view digits, const SignatureKey& key) {
    unsigned char signature[kLength];
    // Empty digits would be found at 0; the size check below rejects them.
    const std::size_t position = text.find(digits);
    if (digits.size() != 2 * kLength || position == text.npos || !DecodeHex(digits, signature))
        return -1;
    text.replace(position, digits.size(), digits.size(), '0');

    // SYS_RSA_exp would refuse such a number too, but not silently.
    if (std::memcmp(signature, key.modulus, kLength) >= 0)
        return 1;
    unsigned char digest[SHA_DIGEST_LENGTH];
    unsigned char signedBlock[kLength];
    if (SYS_SHA1(text.data(), text.size(), digest) != 0 ||
        SYS_RSA_exp(signature, kLength, key.exponent, sizeof key.exponent, key.modulus, kLength,
                    signedBlock, RSA_NO_PADDING) != 0)
        return 1;
    unsigned char expected[kLength];
    Encode(digest, expected);
    return std::memcmp(signedBlock, expected, kLength) == 0 ? 0 : -1;
}
