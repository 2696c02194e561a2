// Encrypted data: CMS EnvelopedData with one KEKRecipientInfo.

#include "P15ASN1Codec/Unused/binding.h"
#include "P15ASN1Codec/asn1-internal.h"
#include "P15ASN1Codec/owners.h"

namespace {

// SET is universal tag 17, and its encoding is constructed.
constexpr std::uint32_t kTagSet = ASN1_CONSTRUCTED | 17;

// The templates below nest from the outside in; an empty entry ends each one. They are constant,
// and each EnvelopedTemplates binds its own variables to copies.
const AsnTemplateEntry kEnvelopedData[] = {{"EnvelopedData", ASN1_STRUCT, ASN1_TAG_SEQUENCE}, {}};
const AsnTemplateEntry kContent[] = {{"version", ASN1_INTEGER, 2},
                                     {"recipientInfos", ASN1_STRUCT, kTagSet},
                                     {"encryptedContentInfo", ASN1_STRUCT, ASN1_TAG_SEQUENCE},
                                     {}};
// In CMS, a recipient is a choice told apart by its context tag, and 2 is the one for a
// key-encryption key.
const AsnTemplateEntry kRecipient[] = {{"kekri", ASN1_STRUCT, ASN1_CONTEXT | ASN1_CONSTRUCTED | 2},
                                       {}};
const AsnTemplateEntry kRecipientContent[] = {
    {"version", ASN1_INTEGER, 2},
    {"kekid", ASN1_STRUCT, ASN1_TAG_SEQUENCE},
    {"keyEncryptionAlgorithm", ASN1_ALGORITHM_ID, ASN1_TAG_SEQUENCE},
    {"encryptedKey", ASN1_OCTET_STRING, 4, ASN1_ALLOC},
    {}};
// Only keyIdentifier gets a variable. The other two are optional, so data without them can be read
// too.
const AsnTemplateEntry kKeyId[] = {{"keyIdentifier", ASN1_OCTET_STRING, 4, ASN1_ALLOC},
                                   {"date", ASN1_GENERALIZEDTIME, 24, ASN1_OPTIONAL},
                                   {"other", ASN1_STRUCT, ASN1_TAG_SEQUENCE, ASN1_OPTIONAL},
                                   {}};
// The content's tag is implicit: context tag 0 stands in place of the OCTET STRING tag, without
// the constructed bit.
const AsnTemplateEntry kEncryptedContent[] = {
    {"contentType", ASN1_OBJECT, 6},
    {"contentEncryptionAlgorithm", ASN1_ALGORITHM_ID, ASN1_TAG_SEQUENCE},
    {"encryptedContent", ASN1_OCTET_STRING, ASN1_CONTEXT | 0, ASN1_ALLOC},
    {}};

enum class Direction { READ, WRITE };

// Joins the six templates to one record, for one decoding or encoding. The entries point to the
// record and to members of this object, so the record has to live as long, and the object must not
// be copied or moved once built.
class EnvelopedTemplates {
public:
    EnvelopedTemplates(EnvelopedDataRecord& record, Direction direction) : m_direction(direction) {
        Bind(m_keyId, 0, record.keyId);
        m_recipientContent.Bind(0, &m_recipientVersion, nullptr, true);
        m_recipientContent.Bind(1, m_keyId.Entries(), nullptr, true);
        m_recipientContent.Bind(2, &record.keyEncryption, nullptr, true);
        Bind(m_recipientContent, 3, record.key);
        m_recipient.Bind(0, m_recipientContent.Entries(), nullptr, true);

        m_encryptedContent.Bind(0, &m_contentType, nullptr, true);
        m_encryptedContent.Bind(1, &record.contentEncryption, nullptr, true);
        Bind(m_encryptedContent, 2, record.content);

        m_content.Bind(0, &m_version, nullptr, true);
        m_content.Bind(1, m_recipient.Entries(), nullptr, true);
        m_content.Bind(2, m_encryptedContent.Entries(), nullptr, true);
        m_outer.Bind(0, m_content.Entries(), nullptr, true);
    }
    AsnTemplateEntry* Entries() { return m_outer.Entries(); }

private:
    // A buffer that is read is handed out, one that is written is taken as it is.
    template <std::size_t N>
    void Bind(BoundTemplate<N>& entries, std::size_t index, DerRecord& buffer) {
        // With ASN1_ALLOC the decoder makes the buffer, so it needs the address of the pointer to
        // store it. The encoder needs the bytes, so it gets the pointer itself. The length goes by
        // address in both directions.
        void* const parm = m_direction == Direction::READ ? static_cast<void*>(&buffer.value)
                                                          : static_cast<void*>(buffer.value);
        entries.Bind(index, parm, &buffer.length, true);
    }

