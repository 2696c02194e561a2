/*
 * Builds and takes apart the blocks that RSA works on, in buffers of the caller. cc_pkcs1_encode
 * first puts a hash value behind its DigestInfo prefix, then pads the result to the length of the
 * modulus. Each strip function undoes one layer, so a caller strips the padding first and the
 * DigestInfo from what is left. They write through Copy, which checks the room and sets the
 * length. Nothing is kept between calls.
 */
#include "P15ASN1Codec/Unused/pkcs1.h"

#include <algorithm>
#include <cstring>

#include "P15ASN1Codec/errors.h"

namespace {

constexpr std::size_t kMinPadding = 8;
// The longest row of kDigestInfos needs 36 octets (MD5 with SHA-1, without a prefix). A row that
// needs more than 64 would make cc_pkcs1_encode fail, as this is the room it offers.
constexpr std::size_t kMaxDigestInfo = 64;
constexpr unsigned long kPaddingMask = 0xE;
// PKCS1_HASH_NONE is a bit of its own (16). Flags without any hash bit give 0, which matches no
// row, so cc_pkcs1_encode fails instead of taking the data as they are.
constexpr unsigned long kHashMask = 0x1F0;

// Only the first prefixLength octets of prefix count. Its 18 places are for the longest one, that
// of MD5.
struct DigestInfo {
    unsigned long hash;
    std::size_t prefixLength;
    std::size_t digestLength;
    std::uint8_t prefix[18];
};

constexpr DigestInfo kDigestInfos[] = {
    {PKCS1_HASH_NONE, 0, 0, {}},
    {PKCS1_HASH_SHA1,
     15,
     20,
     {0x30, 0x21, 0x30, 0x09, 0x06, 0x05, 0x2B, 0x0E, 0x03, 0x02, 0x1A, 0x05, 0x00, 0x04, 0x14}},
    {PKCS1_HASH_MD5,
     18,
     16,
     {0x30, 0x20, 0x30, 0x0C, 0x06, 0x08, 0x2A, 0x86, 0x48, 0x86, 0xF7, 0x0D, 0x02, 0x05, 0x05,
      0x00, 0x04, 0x10}},
    {PKCS1_HASH_MD5_SHA1, 0, 36, {}},
    {PKCS1_HASH_RIPEMD160,
     15,
     20,
     {0x30, 0x21, 0x30, 0x09, 0x06, 0x05, 0x2B, 0x24, 0x03, 0x02, 0x01, 0x05, 0x00, 0x04, 0x14}},
};

// outLength is the room on entry and the length on return; on failure it stays as it was. Using
// memmove lets out overlap data, and with length 0 neither pointer is touched.
int Copy(const std::uint8_t* data, std::size_t length, std::uint8_t* out, std::size_t* outLength) {
    if (*outLength < length)
        return CC_ERROR_INTERNAL;
    if (length != 0)
        std::memmove(out, data, length);
    *outLength = length;
    return 0;
}

} // namespace

int cc_pkcs1_add_01_padding(const std::uint8_t* data, std::size_t length, std::uint8_t* out,
                            std::size_t* outLength, std::size_t modulusLength) {
    if (*outLength < modulusLength)
        return CC_ERROR_BUFFER_TOO_SMALL;
    // Three octets go to 00, 01 and the 00 before the data. The first test keeps the subtraction
    // from wrapping below zero. A modulus of 128 octets takes at most 117 octets of data.
    if (modulusLength < kMinPadding + 3 || length > modulusLength - kMinPadding - 3)
        return CC_ERROR_INVALID_ARGUMENTS;
    const std::size_t start = modulusLength - length;
    // The data move to the end before the padding is written, because out may be where they are.
    // With 35 octets for a modulus of 128, start is 93: FF fills 2 to 91, and 92 gets the 00.
    if (length != 0)
        std::memmove(out + start, data, length);
    out[0] = 0x00;
    out[1] = 0x01;
    std::fill(out + 2, out + start - 1, std::uint8_t{0xFF});
    out[start - 1] = 0x00;
    *outLength = modulusLength;
    return 0;
}

int cc_pkcs1_strip_01_padding(const std::uint8_t* block, std::size_t length, std::uint8_t* out,
                              std::size_t* outLength) {
    // Without the leading 00, ten octets are the least: 01, eight FF and the closing 00, with no
    // data behind them.
    if (!block || length < kMinPadding + 2)
        return CC_ERROR_INTERNAL;
    const std::uint8_t* const end = block + length;
    if (*block == 0x00)
        ++block;
    if (*block++ != 0x01)
        return CC_ERROR_WRONG_PADDING;
    const std::uint8_t* const separator =
        std::find_if(block, end, [](std::uint8_t octet) { return octet != 0xFF; });
    // The first octet that isn't FF must be 00, with at least eight FF before it. A block of FF to
    // its end has no separator and is refused, too.
    if (separator == end || *separator != 0x00 ||
        static_cast<std::size_t>(separator - block) < kMinPadding)
        return CC_ERROR_WRONG_PADDING;
    const std::uint8_t* const data = separator + 1;
    return out ? Copy(data, static_cast<std::size_t>(end - data), out, outLength) : 0;
}

