/*
 * Checks block padding as well as the DigestInfo that is wrapped around a digest before it is
 * signed. The padding cases compare with fixed blocks, while the digest cases take what OpenSSL
 * produces as the measure.
 */
#include "IAS/SRC/Unused/Pkcs1.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/tests/FailureOf.h"
#include "IAS/SRC/tests/RsaPeer.h"

#include <gtest/gtest.h>

namespace {

using test::FailureOf;
using VC::ByteVector;
using VC::CDigest;

TEST(Pkcs1Test, FindsTheDataOfABlock) {
    const struct {
        const char* block;
        int type; // -1 for none
        const char* data;
    } cases[] = {
        {"0002 0102030405060708 00 AA00", 2, "AA00"}, {"0002 01020304050607 00 AAAA", -1, ""},
        {"0002 01020304050607080910", -1, ""},        {"0001 FFFFFFFFFFFFFFFF 00", 1, ""},
        {"0001 FFFFFFFFFFFFFFFF 00 AA", 1, "AA"},     {"0001 FFFFFFFFFFFFFFFFFF", -1, ""},
        {"0001 FFFFFEFFFFFFFFFF 00 AA", -1, ""},      {"0000 000000000000000000 AA00", 0, "AA00"},
        {"0000 000000000000000000", 0, ""},           {"0000 0000000000000000 AA00", -1, ""},
        {"0003 0102030405060708 00 AA", -1, ""},      {"0102 0102030405060708 00 AA", -1, ""}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.block);
        int type = -1;
        ByteVector data;
        // The lambda assigns to data only when the call returns, so after a failure data is still
        // empty, as the table demands.
        EXPECT_EQ(
            FailureOf([&] { data = IASSCU::CheckTypePkcsPadding(ByteVector(c.block), type); }),
            c.type < 0 ? VC::ExcEncryptedDataInvalid : "");
        EXPECT_EQ(type, c.type);
        EXPECT_EQ(data, ByteVector(c.data));
    }
    int type = 0;
    EXPECT_EQ(FailureOf([&] { IASSCU::CheckTypePkcsPadding(ByteVector("0001"), type); }),
              VC::ExcWrongDataLength);
}

TEST(Pkcs1Test, PadsWhatIsSigned) {
    const ByteVector data("AABB");
    EXPECT_EQ(IASSCU::AddType1Pkcs1Padding(13, data), ByteVector("0001 FFFFFFFFFFFFFFFF 00 AABB"));
    for (const int length : {12, 0, -2147483647})
        EXPECT_EQ(FailureOf([&] { IASSCU::AddType1Pkcs1Padding(length, data); }),
                  VC::ExcWrongDataLength);
}

TEST(Pkcs1Test, NamesTheDigestAsOpenSslDoes) {
    // A block of 1024 bits has 128 bytes, room enough for the longest case: 19 bytes of prefix and
    // 32 of SHA-256, with 11 of padding.
    const test::RsaPeer peer(1024);
    const struct {
        CDigest::Algorithm algorithm;
        const EVP_MD* digest;
    } cases[] = {
        {CDigest::MD5, EVP_md5()}, {CDigest::SHA1, EVP_sha1()}, {CDigest::SHA256, EVP_sha256()}};
    for (const auto& c : cases) {
        const ByteVector digest = ByteVector(0x5A, EVP_MD_get_size(c.digest));
        // Given a digest type, OpenSSL puts the DigestInfo into the signature itself; opening it
        // without the padding lays that encoding bare.
        EXPECT_EQ(IASSCU::EncodeDigestInfo(c.algorithm, digest),
                  peer.Open(peer.Sign(digest, RSA_PKCS1_PADDING, c.digest), RSA_PKCS1_PADDING));
    }
    // 34 is a prefix of 18 bytes and the 16 of the digest.
    EXPECT_EQ(IASSCU::EncodeDigestInfo(CDigest::MD2, ByteVector(0x5A, 16)).size(), 34);
    // The algorithm is a known one here, but 20 bytes are not the length of its digest.
    EXPECT_EQ(FailureOf([] { IASSCU::EncodeDigestInfo(CDigest::SHA256, ByteVector(0x5A, 20)); }),
              VC::ExcIllegalParameter);
    // 64 bytes are right for SHA-512, so it is the algorithm that is refused.
    EXPECT_EQ(FailureOf([] { IASSCU::EncodeDigestInfo(CDigest::SHA512, ByteVector(0x5A, 64)); }),
              VC::ExcIllegalParameter);
}

} // namespace
