// Descriptions of a card's files, with the rules of access that the card told.
#pragma once

#include "P15ASN1Codec/pkcs15.h"

constexpr int kWorkingEf = 1;
constexpr int kTransparentEf = 1;
constexpr unsigned kFileMagic = 0x14426950;
constexpr unsigned kFileOperations = 8;

// A way to get access; further ones follow. The owner of the list is the file record.
struct AclEntry {
    int method = 0;
    int keyReference = -1;
    AclEntry* next = nullptr;
};

enum AclMethod : int {
    ACL_NONE = 0, // always allowed
    ACL_NEVER = -1,
    ACL_UNKNOWN = -2,
};

// From cc_file_new or cc_file_dup; freed by cc_file_free.
struct FileRecord {
    P15Path path;
    std::uint8_t name[16] = {}; // of an application
    std::size_t nameLength = 0;
    int type = 0; // kWorkingEf for those that hold data
    int shareable = 0;
    int efStructure = 0; // kTransparentEf when it isn't in records
    std::size_t size = 0;
    int id = 0;
    int status = 0;
    std::size_t recordLength = 0;
    std::size_t recordCount = 0;
    const AclEntry* acl[kFileOperations] = {};
    DerRecord securityAttributes;
    DerRecord proprietaryAttributes;
    DerRecord typeAttributes;
    unsigned magic = kFileMagic;
};

extern "C" {

FileRecord* cc_file_new(void);
void cc_file_free(FileRecord* file);
// A deep copy; null on errors.
int cc_file_dup(FileRecord** out, const FileRecord* file);
int cc_file_valid(const FileRecord* file);

// Operations are numbers below kFileOperations.
int cc_file_add_acl_entry(FileRecord* file, unsigned operation, int method, int keyReference);
const AclEntry* cc_file_get_acl_entry(const FileRecord* file, unsigned operation);
void cc_file_clear_acl_entries(FileRecord* file, unsigned operation);

// Each takes a copy; null clears it.
int cc_file_set_sec_attr(FileRecord* file, const std::uint8_t* data, std::size_t length);
int cc_file_set_prop_attr(FileRecord* file, const std::uint8_t* data, std::size_t length);
int cc_file_set_type_attr(FileRecord* file, const std::uint8_t* data, std::size_t length);
}
