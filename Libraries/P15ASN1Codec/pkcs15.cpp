// The object directory, TokenInfo, and the records of free space.

#include "P15ASN1Codec/pkcs15.h"

#include <algorithm>
#include <cctype>
#include <climits>
#include <cstring>
#include <iterator>

#include "P15ASN1Codec/list.h"
#include "P15ASN1Codec/pkcs15-entry.h"

namespace {

// --- Object directory ----------------------------------------------------------------------------

// The tag of an alternative is the number of its DfType.
constexpr AsnTemplateEntry DirectoryFiles(const char* name, DfType type) {
    return {name, ASN1_STRUCT, ASN1_CONTEXT | ASN1_CONSTRUCTED | static_cast<std::uint32_t>(type)};
}
const AsnTemplateEntry kOdf[] = {DirectoryFiles("privateKeys", DF_PRIVATE_KEYS),
                                 DirectoryFiles("publicKeys", DF_PUBLIC_KEYS),
                                 DirectoryFiles("trustedPublicKeys", DF_TRUSTED_PUBLIC_KEYS),
                                 DirectoryFiles("certificates", DF_CERTIFICATES),
                                 DirectoryFiles("trustedCertificates", DF_TRUSTED_CERTIFICATES),
                                 DirectoryFiles("usefulCertificates", DF_USEFUL_CERTIFICATES),
                                 DirectoryFiles("dataObjects", DF_DATA_OBJECTS),
                                 DirectoryFiles("authObjects", DF_AUTH_OBJECTS),
                                 {}};
constexpr std::size_t kOdfKinds = std::size(kOdf) - 1;

const AsnTemplateEntry kOdfPath[] = {{"path", ASN1_PATH, ASN1_TAG_SEQUENCE}, {}};

int TypeOf(const AsnTemplateEntry& files) {
    return static_cast<int>(files.tag & 0xFF);
}

// --- TokenInfo -----------------------------------------------------------------------------------

enum TokenInfoElement : std::size_t {
    VERSION,
    SERIAL_NUMBER,
    MANUFACTURER_ID,
    LABEL,
    TOKEN_FLAGS,
    SE_INFO,
    RECORD_INFO,
    SUPPORTED_ALGORITHMS,
    ISSUER_ID,
    HOLDER_ID,
    LAST_UPDATE,
    PREFERRED_LANGUAGE,
    OTHERS,
};

const AsnTemplateEntry kTokenInfo[] = {{"TokenInfo", ASN1_STRUCT, ASN1_TAG_SEQUENCE}, {}};
const AsnTemplateEntry kTokenInfoContent[] = {
    {"version", ASN1_INTEGER, 2},
    {"serialNumber", ASN1_OCTET_STRING, 4},
    {"manufacturerID", ASN1_UTF8STRING, 12, ASN1_OPTIONAL},
    {"label", ASN1_UTF8STRING, ASN1_CONTEXT | 0, ASN1_OPTIONAL},
    {"tokenflags", ASN1_BIT_FIELD, 3},
    {"seInfo", ASN1_AS_IT_STANDS, ASN1_TAG_SEQUENCE, ASN1_OPTIONAL},
    {"recordInfo", ASN1_AS_IT_STANDS, ASN1_CONTEXT | ASN1_CONSTRUCTED | 1, ASN1_OPTIONAL},
    {"supportedAlgorithms", ASN1_AS_IT_STANDS, ASN1_CONTEXT | ASN1_CONSTRUCTED | 2, ASN1_OPTIONAL},
    {"issuerId", ASN1_AS_IT_STANDS, ASN1_CONTEXT | 3, ASN1_OPTIONAL},
    {"holderId", ASN1_AS_IT_STANDS, ASN1_CONTEXT | 4, ASN1_OPTIONAL},
    {"lastUpdate", ASN1_GENERALIZEDTIME, ASN1_CONTEXT | 5, ASN1_OPTIONAL},
    {"preferredLanguage", ASN1_AS_IT_STANDS, 19, ASN1_OPTIONAL},
    {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL},
    {}};

// In the order in which the record keeps them.
constexpr TokenInfoElement kKeptElements[] = {
    SE_INFO, RECORD_INFO, SUPPORTED_ALGORITHMS, ISSUER_ID, HOLDER_ID, PREFERRED_LANGUAGE, OTHERS};
constexpr std::size_t kKeptLanguage = 5;
static_assert(kKeptElements[kKeptLanguage] == PREFERRED_LANGUAGE);

constexpr std::size_t kMaxSerialNumber = 128;
const char* const kUnknownText = "(unknown)";

// The template with what reading and writing have in common.
class TokenInfoTemplates {
public:
    explicit TokenInfoTemplates(TokenInfoRecord& info) {
        content.BindBits(TOKEN_FLAGS, info.flags, true);
        for (std::size_t i = 0; i < std::size(kKeptElements); ++i)
            content.Keep(kKeptElements[i], info.kept[i]);
        outer.Bind(0, content.Entries(), nullptr, true);
    }
    BoundTemplate<14> content{kTokenInfoContent};
    BoundTemplate<2> outer{kTokenInfo};
};

// Text that belongs to a record, made from octets.
bool Replace(char*& text, const void* from, std::size_t length) {
    char* const copy = CopyText(from, length);
    if (!copy)
        return false;
    std::free(text);
    text = copy;
    return true;
}

bool ReplaceWithHex(char*& text, const std::uint8_t* octets, std::size_t length) {
    char hex[2 * kMaxSerialNumber + 1];
    cc_bin_to_hex(octets, length, hex, sizeof hex, 0);
    std::transform(hex, hex + 2 * length, hex,
                   [](unsigned char digit) { return static_cast<char>(std::toupper(digit)); });
    return Replace(text, hex, 2 * length);
}

bool FillIfEmpty(char*& text, const char* from) {
    return text || Replace(text, from, std::strlen(from));
}

bool SetLanguage(TokenInfoRecord& info) {
    std::size_t length = 0;
    const DerRecord& element = info.kept[kKeptLanguage];
    const std::uint8_t* const language =
        cc_asn1_verify_tag(nullptr, element.value, element.length, 19, &length);
    return !language || Replace(info.preferredLanguage, language, std::min<std::size_t>(length, 2));
}

// --- Free space ----------------------------------------------------------------------------------

const AsnTemplateEntry kUnusedSpace[] = {{"UnusedSpace", ASN1_STRUCT, ASN1_TAG_SEQUENCE}, {}};
const AsnTemplateEntry kUnusedSpaceContent[] = {{"path", ASN1_PATH, ASN1_TAG_SEQUENCE},
                                                {"authId", ASN1_PKCS15_ID, 4, ASN1_OPTIONAL},
                                                {"keyReference", ASN1_INTEGER, 2, ASN1_OPTIONAL},
                                                {}};

class UnusedSpaceTemplates {
public:
    explicit UnusedSpaceTemplates(UnusedSpaceRecord& space) {
        m_content.Bind(0, &space.path, nullptr, true);
        m_content.Bind(1, &space.authId, nullptr, space.authId.length != 0);
        m_content.Bind(2, &space.keyReference, nullptr, space.keyReference != 0);
        m_outer.Bind(0, m_content.Entries(), nullptr, true);
    }
    AsnTemplateEntry* Entries() { return m_outer.Entries(); }

private:
    BoundTemplate<4> m_content{kUnusedSpaceContent};
    BoundTemplate<2> m_outer{kUnusedSpace};
};

int AppendUnusedSpace(CodecContext* context, UnusedSpaceRecord space, Octets& out) {
    return AppendEncoded(context, UnusedSpaceTemplates(space).Entries(), out, 0);
}

} // namespace

