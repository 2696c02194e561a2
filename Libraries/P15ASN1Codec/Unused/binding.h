// A PKCS#15 card as a whole: finds the application, lists its objects, and reads what they stand
// for. For callers that bring a driver for cards, see card.h.
//
// Results are 0 or a negative number of errors.h; those of the card come through. What is handed
// out is freed with the function named beside it, or as a malloc buffer; owners.h has owners for
// it. Reading files takes the card's lock, whose last unlock logs out: hold it while you need a
// PIN. The card record and its lists aren't locked: they belong to one thread at a time.
#pragma once

#include "P15ASN1Codec/Unused/certificate.h"
#include "P15ASN1Codec/Unused/file.h"

// What the record of a bound card has beside its lists. All belongs to it.
struct BoundCard {
    TokenInfoRecord info;
    FileRecord* application = nullptr;
    FileRecord* tokenInfo = nullptr;
    FileRecord* odf = nullptr;
    FileRecord* unusedSpace = nullptr;
    int useCaching = 0;
};

enum SearchClass : unsigned {
    SEARCH_PRIVATE_KEYS = 0x02,
    SEARCH_PUBLIC_KEYS = 0x04,
    SEARCH_CERTIFICATES = 0x10,
    SEARCH_DATA_OBJECTS = 0x20,
    SEARCH_AUTH_OBJECTS = 0x40,
};

// What an object has to be like. Objects that lack a value that is asked for don't match.
struct SearchKey {
    unsigned classes = 0; // of SearchClass, at least one
    int type = 0;         // an ObjectType; 0: any
    const P15Id* id = nullptr;
    const ObjectIdRecord* applicationId = nullptr;
    unsigned usageMask = 0; // a key has one of the usages that are in both; 0: any key
    unsigned usage = 0;
    unsigned flagsMask = 0; // a PIN's flags are these where the mask has bits
    unsigned flags = 0;
    int matchReference = 0; // the reference counts, too
    int reference = 0;
    const P15Path* path = nullptr;
};

struct DataObjectRecord {
    DerRecord data;
};

struct PrivateKeyRecord {
    int algorithm = -1; // ALGORITHM_RSA or ALGORITHM_DSA
    // RSA: modulus, exponent, private exponent, p, q, 1/q mod p, and the private exponent mod p-1
    // and mod q-1. DSA: public key, q, g, p, private value.
    BigNumber numbers[8];
};

// A CMS EnvelopedData for one recipient, who has the key that encrypts the content's key.
struct EnvelopedDataRecord {
    DerRecord keyId;
    AlgorithmIdRecord keyEncryption;
    DerRecord key;
    AlgorithmIdRecord contentEncryption;
    DerRecord content;
};

