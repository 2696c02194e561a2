#include "IAS/SRC/CardInformation/CioBiometricAuth.h"

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;
using VC::Require;
using VC::TagClass;
namespace As = IASSCU::As;

namespace {

constexpr int kDeepest = 16;
constexpr std::size_t kFewestChained = 2;
constexpr unsigned long kIrisTag = 0;
constexpr unsigned long kChainedTag = 1;
constexpr unsigned long kTemplateTag = 96;
constexpr unsigned long kTemplateGroupTag = 97;

// -1 is a value like any other, as others come from cards, too.
struct RequiredEnumeration : As::Enumeration {
    static CDerOctet Write(int value) { return VC::CEnum(value); }
};

struct FingerPrintMembers {
    static constexpr int type = IASSCU::IsoFingerPrint;
    IASSCU::Member<RequiredEnumeration> hand;
    IASSCU::Member<RequiredEnumeration> finger;

    template <typename Self, typename Visit>
    static void Members(Self& self, Visit visit) {
        visit("hand", self.hand);
        visit("finger", self.finger);
    }
};

struct IrisMembers {
    static constexpr int type = IASSCU::IsoIrisScan;
    IASSCU::Member<RequiredEnumeration> eye;

    template <typename Self, typename Visit>
    static void Members(Self& self, Visit visit) {
        visit("eye", self.eye);
    }
};

} // namespace

CCioBiometricType::CCioBiometricType(const ByteVector& element)
    : CCioBiometricType(CDerOctet(element), 1) {}

CCioBiometricType::CCioBiometricType(const CDerOctet& element, int depth) {
    Require(depth <= kDeepest, VC::ExcFormatDecodingError);
    const auto is = [&](TagClass c, bool constructed, unsigned long number) {
        return element.Class() == c && element.Constructed() == constructed &&
               element.TagNumber() == number;
    };
    if (is(TagClass::Universal, true, VC::Asn1::Sequence.number)) {
        const FingerPrintMembers members = As::Structure<FingerPrintMembers>::Read(element);
        m_side = members.hand;
        m_finger = members.finger;
    } else if (is(TagClass::Context, true, kIrisTag)) {
        m_choice = Iris;
        m_side = As::Structure<IrisMembers>::Read(element).eye;
    } else if (is(TagClass::Context, true, kChainedTag)) {
        m_choice = Chained;
        for (const CDerOctet* entry : element.SubOctetList())
            m_chained.push_back(CCioBiometricType(*entry, depth + 1));
    } else {
        Require(is(TagClass::Universal, false, VC::Asn1::Integer.number),
                VC::ExcFormatDecodingError);
        m_choice = None;
    }
}

ByteVector CCioBiometricType::encode() const {
    switch (m_choice) {
    case FingerPrint: {
        FingerPrintMembers members;
        members.hand = m_side;
        members.finger = m_finger;
        return IASSCU::WriteMembers(members).Octet();
    }
    case Iris: {
        IrisMembers members;
        members.eye = m_side;
        CDerOctet element = IASSCU::WriteMembers(members);
        element.Tag(TagClass::Context, kIrisTag);
        return element.Octet();
    }
    case Chained: {
        CDerOctet element(TagClass::Context, true, kChainedTag);
        for (const CCioBiometricType& entry : m_chained) {
            if (entry.m_choice != None)
                element.InsertLast(CDerOctet(entry.encode()));
        }
        return element.Octet();
    }
    default:
        return ByteVector();
    }
}

std::pair<Side, Finger> CCioBiometricType::fingerPrint() const {
    Require(m_choice == FingerPrint, VC::ExcFunctionNotAllowed);
    return {static_cast<Side>(m_side), static_cast<Finger>(m_finger)};
}

Side CCioBiometricType::iris() const {
    Require(m_choice == Iris, VC::ExcFunctionNotAllowed);
    return static_cast<Side>(m_side);
}

std::vector<CCioBiometricType> CCioBiometricType::chained() const {
    Require(m_choice == Chained, VC::ExcFunctionNotAllowed);
    return m_chained;
}

void CCioBiometricType::setFingerPrint(const std::pair<Side, Finger>& finger) {
    m_choice = FingerPrint;
    m_side = finger.first;
    m_finger = finger.second;
}

void CCioBiometricType::setIris(Side eye) {
    m_choice = Iris;
    m_side = eye;
}

void CCioBiometricType::setChained(const std::vector<CCioBiometricType>& types) {
    Require(types.size() >= kFewestChained, VC::ExcIllegalParameter);
    m_chained = types;
    m_choice = Chained;
}

