// Entries of certificates.

#include "P15ASN1Codec/pkcs15-entry.h"

namespace {

const AsnTemplateEntry kCertificate[] = {{"x509Certificate", ASN1_PKCS15_OBJECT, ASN1_TAG_SEQUENCE},
                                         {}};
const AsnTemplateEntry kClassAttributes[] = {{"iD", ASN1_PKCS15_ID, 4},
                                             {"authority", ASN1_BOOLEAN, 1, ASN1_OPTIONAL},
                                             {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL},
                                             {}};
const AsnTemplateEntry kTypeAttributes[] = {
    {"x509CertificateAttributes", ASN1_STRUCT, ASN1_TAG_SEQUENCE}, {}};
const AsnTemplateEntry kTypeContent[] = {
    {"value", ASN1_CHOICE}, {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL}, {}};
const AsnTemplateEntry kValue[] = {
    {"path", ASN1_PATH, ASN1_TAG_SEQUENCE},
    {"direct", ASN1_OCTET_STRING, ASN1_CONTEXT | ASN1_CONSTRUCTED | 0, ASN1_ALLOC},
    {}};

class CertificateEntry {
public:
    using Info = CertInfoRecord;
    static constexpr int kTypes[] = {OBJECT_X509_CERTIFICATE};
    static void Free(Info* info) { cc_pkcs15_free_cert_info(info); }

    CertificateEntry(cc_pkcs15_object& object, Info& info)
        : m_object(object), m_certificate{&object, m_class.Entries(), m_type.Entries(),
                                          &info.kept} {
        m_class.Bind(0, &info.id, nullptr, true);
        m_class.Bind(1, &info.authority, nullptr, info.authority != 0);
        m_class.Keep(2, info.kept.classAttributes);

        const bool isDirect = info.path.length == 0 && info.value.length != 0;
        m_value.Bind(0, &info.path, nullptr, !isDirect);
        m_value.Bind(1, isDirect ? info.value.value : static_cast<void*>(&info.value.value),
                     &info.value.length, isDirect);
        m_content.Bind(0, m_value.Entries(), nullptr, true);
        m_content.Keep(1, info.kept.typeAttributes);
        m_type.Bind(0, m_content.Entries(), nullptr, true);
        m_entry.Bind(0, &m_certificate, nullptr, true);
    }
    AsnTemplateEntry* Entries() { return m_entry.Entries(); }
    void Finish(const P15CardRecord*) { m_object.type = OBJECT_X509_CERTIFICATE; }

private:
    cc_pkcs15_object& m_object;
    BoundTemplate<4> m_class{kClassAttributes};
    BoundTemplate<3> m_value{kValue};
    BoundTemplate<3> m_content{kTypeContent};
    BoundTemplate<2> m_type{kTypeAttributes};
    P15ObjectBinding m_certificate;
    BoundTemplate<2> m_entry{kCertificate};
};

} // namespace

int cc_pkcs15_decode_cdf_entry(P15CardRecord* card, cc_pkcs15_object* object,
                               const std::uint8_t** data, std::size_t* left) {
    return DecodeEntry<CertificateEntry>(card, object, data, left);
}

int cc_pkcs15_encode_cdf_entry(CodecContext* context, const cc_pkcs15_object* object,
                               std::uint8_t** out, std::size_t* outLength) {
    return EncodeEntry<CertificateEntry>(context, object, out, outLength);
}

void cc_pkcs15_free_cert_info(CertInfoRecord* info) {
    if (!info)
        return;
    cc_der_clear(&info->value);
    FreeKeptElements(info->kept);
    std::free(info);
}
