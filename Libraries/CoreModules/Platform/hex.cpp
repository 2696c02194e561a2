#include "Platform/hex.h"

#include <openssl/crypto.h>

std::string VC::HexText(const unsigned char* bytes, std::size_t count,
                        std::string_view behindEach) {
    static constexpr char digits[] = "0123456789ABCDEF";
    std::string text;
    text.reserve(count * (2 + behindEach.size()));
    for (std::size_t i = 0; i < count; ++i) {
        text += digits[bytes[i] >> 4];
        text += digits[bytes[i] & 0x0F];
        text += behindEach;
    }
    return text;
}

bool VC::DecodeHex(std::string_view digits, unsigned char* bytes) {
    for (; digits.size() >= 2; digits.remove_prefix(2)) {
        const int high = OPENSSL_hexchar2int(static_cast<unsigned char>(digits[0]));
        const int low = OPENSSL_hexchar2int(static_cast<unsigned char>(digits[1]));
        if (high < 0 || low < 0)
            return false;
        *bytes++ = static_cast<unsigned char>(high << 4 | low);
    }
    return true;
}
