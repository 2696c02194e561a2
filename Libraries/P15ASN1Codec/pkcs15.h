// The records of a PKCS#15 card, and the functions that read them from its files and write them
// back.
//
// Results are 0 or a negative number of errors.h. Functions that read a list get a position and
// what is left behind it, and move both behind what they took; on errors both stay. Encoders hand
// out a malloc buffer. owners.h has owners for all that is handed out. Records belong to one thread
// at a time; a context may be null.
//
// An entry that is read and written again keeps the elements that have no field here.
#pragma once

#include "P15ASN1Codec/asn1.h"

struct BoundCard;
struct FileRecord;
struct cc_card;

// --- Common values -------------------------------------------------------------------------------

enum PathType : int {
    PATH_FILE_ID = 0,
    PATH_DF_NAME = 1, // an application identifier
    PATH = 2,
    PATH_PROTECTED = 3,
};

struct P15Path {
    std::uint8_t value[16] = {};
    std::size_t length = 0;
    int index = 0; // where the value starts in the file
    int count = 0; // its length; -1 is the whole file
    int type = PATH_FILE_ID;
};

struct P15Id {
    std::uint8_t value[255] = {};
    std::size_t length = 0;
};

// --- Directory entries ---------------------------------------------------------------------------

enum DfType : int {
    DF_PRIVATE_KEYS = 0,
    DF_PUBLIC_KEYS = 1,
    DF_TRUSTED_PUBLIC_KEYS = 2,
    DF_SECRET_KEYS = 3,
    DF_CERTIFICATES = 4,
    DF_TRUSTED_CERTIFICATES = 5,
    DF_USEFUL_CERTIFICATES = 6,
    DF_DATA_OBJECTS = 7,
    DF_AUTH_OBJECTS = 8,
};

// A directory file that the object directory names. Owned by the card record's list.
struct DfRecord {
    P15Path path;
    int type = DF_PRIVATE_KEYS;
    DfRecord* next = nullptr;
    DfRecord* previous = nullptr;
    // Only for Unused/binding.h:
    FileRecord* file = nullptr; // owned
    int enumerated = 0;
};

enum ObjectType : int {
    OBJECT_PRIVATE_RSA_KEY = 0x101,
    OBJECT_PRIVATE_DSA_KEY = 0x102,
    OBJECT_PUBLIC_RSA_KEY = 0x201,
    OBJECT_PUBLIC_DSA_KEY = 0x202,
    OBJECT_X509_CERTIFICATE = 0x401,
    OBJECT_DATA = 0x500,
    OBJECT_PIN = 0x601,

    OBJECT_CLASS_MASK = 0xF00,
    OBJECT_CLASS_PRIVATE_KEY = 0x100,
    OBJECT_CLASS_PUBLIC_KEY = 0x200,
    OBJECT_CLASS_CERTIFICATE = 0x400,
    OBJECT_CLASS_DATA = 0x500,
    OBJECT_CLASS_AUTH = 0x600,
};

enum ObjectFlag : unsigned { OBJECT_PRIVATE = 1u << 0, OBJECT_MODIFIABLE = 1u << 1 };

// One directory entry.
struct cc_pkcs15_object {
    int type = 0;         // an ObjectType
    char label[256] = {}; // with its terminator
    unsigned flags = 0;   // of ObjectFlag
    P15Id authId;
    int userConsent = 0;
    void* data = nullptr; // the information record of the type, owned
    // Only for Unused/binding.h:
    // The entry is the last `encodedLength` octets before the position that its decoder left.
    // Entries that were passed over stand before it.
    std::size_t encodedLength = 0;
    DfRecord* df = nullptr;
    cc_pkcs15_object* next = nullptr;
    cc_pkcs15_object* previous = nullptr;
    DerRecord der; // the encoded entry, owned
};

// What an entry has beside the fields of its record. Belongs to the information record.
struct KeptElements {
    DerRecord commonAttributes;
    DerRecord classAttributes;
    DerRecord subClassAttributes;
    DerRecord typeAttributes;
};

enum KeyUsage : unsigned {
    KEY_ENCRYPTS = 1u << 0,
    KEY_DECRYPTS = 1u << 1,
    KEY_SIGNS = 1u << 2,
    KEY_SIGNS_RECOVERABLY = 1u << 3,
    KEY_WRAPS = 1u << 4,
    KEY_UNWRAPS = 1u << 5,
    KEY_VERIFIES = 1u << 6,
    KEY_VERIFIES_RECOVERABLY = 1u << 7,
    KEY_DERIVES = 1u << 8,
    KEY_CANNOT_BE_DENIED = 1u << 9, // signatures that bind
};

