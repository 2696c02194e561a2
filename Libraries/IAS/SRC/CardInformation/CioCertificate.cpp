/*
 * Turns certificate records into members and back. A constructor hands the record to its base
 * first, then reads its own part: the class attributes in the base of all certificates, the type
 * attributes in the X.509 class. Writing goes the other way, each class encoding only its own
 * group.
 */
#include "IAS/SRC/CardInformation/CioCertificate.h"

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;

namespace {

constexpr unsigned char kSequence = 0x30;

// Cards hold UTCTimes too.
struct Moment {
    using Value = std::string;
    static Value absent() { return {}; }
    static Value Read(const CDerOctet& element) { return VC::CTime(element).Value(); }
    // Whichever kind of time was read, this writes a GeneralizedTime.
    static CDerOctet Write(const Value& digits) {
        return VC::CTime(VC::Asn1::GeneralizedTime.number, digits);
    }
};

struct Period {
    static constexpr int type = IASSCU::IsoValidity;
    IASSCU::Member<Moment> notBefore;
    IASSCU::Member<Moment> notAfter;

    template <typename Self, typename Visit>
    static void Members(Self& self, Visit visit) {
        visit("notBefore", self.notBefore);
        visit("notAfter", self.notAfter);
    }
};

// Drops one final Z: "20261225120000Z" becomes "20261225120000". Empty text is tested first, as
// back() needs a character.
std::string WithoutZone(const std::string& time) {
    return !time.empty() && time.back() == 'Z' ? time.substr(0, time.size() - 1) : time;
}

} // namespace

template <>
std::initializer_list<CCioObjectFactory<CCioCertificate>>
CCioObjectFactory<CCioCertificate>::objFactories() {
    // Static, because the returned list only points to its elements and doesn't own them.
    static constexpr std::initializer_list<CCioObjectFactory<CCioCertificate>> kTypes = {
        CActualCioObjectFactory<CCioX509Certificate, CCioCertificate>,
    };
    return kTypes;
}

CCioObject::Validity CCioCertificate::Times::Read(const CDerOctet& element) {
    Period period;
    IASSCU::ReadMembers(period, element);
    return {period.notBefore, period.notAfter};
}

CDerOctet CCioCertificate::Times::Write(const Validity& validity) {
    // One time alone gives the null element, just as none does.
    if (validity.notBefore.empty() || validity.notAfter.empty())
        return CDerOctet::null;
    Period period;
    period.notBefore = validity.notBefore;
    period.notAfter = validity.notAfter;
    return IASSCU::WriteMembers(period);
}

CCioCertificate::CCioCertificate(const ByteVector& record) : CCioKind(record) {
    ReadGroup(m_certificate, CCioObject::classAttributes(record));
}

void CCioCertificate::setValidity(const Validity& validity) {
    m_certificate.validity =
        Validity{WithoutZone(validity.notBefore), WithoutZone(validity.notAfter)};
}

ByteVector CCioCertificate::classAttributes() const {
    return IASSCU::WriteMembers(m_certificate).Octet();
}

ByteVector CCioX509Certificate::Issuer::Read(const CDerOctet& element) {
    const VC::CSequence name(element);
    const ByteVector contents = name.Data();
    // Contents 30 0D 31 0B ... are a whole Name and are returned as they are. Contents 31 0B ...
    // begin with a SET, so the SEQUENCE made from the tag is returned: also 30 0D 31 0B .... An
    // empty Name goes the second way.
    const bool isWithin = !contents.empty() && contents[0] == kSequence;
    return isWithin ? CDerOctet(contents).Octet() : name.Octet();
}

CCioX509Certificate::CCioX509Certificate(const ByteVector& record) : CCioType(record) {
    IASSCU::ReadMembers(m_x509, CDerOctet(CCioObject::typeAttributes(record)));
}

ByteVector CCioX509Certificate::typeAttributes() const {
    return IASSCU::WriteMembers(m_x509).Octet();
}

} // namespace IAS
