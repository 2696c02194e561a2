// Which keys of the key store a card has refused. It counts that, and after a few times it takes no
// key at all: nobody may send it such a key again.
//
// All users of the machine know of a refusal, also after a restart. Another key in the key store is
// another one here, too. keystore.md tells administrators what they find of it. The functions may
// be called from any thread; they throw std::bad_alloc when memory is short.
#pragma once

#include <array>
#include <cstddef>

namespace VC {

// Stands for a key as one card has it. Who has the key can make it, and nobody else.
using CardKeyId = std::array<unsigned char, 32>;

// From what was derived of the key for this card alone, and the number by which the card knows it.
CardKeyId MakeCardKeyId(int reference, const unsigned char* key, std::size_t length);

// To be asked in the card transaction in which the key would be sent.
bool WasKeyRefused(const CardKeyId& key);

// To be called at once with the card's status word, if that is no success. Only those count by
// which the card says that the key is wrong. Where the system allows no record nothing happens:
// callers have a memory of their own besides.
void RememberRefusal(const CardKeyId& key, int status);

} // namespace VC
