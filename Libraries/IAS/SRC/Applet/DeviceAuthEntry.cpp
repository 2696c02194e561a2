#include "IAS/SRC/Applet/DeviceAuthEntry.h"

#include "CoreLib/numeric_cast.h"
#include "IAS/SRC/CardInformation/Members.h"

namespace IAS {

using IASSCU::As::Octets;
using VC::ByteVector;
using VC::CDerOctet;
using VC::CInteger;
using VC::CSequence;

namespace {

CSequence Entry(CSequence sequence = CSequence()) {
    sequence.Define("algorithm", VC::Asn1::ObjectIdentifier);
    sequence.Define("keyReference", VC::Asn1::Any);
    return sequence;
}

CSequence AsymmetricReference(CSequence sequence = CSequence()) {
    sequence.Define("refPrivateKey", VC::Asn1::Integer);
    sequence.Define("refIccKey", VC::Asn1::Integer);
    sequence.Define("refIfdCaKey", VC::Asn1::Integer);
    sequence.Define("certAuth", VC::Asn1::Any);
    return sequence;
}

unsigned char KeyNumber(const CDerOctet& element) {
    return numeric_cast<unsigned char>(static_cast<int>(CInteger(element)));
}

} // namespace

VlmDeviceAuth::VlmDeviceAuth(const ByteVector& der) {
    CSequence entry = Entry(CSequence(CDerOctet(der)));
    entry.Decode();
    m_algorithm = VC::CObjectIdentifier(entry.Member("algorithm"));
    m_keyReference = entry.Member("keyReference");
}

ByteVector VlmDeviceAuth::encode() const {
    CSequence entry = Entry();
    entry.Member("algorithm", VC::CObjectIdentifier(m_algorithm));
    entry.Member("keyReference", m_keyReference);
    entry.Encode();
    return entry.Octet();
}

unsigned char VlmDeviceAuth::symmetricRef() const {
    return KeyNumber(m_keyReference);
}

void VlmDeviceAuth::setSymmetricRef(unsigned char reference) {
    m_keyReference = CInteger(reference);
}

VlmDeviceAuth::AsymmetricRef VlmDeviceAuth::asymmetricRef() const {
    CSequence keys = AsymmetricReference(CSequence(m_keyReference));
    keys.Decode();
    return {KeyNumber(keys.Member("refPrivateKey")), KeyNumber(keys.Member("refIccKey")),
            KeyNumber(keys.Member("refIfdCaKey")), Octets::Read(keys.Member("certAuth"))};
}

void VlmDeviceAuth::setAsymmetricRef(const AsymmetricRef& reference) {
    CSequence keys = AsymmetricReference();
    keys.Member("refPrivateKey", CInteger(reference.refPrivateKey));
    keys.Member("refIccKey", CInteger(reference.refIccKey));
    keys.Member("refIfdCaKey", CInteger(reference.refIfdCaKey));
    keys.Member("certAuth", Octets::WriteAlways(reference.certAuth));
    keys.Encode();
    m_keyReference = keys;
}

} // namespace IAS
