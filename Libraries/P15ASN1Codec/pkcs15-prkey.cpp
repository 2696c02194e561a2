// Entries of private keys.

#include "P15ASN1Codec/pkcs15-entry.h"

namespace {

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
        : m_info(info),
          m_key(object, info, kTypes, {"value", ASN1_CHOICE, 0, ASN1_PRESENT, m_value.Entries()}) {
        const bool isProtected = info.path.type == PATH_PROTECTED;
        m_protectedPath.Bind(0, &info.path, nullptr, true);
        m_value.Bind(0, &info.path, nullptr, !isProtected);
        m_value.Bind(1, m_protectedPath.Entries(), nullptr, isProtected);
    }
    AsnTemplateEntry* Entries() { return m_key.Entries(); }

    void Finish(const P15CardRecord*) {
        m_key.Finish();
        if (m_value.Found(1))
            m_info.path.type = PATH_PROTECTED;
    }

private:
    Info& m_info;
    BoundTemplate<2> m_protectedPath{kProtectedPath};
    BoundTemplate<3> m_value{kDsaKeyValue};
    KeyTemplates m_key;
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
