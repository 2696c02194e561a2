// What a card's record of a PIN says of its form.
#pragma once

#include "CoreLib/ByteVectorBase.h"

namespace SCU {

// Lengths are in characters, but for the stored one, which is in bytes; 0 or less are none.
struct PinForm {
    static constexpr int kAnyType = -1;

    int type = kAnyType; // as records number them
    int minLength = 0;
    int storedLength = 0;
    int maxLength = 0;
    unsigned char padding = 0xFF;

    // Whether it has no characters that a PIN of this type can't have.
    bool TakesCharactersOf(const VC::ByteVectorBase& pin) const;
    // Whether the card can have that PIN. Any other would cost a try for nothing. The shortest
    // length counts only for PINs that users have chosen: they may have got a shorter one. Lengths
    // that contradict each other don't count.
    bool CanBe(const VC::ByteVectorBase& pin, bool isChosen) const;
};

} // namespace SCU
