/*
 * Turns key usages, key parameters, object values and credential identifiers into DER elements and
 * back. Three of the classes go through ReadMembers and WriteMembers, driven by a struct that
 * names its members, while the object value is told apart by its tag alone. Constructors throw for
 * elements they can't decode, and encode() builds the bytes anew from the fields.
 */
#include "IAS/SRC/CardInformation/KeyValues.h"

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;
using VC::Require;
using VC::TagClass;
namespace As = IASSCU::As;

namespace {

constexpr unsigned long kDirectTag = 0;
constexpr unsigned long kUrlWithDigestTag = 3;

struct Credential {
    static constexpr int type = IASSCU::IsoCredentialIdentifier;
    IASSCU::Member<As::Integer> idType;
    IASSCU::Member<As::Element> idValue;

    // Reading and writing both walk this table, so a name changed here must match the one that
    // DefineMembers gives the type.
    template <typename Self, typename Visit>
    static void Members(Self& self, Visit visit) {
        visit("idType", self.idType);
        visit("idValue", self.idValue);
    }
};

// Also refuses -1, which an absent idType reads as, and 0, which stands for no identifier.
bool IsIdType(int type) {
    return type >= 1 && type <= 10;
}

} // namespace

CCioUsage::CCioUsage(const ByteVector& der) {
    IASSCU::ReadMembers(m_fields, CDerOctet(der));
}

ByteVector CCioUsage::encode() const {
    return IASSCU::WriteMembers(m_fields).Octet();
}

CCioKeyInfo::CCioKeyInfo(const ByteVector& der) {
    IASSCU::ReadMembers(m_fields, CDerOctet(der));
}

ByteVector CCioKeyInfo::encode() const {
    // Operations alone aren't enough to write a record. As::Object asks isNull() first and leaves
    // the member out, so this throws only for direct callers and for RequiredObject.
    Require(!isNull(), VC::ExcBEREmptyOctet);
    return IASSCU::WriteMembers(m_fields).Octet();
}

void CCioKeyInfo::setNULLParameters() {
    setParameters(CDerOctet(TagClass::Universal, false, VC::Asn1::Null.number).Octet());
}

// A tag that matches no branch leaves None and no value, without an error. Such an element isn't
// kept, so encode() gives no bytes for it.
CCioObjectValue::CCioObjectValue(const ByteVector& der) {
    const CDerOctet element(der);
    const unsigned long number = element.TagNumber();
    if (element.Class() == TagClass::Universal) {
        if (number == VC::Asn1::Sequence.number) {
            m_type = Indirect;
            m_value = element.Octet();
        } else if (number == VC::Asn1::PrintableString.number ||
                   number == VC::Asn1::Ia5String.number) {
            m_type = number == VC::Asn1::Ia5String.number ? Ia5Url : PrintableUrl;
            m_value = element.Data();
        }
    } else if (element.Class() == TagClass::Context && number == kDirectTag) {
        // Only the inner element is kept: A0 03 04 01 FF gives 04 01 FF, and encode() wraps it
        // again.
        m_value = VC::CExplicitTag(element).Value().Octet();
        m_type = Direct;
    } else if (element.Class() == TagClass::Context && number == kUrlWithDigestTag) {
        // The value is held under the SEQUENCE tag; encode() must put tag 3 back.
        m_value = VC::CSequence(element).Octet();
        m_type = UrlWithDigest;
    }
}

ByteVector CCioObjectValue::encode() const {
    switch (m_type) {
    case Direct:
        return VC::CExplicitTag(TagClass::Context, kDirectTag, CDerOctet(m_value)).Octet();
    case Indirect:
        return m_value;
    case PrintableUrl:
        // WriteAlways gives an element even for an empty URL, where Write would give the null one.
        return As::Text<VC::Asn1::PrintableString.number>::WriteAlways(m_value).Octet();
    case Ia5Url:
        return As::Text<VC::Asn1::Ia5String.number>::WriteAlways(m_value).Octet();
    case UrlWithDigest: {
        CDerOctet element(m_value);
        element.Tag(TagClass::Context, kUrlWithDigestTag);
        return element.Octet();
    }
    default:
        return ByteVector();
    }
}

CCioCredentialIdentifier::CCioCredentialIdentifier(const ByteVector& der) {
    Credential credential;
    IASSCU::ReadMembers(credential, CDerOctet(der));
    Require(IsIdType(credential.idType), VC::ExcFormatDecodingError);
    m_idType = credential.idType;
    m_idValue = credential.idValue;
}

ByteVector CCioCredentialIdentifier::encode() const {
    if (m_idType == 0)
        return ByteVector();
    // Without this, Element::Write would treat the empty value as an absent member.
    Require(!m_idValue.empty(), VC::ExcBEREmptyOctet);
    Credential credential;
    credential.idType = m_idType;
    credential.idValue = m_idValue;
    return IASSCU::WriteMembers(credential).Octet();
}

void CCioCredentialIdentifier::setIdType(IdType type) {
    Require(IsIdType(type), VC::ExcIllegalParameter);
    m_idType = type;
}

ByteVector CCioCredentialIdentifier::octetStringIdValue() const {
    // Throws when the identifier is another type of element. Contents 01 02 are held as 04 02 01
    // 02.
    return As::Octets::Read(CDerOctet(m_idValue));
}

void CCioCredentialIdentifier::setOctetStringIdValue(const ByteVector& contents) {
    m_idValue = As::Octets::WriteAlways(contents).Octet();
}

} // namespace IAS
