#include "TokenIASVL/SRC/Objects/Certificate.h"

#include "CoreLib/Digest.h"
#include "TokenIASVL/SRC/Errors/CkException.h"

#include <utility>

namespace TokenIAS {

namespace {

using VC::ByteVector;

// Some attributes of certificates aren't kept: they have one value only.
void CheckEmpty(const CK_ATTRIBUTE& attribute) {
    Check(attribute.ulValueLen == 0, CKR_ATTRIBUTE_VALUE_INVALID);
}

void CheckNameHash(const CK_ATTRIBUTE& attribute) {
    Check(AsULong(attribute) == CKM_SHA_1, CKR_ATTRIBUTE_VALUE_INVALID);
}

// The card can't keep one without the other.
void SetValidity(IAS::ICertificate& certificate, const IAS::Date& start, const IAS::Date& end) {
    Check(start.isSet() == end.isSet(), CKR_TEMPLATE_INCONSISTENT);
    certificate.startDate(start);
    certificate.endDate(end);
}

} // namespace

CCertificate::CCertificate(const std::shared_ptr<ObjectSlot>& slot,
                           std::shared_ptr<IAS::ICertificate> certificate)
    : CObject(slot, certificate), m_certificate(std::move(certificate)) {}

std::vector<CK_ATTRIBUTE_TYPE> CCertificate::OwnTypes() const {
    return {CKA_CERTIFICATE_TYPE,
            CKA_SUBJECT,
            CKA_ID,
            CKA_START_DATE,
            CKA_END_DATE,
            CKA_ISSUER,
            CKA_SERIAL_NUMBER,
            CKA_TRUSTED,
            CKA_CERTIFICATE_CATEGORY,
            CKA_CHECK_VALUE,
            CKA_JAVA_MIDP_SECURITY_DOMAIN,
            CKA_URL,
            CKA_HASH_OF_SUBJECT_PUBLIC_KEY,
            CKA_HASH_OF_ISSUER_PUBLIC_KEY,
            CKA_NAME_HASH_ALGORITHM};
}

void CCertificate::Read(CAttribute& attribute) const {
    constexpr int kCheckValueLength = 3;
    switch (attribute.type()) {
    case CKA_CERTIFICATE_TYPE:
        return attribute.setULong(CKC_X_509);
    case CKA_CERTIFICATE_CATEGORY:
    case CKA_JAVA_MIDP_SECURITY_DOMAIN:
        return attribute.setULong(0);
    case CKA_TRUSTED:
        return attribute.setBool(false);
    case CKA_URL:
    case CKA_HASH_OF_SUBJECT_PUBLIC_KEY:
    case CKA_HASH_OF_ISSUER_PUBLIC_KEY:
        return attribute.setVoid();
    case CKA_NAME_HASH_ALGORITHM:
        return attribute.setULong(CKM_SHA_1);
    case CKA_VALUE:
        return attribute.setBytes(m_certificate->value());
    case CKA_ISSUER:
        return attribute.setBytes(m_certificate->issuer());
    case CKA_SERIAL_NUMBER:
        return attribute.setBytes(m_certificate->serialNumber());
    case CKA_SUBJECT:
        return attribute.setBytes(m_certificate->subject());
    case CKA_ID:
        return attribute.setBytes(m_certificate->iD());
    case CKA_CHECK_VALUE: {
        const ByteVector digest = VC::CDigest(VC::CDigest::SHA1, m_certificate->value());
        return attribute.setBytes(digest.substr(0, kCheckValueLength));
    }
    case CKA_START_DATE:
        return attribute.setDate(m_certificate->startDate());
    case CKA_END_DATE:
        return attribute.setDate(m_certificate->endDate());
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

CObject::Identity CCertificate::ReadIdentity() const {
    return {m_certificate->value()};
}

void CCertificate::Stage(const CK_ATTRIBUTE& attribute) {
    switch (attribute.type) {
    case CKA_VALUE:
    case CKA_CERTIFICATE_TYPE:
    case CKA_TRUSTED:
    case CKA_SUBJECT:
        throw CkException(CKR_ATTRIBUTE_READ_ONLY);
    case CKA_ISSUER:
        return m_certificate->issuer(AsBytes(attribute));
    case CKA_SERIAL_NUMBER:
        return m_certificate->serialNumber(AsBytes(attribute));
    case CKA_ID:
        return m_certificate->iD(AsBytes(attribute));
    case CKA_START_DATE:
        m_start = AsDate(attribute);
        return;
    case CKA_END_DATE:
        m_end = AsDate(attribute);
        return;
    case CKA_CERTIFICATE_CATEGORY:
    case CKA_JAVA_MIDP_SECURITY_DOMAIN:
    case CKA_CHECK_VALUE:
        return;
    case CKA_URL:
    case CKA_HASH_OF_SUBJECT_PUBLIC_KEY:
    case CKA_HASH_OF_ISSUER_PUBLIC_KEY:
        return CheckEmpty(attribute);
    case CKA_NAME_HASH_ALGORITHM:
        return CheckNameHash(attribute);
    default:
        throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
    }
}

void CCertificate::FinishStaging() {
    if (m_start || m_end)
        SetValidity(*m_certificate, m_start.value_or(m_certificate->startDate()),
                    m_end.value_or(m_certificate->endDate()));
}

CCertificate::CCertificate(const std::shared_ptr<ObjectSlot>& slot, const CK_ATTRIBUTE* attributes,
                           CK_ULONG count)
    : CObject(slot) {
    NewObject common;
    ByteVector value, subject, issuer, serialNumber, id;
    IAS::Date start, end;
    for (const CK_ATTRIBUTE& attribute : Template(attributes, count)) {
        if (TakeCommon(attribute, CKO_CERTIFICATE, common))
            continue;
        switch (attribute.type) {
        case CKA_VALUE:
            value = AsBytes(attribute);
            break;
        case CKA_SUBJECT:
            subject = AsBytes(attribute);
            break;
        case CKA_ISSUER:
            issuer = AsBytes(attribute);
            break;
        case CKA_SERIAL_NUMBER:
            serialNumber = AsBytes(attribute);
            break;
        case CKA_ID:
            id = AsBytes(attribute);
            break;
        case CKA_START_DATE:
            start = AsDate(attribute);
            break;
        case CKA_END_DATE:
            end = AsDate(attribute);
            break;
        case CKA_CERTIFICATE_TYPE:
            Check(AsULong(attribute) == CKC_X_509, CKR_ATTRIBUTE_VALUE_INVALID);
            break;
        case CKA_TRUSTED:
            Check(!AsBool(attribute), CKR_ATTRIBUTE_VALUE_INVALID);
            break;
        case CKA_CERTIFICATE_CATEGORY:
        case CKA_JAVA_MIDP_SECURITY_DOMAIN:
        case CKA_CHECK_VALUE:
            break;
        case CKA_URL:
        case CKA_HASH_OF_SUBJECT_PUBLIC_KEY:
        case CKA_HASH_OF_ISSUER_PUBLIC_KEY:
            CheckEmpty(attribute);
            break;
        case CKA_NAME_HASH_ALGORITHM:
            CheckNameHash(attribute);
            break;
        default:
            throw CkException(CKR_ATTRIBUTE_TYPE_INVALID);
        }
    }
    m_certificate = Create(
        common,
        [&](IAS::ICard& card, int cia) {
            return card.createCertificate(cia, ReadClassOf(common),
                                          UpdateClassOf(common, card, cia));
        },
        [&](IAS::ICertificate& certificate) {
            SetValidity(certificate, start, end);
            certificate.subject(subject);
            certificate.iD(id);
            certificate.issuer(issuer);
            certificate.serialNumber(serialNumber);
            certificate.value(value);
        });
}

} // namespace TokenIAS
