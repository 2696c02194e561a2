// Which keys of the key store a card has refused. It counts that, and after a few times it takes no
// key at all: nobody may send it such a key again.
//
// All users of the machine know of a refusal, also after a restart; where /var/tmp can't be
// written, only until then, or until the user's last session ends. Another key in the key store is
// another one here, too. keystore.md tells administrators what they find of it. The functions may
// be called from any thread; they throw std::bad_alloc when memory is short.
#pragma once

#include <array>
#include <cstddef>

namespace VC {

// For the log, whenever a key isn't sent for that reason.
inline constexpr char kRefusedKeyAdvice[] =
    "The card has refused the installed key, so it isn't sent again. Install the right one. If "
    "this is the right one, delete the files VellumClient-refused-* in /var/tmp and /dev/shm, "
    "and put the card in again.";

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
