// What the ways to open a channel say to a card in the same words.
#pragma once

#include "IAS/SRC/Commands/BerTlv.h"

namespace IAS {

class CCard;

// Numbers of 8 bytes, in all that terminal and card sign.
constexpr int kSerialNumberSize = 8;
constexpr int kChallengeSize = 8;

// The templates of a security environment, as parameters of the command that sets them.
enum EnvironmentTemplate : unsigned char {
    kAuthentication = 0xA4,
    kKeyAgreement = 0xA6,
    kChecksum = 0xB4,
    kSignature = 0xB6,
    kConfidentiality = 0xB8,
};

// One behind the other: byte strings and objects.
template <typename... Parts>
VC::ByteVector Joined(const Parts&... parts) {
    VC::ByteVector all;
    ((all += parts), ...);
    return all;
}

// A point of an elliptic curve as cards take and give it: this byte, then both coordinates.
constexpr unsigned char kUncompressed = 0x04;
VC::ByteVector PointBytes(const VC::ByteVector& x, const VC::ByteVector& y);

// An object whose value is a byte.
VC::ByteVector ByteObject(unsigned long tag, unsigned char value);

// The value of an object's child; empty when there is no such child, or no object.
VC::ByteVector ChildValue(const CBerTlv& object, unsigned long tag);

// Throws "An unknown error occurred." when the card gives another number of bytes.
VC::ByteVector GetChallenge(CCard& card, int size = kChallengeSize);

// For cards that want to know beforehand what a channel protects: how to use a template for
// commands and answers, 0 for neither, and the template with that use.
unsigned char ProtectionUsage(bool ofCommands, bool ofAnswers);
VC::ByteVector ProtectionTemplate(unsigned char usage);

} // namespace IAS
