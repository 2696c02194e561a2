// A card's answer to reset.
#pragma once

#include "CoreLib/ByteVector.h"

namespace SCU {

class Atr {
public:
    Atr() = default;
    explicit Atr(const VC::ByteVectorBase& bytes) : m_bytes(bytes) {}

    const VC::ByteVector& GetAtrBytes() const { return m_bytes; }
    // What the card says about itself, without a check byte. Only what the answer really has.
    VC::ByteVector GetHistoricalBytes() const;

private:
    VC::ByteVector m_bytes;
};

} // namespace SCU
