#include "P15ASN1Codec/dir.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "P15ASN1Codec/pkcs15-entry.h"

namespace {

const AsnTemplateEntry kDirRecord[] = {
    {"dirRecord", ASN1_STRUCT, ASN1_APPLICATION | ASN1_CONSTRUCTED | 1}, {}};
const AsnTemplateEntry kDirContent[] = {
    {"aid", ASN1_OCTET_STRING, ASN1_APPLICATION | 15},
    {"label", ASN1_UTF8STRING, ASN1_APPLICATION | 16, ASN1_OPTIONAL},
    {"path", ASN1_OCTET_STRING, ASN1_APPLICATION | 17, ASN1_OPTIONAL},
    {"ddo", ASN1_OCTET_STRING, ASN1_APPLICATION | ASN1_CONSTRUCTED | 19,
     ASN1_OPTIONAL | ASN1_ALLOC},
    {"others", ASN1_AS_IT_STANDS, 0, ASN1_OPTIONAL},
    {}};

struct KnownApplication {
    std::uint8_t aid[12];
    const char* label;
};
// In the order in which they are preferred.
const KnownApplication kKnownApplications[] = {
    {{0xA0, 0x00, 0x00, 0x01, 0x77, 0x50, 0x4B, 0x43, 0x53, 0x2D, 0x31, 0x35}, "Belgian eID"},
    {{0xA0, 0x00, 0x00, 0x00, 0x63, 0x50, 0x4B, 0x43, 0x53, 0x2D, 0x31, 0x35}, "PKCS #15"},
};

const char* KnownLabel(const AppRecord& application) {
    for (const KnownApplication& known : kKnownApplications)
        if (std::equal(std::begin(known.aid), std::end(known.aid), application.aid,
                       application.aid + application.aidLength))
            return known.label;
    return nullptr;
}

void FreeApplication(AppRecord* application) {
    std::free(application->label);
    cc_der_clear(&application->ddo);
    cc_der_clear(&application->others);
    std::free(application);
}
using OwnedApplication = std::unique_ptr<AppRecord, CodecDeleter<FreeApplication>>;

int DecodeApplication(CodecContext* context, AppRecord& application, const std::uint8_t*& data,
                      std::size_t& left) {
    std::uint8_t aid[128];
    char label[128];
    std::uint8_t path[128];
    std::size_t aidLength = sizeof aid;
    std::size_t labelSize = sizeof label;
    std::size_t pathLength = sizeof path;

    BoundTemplate content(kDirContent);
    content.Bind(0, aid, &aidLength);
    content.Bind(1, label, &labelSize);
    content.Bind(2, path, &pathLength);
    content.Bind(3, &application.ddo.value, &application.ddo.length);
    content.Keep(4, application.others);
    BoundTemplate record(kDirRecord);
    record.Bind(0, content.Entries());
    const int result = cc_asn1_decode(context, record.Entries(), data, left, &data, &left);
    if (result < 0)
        return result;

    if (aidLength > sizeof application.aid)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    std::copy_n(aid, aidLength, application.aid);
    application.aidLength = aidLength;
    application.knownLabel = KnownLabel(application);
    if (content.Found(1)) {
        application.label = CopyText(label, labelSize - 1);
        if (!application.label)
            return CC_ERROR_OUT_OF_MEMORY;
    }
    if (content.Found(2)) {
        application.path.type = PATH;
        return cc_append_path_id(&application.path, path, pathLength) < 0
                   ? CC_ERROR_INVALID_ASN1_OBJECT
                   : 0;
    }
    // An application with the longest identifier is selected by that alone.
    if (aidLength == sizeof application.aid)
        return 0;
    application.path.type = PATH_DF_NAME;
    return cc_append_path_id(&application.path, aid, aidLength);
}

int AppendApplication(CodecContext* context, const AppRecord& application, Octets& out) {
    if (application.aidLength > sizeof application.aid ||
        application.path.length > sizeof application.path.value)
        return CC_ERROR_INVALID_ARGUMENTS;
    AppRecord written = application;
    std::size_t labelLength = written.label ? std::strlen(written.label) : 0;
    const bool hasPath = written.path.length != 0 && written.path.type != PATH_DF_NAME;

    BoundTemplate content(kDirContent);
    content.Bind(0, written.aid, &written.aidLength, true);
    content.Bind(1, written.label, &labelLength, labelLength != 0);
    content.Bind(2, written.path.value, &written.path.length, hasPath);
    content.Bind(3, written.ddo.value, &written.ddo.length, written.ddo.value != nullptr);
    content.Keep(4, written.others);
    BoundTemplate record(kDirRecord);
    record.Bind(0, content.Entries(), nullptr, true);
    return AppendEncoded(context, record.Entries(), out, 0);
}

bool IsFull(const cc_card& card) {
    return card.applicationCount >= kMaxApplications;
}

} // namespace

int cc_pkcs15_parse_dir_record(cc_card* card, const std::uint8_t** data, std::size_t* left,
                               int recordNumber) {
    if (IsFull(*card))
        return CC_ERROR_ASN1_END_OF_CONTENTS;
    OwnedApplication application(NewRecord<AppRecord>());
    if (!application)
        return CC_ERROR_OUT_OF_MEMORY;
    const std::uint8_t* next = *data;
    std::size_t nextLeft = *left;
    int result = DecodeApplication(card->context, *application, next, nextLeft);
    // Other data may stand between the applications.
    while (result == CC_ERROR_ASN1_OBJECT_NOT_FOUND && SkipElement(next, nextLeft)) {
        card->hasUnlistedApplications = 1;
        result = DecodeApplication(card->context, *application, next, nextLeft);
    }
    if (result < 0)
        return result;
    application->recordNumber = recordNumber;
    const int count = std::max(card->applicationCount, 0);
    card->applications[count] = application.release();
    card->applicationCount = count + 1;
    *data = next;
    *left = nextLeft;
    return 0;
}

int cc_pkcs15_encode_dir_record(CodecContext* context, const AppRecord* application,
                                std::uint8_t** out, std::size_t* outLength) {
    return HandOut(out, outLength, [&](Octets& octets) {
        return AppendApplication(context, *application, octets);
    });
}

const AppRecord* cc_find_app_by_aid(const cc_card* card, const std::uint8_t* aid,
                                    std::size_t length) {
    for (int i = 0; i < card->applicationCount; ++i) {
        const AppRecord* const application = card->applications[i];
        if (std::equal(aid, aid + length, application->aid,
                       application->aid + application->aidLength))
            return application;
    }
    return nullptr;
}

const AppRecord* cc_find_pkcs15_app(const cc_card* card) {
    for (const KnownApplication& known : kKnownApplications)
        if (const AppRecord* found = cc_find_app_by_aid(card, known.aid, sizeof known.aid))
            return found;
    return nullptr;
}

void cc_free_apps(cc_card* card) {
    for (int i = 0; i < card->applicationCount; ++i) {
        FreeApplication(card->applications[i]);
        card->applications[i] = nullptr;
    }
    card->applicationCount = -1;
}
