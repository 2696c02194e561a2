// Finds the PKCS#15 application of a card, and reads its files.

#include "P15ASN1Codec/Unused/binding.h"

#include <algorithm>
#include <memory>

#include "P15ASN1Codec/Unused/card-internal.h"
#include "P15ASN1Codec/Unused/configuration.h"
#include "P15ASN1Codec/Unused/dir-file.h"
#include "P15ASN1Codec/Unused/path-text.h"
#include "P15ASN1Codec/asn1-internal.h"
#include "P15ASN1Codec/owners.h"

namespace {

// --- Files ---------------------------------------------------------------------------------------

using OwnedFile = std::unique_ptr<FileRecord, CodecDeleter<cc_file_free>>;

int Select(cc_card* card, const P15Path& path, OwnedFile& file) {
    FileRecord* selected = nullptr;
    const int result = cc_select_file(card, &path, &selected);
    file.reset(selected);
    if (result < 0)
        return result;
    return file ? 0 : CC_ERROR_INVALID_CARD;
}

int SelectInApplication(const P15CardRecord& card, const P15Path& path, OwnedFile& file) {
    if (path.type != PATH_FILE_ID || !card.bound->application)
        return Select(card.card, path, file);
    const P15Path& application = card.bound->application->path;
    // A name can't begin a path: it is selected first.
    if (application.type == PATH_DF_NAME) {
        const int result = Select(card.card, application, file);
        return result < 0 ? result : Select(card.card, path, file);
    }
    P15Path whole;
    const int result = cc_concatenate_path(&whole, &application, &path);
    return result < 0 ? result : Select(card.card, whole, file);
}

int ReadPart(cc_card* card, std::size_t start, std::size_t length, std::uint8_t** out,
             std::size_t* outLength) {
    if (length == 0)
        return 0;
    std::unique_ptr<std::uint8_t, CodecDeleter<std::free>> content(
        static_cast<std::uint8_t*>(std::malloc(length)));
    if (!content)
        return CC_ERROR_OUT_OF_MEMORY;
    const int count = cc_read_binary(card, static_cast<unsigned>(start), content.get(), length, 0);
    if (count < 0)
        return count;
    *out = content.release();
    *outLength = std::min(static_cast<std::size_t>(count), length);
    return 0;
}

// `description` (may be null) is replaced by that of the file.
int ReadFile(const P15CardRecord& card, const P15Path& path, FileRecord** description,
             std::uint8_t** out, std::size_t* outLength) {
    const CardLock lock(card.card);
    if (lock.Result() < 0)
        return lock.Result();
    OwnedFile file;
    int result = SelectInApplication(card, path, file);
    if (result < 0)
        return result;
    std::size_t start = 0;
    std::size_t length = file->size;
    if (path.count != -1) {
        if (path.index < 0 || path.count < 0)
            return CC_ERROR_INVALID_ASN1_OBJECT;
        start = static_cast<std::size_t>(path.index);
        length = static_cast<std::size_t>(path.count);
        if (start > file->size || length > file->size - start)
            return CC_ERROR_INVALID_ASN1_OBJECT;
    }
    result = ReadPart(card.card, start, length, out, outLength);
    if (result == 0 && description) {
        cc_file_free(*description);
        *description = file.release();
    }
    return result;
}

// --- The application -----------------------------------------------------------------------------

struct ApplicationPaths {
    P15Path application;
    P15Path odf;
    P15Path tokenInfo;
    P15Path unusedSpace; // empty when the card doesn't tell it
};

// What the application's entry in EF.DIR may tell of its files.
const AsnTemplateEntry kDdo[] = {
    {"oid", ASN1_OBJECT, 6, ASN1_OPTIONAL},
    {"odfPath", ASN1_PATH, ASN1_TAG_SEQUENCE, ASN1_OPTIONAL},
    {"tokenInfoPath", ASN1_PATH, ASN1_CONTEXT | ASN1_CONSTRUCTED | 0, ASN1_OPTIONAL},
    {"unusedPath", ASN1_PATH, ASN1_CONTEXT | ASN1_CONSTRUCTED | 1, ASN1_OPTIONAL},
    {}};

int FindApplication(cc_card* card, ApplicationPaths& paths) {
    cc_format_path("3F005015", &paths.application);
    cc_format_path("i5031", &paths.odf);
    cc_format_path("i5032", &paths.tokenInfo);
    if (card->applicationCount < 0) {
        const int result = cc_enum_apps(card);
        if (result < 0 && result != CC_ERROR_FILE_NOT_FOUND)
            return result;
    }
    const AppRecord* const application = cc_find_pkcs15_app(card);
    if (!application)
        return 0;
    if (application->path.length != 0)
        paths.application = application->path;
    if (application->ddo.length == 0)
        return 0;
    BoundTemplate ddo(kDdo);
    ddo.Bind(1, &paths.odf);
    ddo.Bind(2, &paths.tokenInfo);
    ddo.Bind(3, &paths.unusedSpace);
    return cc_asn1_decode(card->context, ddo.Entries(), application->ddo.value,
                          application->ddo.length, nullptr, nullptr);
}

int SelectApplication(P15CardRecord& card, const P15Path& path) {
    OwnedFile file;
    int result = Select(card.card, path, file);
    // Some cards have the files of their only application at the top.
    if (result == CC_ERROR_FILE_NOT_FOUND && card.card->applicationCount <= 0)
        result = Select(card.card, *cc_get_mf_path(), file);
    if (result == 0)
        card.bound->application = file.release();
    return result;
}

int ReadOdf(P15CardRecord& card, const P15Path& path) {
    OwnedOctets odf;
    const int result = ReadFile(card, path, &card.bound->odf, odf.Out(), odf.OutLength());
    if (result < 0)
        return result;
    const bool isOdf = odf.size() > 1 && cc_pkcs15_parse_odf(odf.data(), odf.size(), &card) == 0;
    return isOdf ? 0 : CC_ERROR_PKCS15_APP_NOT_FOUND;
}

int ReadTokenInfo(P15CardRecord& card, const P15Path& path) {
    OwnedOctets content;
    const int result =
        ReadFile(card, path, &card.bound->tokenInfo, content.Out(), content.OutLength());
    if (result < 0)
        return result;
    if (content.size() <= 2)
        return CC_ERROR_PKCS15_APP_NOT_FOUND;
    return cc_pkcs15_parse_tokeninfo(card.card->context, &card.bound->info, content.data(),
                                     content.size());
}

int DescribeUnusedSpace(BoundCard& bound, const P15Path& path) {
    if (path.length == 0)
        return 0;
    bound.unusedSpace = cc_file_new();
    if (!bound.unusedSpace)
        return CC_ERROR_OUT_OF_MEMORY;
    bound.unusedSpace->path = path;
    return 0;
}

int ReadApplication(P15CardRecord& card) {
    ApplicationPaths paths;
    int result = FindApplication(card.card, paths);
    if (result == 0)
        result = SelectApplication(card, paths.application);
    if (result == 0)
        result = ReadOdf(card, paths.odf);
    if (result == 0)
        result = ReadTokenInfo(card, paths.tokenInfo);
    if (result == 0)
        result = DescribeUnusedSpace(*card.bound, paths.unusedSpace);
    return result;
}

const ConfigurationBlock* Settings(const cc_card& card) {
    return cc_get_conf_block(card.context, "framework", "pkcs15", 0);
}

} // namespace