enum KeyAccess : unsigned {
    KEY_SENSITIVE = 1u << 0,
    KEY_EXTRACTABLE = 1u << 1,
    KEY_ALWAYS_SENSITIVE = 1u << 2,
    KEY_NEVER_EXTRACTABLE = 1u << 3,
    KEY_LOCAL = 1u << 4,
};

// Private and public keys.
struct KeyInfoRecord {
    P15Id id;
    unsigned usage = 0;       // of KeyUsage
    unsigned accessFlags = 0; // of KeyAccess
    int native = 1;
    int keyReference = -1; // -1: none
    std::size_t modulusLength = 0;
    DerRecord extra; // owned; not filled here
    P15Path path;    // of type PATH_PROTECTED for a protected DSA key
    KeptElements kept;
};

struct CertInfoRecord {
    P15Id id;
    int authority = 0;
    P15Path path;
    DerRecord value; // owned: the certificate, when it stands in the entry itself
    KeptElements kept;
};

struct DataObjectInfoRecord {
    P15Id id; // not part of the entry
    char applicationName[256] = {};
    ObjectIdRecord applicationId;
    P15Path path;
    KeptElements kept;
};

enum PinFlag : unsigned {
    PIN_CASE_SENSITIVE = 1u << 0,
    PIN_LOCAL = 1u << 1,
    PIN_CHANGE_DISABLED = 1u << 2,
    PIN_UNBLOCK_DISABLED = 1u << 3,
    PIN_INITIALIZED = 1u << 4,
    PIN_NEEDS_PADDING = 1u << 5,
    PIN_UNBLOCKING = 1u << 6,
    PIN_SO = 1u << 7,
    PIN_DISABLE_ALLOWED = 1u << 8,
    PIN_INTEGRITY_PROTECTED = 1u << 9,
    PIN_CONFIDENTIALITY_PROTECTED = 1u << 10,
    PIN_EXCHANGES_REFERENCE_DATA = 1u << 11,
};

enum PinType : unsigned {
    PIN_BCD = 0,
    PIN_ASCII_NUMERIC = 1,
    PIN_UTF8 = 2,
    PIN_HALF_NIBBLE_BCD = 3,
    PIN_ISO9564 = 4,
};

constexpr unsigned kPinMagic = 0x31415926;

struct PinInfoRecord {
    P15Id authId;
    int reference = 0;
    unsigned flags = 0; // of PinFlag
    unsigned type = PIN_BCD;
    std::size_t minLength = 0;
    std::size_t storedLength = 0;
    std::size_t maxLength = 0;
    std::uint8_t padChar = 0;
    P15Path path;
    DerRecord lastChange; // owned: the element as it stands
    KeptElements kept;
    // Only for Unused/card.h:
    int triesLeft = -1; // unknown
    unsigned magic = kPinMagic;
};

// --- The card ------------------------------------------------------------------------------------

// A free part of a file (path with index and count), or a key reference that is free.
struct UnusedSpaceRecord {
    P15Path path;
    P15Id authId;
    int keyReference = 0; // 0: none
    UnusedSpaceRecord* next = nullptr;
    UnusedSpaceRecord* previous = nullptr;
};

// The lists that the parsers fill. `previous` of a list's first record is the last one.
struct P15CardRecord {
    cc_card* card = nullptr; // not owned, may be null
    DfRecord* dfList = nullptr;
    UnusedSpaceRecord* unusedSpaceList = nullptr;
    int unusedSpaceRead = 0;
    // Only for Unused/binding.h:
    cc_pkcs15_object* objects = nullptr;
    BoundCard* bound = nullptr;
};

enum TokenFlag : unsigned {
    TOKEN_READ_ONLY = 0x1,
    TOKEN_LOGIN_REQUIRED = 0x2,
    TOKEN_PRN_GENERATION = 0x4,
    TOKEN_EID_COMPLIANT = 0x8,
};

// TokenInfo. Its texts are malloc memory and belong to the record.
struct TokenInfoRecord {
    int version = 0; // one more than the encoded number
    unsigned flags = 0;
    char* label = nullptr;
    char* serialNumber = nullptr; // in upper-case hexadecimal digits
    char* manufacturerId = nullptr;
    char* lastUpdate = nullptr;
    char* preferredLanguage = nullptr; // at most 2 characters; not written from here
    DerRecord kept[7];                 // the elements without a field, as they stand
};

