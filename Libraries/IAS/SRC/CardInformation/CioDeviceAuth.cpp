/*
 * Reads and writes the type attributes for both directions of key authentication. External
 * authentication has two forms, held in separate members, and m_form says which of them getters
 * may read and which is written; the constructor picks it by the element's tag. Internal
 * authentication has one form, with the same key attributes nested in it.
 */
#include "IAS/SRC/CardInformation/CioDeviceAuth.h"

namespace IAS {

using IASSCU::SetIn;
using VC::ByteVector;
using VC::CDerOctet;
using VC::TagClass;

namespace {

constexpr unsigned long kCertificateTag = 0;

} // namespace

template <typename Self, typename Visit>
void CCioExternalAuth::CertificateAttributes::Members(Self& self, Visit visit) {
    visit("cha", self.cha);
    visit("cioSecurityId", self.securityId);
}

CCioExternalAuth::CCioExternalAuth(const ByteVector& record) : CCioType(record) {
    const CDerOctet attributes(CCioObject::typeAttributes(record));
    // A universal tag means the key form, which m_form already holds by default. The certificate
    // form has context tag 0, and other tags throw.
    if (attributes.Class() == TagClass::Universal) {
        m_key.Read(attributes);
        return;
    }
    VC::Require(attributes.Class() == TagClass::Context &&
                    attributes.TagNumber() == kCertificateTag,
                VC::ExcFormatDecodingError);
    m_certificate.Read(attributes);
    m_form = ByCertificate;
}

void CCioExternalAuth::setDerivedKey(bool isDerived) {
    SetIn(m_key, &CCioAuthKeyAttributes::derivedKey, isDerived);
    // The form changes only after the value is stored. Certificate values set earlier stay in
    // their member, but are no longer written.
    m_form = ByKey;
}

void CCioExternalAuth::setAuthKeyId(const ByteVector& id) {
    SetIn(m_key, &CCioAuthKeyAttributes::authKeyId, id);
    m_form = ByKey;
}

void CCioExternalAuth::setCha(const ByteVector& authorization) {
    SetIn(m_certificate, &CertificateAttributes::cha, authorization);
    m_form = ByCertificate;
}

void CCioExternalAuth::setCioSecurityId(int id) {
    // Leaves the form alone: in the key form the number is kept, but neither readable nor written
    // until setCha is called.
    SetIn(m_certificate, &CertificateAttributes::securityId, id);
}

ByteVector CCioExternalAuth::typeAttributes() const {
    if (m_form == ByKey)
        return m_key.Write().Octet();
    CDerOctet attributes = m_certificate.Write();
    // Puts on the tag by which the constructor recognizes this form.
    attributes.Tag(TagClass::Context, kCertificateTag);
    return attributes.Octet();
}

template <typename Self, typename Visit>
void CCioInternalAuth::TypeAttributes::Members(Self& self, Visit visit) {
    visit("cioSecurityId", self.securityId);
    visit("authKeyAttributes", self.key);
}

CCioInternalAuth::CCioInternalAuth(const ByteVector& record) : CCioType(record) {
    IASSCU::ReadMembers(m_type, CDerOctet(CCioObject::typeAttributes(record)));
}

void CCioInternalAuth::setDerivedKey(bool isDerived) {
    SetIn(m_type.key, &CCioAuthKeyAttributes::derivedKey, isDerived);
}

void CCioInternalAuth::setAuthKeyId(const ByteVector& id) {
    SetIn(m_type.key, &CCioAuthKeyAttributes::authKeyId, id);
}

ByteVector CCioInternalAuth::typeAttributes() const {
    return IASSCU::WriteMembers(m_type).Octet();
}

} // namespace IAS
