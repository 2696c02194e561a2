// Passwords for contactless cards from the machine-readable zone that is printed on them.
#pragma once

#include "CoreLib/ByteVector.h"

namespace IAS {

// Take the lines of an identity card (three of 30 characters) and of a passport (two of 44), and
// give the password as PACE takes it; empty for lines of another length. Check digits are taken as
// they are.
VC::ByteVector getDataFromId1MRZ(const VC::ByteVector& line1, const VC::ByteVector& line2,
                                 const VC::ByteVector& line3);
VC::ByteVector getDataFromId3MRZ(const VC::ByteVector& line1, const VC::ByteVector& line2);

} // namespace IAS
