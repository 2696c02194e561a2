/*
 * Tests reading certificates made on the spot with OpenSSL, and the parsing of their time fields.
 * Read yields no value for bytes that hold no complete certificate, so the tests check the result
 * before they use it. Times are passed to TimeOf directly as ASN.1 strings, which allows malformed
 * ones.
 */
#include "CoreLib/Certificate.h"

#include "TestCertificate.h"

#include <gtest/gtest.h>
#include <openssl/ec.h>
#include <openssl/rsa.h>

#include <array>
#include <memory>

using VC::Certificate;

namespace {

std::optional<Certificate> Read(const test::Bytes& bytes) {
    return Certificate::Read({bytes.data(), static_cast<int>(bytes.size())});
}

TEST(Certificate, IsReadFromTheStartOfTheBytes) {
    test::Bytes bytes = test::MakeCertificate(EVP_RSA_gen(1024), 0);
    test::Bytes cut = bytes;
    cut.pop_back();
    EXPECT_FALSE(Read(cut));
    EXPECT_FALSE(Read({}));
    // A failed read must leave nothing in OpenSSL's error queue, where later callers would find
    // it.
    EXPECT_EQ(ERR_peek_error(), 0u);

    // Bytes after the certificate are ignored.
    bytes.push_back(0xFF);
    const auto certificate = Read(bytes);
    ASSERT_TRUE(certificate);
    // The whole DER element with tag and length, including the zero that keeps a number with its
    // top bit set positive.
    EXPECT_EQ(certificate->SerialNumber(), VC::ByteVector("02030080FF"));
    EXPECT_EQ(certificate->Subject(), VC::ByteVector("300F310D300B06035504030C0454657374"));
    EXPECT_EQ(certificate->Issuer(), certificate->Subject());
    EXPECT_GT(certificate->End().year, 2000);

    const auto key = certificate->PublicRsaKey();
    ASSERT_TRUE(key);
    // 1024 bits are 128 bytes, so the modulus comes without such a leading zero.
    EXPECT_EQ(key->modulus.size(), 128);
    EXPECT_EQ(key->exponent, VC::ByteVector("010001"));
    EXPECT_FALSE(Read(test::MakeCertificate(EVP_EC_gen("P-256"), 0))->PublicRsaKey());
}

TEST(Certificate, TimesAreReadFromTheirDigits) {
    const int utc = V_ASN1_UTCTIME, general = V_ASN1_GENERALIZEDTIME;
    // A time that can't be read comes back with all fields zero.
    const std::array<int, 6> unread{};
    const struct {
        int type;
        // Two-digit years from 50 on belong to 1900, lower ones to 2000. Missing or incomplete
        // seconds count as 0, and a zone offset is not applied.
        const char* text;
        std::array<int, 6> expected;
    } cases[] = {
        {utc, "491231235959Z", {2049, 12, 31, 23, 59, 59}},
        {utc, "500101000000Z", {1950, 1, 1, 0, 0, 0}},
        {utc, "2502281530", {2025, 2, 28, 15, 30, 0}},
        {utc, "25022815304", {2025, 2, 28, 15, 30, 0}},
        {utc, "2502281530+0100", {2025, 2, 28, 15, 30, 0}},
        {utc, "259999999999Z", unread},
        {utc, "250028153000Z", unread},
        {utc, "250228153", unread},
        {utc, "25022a153000Z", unread},
        {utc, "", unread},
        {general, "20501231235959Z", {2050, 12, 31, 23, 59, 59}},
        {general, "205012312359", {2050, 12, 31, 23, 59, 0}},
        {general, "20501331235959Z", unread},
        {general, "20501231235", unread},
        {V_ASN1_UTF8STRING, "491231235959Z", unread},
    };
    for (const auto& entry : cases) {
        const std::unique_ptr<ASN1_TIME, decltype(&ASN1_STRING_free)> time(
            ASN1_STRING_type_new(entry.type), ASN1_STRING_free);
        // The length -1 makes OpenSSL measure the text itself; it stores a copy without checking
        // that it is a time.
        ASN1_STRING_set(time.get(), entry.text, -1);
        const Certificate::Time read = Certificate::TimeOf(time.get());
        EXPECT_EQ((std::array<int, 6>{read.year, read.month, read.day, read.hour, read.minute,
                                      read.second}),
                  entry.expected)
            << entry.text;
    }
}

} // namespace
