// Entries of data objects.

#include <cstring>

#include "P15ASN1Codec/pkcs15-entry.h"

namespace {

const AsnTemplateEntry kData[] = {{"data", ASN1_PKCS15_OBJECT, ASN1_TAG_SEQUENCE}, {}};
const AsnTemplateEntry kClassAttributes[] = {
    {"applicationName", ASN1_UTF8STRING, 12, ASN1_OPTIONAL},
    {"applicationOID", ASN1_OBJECT, 6, ASN1_OPTIONAL},
    {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL},
    {}};
const AsnTemplateEntry kTypeAttributes[] = {
    {"path", ASN1_PATH, ASN1_TAG_SEQUENCE}, {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL}, {}};

// The length of the name that is to be written, or the room for one that is to be read.
std::size_t NameLength(const DataObjectInfoRecord& info) {
    constexpr std::size_t kRoom = sizeof info.applicationName;
    return info.applicationName[0] != 0 ? strnlen(info.applicationName, kRoom) : kRoom;
}

class DataEntry {
public:
    using Info = DataObjectInfoRecord;
    static constexpr int kTypes[] = {OBJECT_DATA};
    static void Free(Info* info) { cc_pkcs15_free_data_info(info); }

    DataEntry(cc_pkcs15_object& object, Info& info)
        : m_object(object), m_nameLength(NameLength(info)), m_data{&object, m_class.Entries(),
                                                                   m_type.Entries(), &info.kept} {
        m_class.Bind(0, info.applicationName, &m_nameLength, info.applicationName[0] != 0);
        m_class.Bind(1, &info.applicationId, nullptr, info.applicationId.value[0] >= 0);
        m_class.Keep(2, info.kept.classAttributes);
        m_type.Bind(0, &info.path, nullptr, true);
        m_type.Keep(1, info.kept.typeAttributes);
        m_entry.Bind(0, &m_data, nullptr, true);
    }
    AsnTemplateEntry* Entries() { return m_entry.Entries(); }
    void Finish(const P15CardRecord*) { m_object.type = OBJECT_DATA; }

private:
    cc_pkcs15_object& m_object;
    std::size_t m_nameLength;
    BoundTemplate<4> m_class{kClassAttributes};
    BoundTemplate<3> m_type{kTypeAttributes};
    P15ObjectBinding m_data;
    BoundTemplate<2> m_entry{kData};
};

} // namespace

int cc_pkcs15_decode_dodf_entry(P15CardRecord* card, cc_pkcs15_object* object,
                                const std::uint8_t** data, std::size_t* left) {
    return DecodeEntry<DataEntry>(card, object, data, left);
}

int cc_pkcs15_encode_dodf_entry(CodecContext* context, const cc_pkcs15_object* object,
                                std::uint8_t** out, std::size_t* outLength) {
    return EncodeEntry<DataEntry>(context, object, out, outLength);
}

void cc_pkcs15_free_data_info(DataObjectInfoRecord* info) {
    if (!info)
        return;
    FreeKeptElements(info->kept);
    std::free(info);
}
