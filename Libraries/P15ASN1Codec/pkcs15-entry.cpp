#include "P15ASN1Codec/pkcs15-entry.h"

#include <cstring>

namespace {

const AsnTemplateEntry kObject[] = {
    {"commonObjectAttributes", ASN1_STRUCT, ASN1_TAG_SEQUENCE},
    {"classAttributes", ASN1_STRUCT, ASN1_TAG_SEQUENCE},
    {"subClassAttributes", ASN1_AS_IT_STANDS, ASN1_CONTEXT | ASN1_CONSTRUCTED | 0, ASN1_OPTIONAL},
    {"typeAttributes", ASN1_STRUCT, ASN1_CONTEXT | ASN1_CONSTRUCTED | 1},
    {}};

const AsnTemplateEntry kCommonAttributes[] = {{"label", ASN1_UTF8STRING, 12, ASN1_OPTIONAL},
                                              {"flags", ASN1_BIT_FIELD, 3, ASN1_OPTIONAL},
                                              {"authId", ASN1_PKCS15_ID, 4, ASN1_OPTIONAL},
                                              {"userConsent", ASN1_INTEGER, 2, ASN1_OPTIONAL},
                                              {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL},
                                              {}};

const AsnTemplateEntry kKeyAttributes[] = {{"iD", ASN1_PKCS15_ID, 4},
                                           {"usage", ASN1_BIT_FIELD, 3},
                                           {"native", ASN1_BOOLEAN, 1, ASN1_OPTIONAL},
                                           {"accessFlags", ASN1_BIT_FIELD, 3, ASN1_OPTIONAL},
                                           {"keyReference", ASN1_INTEGER, 2, ASN1_OPTIONAL},
                                           {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL},
                                           {}};

const AsnTemplateEntry kKeyTypeAttributes[] = {{"keyAttributes", ASN1_STRUCT, ASN1_TAG_SEQUENCE},
                                               {}};
const AsnTemplateEntry kRsaContent[] = {{"value", ASN1_PATH, ASN1_TAG_SEQUENCE},
                                        {"modulusLength", ASN1_INTEGER, 2},
                                        {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL},
                                        {}};
const AsnTemplateEntry kKey[] = {{"key", ASN1_CHOICE}, {}};
const AsnTemplateEntry kKeys[] = {
    {"rsaKey", ASN1_PKCS15_OBJECT, ASN1_TAG_SEQUENCE},
    {"dsaKey", ASN1_PKCS15_OBJECT, ASN1_CONTEXT | ASN1_CONSTRUCTED | 2},
    {}};

// An object's templates, bound for reading and for writing.
class ObjectTemplates {
public:
    ObjectTemplates(P15ObjectBinding& binding, std::size_t& labelLength)
        : m_common(kCommonAttributes), m_object(kObject) {
        cc_pkcs15_object& object = *binding.object;
        m_common.Bind(0, object.label, &labelLength, object.label[0] != 0);
        m_common.BindBits(1, object.flags, object.flags != 0);
        m_common.Bind(2, &object.authId, nullptr, object.authId.length != 0);
        m_common.Bind(3, &object.userConsent, nullptr, object.userConsent != 0);
        m_common.Keep(4, binding.kept->commonAttributes);

        m_object.Bind(0, m_common.Entries(), nullptr, true);
        m_object.Bind(1, binding.classAttributes, nullptr, true);
        m_object.Keep(2, binding.kept->subClassAttributes);
        m_object.Bind(3, binding.typeAttributes, nullptr, true);
    }
    AsnTemplateEntry* Entries() { return m_object.Entries(); }

private:
    BoundTemplate<6> m_common;
    BoundTemplate<5> m_object;
};

} // namespace

int DecodeObject(CodecContext* context, const std::uint8_t* content, std::size_t length,
                 P15ObjectBinding& binding, int depth) {
    std::size_t labelSize = sizeof binding.object->label;
    ObjectTemplates templates(binding, labelSize);
    return _cc_asn1_decode(context, templates.Entries(), content, length, nullptr, nullptr, 0,
                           depth);
}

