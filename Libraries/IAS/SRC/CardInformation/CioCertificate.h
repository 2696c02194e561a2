// The records of a card's certificates.
#pragma once

#include "IAS/SRC/CardInformation/CioObject.h"
#include "IAS/SRC/CardInformation/KeyValues.h"

#include <initializer_list>
#include <vector>

namespace IAS {

// A record as CCioObject tells.
class CCioCertificate : public CCioKind<CCioCertificate> {
public:
    VC::ByteVector iD() const { return m_certificate.iD; }
    void setID(const VC::ByteVector& iD) { m_certificate.iD = iD; }
    bool authority() const { return m_certificate.authority; }
    void setAuthority(bool isAuthority) { m_certificate.authority = isAuthority; }
    VC::ByteVector certHash() const { return m_certificate.certHash; } // a whole element, or empty
    void setCertHash(const VC::ByteVector& der) { m_certificate.certHash = der; }
    CCioUsage trustedUsage() const { return m_certificate.trustedUsage; }
    void setTrustedUsage(const CCioUsage& usage) { m_certificate.trustedUsage = usage; }
    std::vector<CCioCredentialIdentifier> identifiers() const { return m_certificate.identifiers; }
    void setIdentifiers(const std::vector<CCioCredentialIdentifier>& list) {
        m_certificate.identifiers = list;
    }
    // Set times may have a Z behind their digits. They are written only when both are there.
    Validity validity() const { return m_certificate.validity; }
    void setValidity(const Validity& validity);

    VC::ByteVector classAttributes() const override;
    VC::ByteVector subClassAttributes() const override { return VC::ByteVector(); }

protected:
    CCioCertificate() = default;
    explicit CCioCertificate(const VC::ByteVector& record);

private:
    struct Times {
        using Value = Validity;
        static Value absent() { return {}; }
        static Value Read(const VC::CDerOctet& element);
        static VC::CDerOctet Write(const Value& validity);
    };
    struct CertificateAttributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoCommonCertificateAttributes;
        IASSCU::KeptMember<IASSCU::As::RequiredOctets> iD;
        IASSCU::KeptMember<IASSCU::As::Boolean<false>> authority;
        IASSCU::KeptMember<IASSCU::As::Element> identifier;
        IASSCU::KeptMember<IASSCU::As::Element> certHash;
        IASSCU::KeptMember<IASSCU::As::Object<CCioUsage>> trustedUsage;
        IASSCU::KeptMember<IASSCU::As::ListOf<IASSCU::As::RequiredObject<CCioCredentialIdentifier>>>
            identifiers;
        IASSCU::KeptMember<Times> validity;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("iD", self.iD);
            visit("authority", self.authority);
            visit("identifier", self.identifier);
            visit("certHash", self.certHash);
            visit("trustedUsage", self.trustedUsage);
            visit("identifiers", self.identifiers);
            visit("validity", self.validity);
        }
    };

    CertificateAttributes m_certificate;
};

template <>
std::initializer_list<CCioObjectFactory<CCioCertificate>>
CCioObjectFactory<CCioCertificate>::objFactories();

// A new certificate can't be written without a value.
class CCioX509Certificate : public CCioType<CCioX509Certificate, CCioCertificate, -1> {
public:
    CCioX509Certificate() = default;
    explicit CCioX509Certificate(const VC::ByteVector& record);

    // The certificate, or where it is on the card.
    CCioObjectValue value() const { return m_x509.value; }
    void setValue(const CCioObjectValue& value) { m_x509.value = value; }
    // Whole elements as they stand in a certificate, empty when absent. Some cards hold serial
    // numbers without the zero byte in front of a high bit: 02 01 80 is also 128.
    VC::ByteVector subject() const { return m_x509.subject; }
    void setSubject(const VC::ByteVector& der) { m_x509.subject = der; }
    VC::ByteVector issuer() const { return m_x509.issuer; }
    void setIssuer(const VC::ByteVector& der) { m_x509.issuer = der; }
    VC::ByteVector serialNumber() const { return m_x509.serialNumber; }
    void setSerialNumber(const VC::ByteVector& der) { m_x509.serialNumber = der; }

    VC::ByteVector typeAttributes() const override;

private:
    // The element of a type, under the tag of that type.
    template <typename Type>
    struct ElementOf : IASSCU::As::Element {
        static Value Read(const VC::CDerOctet& element) { return Type(element).Octet(); }
    };
    // A Name is a CHOICE, so other programs may write its SEQUENCE within the tag instead of under
    // it. They can be told apart: a Name holds SETs.
    struct Issuer : IASSCU::As::Element {
        static Value Read(const VC::CDerOctet& element);
    };
    struct X509Attributes : IASSCU::Extended {
        static constexpr int type = IASSCU::IsoX509CertificateAttributes;
        IASSCU::KeptMember<IASSCU::As::RequiredObject<CCioObjectValue>> value;
        IASSCU::KeptMember<ElementOf<VC::CSequence>> subject;
        IASSCU::KeptMember<Issuer> issuer;
        IASSCU::KeptMember<ElementOf<VC::CInteger>> serialNumber;

        template <typename Self, typename Visit>
        static void Members(Self& self, Visit visit) {
            visit("value", self.value);
            visit("subject", self.subject);
            visit("issuer", self.issuer);
            visit("serialNumber", self.serialNumber);
        }
    };

    X509Attributes m_x509;
};

} // namespace IAS