// --- Object directory ----------------------------------------------------------------------------

DfRecord* AppendDf(P15CardRecord* card, int type, const P15Path& path) {
    auto* const df = NewRecord<DfRecord>();
    if (df) {
        df->path = path;
        df->type = type;
        AppendToList(card->dfList, df);
    }
    return df;
}

int cc_pkcs15_parse_odf(const std::uint8_t* data, std::size_t length, P15CardRecord* card) {
    while (length != 0) {
        P15Path path;
        BoundTemplate content(kOdfPath);
        content.Bind(0, &path);
        BoundTemplate odf(kOdf);
        for (std::size_t i = 0; i < kOdfKinds; ++i)
            odf.Bind(i, content.Entries());
        int result =
            cc_asn1_decode_choice(ContextOf(card), odf.Entries(), data, length, &data, &length);
        if (result == CC_ERROR_ASN1_END_OF_CONTENTS)
            return 0;
        if (result == CC_ERROR_ASN1_OBJECT_NOT_FOUND && SkipElement(data, length))
            continue;
        if (result >= 0)
            result = AppendDf(card, TypeOf(kOdf[result]), path) ? 0 : CC_ERROR_OUT_OF_MEMORY;
        if (result < 0)
            return result;
    }
    return 0;
}

int cc_pkcs15_encode_odf(CodecContext* context, P15CardRecord* card, std::uint8_t** out,
                         std::size_t* outLength) {
    return HandOut(out, outLength, [&](Octets& octets) {
        if (!card->dfList)
            return static_cast<int>(CC_ERROR_REQUESTED_OBJECT_NOT_FOUND);
        for (DfRecord* df = card->dfList; df; df = df->next) {
            const auto* const files = std::find_if(
                kOdf, kOdf + kOdfKinds, [&](const auto& kind) { return TypeOf(kind) == df->type; });
            if (files == kOdf + kOdfKinds)
                continue;
            BoundTemplate content(kOdfPath);
            content.Bind(0, &df->path, nullptr, true);
            AsnTemplateEntry entry[] = {*files, {}};
            cc_format_asn1_entry(entry, content.Entries(), nullptr, 1);
            const int result = AppendEncoded(context, entry, octets, 0);
            if (result < 0)
                return result;
        }
        return 0;
    });
}

