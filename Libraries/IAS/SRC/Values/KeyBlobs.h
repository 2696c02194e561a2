// Keys as numbers, on their way between callers and cards.
#pragma once

#include "CoreLib/ByteVector.h"

namespace IAS {

// Unsigned big-endian numbers, empty when unknown. The bytes are wiped when a blob ends, so secrets
// may lie in it; don't copy them to what isn't.
struct RsaPublicKeyBlob {
    VC::ByteVector modulus;
    VC::ByteVector publicExponent;

    bool publicKeySet() const { return !modulus.empty() && !publicExponent.empty(); }
};

struct RsaPrivateKeyBlob : RsaPublicKeyBlob {
    VC::ByteVector privateExponent; // mostly unknown: keys travel as the five numbers below
    VC::ByteVector p;
    VC::ByteVector q;
    VC::ByteVector dP;   // d mod (p - 1)
    VC::ByteVector dQ;   // d mod (q - 1)
    VC::ByteVector qInv; // 1/q mod p

    // Whether the five numbers are there; the others don't matter.
    bool privateKeySet() const {
        return !p.empty() && !q.empty() && !dP.empty() && !dQ.empty() && !qInv.empty();
    }
};

struct EcPublicKeyBlob {
    VC::ByteVector curve; // the text of its object identifier: "1 2 840 10045 3 1 7"
    VC::ByteVector x;
    VC::ByteVector y;

    // Whatever the curve is.
    bool publicKeySet() const { return !x.empty() && !y.empty(); }
};

struct EcPrivateKeyBlob : EcPublicKeyBlob {
    VC::ByteVector d;

    bool privateKeySet() const { return !d.empty(); }
};

} // namespace IAS
