// Key stores, and the files beside them, that a test signs itself.
#pragma once

#include "TestSupport.h"

#include <string>

namespace test {

// A build that was given somebody else's public key can't sign.
inline bool CanSignStores() {
    return *KEYSTORE_PRIVATE_KEY != '\0';
}

inline std::string Replace(std::string text, const std::string& from, const std::string& to) {
    for (std::size_t i = 0; (i = text.find(from, i)) != text.npos; i += to.size())
        text.replace(i, from.size(), to);
    return text;
}

// The text, with LF line ends, as the signed file: "@" stands for the signature.
inline std::string Signed(const std::string& text) {
    const std::string covered = Replace(Replace(text, "@", std::string(128, '0')), "\n", "\r\n");
    return Replace(text, "@", SignatureOf(covered, KEYSTORE_PRIVATE_KEY));
}

inline constexpr char kSignature[] = "[Signature]\nSignature = @\n";

} // namespace test
