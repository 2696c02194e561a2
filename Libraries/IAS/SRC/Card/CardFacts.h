// What the card has told of itself and isn't asked again for.
#pragma once

#include <optional>

namespace IAS {

class CCard;

// Used within card transactions.
class CardFacts {
public:
    // In bytes; -1 when the card doesn't tell. It is asked anew when the marker of its objects has
    // another value than the last time.
    int FreeMemory(CCard& card, unsigned objectsMarker);
    // Whether that PIN can be had for a session. Throws what keeps the card from answering.
    bool HasSessionPin(CCard& card, unsigned char pinReference);

    // The card may have been changed without a sign of it.
    void Reset() { m_freeMemoryMarker.reset(); }

private:
    std::optional<unsigned> m_freeMemoryMarker;
    int m_freeMemory = -1;
    std::optional<unsigned char> m_sessionPin; // 0 for none
};

} // namespace IAS
