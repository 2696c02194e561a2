// Keys as numbers, on their way between callers and cards.
#pragma once

#include "CoreLib/ByteVector.h"

namespace IAS {

// Unsigned big-endian numbers, empty when unknown. The bytes are wiped when a blob ends, so secrets
// may lie in it; don't copy them to what isn't.
struct RsaPublicKeyBlob {
    VC::ByteVector modulus{0};
    VC::ByteVector publicExponent{0};

    bool publicKeySet() const { return !modulus.empty() && !publicExponent.empty(); }
};

struct RsaPrivateKeyBlob : RsaPublicKeyBlob {
    VC::ByteVector privateExponent{0}; // mostly unknown: keys travel as the five numbers below
    VC::ByteVector p{0};
    VC::ByteVector q{0};
    VC::ByteVector dP{0};   // d mod (p - 1)
    VC::ByteVector dQ{0};   // d mod (q - 1)
    VC::ByteVector qInv{0}; // 1/q mod p

    // Whether the five numbers are there; the others don't matter.
    bool privateKeySet() const {
        return !p.empty() && !q.empty() && !dP.empty() && !dQ.empty() && !qInv.empty();
    }
};

struct EcPublicKeyBlob {
    VC::ByteVector curve{0}; // the text of its object identifier: "1 2 840 10045 3 1 7"
    VC::ByteVector x{0};
    VC::ByteVector y{0};

    // Whatever the curve is.
    bool publicKeySet() const { return !x.empty() && !y.empty(); }
};

struct EcPrivateKeyBlob : EcPublicKeyBlob {
    VC::ByteVector d{0};

    bool privateKeySet() const { return !d.empty(); }
};

} // namespace IAS
