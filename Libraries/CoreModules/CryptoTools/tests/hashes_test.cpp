#include "TestSupport.h"
#include "published_vectors.h"

#include <gtest/gtest.h>

#include <cstring>

using test::Bytes;
using test::FromHex;
using test::ToHex;

TEST(Hashes, PublishedDigestsAtOnceAndInPieces) {
    for (const vectors::Digest& vector : vectors::digests) {
        SCOPED_TRACE(vector.algorithm);
        const std::size_t length = std::strlen(vector.message);
        Bytes digest(std::strlen(vector.digest) / 2);
        EXPECT_EQ(SYS_Hash_Algo_Length(vector.algorithm), static_cast<int>(digest.size()));
        EXPECT_EQ(SYS_Hash(vector.algorithm, vector.message, length, digest.data()), 0);
        EXPECT_EQ(ToHex(digest), vector.digest);

        SYS_HashContext context{};
        EXPECT_EQ(SYS_Hash_Init(vector.algorithm, &context), 0);
        EXPECT_EQ(SYS_Hash_Length(&context), static_cast<int>(digest.size()));
        EXPECT_EQ(SYS_Hash_Update(&context, vector.message, 1), 0);
        SYS_HashContext copy = context;
        EXPECT_EQ(SYS_Hash_Update(&context, "other", 5), 0);
        EXPECT_EQ(SYS_Hash_Update(&copy, vector.message + 1, length - 1), 0);
        Bytes fromPieces(digest.size());
        EXPECT_EQ(SYS_Hash_Final(fromPieces.data(), &copy), 0);
        EXPECT_EQ(fromPieces, digest);
    }
}

// A message padded by hand leaves its digest in the chaining values.
TEST(Hashes, ChainingValuesAndBitCount) {
    Bytes block(128);
    std::memcpy(block.data(), "abc\x80", 4);

    block[63] = 24;
    SHA_CTX sha1;
    SYS_SHA1_Init(&sha1);
    SYS_SHA1_Update(&sha1, block.data(), 64);
    std::uint32_t h[8], low, high;
    EXPECT_EQ(SYS_SHA1_GetContext(&sha1, h, h + 1, h + 2, h + 3, h + 4, &low, &high), 0);
    EXPECT_EQ(h[0], 0xa9993e36U);
    EXPECT_EQ(h[4], 0x9cd0d89dU);
    EXPECT_EQ(low, 512U);
    EXPECT_EQ(high, 0U);

    SHA256_CTX sha256;
    SYS_SHA256_Init(&sha256);
    SYS_SHA256_Update(&sha256, block.data(), 64);
    EXPECT_EQ(SYS_SHA256_GetContext(&sha256, h, h + 1, h + 2, h + 3, h + 4, h + 5, h + 6, h + 7,
                                    &low, &high),
              0);
    EXPECT_EQ(h[0], 0xba7816bfU);
    EXPECT_EQ(h[7], 0xf20015adU);
    EXPECT_EQ(low, 512U);
    EXPECT_EQ(high, 0U);

    block[63] = 0;
    block[127] = 24;
    SHA512_CTX sha512;
    SYS_SHA512_Init(&sha512);
    SYS_SHA512_Update(&sha512, block.data(), 128);
    std::uint64_t w[8], wideLow, wideHigh;
    EXPECT_EQ(SYS_SHA512_GetContext(&sha512, w, w + 1, w + 2, w + 3, w + 4, w + 5, w + 6, w + 7,
                                    &wideLow, &wideHigh),
              0);
    EXPECT_EQ(w[0], 0xddaf35a193617abaU);
    EXPECT_EQ(w[7], 0x2a9ac94fa54ca49fU);
    EXPECT_EQ(wideLow, 1024U);
    EXPECT_EQ(wideHigh, 0U);
}

TEST(Hashes, RefusesUnknownAlgorithms) {
    unsigned char digest[64] = {};
    SYS_HashContext context{};
    ASSERT_EQ(SYS_Hash_Init(SYS_HASH_SHA1, &context), 0);
    for (int algorithm : {-1, 0, int{SYS_HASH_MD2}, 8}) {
        EXPECT_EQ(SYS_Hash(algorithm, "abc", 3, digest), -1);
        EXPECT_EQ(SYS_HMAC(algorithm, digest, 1, "abc", 3, digest), -1);
        EXPECT_EQ(SYS_Hash_Algo_Length(algorithm), -1);
        EXPECT_EQ(SYS_Hash_Init(algorithm, &context), -1);
        EXPECT_EQ(context.algorithm, SYS_HASH_SHA1);
    }
    EXPECT_EQ(Bytes(digest, digest + 64), Bytes(64));

    SYS_HashContext neverStarted{};
    EXPECT_EQ(SYS_Hash_Update(&neverStarted, "abc", 3), -1);
    EXPECT_EQ(SYS_Hash_Final(digest, &neverStarted), -1);
}

TEST(Hashes, PublishedHmacs) {
    for (const vectors::Hmac& vector : vectors::hmacs) {
        SCOPED_TRACE(vector.algorithm);
        const Bytes key = FromHex(vector.key);
        Bytes mac(std::strlen(vector.mac) / 2);
        EXPECT_EQ(SYS_HMAC(vector.algorithm, key.data(), static_cast<int>(key.size()),
                           vector.message, std::strlen(vector.message), mac.data()),
                  0);
        EXPECT_EQ(ToHex(mac), vector.mac);
    }
}

TEST(Hashes, HmacNeedsNoBytesWhereThereAreNone) {
    const Bytes empty(1);
    for (const unsigned char* key : {empty.data(), static_cast<const unsigned char*>(nullptr)})
        for (const unsigned char* data :
             {empty.data(), static_cast<const unsigned char*>(nullptr)}) {
            Bytes mac(16);
            EXPECT_EQ(SYS_HMAC(SYS_HASH_MD5, key, 0, data, 0, mac.data()), 0);
            EXPECT_EQ(ToHex(mac), "74e6f7298a9c2d168935f58c001bad88");
        }
}