    Direction m_direction;
    // These versions and the content type are what encoding writes. Decoding uses the same members
    // as places for what it reads.
    int m_version = 2;
    int m_recipientVersion = 4;
    // The identifier 1.2.840.113549.1.7.1 is plain data in CMS; -1 ends the array.
    ObjectIdRecord m_contentType{{1, 2, 840, 113549, 1, 7, 1, -1}};
    // The sizes count the empty entry at the end: kKeyId has three fields, hence 4.
    BoundTemplate<4> m_keyId{kKeyId};
    BoundTemplate<5> m_recipientContent{kRecipientContent};
    BoundTemplate<2> m_recipient{kRecipient};
    BoundTemplate<4> m_encryptedContent{kEncryptedContent};
    BoundTemplate<4> m_content{kContent};
    BoundTemplate<2> m_outer{kEnvelopedData};
};

} // namespace

// Wrapping, like unwrapping below, always answers with this error and leaves the outputs
// untouched.
int cc_pkcs15_wrap_data(CodecContext*, const char*, const std::uint8_t*, std::size_t,
                        std::uint8_t**, std::size_t*) {
    return CC_ERROR_NOT_SUPPORTED;
}

int cc_pkcs15_unwrap_data(CodecContext*, const char*, const std::uint8_t*, std::size_t,
                          std::uint8_t**, std::size_t*) {
    return CC_ERROR_NOT_SUPPORTED;
}

// Decodes into a record of its own, so the caller's stays as it was on an error and partly read
// buffers are freed. On success the two are swapped, and what the caller's record held before is
// freed with the local one. That record must therefore be initialised, if only as an empty one.
int cc_pkcs15_decode_enveloped_data(CodecContext* context, EnvelopedDataRecord* enveloped,
                                    const std::uint8_t* data, std::size_t length) {
    OwnedRecord<EnvelopedDataRecord, cc_pkcs15_clear_enveloped_data> read;
    EnvelopedTemplates templates(read, Direction::READ);
    const int result = cc_asn1_decode(context, templates.Entries(), data, length, nullptr, nullptr);
    if (result == 0)
        std::swap<EnvelopedDataRecord>(*enveloped, read);
    return result;
}

int cc_pkcs15_encode_enveloped_data(CodecContext* context, const EnvelopedDataRecord* enveloped,
                                    std::uint8_t** out, std::size_t* outLength) {
    // A shallow copy, because the templates want a record that isn't constant. Its buffers are
    // still the caller's, so it must not be cleared here.
    EnvelopedDataRecord written = *enveloped;
    EnvelopedTemplates templates(written, Direction::WRITE);
    return cc_asn1_encode(context, templates.Entries(), out, outLength);
}

// Frees the buffers but not the record itself, which is left empty and can be filled or cleared
// again.
void cc_pkcs15_clear_enveloped_data(EnvelopedDataRecord* enveloped) {
    for (AlgorithmIdRecord* algorithm : {&enveloped->keyEncryption, &enveloped->contentEncryption})
        cc_asn1_clear_algorithm_id(algorithm);
    for (DerRecord* buffer : {&enveloped->keyId, &enveloped->key, &enveloped->content})
        cc_der_clear(buffer);
    *enveloped = EnvelopedDataRecord();
}
