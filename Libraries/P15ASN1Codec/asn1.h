// Reads and writes DER by tables: a template lists the elements of one constructed value, and one
// engine decodes into the caller's variables, or encodes from them.
//
// All functions are reentrant and keep nothing between calls. They never read past the length that
// they were given. Failures are negative numbers of errors.h. Memory that they hand out is freed
// with `free`; owners.h has owners for it. A context may be null.
#pragma once

#include <cstddef>
#include <cstdint>

#include "P15ASN1Codec/errors.h"

struct CodecContext; // only for Unused/card.h; nothing here reads it

// OpenSSL has types with some of these names.
namespace asn {

enum AsnType : std::uint32_t {
    // The value's variable (`parm`) and its length (`arg`, a size_t) are:
    ASN1_BOOLEAN = 1,          // int, 0 or 1
    ASN1_INTEGER = 2,          // int; at most 4 octets, without extension of the sign
    ASN1_BIT_STRING = 3,       // octets, first bit lowest; in: room, out: bits. Encoding: bits
    ASN1_OCTET_STRING = 4,     // octets; in: room, out: length. What doesn't fit is cut off
    ASN1_NULL = 5,             // nothing
    ASN1_OBJECT = 6,           // ObjectIdRecord; at most 14 components
    ASN1_ENUMERATED = 10,      // as ASN1_INTEGER
    ASN1_UTF8STRING = 12,      // text; in: room, out: length and terminator. Encoding: length
    ASN1_PRINTABLESTRING = 19, // as ASN1_UTF8STRING
    ASN1_GENERALIZEDTIME = 24, // as ASN1_OCTET_STRING
    ASN1_BIT_STRING_NI = 128,  // as ASN1_BIT_STRING, but octets as they stand
    ASN1_STRUCT = 129,         // the template of the content
    ASN1_CHOICE = 130,         // the template of the alternatives; the entry has no tag
    ASN1_BIT_FIELD = 131,      // unsigned int, bit n of the string is bit n; arg holds 4
    ASN1_PATH = 256,           // P15Path
    ASN1_PKCS15_ID = 257,      // P15Id
    ASN1_PKCS15_OBJECT = 258,  // P15ObjectBinding
    ASN1_ALGORITHM_ID = 259,   // AlgorithmIdRecord, see asn1-algorithm.h
    ASN1_CALLBACK = 384,       // an AsnDecodeCallback or AsnEncodeCallback; arg goes to it
    // A DerRecord that gets a copy of the whole element, and is written as it stands. With tag 0 it
    // takes everything up to the end. So a rewritten structure keeps what its template doesn't
    // know.
    ASN1_AS_IT_STANDS = 512,
};

enum AsnTag : std::uint32_t {
    ASN1_CONSTRUCTED = 0x01000000,
    ASN1_APPLICATION = 0x10000000,
    ASN1_CONTEXT = 0x20000000,
    ASN1_PRIVATE = 0x30000000,
    ASN1_TAG_SEQUENCE = ASN1_CONSTRUCTED | 0x10,
};

enum AsnFlag : std::uint32_t {
    ASN1_PRESENT = 0x1,  // encoding: there is a value; decoding sets it where it finds one
    ASN1_OPTIONAL = 0x2, // the element may be missing
    ASN1_ALLOC = 0x4,    // decoding stores a new buffer in the pointer at parm; the caller frees it
    ASN1_UNSIGNED = 0x8, // an unsigned number in octets: the 00 that keeps it positive isn't kept
};

} // namespace asn

// A template is an array of these, ended by one without a name.
struct AsnTemplateEntry {
    const char* name = nullptr;
    std::uint32_t type = 0;
    std::uint32_t tag = 0;
    std::uint32_t flags = 0;
    void* parm = nullptr; // null: decoding only finds the element
    void* arg = nullptr;
};

// Components beyond the last one are negative.
struct ObjectIdRecord {
    int value[16] = {-1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1, -1};
};

struct DerRecord {
    std::uint8_t* value = nullptr;
    std::size_t length = 0;
};

