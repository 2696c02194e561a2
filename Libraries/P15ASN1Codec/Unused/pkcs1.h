// The padding of PKCS #1 v1.5 around data for RSA keys, and small helpers.
//
// `outLength` is the room at `out`, and gets the length of what was written. `out` may be where the
// data are. Results are 0 or a negative number of errors.h, if nothing else is told.
#pragma once

#include <cstddef>
#include <cstdint>

struct CodecContext;

// What cc_pkcs1_encode does: one padding and one hash.
enum Pkcs1Flag : unsigned long {
    PKCS1_PADDING_NONE = 0,
    PKCS1_PADDING_01 = 2,

    PKCS1_HASH_NONE = 16,
    PKCS1_HASH_SHA1 = 32,
    PKCS1_HASH_MD5 = 64,
    PKCS1_HASH_MD5_SHA1 = 128, // both values, without a prefix
    PKCS1_HASH_RIPEMD160 = 256,
};

extern "C" {

// The padding of signatures.
int cc_pkcs1_add_01_padding(const std::uint8_t* data, std::size_t length, std::uint8_t* out,
                            std::size_t* outLength, std::size_t modulusLength);
// With no `out`, only checks the padding. The block's leading 00 may be missing.
int cc_pkcs1_strip_01_padding(const std::uint8_t* block, std::size_t length, std::uint8_t* out,
                              std::size_t* outLength);
// The padding of encrypted data: the length of the data, or an error. The time it takes doesn't
// depend on where the padding is wrong; that there is an error is for the caller to hide.
int cc_pkcs1_strip_02_padding(const std::uint8_t* block, std::size_t length, std::uint8_t* out,
                              std::size_t* outLength);

// The DigestInfo of a hash value. The data must have the length of the hash.
int cc_pkcs1_add_digest_info_prefix(unsigned long hash, const std::uint8_t* data,
                                    std::size_t length, std::uint8_t* out, std::size_t* outLength);
// Tells the hash, too (may be null); PKCS1_HASH_NONE for no data.
int cc_pkcs1_strip_digest_info_prefix(unsigned long* hash, const std::uint8_t* block,
                                      std::size_t length, std::uint8_t* out,
                                      std::size_t* outLength);
// Hash values for a signature, by the flags.
int cc_pkcs1_encode(CodecContext* context, unsigned long flags, const std::uint8_t* data,
                    std::size_t length, std::uint8_t* out, std::size_t* outLength,
                    std::size_t modulusLength);

// Without the 00 octets at the start.
int cc_strip_zero_padding(const std::uint8_t* data, std::size_t length, std::uint8_t* out,
                          std::size_t* outLength);

// A constant text.
const char* cc_get_version(void);
// Also where the compiler thinks that nobody reads it again.
void cc_mem_clear(void* data, std::size_t length);
}