int cc_pkcs1_strip_02_padding(const std::uint8_t* block, std::size_t length, std::uint8_t* out,
                              std::size_t* outLength) {
    if (!block || length < 3)
        return CC_ERROR_INTERNAL;
    // Always to the end, and one decision for all: an attacker who learns where it failed can
    // decipher messages by trying.
    const std::size_t type = block[0] == 0x00;
    std::size_t padding = 0;
    unsigned ended = 0;
    // Once a 00 sets ended, it stays 1 and padding stops growing, so padding counts the octets
    // before the first 00 without a branch on the contents.
    for (std::size_t i = type + 1; i < length; ++i) {
        ended |= block[i] == 0x00;
        padding += 1 - ended;
    }
    const unsigned valid = ended & unsigned{block[type] == 0x02} & unsigned{padding >= kMinPadding};
    if (!valid)
        return CC_ERROR_WRONG_PADDING;
    // With 00 02, eight padding octets and a 00, type is 1 and padding 8, so the data start at 11.
    const std::size_t start = type + 1 + padding + 1;
    const int result = Copy(block + start, length - start, out, outLength);
    return result < 0 ? result : static_cast<int>(length - start);
}

int cc_pkcs1_add_digest_info_prefix(unsigned long hash, const std::uint8_t* data,
                                    std::size_t length, std::uint8_t* out, std::size_t* outLength) {
    for (const DigestInfo& info : kDigestInfos) {
        if (info.hash != hash)
            continue;
        if (length != info.digestLength || *outLength < info.prefixLength + length)
            return CC_ERROR_INTERNAL;
        // As with the padding, the data move first; writing the prefix first would destroy them
        // where both buffers are the same.
        if (length != 0)
            std::memmove(out + info.prefixLength, data, length);
        std::copy_n(info.prefix, info.prefixLength, out);
        *outLength = info.prefixLength + length;
        return 0;
    }
    return CC_ERROR_INTERNAL;
}

int cc_pkcs1_strip_digest_info_prefix(unsigned long* hash, const std::uint8_t* block,
                                      std::size_t length, std::uint8_t* out,
                                      std::size_t* outLength) {
    for (const DigestInfo& info : kDigestInfos) {
        // SHA-1 and RIPEMD-160 both make 35 octets, so the prefix decides between them.
        // PKCS1_HASH_MD5_SHA1 has none and is known by its 36 octets alone.
        if (length != info.prefixLength + info.digestLength ||
            !std::equal(info.prefix, info.prefix + info.prefixLength, block))
            continue;
        if (hash)
            *hash = info.hash;
        return Copy(block + info.prefixLength, info.digestLength, out, outLength);
    }
    return CC_ERROR_INTERNAL;
}

int cc_pkcs1_encode(CodecContext*, unsigned long flags, const std::uint8_t* data,
                    std::size_t length, std::uint8_t* out, std::size_t* outLength,
                    std::size_t modulusLength) {
    const unsigned long hash = flags & kHashMask;
    std::uint8_t info[kMaxDigestInfo];
    // The DigestInfo is built in a local buffer, so out needs room only for the final result.
    if (hash != PKCS1_HASH_NONE) {
        std::size_t infoLength = sizeof info;
        const int result = cc_pkcs1_add_digest_info_prefix(hash, data, length, info, &infoLength);
        if (result < 0)
            return result;
        data = info;
        length = infoLength;
    }
    switch (flags & kPaddingMask) {
    case PKCS1_PADDING_NONE:
        return Copy(data, length, out, outLength);
    case PKCS1_PADDING_01:
        return cc_pkcs1_add_01_padding(data, length, out, outLength, modulusLength);
    // The mask lets through 2, 4 and 8, but only 0 and 2 have a padding here.
    default:
        return CC_ERROR_NOT_SUPPORTED;
    }
}

int cc_strip_zero_padding(const std::uint8_t* data, std::size_t length, std::uint8_t* out,
                          std::size_t* outLength) {
    // The length is tested first, so data of nothing but 00 end as an empty result without a read
    // past the end.
    while (length != 0 && *data == 0x00) {
        ++data;
        --length;
    }
    return Copy(data, length, out, outLength);
}

const char* cc_get_version(void) {
    return "(undef)";
}

void cc_mem_clear(void* data, std::size_t length) {
    // An empty buffer may come with a null pointer; EraseSecret in reading.cpp relies on that.
    if (length != 0)
        explicit_bzero(data, length);
}
