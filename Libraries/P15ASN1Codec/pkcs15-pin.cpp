// Entries of PINs.

#include "P15ASN1Codec/pkcs15-entry.h"

namespace {

const AsnTemplateEntry kPin[] = {{"pin", ASN1_PKCS15_OBJECT, ASN1_TAG_SEQUENCE}, {}};
const AsnTemplateEntry kClassAttributes[] = {
    {"authId", ASN1_PKCS15_ID, 4}, {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL}, {}};
const AsnTemplateEntry kTypeAttributes[] = {{"pinAttributes", ASN1_STRUCT, ASN1_TAG_SEQUENCE}, {}};
const AsnTemplateEntry kPinAttributes[] = {
    {"pinFlags", ASN1_BIT_FIELD, 3},
    {"pinType", ASN1_ENUMERATED, 10},
    {"minLength", ASN1_INTEGER, 2},
    {"storedLength", ASN1_INTEGER, 2},
    {"maxLength", ASN1_INTEGER, 2, ASN1_OPTIONAL},
    {"pinReference", ASN1_INTEGER, ASN1_CONTEXT | 0, ASN1_OPTIONAL},
    {"padChar", ASN1_OCTET_STRING, 4, ASN1_OPTIONAL},
    {"lastPinChange", ASN1_AS_IT_STANDS, 24, ASN1_OPTIONAL},
    {"path", ASN1_PATH, ASN1_TAG_SEQUENCE, ASN1_OPTIONAL},
    {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL},
    {}};

std::size_t LongestPin(const PinInfoRecord& info, const P15CardRecord* card) {
    if (card && card->card && card->card->maxPinLength > 0)
        return static_cast<std::size_t>(card->card->maxPinLength);
    if (info.storedLength == 0)
        return 8;
    return info.type == PIN_BCD ? 2 * info.storedLength : info.storedLength;
}

// Whether a reader would take the stored length for the longest one when that isn't written.
bool IsLongestAsStored(const PinInfoRecord& info) {
    return info.maxLength == info.storedLength && info.type != PIN_BCD;
}

class PinEntry {
public:
    using Info = PinInfoRecord;
    static constexpr int kTypes[] = {OBJECT_PIN};
    static void Free(Info* info) { cc_pkcs15_free_pin_info(info); }

    PinEntry(cc_pkcs15_object& object, Info& info)
        : m_object(object), m_info(info), m_type(static_cast<int>(info.type)),
          m_minLength(static_cast<int>(info.minLength)),
          m_storedLength(static_cast<int>(info.storedLength)),
          m_maxLength(static_cast<int>(info.maxLength)), m_pin{&object, m_class.Entries(),
                                                               m_outer.Entries(), &info.kept} {
        m_class.Bind(0, &info.authId, nullptr, true);
        m_class.Keep(1, info.kept.classAttributes);

        m_attributes.BindBits(0, info.flags, true);
        m_attributes.Bind(1, &m_type, nullptr, true);
        m_attributes.Bind(2, &m_minLength, nullptr, true);
        m_attributes.Bind(3, &m_storedLength, nullptr, true);
        m_attributes.Bind(4, &m_maxLength, nullptr,
                          info.maxLength != 0 && !IsLongestAsStored(info));
        m_attributes.Bind(5, &info.reference, nullptr, info.reference >= 0);
        m_attributes.Bind(6, &info.padChar, &m_padLength, true);
        m_attributes.Keep(7, info.lastChange);
        m_attributes.Bind(8, &info.path, nullptr, info.path.length != 0);
        m_attributes.Keep(9, info.kept.typeAttributes);
        m_outer.Bind(0, m_attributes.Entries(), nullptr, true);
        m_entry.Bind(0, &m_pin, nullptr, true);
    }
    AsnTemplateEntry* Entries() { return m_entry.Entries(); }

    void Finish(const P15CardRecord* card) {
        m_object.type = OBJECT_PIN;
        m_info.type = static_cast<unsigned>(m_type);
        m_info.minLength = static_cast<unsigned>(m_minLength);
        m_info.storedLength = static_cast<unsigned>(m_storedLength);
        m_info.maxLength = static_cast<unsigned>(m_maxLength);
        if (m_info.maxLength == 0)
            m_info.maxLength = LongestPin(m_info, card);
    }

private:
    cc_pkcs15_object& m_object;
    Info& m_info;
    int m_type;
    int m_minLength;
    int m_storedLength;
    int m_maxLength;
    std::size_t m_padLength = 1;
    BoundTemplate<3> m_class{kClassAttributes};
    BoundTemplate<11> m_attributes{kPinAttributes};
    BoundTemplate<2> m_outer{kTypeAttributes};
    P15ObjectBinding m_pin;
    BoundTemplate<2> m_entry{kPin};
};

} // namespace

int cc_pkcs15_decode_aodf_entry(P15CardRecord* card, cc_pkcs15_object* object,
                                const std::uint8_t** data, std::size_t* left) {
    return DecodeEntry<PinEntry>(card, object, data, left);
}

int cc_pkcs15_encode_aodf_entry(CodecContext* context, const cc_pkcs15_object* object,
                                std::uint8_t** out, std::size_t* outLength) {
    return EncodeEntry<PinEntry>(context, object, out, outLength);
}

void cc_pkcs15_free_pin_info(PinInfoRecord* info) {
    if (!info)
        return;
    cc_der_clear(&info->lastChange);
    FreeKeptElements(info->kept);
    std::free(info);
}
