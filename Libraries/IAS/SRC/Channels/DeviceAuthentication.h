// What the device authentications with certificates say to a card in the same words.
#pragma once

#include "IAS/SRC/Commands/BerTlv.h"

namespace IAS {

class CCard;

// Numbers of 8 bytes, in all that terminal and card sign.
constexpr int kSerialNumberSize = 8;
constexpr int kChallengeSize = 8;

// One behind the other: byte strings and objects.
template <typename... Parts>
VC::ByteVector Joined(const Parts&... parts) {
    VC::ByteVector all;
    ((all += parts), ...);
    return all;
}

// An object whose value is a byte.
VC::ByteVector ByteObject(unsigned long tag, unsigned char value);

// The value of an object's child; empty when there is no such child, or no object.
VC::ByteVector ChildValue(const CBerTlv& object, unsigned long tag);

// Throws "An unknown error occurred." when the card gives another number of bytes.
VC::ByteVector GetChallenge(CCard& card);

} // namespace IAS
