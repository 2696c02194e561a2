// Bytes as hexadecimal digits, and back.
#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace VC {

// Two upper-case digits for every byte, each with that text behind it: "0AFF", or "0A FF ".
std::string HexText(const unsigned char* bytes, std::size_t count,
                    std::string_view behindEach = {});

// Writes one byte for every two hexadecimal digits. False when something else stands there; what
// was written is then of no use.
bool DecodeHex(std::string_view digits, unsigned char* bytes);

} // namespace VC