// --- TokenInfo -----------------------------------------------------------------------------------

int cc_pkcs15_parse_tokeninfo(CodecContext* context, TokenInfoRecord* info,
                              const std::uint8_t* data, std::size_t length) {
    std::uint8_t serialNumber[kMaxSerialNumber];
    char manufacturer[256];
    char label[256];
    std::uint8_t lastUpdate[31];
    std::size_t serialLength = sizeof serialNumber;
    std::size_t manufacturerSize = sizeof manufacturer;
    std::size_t labelSize = sizeof label;
    std::size_t lastUpdateLength = sizeof lastUpdate;

    OwnedTokenInfo read;
    TokenInfoTemplates templates(read);
    auto& content = templates.content;
    content.Bind(VERSION, &read.version);
    content.Bind(SERIAL_NUMBER, serialNumber, &serialLength);
    content.Bind(MANUFACTURER_ID, manufacturer, &manufacturerSize);
    content.Bind(LABEL, label, &labelSize);
    content.Bind(LAST_UPDATE, lastUpdate, &lastUpdateLength);
    const int result =
        cc_asn1_decode(context, templates.outer.Entries(), data, length, nullptr, nullptr);
    if (result < 0)
        return result;
    if (read.version == INT_MAX)
        return CC_ERROR_INVALID_ASN1_OBJECT;

    info->version = read.version + 1;
    info->flags = read.flags;
    std::swap(info->kept, read.kept);
    const bool complete =
        ReplaceWithHex(info->serialNumber, serialNumber, serialLength) &&
        FillIfEmpty(info->manufacturerId,
                    content.Found(MANUFACTURER_ID) ? manufacturer : kUnknownText) &&
        FillIfEmpty(info->label, content.Found(LABEL) ? label : kUnknownText) &&
        (!content.Found(LAST_UPDATE) || Replace(info->lastUpdate, lastUpdate, lastUpdateLength)) &&
        SetLanguage(*info);
    return complete ? 0 : CC_ERROR_OUT_OF_MEMORY;
}

