// Signatures of configuration files, which stand inside the text that they sign.
#pragma once

#include <string>
#include <string_view>

namespace VC {

// RSA, 512 bits. The build provides the keys, see cmake/SigningKeys.cmake.
struct SignatureKey {
    unsigned char modulus[64];
    unsigned char exponent[4];
};

// Checks an RSA signature (PKCS #1 v1.5 with SHA-1) of a text, in which the first occurrence of the
// signature's 128 hexadecimal digits counts as 128 zeros. 0 when it is valid and -1 when it isn't,
// also for digits that don't occur; 1 when the RSA operation fails.
int CheckTextSignature(std::string text, std::string_view digits, const SignatureKey& key);

} // namespace VC