extern "C" {

// --- Paths and hexadecimal texts -----------------------------------------------------------------

int cc_append_path_id(P15Path* path, const std::uint8_t* id, std::size_t length);
const P15Path* cc_get_mf_path(void);

// Digits in pairs, with ":" between them allowed. The length gets what was written, also on errors.
int cc_hex_to_bin(const char* text, std::uint8_t* out, std::size_t* length);
// Lower case, with the separator between octets when it is above 0.
int cc_bin_to_hex(const std::uint8_t* data, std::size_t length, char* out, std::size_t size,
                  int separator);

// --- Object directory, TokenInfo, free space -----------------------------------------------------

// Appends the files named to the card's list; those found before an error stay. Kinds of entries
// that aren't known are passed over, and so aren't written back.
int cc_pkcs15_parse_odf(const std::uint8_t* data, std::size_t length, P15CardRecord* card);
int cc_pkcs15_encode_odf(CodecContext* context, P15CardRecord* card, std::uint8_t** out,
                         std::size_t* outLength);

// Fills an empty record, or one that was filled before: its label and manufacturer stay. Nothing
// changes when the data are damaged.
int cc_pkcs15_parse_tokeninfo(CodecContext* context, TokenInfoRecord* info,
                              const std::uint8_t* data, std::size_t length);
int cc_pkcs15_encode_tokeninfo(CodecContext* context, TokenInfoRecord* info, std::uint8_t** out,
                               std::size_t* outLength);
// Frees what the record owns and empties it.
void cc_pkcs15_clear_tokeninfo(TokenInfoRecord* info);

// Replaces the card's list; records read before an error stay, and `unusedSpaceRead` is then 0.
// Only what has a field is kept, and only records that name free space or a free key.
int cc_pkcs15_parse_unusedspace(const std::uint8_t* data, std::size_t length, P15CardRecord* card);
int cc_pkcs15_encode_unusedspace(CodecContext* context, P15CardRecord* card, std::uint8_t** out,
                                 std::size_t* outLength);
// Copies path and identifier (may be null). The path needs a count, or there is a key reference.
int cc_pkcs15_add_unusedspace(P15CardRecord* card, const P15Path* path, const P15Id* authId,
                              int keyReference);
void cc_pkcs15_remove_unusedspace(P15CardRecord* card, UnusedSpaceRecord* space);

// Frees both lists of a record that the parsers filled.
void cc_pkcs15_clear_lists(P15CardRecord* card);

// --- Directory entries ---------------------------------------------------------------------------

// Each reads the next entry of its kind: fills the object's own values and hands out a new
// information record in `data`; what was there isn't freed. Well-formed entries of other kinds or
// forms are passed over. On errors the object stays as it was.
// CC_ERROR_ASN1_END_OF_CONTENTS when there is no further one: only then the position moves, too,
// behind the last entry of any kind. Something is left there if the file ends in padding.
int cc_pkcs15_decode_prkdf_entry(P15CardRecord* card, cc_pkcs15_object* object,
                                 const std::uint8_t** data, std::size_t* left);
int cc_pkcs15_decode_pukdf_entry(P15CardRecord* card, cc_pkcs15_object* object,
                                 const std::uint8_t** data, std::size_t* left);
int cc_pkcs15_decode_cdf_entry(P15CardRecord* card, cc_pkcs15_object* object,
                               const std::uint8_t** data, std::size_t* left);
int cc_pkcs15_decode_dodf_entry(P15CardRecord* card, cc_pkcs15_object* object,
                                const std::uint8_t** data, std::size_t* left);
int cc_pkcs15_decode_aodf_entry(P15CardRecord* card, cc_pkcs15_object* object,
                                const std::uint8_t** data, std::size_t* left);

int cc_pkcs15_encode_prkdf_entry(CodecContext* context, const cc_pkcs15_object* object,
                                 std::uint8_t** out, std::size_t* outLength);
int cc_pkcs15_encode_pukdf_entry(CodecContext* context, const cc_pkcs15_object* object,
                                 std::uint8_t** out, std::size_t* outLength);
int cc_pkcs15_encode_cdf_entry(CodecContext* context, const cc_pkcs15_object* object,
                               std::uint8_t** out, std::size_t* outLength);
int cc_pkcs15_encode_dodf_entry(CodecContext* context, const cc_pkcs15_object* object,
                                std::uint8_t** out, std::size_t* outLength);
int cc_pkcs15_encode_aodf_entry(CodecContext* context, const cc_pkcs15_object* object,
                                std::uint8_t** out, std::size_t* outLength);

// Each frees the record with all that it owns; null is allowed.
void cc_pkcs15_free_prkey_info(KeyInfoRecord* info);
void cc_pkcs15_free_pubkey_info(KeyInfoRecord* info);
void cc_pkcs15_free_cert_info(CertInfoRecord* info);
void cc_pkcs15_free_data_info(DataObjectInfoRecord* info);
void cc_pkcs15_free_pin_info(PinInfoRecord* info);
// Frees the object's information record, by its type, and its encoded entry, and empties both.
void cc_pkcs15_clear_object(cc_pkcs15_object* object);
}