CCioBiometricAuth::TemplateId::Value CCioBiometricAuth::TemplateId::Read(const CDerOctet& element) {
    Require(element.Class() == TagClass::Universal, VC::ExcFormatDecodingError);
    if (element.TagNumber() == VC::Asn1::ObjectIdentifier.number)
        return As::ObjectId::Read(element);
    return As::Octets::Read(element);
}

CDerOctet CCioBiometricAuth::TemplateId::Write(const Value& value) {
    if (const auto* oid = std::get_if<ByOid>(&value))
        return As::RequiredObjectId::Write(*oid);
    return As::RequiredOctets::Write(std::get<ByIssuerId>(value));
}

// An absent reference is 0, which must be there when nothing else tells where the type would be.
CDerOctet CCioBiometricAuth::Reference::Write(const CCioReference& value) {
    return Object::Write(value.isEmpty() ? CCioReference(0) : value);
}

template <typename Self, typename Visit>
void CCioBiometricAuth::BiometricAttributes::Members(Self& self, Visit visit) {
    visit("bioFlags", self.flags);
    visit("templateId", self.templateId);
    visit("bioType", self.bioType);
    // Without a type the reference stands in its place.
    const bool hasType = self.bioType->choice() != CCioBiometricType::None;
    visit(hasType ? "bioReference" : "bioType", self.reference);
    visit("lastChange", self.lastChange);
    visit("path", self.path);
}

template <typename Self, typename Visit>
void CCioBiometricAuth::TemplateEntry::Members(Self& self, Visit visit) {
    visit("maxBITLength", self.maxLength);
    visit("biometricInformationTemplate", self.contents);
}

CCioBiometricAuth::CCioBiometricAuth(const ByteVector& record) : CCioType(record) {
    const CDerOctet attributes(CCioObject::typeAttributes(record));
    if (attributes.Class() == TagClass::Universal)
        ReadAttributes(attributes);
    else
        ReadTemplate(attributes);
}

void CCioBiometricAuth::ReadAttributes(const CDerOctet& element) {
    m_attributes.Read(element);
    Require(m_attributes->bioType.IsAsRead(), VC::ExcFormatDecodingError);
}

void CCioBiometricAuth::ReadTemplate(const CDerOctet& element) {
    const bool isGroup = element.TagNumber() == kTemplateGroupTag;
    Require(element.Class() == TagClass::Application &&
                (element.TagNumber() == kTemplateTag || (isGroup && !element.Constructed())),
            VC::ExcFormatDecodingError);
    m_form = isGroup ? ByTemplateGroup : ByTemplate;
    if (!element.Constructed()) {
        m_template.contents = element.Data();
        return;
    }
    IASSCU::ReadMembers(m_template, element);
    Require(m_template.maxLength.IsAsRead(), VC::ExcFormatDecodingError);
}

const CCioBiometricAuth::TemplateEntry& CCioBiometricAuth::Template(Form form) const {
    RequireForm(form);
    return m_template;
}

const CCioBiometricAuth::BiometricAttributes& CCioBiometricAuth::Attributes() const {
    RequireForm(ByAttributes);
    return *m_attributes;
}

void CCioBiometricAuth::setBit(const ByteVector& contents) {
    m_template.contents = contents;
    m_form = ByTemplate;
}

void CCioBiometricAuth::setBitGroup(const ByteVector& contents) {
    m_template.contents = contents;
    m_form = ByTemplateGroup;
}

int CCioBiometricAuth::templateIdentifierChoice() const {
    return static_cast<int>(Attributes().templateId->index());
}

void CCioBiometricAuth::setBioReference(int number) {
    Set(&BiometricAttributes::reference, CCioReference(number));
}

ByteVector CCioBiometricAuth::typeAttributes() const {
    if (m_form == ByAttributes)
        return m_attributes.Write().Octet();
    const bool hasLength = m_template.maxLength > 0 || m_template.maxLength.IsAsRead();
    if (m_form == ByTemplate && hasLength) {
        CDerOctet element = IASSCU::WriteMembers(m_template);
        element.Tag(TagClass::Application, kTemplateTag);
        return element.Octet();
    }
    CDerOctet element(TagClass::Application, false,
                      m_form == ByTemplate ? kTemplateTag : kTemplateGroupTag);
    element.Data(m_template.contents);
    return element.Octet();
}

} // namespace IAS
