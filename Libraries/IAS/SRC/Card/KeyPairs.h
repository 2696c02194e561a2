// The key pairs of a card: the places for them, how keys get there, and their public keys.
#pragma once

#include "IAS/SRC/Card/Cia.h"
#include "IAS/SRC/Values/KeyBlobs.h"

namespace IAS {

// A key is named by its application and its reference there.
class KeyPairs {
public:
    explicit KeyPairs(CardSession& session) : m_session(session) {}

    void Reset(); // forgets what was read

private:
    // H: the rest is yours.
    CardSession& m_session;
};

} // namespace IAS
