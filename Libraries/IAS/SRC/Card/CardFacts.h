// What the card has told of itself and isn't asked again for.
#pragma once

#include "IAS/SRC/SharedState/MarkedNumber.h"

#include <optional>

namespace IAS {

class CCard;

// Used within card transactions.
class CardFacts {
public:
    // The cache must outlive the object.
    explicit CardFacts(CCardCache& cache)
        : m_freeMemory(cache, CCardCache::FreeMemoryData, VC::ByteVector("00")) {}

    // In bytes; -1 when the card doesn't tell. One process asks it for all, and anew when the
    // marker of its objects has another value than the last time. Throws what the reader fails
    // with.
    int FreeMemory(CCard& card, unsigned objectsMarker);
    // Whether that PIN can be had for a session. Throws what keeps the card from answering.
    bool HasSessionPin(CCard& card, unsigned char pinReference);

    // The card may have been changed without a sign of it.
    void Reset() { m_freeMemory.Forget(); }

private:
    MarkedNumber m_freeMemory;
    std::optional<unsigned char> m_sessionPin; // 0 for none
};

} // namespace IAS
