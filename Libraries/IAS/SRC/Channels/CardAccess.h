// What EF.CardAccess tells: with which protocols, and on which curves, a card does PACE.
#pragma once

#include "CoreLib/DerUniversal.h"

#include <cstdint>
#include <string>

namespace IAS {

class CCard;

// Where the curve of a protocol comes from, the preferred source first.
enum DomainParamSource : int {
    Standardized,       // by one of the numbers that SCU::CPace::getEcOid knows
    NamedCurve,         // by an object identifier in the file
    ExplicitParameters, // by its numbers in the file
};

// One way to do PACE, with its curve: an object identifier, or numbers as VC::CEcCrypto takes them.
// Object identifiers are texts like "0 4 0 127 0 7 2 2 4 2 2".
struct PACEInfo {
    int index = 0; // among the usable entries of the file
    DomainParamSource paramSource = Standardized;
    int parameterId = -1; // -1 for none
    std::string protocol;

    std::string curveOid; // empty with ExplicitParameters
    VC::ByteVector p;
    VC::ByteVector a;
    VC::ByteVector b;
    VC::ByteVector gx;
    VC::ByteVector gy;
    VC::ByteVector order;
    std::uint64_t cofactor = 0;
};

// Whether a is to be preferred. Throws VC::CardFrameworkException "An unknown error occurred." for
// a protocol without a preference: only those on elliptic curves have one.
bool lessThan(const PACEInfo& a, const PACEInfo& b);

// An entry of the file with its members "protocol", "requiredData" and "optionalData".
class SecurityInfo : public VC::CSequence {
public:
    // Reads it; throws as VC::CSequence does.
    explicit SecurityInfo(const VC::CDerOctet& element);
};

// The preferred entry of a file with that content, with its curve. Throws
// VC::CardFrameworkException "An unknown error occurred." when there is none that can be used or
// its curve is of another kind, what VC::CDerOctet throws for bytes that aren't such a file, and
// std::underflow_error for a negative cofactor.
PACEInfo ChoosePaceInfo(const VC::ByteVector& cardAccess);

// The content of the card's current file: 64 KiB at most.
VC::ByteVector ReadCardAccess(const CCard& card);

} // namespace IAS
