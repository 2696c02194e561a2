#include "IAS/SRC/Channels/DeviceAuthentication.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/Card.h"

namespace IAS {

VC::ByteVector ByteObject(unsigned long tag, unsigned char value) {
    return CBerTlv(tag, VC::ByteVector(value, 1));
}

VC::ByteVector ChildValue(const CBerTlv& object, unsigned long tag) {
    const CBerTlv child = object.isNull() ? CBerTlv() : object.getSubTlv(tag);
    return child.isNull() ? VC::ByteVector(0) : child.data();
}

VC::ByteVector GetChallenge(CCard& card) {
    VC::ByteVector challenge = card.getChallenge(0, kChallengeSize);
    VC::Require(challenge.size() == kChallengeSize);
    return challenge;
}

} // namespace IAS
