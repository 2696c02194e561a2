#include "IAS/SRC/CardInformation/AccessControlRule.h"

#include <algorithm>

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;
using VC::Require;
using VC::TagClass;

namespace {

constexpr int kDeepest = 16;
constexpr std::size_t kFewestOperands = 2;

} // namespace

CCioReference::CCioReference(const ByteVector& der) : m_isSet(true) {
    const CDerOctet element(der);
    // The reference to another object in the place of the number.
    Require(element.Class() != TagClass::Context || element.TagNumber() != 1,
            VC::ExcFormatNotSupported);
    m_value = element.Data();
}

ByteVector CCioReference::encode() const {
    if (!m_isSet)
        return CDerOctet::null.Octet();
    CDerOctet element(TagClass::Universal, false, VC::Asn1::Integer.number);
    element.Data(m_value);
    return element.Octet();
}

int CCioReference::getValue() const {
    if (!m_isSet)
        return -1;
    if (m_value.empty())
        return 0;
    VC::CInteger number;
    number.UnsignedValue(m_value);
    return number;
}

void CCioReference::setValue(int value) {
    m_value = VC::CInteger(value).Value();
    m_isSet = true;
}

CCioAuthReference::CCioAuthReference(const ByteVector& der) {
    IASSCU::ReadMembers(m_fields, CDerOctet(der));
}

ByteVector CCioAuthReference::encode() const {
    return IASSCU::WriteMembers(m_fields).Octet();
}

CCioSecurityCondition::CCioSecurityCondition(const ByteVector& der)
    : CCioSecurityCondition(CDerOctet(der), 1) {}

CCioSecurityCondition::CCioSecurityCondition(const CDerOctet& element, int depth) {
    Require(depth <= kDeepest, VC::ExcFormatDecodingError);
    if (element.Class() == TagClass::Universal) {
        switch (element.TagNumber()) {
        case VC::Asn1::Null.number:
            m_kind = Always;
            return;
        case VC::Asn1::OctetString.number:
            m_kind = AuthId;
            m_authId = element.Data();
            return;
        case VC::Asn1::Sequence.number:
            m_kind = AuthReference;
            m_authReference = CCioAuthReference(element.Octet());
            return;
        default:
            break;
        }
    }
    Require(element.Class() == TagClass::Context && element.TagNumber() <= 2 &&
                element.Constructed(),
            VC::ExcFormatDecodingError);
    m_kind = static_cast<Kind>(Not + static_cast<int>(element.TagNumber()));
    for (const CDerOctet* operand : element.SubOctetList())
        m_operands.push_back(CCioSecurityCondition(*operand, depth + 1));
    Require(m_kind == Not ? m_operands.size() == 1 : m_operands.size() >= kFewestOperands,
            VC::ExcFormatDecodingError);
}

ByteVector CCioSecurityCondition::encode() const {
    switch (m_kind) {
    case None:
        return ByteVector();
    case Always:
        return CDerOctet(TagClass::Universal, false, VC::Asn1::Null.number).Octet();
    case AuthId:
        return IASSCU::As::RequiredOctets::Write(m_authId).Octet();
    case AuthReference:
        return m_authReference.encode();
    default:
        break;
    }
    CDerOctet element(TagClass::Context, true, static_cast<unsigned long>(m_kind - Not));
    for (const CCioSecurityCondition& operand : m_operands)
        element.InsertLast(CDerOctet(operand.encode()));
    return element.Octet();
}

ByteVector CCioSecurityCondition::authId() const {
    Require(m_kind == AuthId);
    return m_authId;
}

CCioAuthReference CCioSecurityCondition::authReference() const {
    Require(m_kind == AuthReference);
    return m_authReference;
}

CCioSecurityCondition CCioSecurityCondition::notSc() const {
    return Operands(Not).front();
}

std::vector<CCioSecurityCondition> CCioSecurityCondition::andSc() const {
    return Operands(And);
}

std::vector<CCioSecurityCondition> CCioSecurityCondition::orSc() const {
    return Operands(Or);
}

const std::vector<CCioSecurityCondition>& CCioSecurityCondition::Operands(Kind kind) const {
    Require(m_kind == kind);
    return m_operands;
}

void CCioSecurityCondition::setAuthId(const ByteVector& authId) {
    m_authId = authId;
    m_kind = AuthId;
}

void CCioSecurityCondition::setAuthReference(const CCioAuthReference& reference) {
    m_authReference = reference;
    m_kind = AuthReference;
}

void CCioSecurityCondition::setNot(const CCioSecurityCondition& condition) {
    m_operands = std::vector{condition};
    m_kind = Not;
}

void CCioSecurityCondition::setAnd(const std::vector<CCioSecurityCondition>& conditions) {
    Combine(And, conditions);
}

void CCioSecurityCondition::setOr(const std::vector<CCioSecurityCondition>& conditions) {
    Combine(Or, conditions);
}

void CCioSecurityCondition::Combine(Kind kind, std::vector<CCioSecurityCondition> conditions) {
    Require(conditions.size() >= kFewestOperands, VC::ExcIllegalParameter);
    std::sort(conditions.begin(), conditions.end());
    m_operands = std::move(conditions);
    m_kind = kind;
}

bool CCioSecurityCondition::operator<(const CCioSecurityCondition& other) const {
    return encode() < other.encode();
}

CCioAccessControlRule::CCioAccessControlRule(int accessMode,
                                             const CCioSecurityCondition& condition) {
    setAccessMode(accessMode);
    setSecurityCondition(condition);
}

CCioAccessControlRule::CCioAccessControlRule(const ByteVector& der) {
    IASSCU::ReadMembers(m_fields, CDerOctet(der));
}

ByteVector CCioAccessControlRule::encode() const {
    return IASSCU::WriteMembers(m_fields).Octet();
}

void CCioAccessControlRule::setStartDate(const std::string& date) {
    IASSCU::SetIn(m_fields.dates, &Dates::start, date);
}

void CCioAccessControlRule::setEndDate(const std::string& date) {
    IASSCU::SetIn(m_fields.dates, &Dates::end, date);
}

} // namespace IAS
