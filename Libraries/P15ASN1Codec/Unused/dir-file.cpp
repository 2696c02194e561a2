/*
 * Moves the card's application list from and to EF.DIR, which is either one transparent file or a
 * file of records. Both public functions start with SelectDir, which keeps the selected file in
 * the connection's efDir; its structure then decides the form and its size the length of a
 * transparent transfer. Reading also sets hasUnlistedApplications, and writing a transparent file
 * depends on it. Running out of memory is caught in the public functions, so no such exception
 * leaves them.
 */
#include "P15ASN1Codec/Unused/dir-file.h"

#include <algorithm>
#include <new>

#include "P15ASN1Codec/Unused/path-text.h"
#include "P15ASN1Codec/asn1-internal.h"
#include "P15ASN1Codec/owners.h"

namespace {

constexpr std::size_t kMaxRecord = 256;
constexpr int kLastRecordNumber = 254;

// The connection owns the selected file and frees the one before it. When selecting fails, the
// earlier efDir stays; when something other than a working EF is found, it is kept but the result
// is an error.
int SelectDir(cc_card* card) {
    P15Path path;
    cc_format_path("3F002F00", &path);
    FileRecord* file = nullptr;
    // Suppression covers the select alone and is lifted before the result is looked at, so no
    // return path leaves it on.
    cc_ctx_suppress_errors_on(card->context);
    const int result = cc_select_file(card, &path, &file);
    cc_ctx_suppress_errors_off(card->context);
    if (result < 0)
        return result;
    cc_file_free(card->connection->efDir);
    card->connection->efDir = file;
    return file && file->type == kWorkingEf ? 0 : CC_ERROR_INVALID_CARD;
}

// Reads efDir without a test, so it may be called only after SelectDir has returned 0.
bool IsTransparent(const cc_card& card) {
    return card.connection->efDir->efStructure == kTransparentEf;
}

int ReadTransparentDir(cc_card* card) {
    Octets content(card->connection->efDir->size);
    const int count = cc_read_binary(card, 0, content.data(), content.size(), 0);
    if (count < 0)
        return count;
    const std::uint8_t* data = content.data();
    std::size_t left = std::min(static_cast<std::size_t>(count), content.size());
    card->hasUnlistedApplications = 0;
    // The parser moves data and left past each record it takes. Number -1 marks applications from
    // a transparent file, which have no record of their own.
    while (left != 0 && cc_pkcs15_parse_dir_record(card, &data, &left, -1) == 0) {
    }
    // What is left over counts as filler if it begins with 00 or FF. With 40 bytes left that begin
    // with 61, there is something the list lacks, and the flag then blocks rewriting the file.
    if (left != 0 && *data != 0x00 && *data != 0xFF)
        card->hasUnlistedApplications = 1;
    return 0;
}

// Records are numbered from 1, and the first one not found is the normal end. A record that can't
// be parsed is skipped, so the ones behind it are still read.
int ReadDirRecords(cc_card* card) {
    for (int number = 1; number <= kLastRecordNumber && card->applicationCount < kMaxApplications;
         ++number) {
        std::uint8_t record[kMaxRecord];
        const int count =
            cc_read_record(card, static_cast<unsigned>(number), record, sizeof record, 0);
        if (count == CC_ERROR_RECORD_NOT_FOUND)
            return 0;
        if (count < 0)
            return count;
        const std::uint8_t* data = record;
        std::size_t left = std::min(static_cast<std::size_t>(count), sizeof record);
        cc_pkcs15_parse_dir_record(card, &data, &left, number);
    }
    return 0;
}

int WriteTransparentDir(cc_card* card) {
    // The whole file is replaced: what isn't in the list would be lost.
    if (card->applicationCount < 0 || card->hasUnlistedApplications)
        return CC_ERROR_NOT_ALLOWED;
    Octets content;
    for (int i = 0; i < card->applicationCount; ++i) {
        OwnedOctets record;
        const int result = cc_pkcs15_encode_dir_record(card->context, card->applications[i],
                                                       record.Out(), record.OutLength());
        if (result < 0)
            return result;
        content.insert(content.end(), record.data(), record.data() + record.size());
    }
    const std::size_t size = card->connection->efDir->size;
    if (content.size() > size)
        return CC_ERROR_BUFFER_TOO_SMALL;
    // Filling up to the file's size overwrites old records behind the new ones: records of 40 and
    // 50 bytes in a file of 128 are followed by 38 bytes of filler.
    content.resize(size);
    const int written = cc_update_binary(card, 0, content.data(), content.size(), 0);
    return written < 0 ? written : 0;
}

// The highest record number in the list, 0 if it is empty. The list may be in any order and have
// gaps.
int LastRecord(const cc_card& card) {
    int last = 0;
    for (int i = 0; i < card.applicationCount; ++i)
        last = std::max(last, card.applications[i]->recordNumber);
    return last;
}

int WriteDirRecord(cc_card* card, AppRecord& application) {
    if (application.recordNumber < 0)
        return CC_ERROR_INTERNAL;
    OwnedOctets record;
    int result =
        cc_pkcs15_encode_dir_record(card->context, &application, record.Out(), record.OutLength());
    if (result < 0)
        return result;
    // A new record is appended where the card can do that. Only if appending isn't supported does
    // it get the number after the highest one listed: after 1, 2 and 4 it becomes record 5.
    if (application.recordNumber == 0) {
        result = cc_append_record(card, record.data(), record.size(), 0);
        if (result != CC_ERROR_NOT_SUPPORTED)
            return std::min(result, 0);
        application.recordNumber = LastRecord(*card) + 1;
    }
    result = cc_update_record(card, static_cast<unsigned>(application.recordNumber), record.data(),
                              record.size(), 0);
    return std::min(result, 0);
}

} // namespace

int cc_enum_apps(cc_card* card) {
    // The -1 of a new card becomes 0, while applications already listed keep their places.
    card->applicationCount = std::max(card->applicationCount, 0);
    // Raised before anything can fail, so that a failed read can't be followed by a transparent
    // write that drops applications. Only ReadTransparentDir lowers it.
    card->hasUnlistedApplications = 1;
    int result = SelectDir(card);
    if (result < 0)
        return result;
    try {
        result = IsTransparent(*card) ? ReadTransparentDir(card) : ReadDirRecords(card);
    } catch (const std::bad_alloc&) {
        return CC_ERROR_OUT_OF_MEMORY;
    }
    return result < 0 ? result : card->applicationCount;
}

// A transparent file is written whole, whichever application is given. In a file of records
// without a given application, all of them are written until the first error.
int cc_update_dir(cc_card* card, AppRecord* application) {
    int result = SelectDir(card);
    if (result < 0)
        return result;
    try {
        if (IsTransparent(*card))
            return WriteTransparentDir(card);
        if (application)
            return WriteDirRecord(card, *application);
        for (int i = 0; i < card->applicationCount && result == 0; ++i)
            result = WriteDirRecord(card, *card->applications[i]);
        return result;
    } catch (const std::bad_alloc&) {
        return CC_ERROR_OUT_OF_MEMORY;
    }
}