extern "C" {

// Callbacks answer 0 or a negative error.
using AsnDecodeCallback = int (*)(CodecContext* context, void* arg, const std::uint8_t* content,
                                  std::size_t length, int depth);
// Hands out a malloc buffer with the content.
using AsnEncodeCallback = int (*)(CodecContext* context, void* arg, std::uint8_t** out,
                                  std::size_t* outLength, int depth);

// --- Single elements -----------------------------------------------------------------------------

// Moves `*data` to the element's content. The class octet has the constructed bit; a tag of several
// octets is 1F and the octets after it. `*data` becomes null, with the result 0, where 00 or FF
// tell that there is no element.
int cc_asn1_read_tag(const std::uint8_t** data, std::size_t available, unsigned* classOctet,
                     unsigned* tag, std::size_t* length);

// The content of the next element if it has this tag (as in a template) and is whole, else null.
// Moves `*data` and `*left` behind the element.
const std::uint8_t* cc_asn1_skip_tag(CodecContext* context, const std::uint8_t** data,
                                     std::size_t* left, std::uint32_t tag, std::size_t* length);
// The same without moving.
const std::uint8_t* cc_asn1_verify_tag(CodecContext* context, const std::uint8_t* data,
                                       std::size_t dataLength, std::uint32_t tag,
                                       std::size_t* length);

// The content of the first element at this level whose identifier octets are the number `tag`, such
// as 0x5F2D; null when there is none before the end or a malformed one.
const std::uint8_t* cc_asn1_find_tag(CodecContext* context, const std::uint8_t* data,
                                     std::size_t dataLength, unsigned tag, std::size_t* length);

// Writes an element with at most 127 octets; `next` (may be null) gets the place behind it.
int cc_asn1_put_tag(unsigned identifier, const std::uint8_t* data, std::size_t length,
                    std::uint8_t* out, std::size_t outSize, std::uint8_t** next);

// --- Templates -----------------------------------------------------------------------------------

// Copies up to and with the end; the destination has room for it.
void cc_copy_asn1_entry(const AsnTemplateEntry* source, AsnTemplateEntry* destination);
// Binds a value. Sets ASN1_PRESENT if asked, and never clears it.
void cc_format_asn1_entry(AsnTemplateEntry* entry, void* parm, void* arg, int setPresent);

// Decodes elements in the template's order. `next` and `left` (may be null) get what follows the
// last one; what follows isn't an error. CC_ERROR_ASN1_END_OF_CONTENTS when there is no data, or
// only padding (00 or FF). Buffers handed out before an error stay with the caller.
int cc_asn1_decode(CodecContext* context, AsnTemplateEntry* entries, const std::uint8_t* data,
                   std::size_t length, const std::uint8_t** next, std::size_t* left);
// The template lists alternatives; the result is the index of the one found.
int cc_asn1_decode_choice(CodecContext* context, AsnTemplateEntry* entries,
                          const std::uint8_t* data, std::size_t length, const std::uint8_t** next,
                          std::size_t* left);
// Either of them, for callbacks: `depth` counts how deep the content is nested. What is nested too
// deep is refused.
int _cc_asn1_decode(CodecContext* context, AsnTemplateEntry* entries, const std::uint8_t* data,
                    std::size_t length, const std::uint8_t** next, std::size_t* left, int choice,
                    int depth);

// Hands out a buffer; null with length 0 when nothing was to be written, or on errors.
int cc_asn1_encode(CodecContext* context, const AsnTemplateEntry* entries, std::uint8_t** out,
                   std::size_t* outLength);
int _cc_asn1_encode(CodecContext* context, const AsnTemplateEntry* entries, std::uint8_t** out,
                    std::size_t* outLength, int depth);

// --- Contents of elements ------------------------------------------------------------------------

int cc_asn1_decode_integer(const std::uint8_t* content, std::size_t length, int* value);
// CC_ERROR_NOT_SUPPORTED for components that an int doesn't hold, and for more than 14 of them.
int cc_asn1_decode_object_id(const std::uint8_t* content, std::size_t length, ObjectIdRecord* id);
// Numbers separated by "."; anything else is an error.
int cc_format_oid(ObjectIdRecord* id, const char* text);
// 1 when they are the same.
int cc_compare_oid(const ObjectIdRecord* a, const ObjectIdRecord* b);
// The number of bits. The first turns the bits of each octet round, so that the first bit is
// lowest.
int cc_asn1_decode_bit_string(const std::uint8_t* content, std::size_t length, void* out,
                              std::size_t outSize);
int cc_asn1_decode_bit_string_ni(const std::uint8_t* content, std::size_t length, void* out,
                                 std::size_t outSize);

// An empty source, or no memory, leaves the copy empty.
void cc_der_copy(DerRecord* out, const DerRecord* in);
void cc_der_clear(DerRecord* der);

// Prints whether the data start with an element, for people who look for faults.
void cc_asn1_print_tags(const std::uint8_t* data, std::size_t length);
}
