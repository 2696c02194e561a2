// Texts in the records of PKCS#11: of a fixed length, filled up with blanks.
#pragma once

#include <p11-kit/pkcs11.h>

#include <algorithm>
#include <cstring>
#include <string_view>

// What doesn't fit is left out.
template <std::size_t size>
void FillText(CK_UTF8CHAR (&field)[size], std::string_view text) {
    std::memset(field, ' ', size);
    std::memcpy(field, text.data(), std::min(size, text.size()));
}
