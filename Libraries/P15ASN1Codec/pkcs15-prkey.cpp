// Entries of private keys.

#include "P15ASN1Codec/pkcs15-entry.h"

namespace {

const AsnTemplateEntry kPrivateKey[] = {{"privateKey", ASN1_CHOICE}, {}};
const AsnTemplateEntry kPrivateKeys[] = {
    {"privateRSAKey", ASN1_PKCS15_OBJECT, ASN1_TAG_SEQUENCE},
    {"privateDSAKey", ASN1_PKCS15_OBJECT, ASN1_CONTEXT | ASN1_CONSTRUCTED | 2},
    {}};

const AsnTemplateEntry kDsaKey[] = {{"privateDSAKeyAttributes", ASN1_STRUCT, ASN1_TAG_SEQUENCE},
                                    {}};
const AsnTemplateEntry kDsaKeyContent[] = {
    {"value", ASN1_CHOICE}, {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL}, {}};
const AsnTemplateEntry kDsaKeyValue[] = {
    {"path", ASN1_PATH, ASN1_TAG_SEQUENCE},
    {"pathProtected", ASN1_STRUCT, ASN1_CONTEXT | ASN1_CONSTRUCTED | 1},
    {}};
const AsnTemplateEntry kProtectedPath[] = {{"path", ASN1_PATH, ASN1_TAG_SEQUENCE}, {}};

class PrivateKeyEntry {
public:
    using Info = KeyInfoRecord;
    static constexpr int kTypes[] = {OBJECT_PRIVATE_RSA_KEY, OBJECT_PRIVATE_DSA_KEY};
    static void Free(Info* info) { cc_pkcs15_free_prkey_info(info); }

    PrivateKeyEntry(cc_pkcs15_object& object, Info& info)
        : m_object(object), m_info(info), m_class(info),
          m_rsa(info), m_rsaKey{&object, m_class.Entries(), m_rsa.Entries(), &info.kept},
          m_dsaKey{&object, m_class.Entries(), m_dsa.Entries(), &info.kept} {
        const bool isProtected = info.path.type == PATH_PROTECTED;
        m_protectedPath.Bind(0, &info.path, nullptr, true);
        m_value.Bind(0, &info.path, nullptr, !isProtected);
        m_value.Bind(1, m_protectedPath.Entries(), nullptr, isProtected);
        m_dsaContent.Bind(0, m_value.Entries(), nullptr, true);
        m_dsaContent.Keep(1, info.kept.typeAttributes);
        m_dsa.Bind(0, m_dsaContent.Entries(), nullptr, true);

        m_keys.Bind(0, &m_rsaKey, nullptr, object.type == OBJECT_PRIVATE_RSA_KEY);
        m_keys.Bind(1, &m_dsaKey, nullptr, object.type == OBJECT_PRIVATE_DSA_KEY);
        m_entry.Bind(0, m_keys.Entries(), nullptr, true);
    }
    AsnTemplateEntry* Entries() { return m_entry.Entries(); }

    void Finish(const P15CardRecord*) {
        if (m_keys.Found(0)) {
            m_object.type = OBJECT_PRIVATE_RSA_KEY;
            m_rsa.Finish(m_info);
            return;
        }
        m_object.type = OBJECT_PRIVATE_DSA_KEY;
        if (m_value.Found(1))
            m_info.path.type = PATH_PROTECTED;
    }

private:
    cc_pkcs15_object& m_object;
    Info& m_info;
    KeyClassAttributes m_class;
    RsaKeyAttributes m_rsa;
    BoundTemplate<2> m_protectedPath{kProtectedPath};
    BoundTemplate<3> m_value{kDsaKeyValue};
    BoundTemplate<3> m_dsaContent{kDsaKeyContent};
    BoundTemplate<2> m_dsa{kDsaKey};
    P15ObjectBinding m_rsaKey;
    P15ObjectBinding m_dsaKey;
    BoundTemplate<3> m_keys{kPrivateKeys};
    BoundTemplate<2> m_entry{kPrivateKey};
};

} // namespace

int cc_pkcs15_decode_prkdf_entry(P15CardRecord* card, cc_pkcs15_object* object,
                                 const std::uint8_t** data, std::size_t* left) {
    return DecodeEntry<PrivateKeyEntry>(card, object, data, left);
}

int cc_pkcs15_encode_prkdf_entry(CodecContext* context, const cc_pkcs15_object* object,
                                 std::uint8_t** out, std::size_t* outLength) {
    return EncodeEntry<PrivateKeyEntry>(context, object, out, outLength);
}

void cc_pkcs15_free_prkey_info(KeyInfoRecord* info) {
    if (!info)
        return;
    cc_der_clear(&info->extra);
    FreeKeptElements(info->kept);
    std::free(info);
}
