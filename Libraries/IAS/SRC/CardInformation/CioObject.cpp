#include "IAS/SRC/CardInformation/CioObject.h"

namespace IAS {

using VC::ByteVector;
using VC::CDerOctet;

namespace {

using Envelope = IASSCU::CISOSequence<IASSCU::IsoCio>;

Envelope Open(const ByteVector& record) {
    Envelope envelope{CDerOctet(record)};
    envelope.Setup();
    envelope.Decode();
    return envelope;
}

ByteVector Group(const ByteVector& record, const char* name) {
    const Envelope envelope = Open(record);
    const CDerOctet& group = envelope.Member(name);
    return group == CDerOctet::null ? ByteVector() : group.Octet();
}

} // namespace

template <typename Self, typename Visit>
void CCioObject::CommonAttributes::Members(Self& self, Visit visit) {
    visit("label", self.label);
    visit("flags", self.flags);
    visit("authId", self.authId);
    visit("userConsent", self.userConsent);
    visit("accessControlRules", self.rules);
}

CCioObject::CCioObject(const ByteVector& record) : m_options(WriteEmptyClass) {
    const Envelope envelope = Open(record);
    IASSCU::ReadMembers(m_common, envelope.Member("commonObjectAttributes"));
    m_otherSubClass = envelope.Member("subClassAttributes");
    for (const CDerOctet* group : envelope.Unread())
        m_otherGroups.push_back(*group);
}

ByteVector CCioObject::encode() const {
    const auto isWritten = [this](const CDerOctet& group, Options option) {
        return !group.Data().empty() || (m_options & option) != 0;
    };
    Envelope envelope;
    envelope.Setup();
    envelope.Member("commonObjectAttributes", IASSCU::WriteMembers(m_common));
    const CDerOctet classGroup(classAttributes());
    if (isWritten(classGroup, WriteEmptyClass))
        envelope.Member("classAttributes", classGroup);
    const ByteVector subClass = subClassAttributes();
    const CDerOctet subClassGroup = subClass.empty() ? m_otherSubClass : CDerOctet(subClass);
    if (isWritten(subClassGroup, WriteEmptySubClass))
        envelope.Member("subClassAttributes", subClassGroup);
    envelope.Member("typeAttributes", CDerOctet(typeAttributes()));
    envelope.Encode();
    for (const CDerOctet& group : m_otherGroups)
        envelope.InsertLast(group);
    return envelope.Octet();
}

ByteVector CCioObject::classAttributes(const ByteVector& record) {
    return Group(record, "classAttributes");
}

ByteVector CCioObject::subClassAttributes(const ByteVector& record) {
    return Group(record, "subClassAttributes");
}

ByteVector CCioObject::typeAttributes(const ByteVector& record) {
    return Group(record, "typeAttributes");
}

} // namespace IAS
