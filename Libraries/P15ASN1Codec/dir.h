// EF.DIR: the applications of a card. Results are 0 or a negative number of errors.h.
#pragma once

#include "P15ASN1Codec/pkcs15.h"

struct CardConnection;

constexpr int kMaxApplications = 8;

struct AppRecord {
    std::uint8_t aid[16] = {};
    std::size_t aidLength = 0;
    char* label = nullptr; // owned, null when there is none
    P15Path path;
    DerRecord ddo;                    // owned
    DerRecord others;                 // owned: the elements without a field, as they stand
    const char* knownLabel = nullptr; // a constant for well-known applications, else null
    int recordNumber = -1;            // -1: the file isn't in records
};

struct cc_card {
    CodecContext* context = nullptr;
    AppRecord* applications[kMaxApplications] = {}; // owned, see cc_free_apps
    int applicationCount = 0;                       // negative: not read yet
    int hasUnlistedApplications = 0;                // EF.DIR may have some that couldn't be read
    int maxPinLength = 0;                           // for PINs that don't tell theirs; 0: none
    CardConnection* connection = nullptr;           // only for Unused/card.h
};

extern "C" {

// Appends the next application to the card's list and moves the position behind it. Well-formed
// data of other kinds are passed over.
// CC_ERROR_ASN1_END_OF_CONTENTS at the end, and when the list has kMaxApplications.
int cc_pkcs15_parse_dir_record(cc_card* card, const std::uint8_t** data, std::size_t* left,
                               int recordNumber);
// Hands out a malloc buffer.
int cc_pkcs15_encode_dir_record(CodecContext* context, const AppRecord* application,
                                std::uint8_t** out, std::size_t* outLength);

// Null when it isn't listed. The PKCS#15 application may be one of two.
const AppRecord* cc_find_app_by_aid(const cc_card* card, const std::uint8_t* aid,
                                    std::size_t length);
const AppRecord* cc_find_pkcs15_app(const cc_card* card);
// Frees all listed ones; the list then counts as not read.
void cc_free_apps(cc_card* card);
}
