#include "IAS/SRC/Channels/HandshakeParts.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/Card.h"

namespace IAS {

VC::ByteVector PointBytes(const VC::ByteVector& x, const VC::ByteVector& y) {
    return Joined(VC::ByteVector(kUncompressed, 1), x, y);
}

VC::ByteVector ByteObject(unsigned long tag, unsigned char value) {
    return CBerTlv(tag, VC::ByteVector(value, 1));
}

VC::ByteVector ChildValue(const CBerTlv& object, unsigned long tag) {
    const CBerTlv child = object.isNull() ? CBerTlv() : object.getSubTlv(tag);
    return child.isNull() ? VC::ByteVector() : child.data();
}

VC::ByteVector GetChallenge(CCard& card, int size) {
    VC::ByteVector challenge = card.getChallenge(0, static_cast<unsigned char>(size));
    VC::Require(challenge.size() == size);
    return challenge;
}

unsigned char ProtectionUsage(bool ofCommands, bool ofAnswers) {
    return static_cast<unsigned char>((ofCommands ? 0x10 : 0) | (ofAnswers ? 0x20 : 0));
}

VC::ByteVector ProtectionTemplate(unsigned char usage) {
    return Joined(ByteObject(0x95, usage), ByteObject(0x83, 0), ByteObject(0x80, 0));
}

} // namespace IAS
