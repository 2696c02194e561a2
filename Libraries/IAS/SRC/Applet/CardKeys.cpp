#include "IAS/SRC/Applet/CardKeys.h"

#include "CoreLib/DerUniversal.h"
#include "IAS/SRC/Commands/Card.h"

namespace IAS {

namespace {

constexpr unsigned long kPublicKey = 0x7F49;
constexpr unsigned char kCurve = 0x06;

} // namespace

VC::ByteVector ReadKeyObject(CCard& card, EnvironmentTemplate use, unsigned char keyRef,
                             unsigned char tag) {
    const unsigned char name[] = {tag, 0};
    const VC::ByteVector answer = card.getData(
        0x00, 0xFF, Joined(CBerTlv(use, ByteObject(0x83, keyRef)), CBerTlv(kPublicKey, {name, 2})),
        true);
    return CBerTlv::getSubTlv(kPublicKey, answer).getSubTlv(tag).data();
}

std::string ReadCurve(CCard& card, EnvironmentTemplate use, unsigned char keyRef) {
    const CBerTlv curve(kCurve, ReadKeyObject(card, use, keyRef, kCurve));
    return VC::CObjectIdentifier(VC::CDerOctet(curve.octet()));
}

} // namespace IAS
