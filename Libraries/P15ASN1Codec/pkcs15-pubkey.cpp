// Entries of public keys.

#include "P15ASN1Codec/pkcs15-entry.h"

namespace {

class PublicKeyEntry {
public:
    using Info = KeyInfoRecord;
    static constexpr int kTypes[] = {OBJECT_PUBLIC_RSA_KEY, OBJECT_PUBLIC_DSA_KEY};
    static void Free(Info* info) { cc_pkcs15_free_pubkey_info(info); }

    PublicKeyEntry(cc_pkcs15_object& object, Info& info)
        : m_key(object, info, kTypes,
                {"value", ASN1_PATH, ASN1_TAG_SEQUENCE, ASN1_PRESENT, &info.path}) {}
    AsnTemplateEntry* Entries() { return m_key.Entries(); }
    void Finish(const P15CardRecord*) { m_key.Finish(); }

private:
    KeyTemplates m_key;
};

} // namespace

int cc_pkcs15_decode_pukdf_entry(P15CardRecord* card, cc_pkcs15_object* object,
                                 const std::uint8_t** data, std::size_t* left) {
    return DecodeEntry<PublicKeyEntry>(card, object, data, left);
}

int cc_pkcs15_encode_pukdf_entry(CodecContext* context, const cc_pkcs15_object* object,
                                 std::uint8_t** out, std::size_t* outLength) {
    return EncodeEntry<PublicKeyEntry>(context, object, out, outLength);
}

void cc_pkcs15_free_pubkey_info(KeyInfoRecord* info) {
    cc_pkcs15_free_prkey_info(info);
}
