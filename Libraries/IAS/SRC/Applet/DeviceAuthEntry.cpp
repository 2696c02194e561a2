#include "IAS/SRC/Applet/DeviceAuthEntry.h"

#include "CoreLib/DerUniversal.h"
#include "CoreLib/numeric_cast.h"

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;
using VC::CInteger;
using VC::CSequence;

namespace {

using OctetString = VC::CUniversalOctet<false, VC::Asn1::OctetString.number>;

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
            KeyNumber(keys.Member("refIfdCaKey")), OctetString(keys.Member("certAuth")).Data()};
}

void VlmDeviceAuth::setAsymmetricRef(const AsymmetricRef& reference) {
    OctetString certAuth;
    certAuth.Data(reference.certAuth);
    CSequence keys = AsymmetricReference();
    keys.Member("refPrivateKey", CInteger(reference.refPrivateKey));
    keys.Member("refIccKey", CInteger(reference.refIccKey));
    keys.Member("refIfdCaKey", CInteger(reference.refIfdCaKey));
    keys.Member("certAuth", certAuth);
    keys.Encode();
    m_keyReference = keys;
}

} // namespace IAS
