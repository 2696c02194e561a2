// One side of a Diffie-Hellman key agreement.
#pragma once

#include "CoreLib/ByteVector.h"

#include <memory>

struct dh_st;

namespace IASSCU {

// Call SetParameters, GenerateKey, PublicKey and ComputeKey in this order. Numbers are unsigned
// big-endian bytes. All failures are VC::CardFrameworkExceptions "An unknown error occurred." and
// leave the object as it was; a lack of randomness is one. An object needs a lock of its owner when
// threads share it.
class CDhCrypto {
public:
    // Adds to the random generator's entropy, which doesn't depend on it.
    void AddSeed(const VC::ByteVector& seed);

    // The prime and the generator. Drops the key.
    void SetParameters(const VC::ByteVector& p, const VC::ByteVector& g);
    // Makes a new key, also in place of one that is there.
    void GenerateKey();
    // Without leading zeros.
    VC::ByteVector PublicKey() const;
    // The secret shared with the peer, as long as p. One of about 256 has leading zeros and is
    // refused: both sides then need new keys.
    VC::ByteVector ComputeKey(const VC::ByteVector& peerPublic) const;

private:
    struct Release {
        void operator()(dh_st* key) const;
    };

    std::unique_ptr<dh_st, Release> m_key; // null until the parameters are set
};

} // namespace IASSCU