int EncodeObject(CodecContext* context, P15ObjectBinding& binding, Octets& out, int depth) {
    std::size_t labelLength = strnlen(binding.object->label, sizeof binding.object->label);
    ObjectTemplates templates(binding, labelLength);
    return AppendEncoded(context, templates.Entries(), out, depth);
}

KeyTemplates::KeyTemplates(cc_pkcs15_object& object, KeyInfoRecord& info, const int (&types)[2],
                           const AsnTemplateEntry& dsaValue)
    : m_object(object), m_info(info), m_types(types),
      m_modulusLength(static_cast<int>(info.modulusLength)), m_class(kKeyAttributes),
      m_rsaContent(kRsaContent), m_rsa(kKeyTypeAttributes),
      m_dsaContent({dsaValue, {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL}, {}}),
      m_dsa(kKeyTypeAttributes), m_rsaKey{&object, m_class.Entries(), m_rsa.Entries(), &info.kept},
      m_dsaKey{&object, m_class.Entries(), m_dsa.Entries(), &info.kept}, m_keys(kKeys),
      m_entry(kKey) {
    m_class.Bind(0, &info.id, nullptr, true);
    m_class.BindBits(1, info.usage, true);
    m_class.Bind(2, &info.native, nullptr, info.native == 0);
    m_class.BindBits(3, info.accessFlags, info.accessFlags != 0);
    m_class.Bind(4, &info.keyReference, nullptr, info.keyReference >= 0);
    m_class.Keep(5, info.kept.classAttributes);

    m_rsaContent.Bind(0, &info.path, nullptr, true);
    m_rsaContent.Bind(1, &m_modulusLength, nullptr, true);
    m_rsaContent.Keep(2, info.kept.typeAttributes);
    m_rsa.Bind(0, m_rsaContent.Entries(), nullptr, true);

    m_dsaContent.Keep(1, info.kept.typeAttributes);
    m_dsa.Bind(0, m_dsaContent.Entries(), nullptr, true);

    m_keys.Bind(0, &m_rsaKey, nullptr, object.type == types[0]);
    m_keys.Bind(1, &m_dsaKey, nullptr, object.type == types[1]);
    m_entry.Bind(0, m_keys.Entries(), nullptr, true);
}

void KeyTemplates::Finish() {
    m_object.type = m_types[m_keys.Found(0) ? 0 : 1];
    m_info.modulusLength = static_cast<unsigned>(m_modulusLength);
}

void FreeKeptElements(KeptElements& kept) {
    cc_der_clear(&kept.commonAttributes);
    cc_der_clear(&kept.classAttributes);
    cc_der_clear(&kept.subClassAttributes);
    cc_der_clear(&kept.typeAttributes);
}

void cc_pkcs15_clear_object(cc_pkcs15_object* object) {
    switch (object->type & OBJECT_CLASS_MASK) {
    case OBJECT_CLASS_PRIVATE_KEY:
        cc_pkcs15_free_prkey_info(static_cast<KeyInfoRecord*>(object->data));
        break;
    case OBJECT_CLASS_PUBLIC_KEY:
        cc_pkcs15_free_pubkey_info(static_cast<KeyInfoRecord*>(object->data));
        break;
    case OBJECT_CLASS_CERTIFICATE:
        cc_pkcs15_free_cert_info(static_cast<CertInfoRecord*>(object->data));
        break;
    case OBJECT_CLASS_DATA:
        cc_pkcs15_free_data_info(static_cast<DataObjectInfoRecord*>(object->data));
        break;
    case OBJECT_CLASS_AUTH:
        cc_pkcs15_free_pin_info(static_cast<PinInfoRecord*>(object->data));
        break;
    default:
        std::free(object->data);
    }
    object->data = nullptr;
    cc_der_clear(&object->der);
}
