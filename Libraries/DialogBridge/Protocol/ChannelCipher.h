// The cipher under which secrets travel between a library and a dialog program.
//
// The functions may be called from any thread.
#pragma once

#include "CryptoTools/SecretBytes.h"

#include <array>
#include <cstddef>

namespace VC {

// What a message is chained to: the last block of the enciphered message before it.
using ChainingValue = std::array<unsigned char, 8>;
constexpr ChainingValue kFirstChainingValue = {1, 1, 1, 1, 1, 1, 1, 1};

// Zeros fill the last block. Empty when the system's cryptography fails.
crypto::SecretVector EncryptForChannel(const ChainingValue& chain, const void* data,
                                       std::size_t length);

// The message with the zeros that filled it. Empty for anything but whole blocks.
crypto::SecretVector DecryptFromChannel(const ChainingValue& chain, const void* data,
                                        std::size_t length);

} // namespace VC
