// What the card has told of itself and isn't asked again for.
#pragma once

#include <optional>

namespace IAS {

struct CardFacts {
    std::optional<unsigned> freeMemoryMarker; // of the objects, when the number below was read
    int freeMemory = -1;
    std::optional<unsigned char> sessionPin; // the reference of the PIN that has them
};

} // namespace IAS