int cc_pkcs15_bind(cc_card* card, P15CardRecord** out) {
    if (!card || !out)
        return CC_ERROR_INVALID_ARGUMENTS;
    *out = nullptr;
    BoundP15Card record(cc_pkcs15_card_new());
    if (!record)
        return CC_ERROR_OUT_OF_MEMORY;
    record->card = card;
    const ConfigurationBlock* const settings = Settings(*card);
    record->bound->useCaching = ccconf_get_bool(settings, "use_caching", 0);
    const bool maySynthesize = ccconf_get_bool(settings, "enable_pkcs15_synthesis", 1) != 0;
    const bool synthesizeFirst = ccconf_get_bool(settings, "try_synthesis_first", 0) != 0;

    const CardLock lock(card);
    if (lock.Result() < 0)
        return lock.Result();
    const auto synthesize = [&] {
        return maySynthesize && cc_pkcs15_bind_synthetic(record.get()) == 0;
    };
    if (!synthesizeFirst || !synthesize()) {
        const int result = cc_pkcs15_bind_internal(record.get());
        if (result < 0 && (synthesizeFirst || !synthesize()))
            return result;
    }
    *out = record.release();
    return 0;
}

int cc_pkcs15_unbind(P15CardRecord* card) {
    cc_pkcs15_card_free(card);
    return 0;
}