extern "C" {

// --- The card ------------------------------------------------------------------------------------

// Finds the application on the card and reads its object directory and TokenInfo. The card must
// outlive the record, which cc_pkcs15_unbind frees. The block "framework" "pkcs15" of the
// configuration has "use_caching", "enable_pkcs15_synthesis" and "try_synthesis_first".
int cc_pkcs15_bind(cc_card* card, P15CardRecord** out);
int cc_pkcs15_unbind(P15CardRecord* card);
// The two ways to fill a record that has its card. The first empties it before, and on errors. The
// second takes a card without a directory, if the configuration has a block "synthesize": its
// objects then come from cc_pkcs15syn_object_add.
int cc_pkcs15_bind_internal(P15CardRecord* card);
int cc_pkcs15_bind_synthetic(P15CardRecord* card);

// The part of the file that the path tells. A file identifier is looked for in the application.
// `df` (may be null) gets the file's description.
int cc_pkcs15_read_file(P15CardRecord* card, const P15Path* path, std::uint8_t** out,
                        std::size_t* outLength, DfRecord* df);

// An empty record; null without memory. All card records for this header come from here.
P15CardRecord* cc_pkcs15_card_new(void);
// Frees what was read from the card, but for the list of free space.
void cc_pkcs15_card_clear(P15CardRecord* card);
// Frees the record with all that it owns; null is allowed.
void cc_pkcs15_card_free(P15CardRecord* card);

// Copies path and file, which may be null.
int cc_pkcs15_add_df(P15CardRecord* card, int type, const P15Path* path, const FileRecord* file);
void cc_pkcs15_remove_df(P15CardRecord* card, DfRecord* df);

// There is no cache: these always fail.
int cc_get_cache_dir(CodecContext* context, char* out, std::size_t size);
int cc_make_cache_dir(CodecContext* context);
int cc_pkcs15_read_cached_file(P15CardRecord* card, const P15Path* path, std::uint8_t** out,
                               std::size_t* outLength);
int cc_pkcs15_cache_file(P15CardRecord* card, const P15Path* path, const std::uint8_t* data,
                         std::size_t length);

// --- Objects -------------------------------------------------------------------------------------

// The card's list takes over the object, which is malloc memory.
void cc_pkcs15_add_object(P15CardRecord* card, cc_pkcs15_object* object);
void cc_pkcs15_remove_object(P15CardRecord* card, cc_pkcs15_object* object);
void cc_pkcs15_free_object(cc_pkcs15_object* object);

// Appends the file's objects to the card's list, once; none on errors. Entries of unknown kinds
// become objects of type 0, which have only `der` and are never found.
int cc_pkcs15_parse_df(P15CardRecord* card, DfRecord* df);
// The content of the file from the objects in the list: parse it before, or they are missing.
int cc_pkcs15_encode_df(CodecContext* context, P15CardRecord* card, DfRecord* df,
                        std::uint8_t** out, std::size_t* outLength);

// These read the directory files that they need. Objects found stay the card's.

// The number of objects in `out`, or with capacity 0 of all that match. The type is an ObjectType
// or a class of them; `match` answers 0 for objects to leave out.
int cc_pkcs15_get_objects_cond(P15CardRecord* card, int type,
                               int (*match)(cc_pkcs15_object* object, void* arg), void* arg,
                               cc_pkcs15_object** out, std::size_t capacity);
int cc_pkcs15_get_objects(P15CardRecord* card, int type, cc_pkcs15_object** out,
                          std::size_t capacity);
int cc_pkcs15_search_objects(P15CardRecord* card, const SearchKey* key, cc_pkcs15_object** out,
                             std::size_t capacity);
// For cc_pkcs15_get_objects_cond with a SearchKey, of which it leaves out classes and type.
int compare_obj_key(cc_pkcs15_object* object, void* key);

// The first one, or CC_ERROR_REQUESTED_OBJECT_NOT_FOUND.
int cc_pkcs15_find_object_by_id(P15CardRecord* card, int type, const P15Id* id,
                                cc_pkcs15_object** out);
int cc_pkcs15_find_cert_by_id(P15CardRecord* card, const P15Id* id, cc_pkcs15_object** out);
int cc_pkcs15_find_prkey_by_id(P15CardRecord* card, const P15Id* id, cc_pkcs15_object** out);
int cc_pkcs15_find_pubkey_by_id(P15CardRecord* card, const P15Id* id, cc_pkcs15_object** out);
int cc_pkcs15_find_pin_by_auth_id(P15CardRecord* card, const P15Id* id, cc_pkcs15_object** out);
int cc_pkcs15_find_data_object_by_id(P15CardRecord* card, const P15Id* id, cc_pkcs15_object** out);
// With one of the usages.
int cc_pkcs15_find_prkey_by_id_usage(P15CardRecord* card, const P15Id* id, unsigned usage,
                                     cc_pkcs15_object** out);
// The path may be null.
int cc_pkcs15_find_prkey_by_reference(P15CardRecord* card, const P15Path* path, int reference,
                                      cc_pkcs15_object** out);
int cc_pkcs15_find_pin_by_reference(P15CardRecord* card, const P15Path* path, int reference,
                                    cc_pkcs15_object** out);
int cc_pkcs15_find_so_pin(P15CardRecord* card, cc_pkcs15_object** out);
// Any data object when the identifier is null.
int cc_pkcs15_find_data_object_by_app_oid(P15CardRecord* card, const ObjectIdRecord* id,
                                          cc_pkcs15_object** out);

// Adds an object that the card's directory doesn't have. Object and information record (of the
// type's kind) are copied with all that they own.
int cc_pkcs15syn_object_add(P15CardRecord* card, int type, const cc_pkcs15_object* object,
                            const void* information);
int cc_pkcs15syn_add_pin_obj(P15CardRecord* card, const cc_pkcs15_object* object,
                             const PinInfoRecord* information);
// Keys without access flags get the usual ones.
int cc_pkcs15syn_add_rsa_prkey(P15CardRecord* card, const cc_pkcs15_object* object,
                               const KeyInfoRecord* information);
int cc_pkcs15syn_add_rsa_pubkey(P15CardRecord* card, const cc_pkcs15_object* object,
                                const KeyInfoRecord* information);
int cc_pkcs15syn_add_x509_cert(P15CardRecord* card, const cc_pkcs15_object* object,
                               const CertInfoRecord* information);
int cc_pkcs15syn_add_data_object(P15CardRecord* card, const cc_pkcs15_object* object,
                                 const DataObjectInfoRecord* information);

// --- What objects stand for ----------------------------------------------------------------------

// Freed by cc_pkcs15_free_certificate.
int cc_pkcs15_read_certificate(P15CardRecord* card, const CertInfoRecord* info,
                               CertificateRecord** out);
int cc_pkcs15_read_data_object(P15CardRecord* card, const DataObjectInfoRecord* info,
                               DataObjectRecord** out);
void cc_pkcs15_free_data_object(DataObjectRecord* object);
// Freed by cc_pkcs15_free_pubkey.
int cc_pkcs15_read_pubkey(P15CardRecord* card, const cc_pkcs15_object* object,
                          PublicKeyRecord** out);

// DSA keys that the card gives out. Protected ones can't be read, with a passphrase (may be null)
// or without.
int cc_pkcs15_read_prkey(P15CardRecord* card, const cc_pkcs15_object* object,
                         const char* passphrase, PrivateKeyRecord** out);
// The private value of a DSA key; other algorithms are CC_ERROR_NOT_SUPPORTED.
int cc_pkcs15_decode_prkey(CodecContext* context, PrivateKeyRecord* key, const std::uint8_t* data,
                           std::size_t length);
int cc_pkcs15_encode_prkey(CodecContext* context, const PrivateKeyRecord* key, std::uint8_t** out,
                           std::size_t* outLength);
// Wipes and frees the numbers and empties the record; the second frees the record, too.
void cc_pkcs15_erase_prkey(PrivateKeyRecord* key);
void cc_pkcs15_free_prkey(PrivateKeyRecord* key);

// --- Encrypted data ------------------------------------------------------------------------------

// Always CC_ERROR_NOT_SUPPORTED.
int cc_pkcs15_wrap_data(CodecContext* context, const char* passphrase, const std::uint8_t* data,
                        std::size_t length, std::uint8_t** out, std::size_t* outLength);
int cc_pkcs15_unwrap_data(CodecContext* context, const char* passphrase, const std::uint8_t* data,
                          std::size_t length, std::uint8_t** out, std::size_t* outLength);

// Replaces what the record held, but not on errors.
int cc_pkcs15_decode_enveloped_data(CodecContext* context, EnvelopedDataRecord* enveloped,
                                    const std::uint8_t* data, std::size_t length);
int cc_pkcs15_encode_enveloped_data(CodecContext* context, const EnvelopedDataRecord* enveloped,
                                    std::uint8_t** out, std::size_t* outLength);
// Frees what the record owns and empties it.
void cc_pkcs15_clear_enveloped_data(EnvelopedDataRecord* enveloped);
}

using BoundP15Card = std::unique_ptr<P15CardRecord, CodecDeleter<cc_pkcs15_card_free>>;
