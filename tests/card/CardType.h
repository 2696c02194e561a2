// What a test card can do. Derive from it to make a new kind of card.
#pragma once

#include "TestSupport.h"

namespace test {

// Called from one thread at a time, which isn't the test's: data that the test reads or changes
// while the card is in a reader needs a lock.
class CardType {
public:
    virtual ~CardType() = default;
    virtual Bytes Atr() const = 0;
    // The card gets power or is reset.
    virtual void Reset() {}
    // The answer to a command: data and status word.
    virtual Bytes Process(const Bytes& command) = 0;
};

} // namespace test