int cc_pkcs15_bind_internal(P15CardRecord* card) {
    cc_pkcs15_card_clear(card);
    const int result = ReadApplication(*card);
    if (result < 0)
        cc_pkcs15_card_clear(card);
    return result;
}

int cc_pkcs15_bind_synthetic(P15CardRecord* card) {
    const ConfigurationBlock* const settings = Settings(*card->card);
    const bool isAllowed =
        settings && ccconf_find_block(card->card->context->configuration, settings, "synthesize");
    return isAllowed ? 0 : CC_ERROR_WRONG_CARD;
}

P15CardRecord* cc_pkcs15_card_new(void) {
    auto* const card = NewRecord<P15CardRecord>();
    if (!card)
        return nullptr;
    card->bound = NewRecord<BoundCard>();
    if (card->bound)
        return card;
    std::free(card);
    return nullptr;
}

void cc_pkcs15_card_clear(P15CardRecord* card) {
    while (card->objects)
        cc_pkcs15_remove_object(card, card->objects);
    while (card->dfList)
        cc_pkcs15_remove_df(card, card->dfList);
    BoundCard& bound = *card->bound;
    for (FileRecord** file :
         {&bound.application, &bound.tokenInfo, &bound.odf, &bound.unusedSpace}) {
        cc_file_free(*file);
        *file = nullptr;
    }
    cc_pkcs15_clear_tokeninfo(&bound.info);
}

void cc_pkcs15_card_free(P15CardRecord* card) {
    if (!card)
        return;
    cc_pkcs15_card_clear(card);
    cc_pkcs15_clear_lists(card);
    std::free(card->bound);
    std::free(card);
}

int cc_pkcs15_read_file(P15CardRecord* card, const P15Path* path, std::uint8_t** out,
                        std::size_t* outLength, DfRecord* df) {
    *out = nullptr;
    *outLength = 0;
    if (card->bound->useCaching && cc_pkcs15_read_cached_file(card, path, out, outLength) == 0)
        return 0;
    return ReadFile(*card, *path, df ? &df->file : nullptr, out, outLength);
}

int cc_get_cache_dir(CodecContext*, char*, std::size_t) {
    return CC_ERROR_INTERNAL;
}

int cc_make_cache_dir(CodecContext*) {
    return CC_ERROR_INTERNAL;
}

int cc_pkcs15_read_cached_file(P15CardRecord*, const P15Path* path, std::uint8_t**, std::size_t*) {
    return path->type == PATH ? CC_ERROR_INTERNAL : CC_ERROR_INVALID_ARGUMENTS;
}

int cc_pkcs15_cache_file(P15CardRecord*, const P15Path* path, const std::uint8_t*, std::size_t) {
    return path->type == PATH ? CC_ERROR_INTERNAL : CC_ERROR_INVALID_ARGUMENTS;
}
