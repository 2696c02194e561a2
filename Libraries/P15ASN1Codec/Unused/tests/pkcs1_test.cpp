/*
 * Checks the PKCS #1 padding of signatures and data in both directions. Tables of blocks go
 * through the functions that take padding off, and encoded hashes are compared with what OpenSSL
 * builds for the same digest. The last test tries lengths and flags on both sides of what can be
 * encoded.
 */
#include "P15ASN1Codec/Unused/pkcs1.h"

#include <gtest/gtest.h>
#include <openssl/x509.h>

#include <vector>

#include "P15ASN1Codec/errors.h"

namespace {

using Octets = std::vector<std::uint8_t>;
using Strip = decltype(cc_pkcs1_strip_01_padding);

// Puts the given number of FF octets between start and end. The separating 00 is not added here;
// it belongs to end.
Octets Block(const Octets& start, std::size_t padding, const Octets& end) {
    Octets block = start;
    block.insert(block.end(), padding, 0xFF);
    block.insert(block.end(), end.begin(), end.end());
    return block;
}

TEST(Pkcs1Test, TakesPaddingOff) {
    // The functions for signatures and for zeros return 0, while the one for data returns the
    // length of the message. A failure, -1412 for bad padding or -1400 for a bad length, leaves
    // length at the 4 it was given. In the row "data" the first 00 after the padding ends it, so
    // the later 00 belongs to the message 05 00.
    const struct {
        const char* what;
        Strip* strip;
        Octets block;
        int result;
        std::size_t length;
    } kRows[] = {
        {"signature", cc_pkcs1_strip_01_padding, Block({0, 1}, 8, {0, 5, 6}), 0, 2},
        {"signature without 00", cc_pkcs1_strip_01_padding, Block({1}, 8, {0}), 0, 0},
        {"short padding", cc_pkcs1_strip_01_padding, Block({0, 1}, 7, {0, 5}), -1412, 4},
        {"no end", cc_pkcs1_strip_01_padding, Block({0, 1}, 8, {}), -1412, 4},
        {"other octet", cc_pkcs1_strip_01_padding, Block({0, 1}, 8, {7, 0, 5}), -1412, 4},
        {"short block", cc_pkcs1_strip_01_padding, Block({1}, 7, {0}), -1400, 4},
        {"no room", cc_pkcs1_strip_01_padding, Block({1}, 8, {0, 1, 2, 3, 4, 5}), -1400, 4},
        {"data", cc_pkcs1_strip_02_padding, Block({0, 2}, 8, {0, 5, 0}), 2, 2},
        {"data without 00", cc_pkcs1_strip_02_padding, Block({2}, 9, {0, 5}), 1, 1},
        {"short padding of data", cc_pkcs1_strip_02_padding, Block({0, 2}, 7, {0, 5}), -1412, 4},
        {"no end of data", cc_pkcs1_strip_02_padding, Block({0, 2}, 8, {5}), -1412, 4},
        {"another type", cc_pkcs1_strip_02_padding, Block({0, 1}, 8, {0, 5}), -1412, 4},
        {"only zeros", cc_pkcs1_strip_02_padding, {0, 0, 0}, -1412, 4},
        {"short data", cc_pkcs1_strip_02_padding, {0, 2}, -1400, 4},
        {"no room for data", cc_pkcs1_strip_02_padding, Block({2}, 8, {0, 1, 2, 3, 4, 5}), -1400,
         4},
        {"zeros", cc_strip_zero_padding, {0, 0, 1, 0}, 0, 2},
        {"nothing but zeros", cc_strip_zero_padding, {0, 0}, 0, 0},
    };
    for (const auto& row : kRows) {
        SCOPED_TRACE(row.what);
        // Room for four octets, so the rows with a message of five fail.
        Octets out(4);
        std::size_t length = out.size();
        EXPECT_EQ(row.strip(row.block.data(), row.block.size(), out.data(), &length), row.result);
        EXPECT_EQ(length, row.length);
        if (row.result >= 0) {
            // The message is the tail of the block, so the last octets of the input are the
            // expected output.
            out.resize(length);
            EXPECT_EQ(out, Octets(row.block.end() - static_cast<std::ptrdiff_t>(length),
                                  row.block.end()));
        }
    }
    const Octets block = Block({0, 1}, 8, {0, 5, 6});
    // Without an output buffer the call just tells whether the padding is right.
    EXPECT_EQ(cc_pkcs1_strip_01_padding(block.data(), block.size(), nullptr, nullptr), 0);
}

Octets OpensslDigestInfo(int nid, const Octets& digest) {
    X509_SIG* const info = X509_SIG_new();
    X509_ALGOR* algorithm;
    ASN1_OCTET_STRING* value;
    // Gives pointers to parts inside info, so they are filled in place and released with it, not
    // on their own.
    X509_SIG_getm(info, &algorithm, &value);
    X509_ALGOR_set0(algorithm, OBJ_nid2obj(nid), V_ASN1_NULL, nullptr);
    ASN1_OCTET_STRING_set(value, digest.data(), static_cast<int>(digest.size()));
    unsigned char* der = nullptr;
    // With a null pointer to start from, OpenSSL allocates the output, which is why it needs
    // OPENSSL_free.
    const int length = i2d_X509_SIG(info, &der);
    const Octets octets(der, der + length);
    OPENSSL_free(der);
    X509_SIG_free(info);
    return octets;
}

TEST(Pkcs1Test, WrapsHashesAsOpensslDoes) {
    const struct {
        unsigned long hash;
        int nid;
        std::size_t length;
    } kRows[] = {{PKCS1_HASH_SHA1, NID_sha1, 20},
                 {PKCS1_HASH_MD5, NID_md5, 16},
                 {PKCS1_HASH_RIPEMD160, NID_ripemd160, 20},
                 {PKCS1_HASH_MD5_SHA1, NID_undef, 36}};
    for (const auto& row : kRows) {
        const Octets digest(row.length, 7);
        // NID_undef is 0, so the joined MD5 and SHA-1 digest of 36 octets is expected bare, with
        // no DigestInfo around it.
        const Octets info = row.nid ? OpensslDigestInfo(row.nid, digest) : digest;
        // 00 01 and the closing 00 take 3 of the 64 octets, which leaves 61 for padding and info.
        // For SHA-1 the info has 35 octets, so 26 octets of FF are expected.
        Octets expected = Block({0, 1}, 61 - info.size(), {0});
        expected.insert(expected.end(), info.begin(), info.end());

        Octets out(64);
        std::size_t length = out.size();
        ASSERT_EQ(cc_pkcs1_encode(nullptr, row.hash | PKCS1_PADDING_01, digest.data(),
                                  digest.size(), out.data(), &length, 64),
                  0);
        EXPECT_EQ(out, expected);

        unsigned long hash = 0;
        // length was changed to the size of the encoded block and has to state the room again
        // before the next call.
        length = out.size();
        ASSERT_EQ(
            cc_pkcs1_strip_digest_info_prefix(&hash, info.data(), info.size(), out.data(), &length),
            0);
        EXPECT_EQ(hash, row.hash);
        EXPECT_EQ(Octets(out.data(), out.data() + length), digest);
    }
}

TEST(Pkcs1Test, RefusesWhatItCannotEncode) {
    // Padding needs at least 11 octets: 00 01, eight times FF, and 00. So 53 octets fit a modulus
    // of 64 and 54 do not, and a modulus of 10 is too short even for empty data. A digest must
    // have the exact length of its hash, so 19 octets fail for SHA-1, as do two hash flags at
    // once.
    const struct {
        unsigned long flags;
        std::size_t length, room, modulusLength;
        int result;
    } kRows[] = {{PKCS1_HASH_NONE | PKCS1_PADDING_01, 53, 64, 64, 0},
                 {PKCS1_HASH_NONE | PKCS1_PADDING_01, 54, 64, 64, CC_ERROR_INVALID_ARGUMENTS},
                 {PKCS1_HASH_NONE | PKCS1_PADDING_01, 0, 64, 10, CC_ERROR_INVALID_ARGUMENTS},
                 {PKCS1_HASH_NONE | PKCS1_PADDING_01, 20, 63, 64, CC_ERROR_BUFFER_TOO_SMALL},
                 {PKCS1_HASH_NONE | 4, 20, 64, 64, CC_ERROR_NOT_SUPPORTED},
                 {PKCS1_HASH_SHA1, 19, 64, 64, CC_ERROR_INTERNAL},
                 {PKCS1_HASH_SHA1 | PKCS1_HASH_MD5, 20, 64, 64, CC_ERROR_INTERNAL}};
    for (const auto& row : kRows) {
        const Octets data(row.length);
        Octets out(row.room);
        std::size_t length = out.size();
        EXPECT_EQ(cc_pkcs1_encode(nullptr, row.flags, data.data(), data.size(), out.data(), &length,
                                  row.modulusLength),
                  row.result);
    }
}

} // namespace
