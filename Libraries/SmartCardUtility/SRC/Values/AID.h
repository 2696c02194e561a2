// The identifier of an application on a card.
#pragma once

#include "CoreLib/ByteVector.h"

namespace SCU {

// The registered application provider, and the provider's own extension.
class RID : public VC::ByteVector {
    using ByteVector::ByteVector;
};
class PIX : public VC::ByteVector {
    using ByteVector::ByteVector;
};

class AID : public VC::ByteVector {
public:
    AID() = default;
    AID(const unsigned char* bytes, long n) : ByteVector(bytes, n, 0) {}
    explicit AID(const VC::ByteVectorBase& bytes) : ByteVector(bytes) {}
    explicit AID(const char* hex) : ByteVector(hex, 0) {}
    AID(const RID& rid, const PIX& pix) : ByteVector(rid) { AppendAtByteVector(pix); }
};

} // namespace SCU
