// What a new public key says about the pair that the card is to make for it.
#pragma once

#include "CoreLib/ByteVector.h"
#include "IAS/SRC/Card/CardTypes.h"

#include <string>

namespace TokenIAS {

struct KeyGenParameters {
    IAS::AsymKeyType keyType = IAS::RsaKeyType;
    int modulusBits = 0;           // RSA
    VC::ByteVector publicExponent; // RSA
    std::string curve;             // EC: its object identifier, with blanks between the numbers

    // What the card has made, once it has.
    VC::ByteVector modulus; // RSA
    VC::ByteVector point;   // EC: 04, x, y
};

} // namespace TokenIAS