int cc_pkcs15_encode_tokeninfo(CodecContext* context, TokenInfoRecord* info, std::uint8_t** out,
                               std::size_t* outLength) {
    *out = nullptr;
    *outLength = 0;
    std::uint8_t serialNumber[kMaxSerialNumber];
    std::size_t serialLength = 0;
    if (info->serialNumber) {
        if (std::strlen(info->serialNumber) > 2 * kMaxSerialNumber + 1)
            return CC_ERROR_BUFFER_TOO_SMALL;
        serialLength = sizeof serialNumber;
        if (cc_hex_to_bin(info->serialNumber, serialNumber, &serialLength) < 0)
            return CC_ERROR_INVALID_ARGUMENTS;
    }
    int version = info->version - 1;

    TokenInfoTemplates templates(*info);
    templates.content.Bind(VERSION, &version, nullptr, true);
    templates.content.Bind(SERIAL_NUMBER, serialNumber, &serialLength, true);
    const std::pair<TokenInfoElement, char*> texts[] = {{MANUFACTURER_ID, info->manufacturerId},
                                                        {LABEL, info->label},
                                                        {LAST_UPDATE, info->lastUpdate}};
    std::size_t lengths[std::size(texts)];
    for (std::size_t i = 0; i < std::size(texts); ++i) {
        const auto& [element, text] = texts[i];
        lengths[i] = text ? std::strlen(text) : 0;
        // What the card doesn't tell isn't written as if it did.
        const bool isKnown = lengths[i] != 0 && std::strcmp(text, kUnknownText) != 0;
        templates.content.Bind(element, text, &lengths[i], isKnown);
    }
    return cc_asn1_encode(context, templates.outer.Entries(), out, outLength);
}

void cc_pkcs15_clear_tokeninfo(TokenInfoRecord* info) {
    for (char* text : {info->label, info->serialNumber, info->manufacturerId, info->lastUpdate,
                       info->preferredLanguage})
        std::free(text);
    for (DerRecord& element : info->kept)
        cc_der_clear(&element);
    *info = TokenInfoRecord();
}

// --- Free space ----------------------------------------------------------------------------------

int cc_pkcs15_parse_unusedspace(const std::uint8_t* data, std::size_t length, P15CardRecord* card) {
    while (card->unusedSpaceList)
        cc_pkcs15_remove_unusedspace(card, card->unusedSpaceList);
    card->unusedSpaceRead = 0;
    while (length != 0) {
        UnusedSpaceRecord space;
        int result = cc_asn1_decode(ContextOf(card), UnusedSpaceTemplates(space).Entries(), data,
                                    length, &data, &length);
        if (result == CC_ERROR_ASN1_END_OF_CONTENTS)
            break;
        if (result == 0 && (space.path.count > 0 || space.keyReference != 0))
            result =
                cc_pkcs15_add_unusedspace(card, &space.path, &space.authId, space.keyReference);
        if (result < 0)
            return result;
    }
    card->unusedSpaceRead = 1;
    return 0;
}

int cc_pkcs15_encode_unusedspace(CodecContext* context, P15CardRecord* card, std::uint8_t** out,
                                 std::size_t* outLength) {
    return HandOut(out, outLength, [&](Octets& octets) {
        // Readers of the file expect at least one record.
        if (!card->unusedSpaceList)
            return AppendUnusedSpace(context, {*cc_get_mf_path(), {}, 0, nullptr, nullptr}, octets);
        int result = 0;
        for (UnusedSpaceRecord* space = card->unusedSpaceList; space && result == 0;
             space = space->next)
            result = AppendUnusedSpace(context, *space, octets);
        return result;
    });
}

int cc_pkcs15_add_unusedspace(P15CardRecord* card, const P15Path* path, const P15Id* authId,
                              int keyReference) {
    if (path->count == -1 && keyReference == 0)
        return CC_ERROR_INVALID_ARGUMENTS;
    auto* const space = NewRecord<UnusedSpaceRecord>();
    if (!space)
        return CC_ERROR_OUT_OF_MEMORY;
    space->path = *path;
    if (authId)
        space->authId = *authId;
    space->keyReference = keyReference;
    AppendToList(card->unusedSpaceList, space);
    return 0;
}

void cc_pkcs15_remove_unusedspace(P15CardRecord* card, UnusedSpaceRecord* space) {
    TakeFromList(card->unusedSpaceList, space);
    std::free(space);
}

void cc_pkcs15_clear_lists(P15CardRecord* card) {
    while (DfRecord* const df = card->dfList) {
        TakeFromList(card->dfList, df);
        std::free(df);
    }
    while (card->unusedSpaceList)
        cc_pkcs15_remove_unusedspace(card, card->unusedSpaceList);
}
