#include "P15ASN1Codec/Unused/certificate.h"

#include <gtest/gtest.h>
#include <openssl/bn.h>
#include <openssl/core_names.h>

#include <climits>

#include "TestCertificate.h"

namespace {

using test::Bytes;
using test::FromHex;
using test::Key;
using test::MakeCertificate;
using test::Owned;
using test::ToHex;
using test::WrittenByOpenSsl;

std::string Text(const DerRecord& octets) {
    return ToHex(octets.value, octets.length);
}

// The content of an element that OpenSSL wrote.
template <class Value>
std::string ContentOf(const Value* value, int (*write)(const Value*, unsigned char**)) {
    const Bytes der = FromHex(WrittenByOpenSsl(value, write));
    const unsigned char* content = der.data();
    long length = 0;
    int tag = 0;
    int classBits = 0;
    ASN1_get_object(&content, &length, &tag, &classBits, static_cast<long>(der.size()));
    return ToHex(content, static_cast<std::size_t>(length));
}

std::string Number(const BIGNUM* number) {
    Bytes octets(static_cast<std::size_t>(BN_num_bytes(number)));
    BN_bn2bin(number, octets.data());
    return ToHex(octets);
}

std::string NumberOf(const EVP_PKEY* key, const char* name) {
    BIGNUM* number = nullptr;
    EVP_PKEY_get_bn_param(key, name, &number);
    const Owned<BIGNUM, BN_free> owned(number);
    return Number(number);
}

Key RsaPssKey() {
    const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(
        EVP_PKEY_CTX_new_from_name(nullptr, "RSA-PSS", nullptr));
    EVP_PKEY* key = nullptr;
    EVP_PKEY_keygen_init(context.get());
    EVP_PKEY_CTX_set_rsa_keygen_bits(context.get(), 1024);
    EVP_PKEY_keygen(context.get(), &key);
    return Key(key);
}

int Parse(const X509* x, CertificateRecord& certificate) {
    const Bytes der = FromHex(WrittenByOpenSsl(x, i2d_X509));
    return cc_pkcs15_parse_x509_cert(nullptr, der.data(), der.size(), &certificate);
}

TEST(Certificate, HasTheFieldsThatOpenSslGives) {
    const Key rsa(EVP_RSA_gen(2048));
    const Key pss = RsaPssKey();
    const Key ec(EVP_EC_gen("P-256"));
    const struct {
        const char* name;
        test::CertificateDraft draft;
        int algorithm;
    } cases[] = {
        {"RSA", {rsa.get()}, ALGORITHM_RSA},
        {"version 1", {rsa.get(), X509_VERSION_1}, ALGORITHM_RSA},
        {"long names", {rsa.get(), X509_VERSION_3, 2, 1000}, ALGORITHM_RSA},
        {"elliptic curve", {ec.get(), X509_VERSION_3, 3}, -1},
        {"RSA-PSS", {pss.get(), X509_VERSION_3, 7}, -1},
        {"large identifier",
         {ec.get(), X509_VERSION_3, 3, 4, "2.25.18446744073709551616", "01"},
         -1},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(row.name);
        const auto peer = MakeCertificate(row.draft);
        const X509* const x = peer.get();
        Bytes der = FromHex(WrittenByOpenSsl(x, i2d_X509));
        const std::size_t length = der.size();
        der.insert(der.end(), 100, 0); // as in a file that is larger

        OwnedCertificate certificate;
        ASSERT_EQ(cc_pkcs15_parse_x509_cert(nullptr, der.data(), der.size(), &certificate), 0);
        EXPECT_EQ(certificate.encodedLength, length);
        EXPECT_EQ(certificate.version, X509_get_version(x) + 1);
        EXPECT_EQ(Text(certificate.serial), "00c1");
        EXPECT_EQ(Text(certificate.issuer), ContentOf(X509_get_issuer_name(x), i2d_X509_NAME));
        EXPECT_EQ(Text(certificate.subject), ContentOf(X509_get_subject_name(x), i2d_X509_NAME));
        const X509_EXTENSION* const third = X509_get_ext(x, 2);
        EXPECT_EQ(Text(certificate.thirdExtension),
                  third ? ContentOf(third, i2d_X509_EXTENSION) : "");

        const ASN1_BIT_STRING* const keyBits = X509_get0_pubkey_bitstr(x);
        EXPECT_EQ(Text(certificate.key.data),
                  ToHex(ASN1_STRING_get0_data(keyBits),
                        static_cast<std::size_t>(ASN1_STRING_length(keyBits))));
        EXPECT_EQ(certificate.key.algorithm, row.algorithm);
        const bool isRsa = row.algorithm == ALGORITHM_RSA;
        EXPECT_EQ(Text(certificate.key.numbers[0]),
                  isRsa ? NumberOf(row.draft.key, OSSL_PKEY_PARAM_RSA_N) : "");
        EXPECT_EQ(Text(certificate.key.numbers[1]), isRsa ? "010001" : "");
    }
}

TEST(Certificate, DamagedKeyIsAnErrorAndLeavesTheRest) {
    const Key signer(EVP_EC_gen("P-256"));
    for (const auto& [key, error] : {std::pair("", CC_ERROR_ASN1_OBJECT_NOT_FOUND),
                                     {"0000", CC_ERROR_ASN1_OBJECT_NOT_FOUND},
                                     {"3003020105", CC_ERROR_ASN1_OBJECT_NOT_FOUND}}) {
        SCOPED_TRACE(key);
        const auto peer =
            MakeCertificate({signer.get(), X509_VERSION_3, 0, 4, "1.2.840.113549.1.1.1", key});
        OwnedCertificate certificate;
        EXPECT_EQ(Parse(peer.get(), certificate), error);
        EXPECT_EQ(Text(certificate.subject),
                  ContentOf(X509_get_subject_name(peer.get()), i2d_X509_NAME));
        EXPECT_EQ(certificate.key.data.value, nullptr);
        EXPECT_EQ(certificate.key.data.length, 0u);
    }
}

TEST(Certificate, RefusesAnImpossibleVersion) {
    const Key key(EVP_EC_gen("P-256"));
    OwnedCertificate certificate;
    EXPECT_EQ(Parse(MakeCertificate({key.get(), INT_MAX}).get(), certificate),
              CC_ERROR_INVALID_ASN1_OBJECT);
}

TEST(Certificate, RefusesOtherData) {
    for (const auto& [hex, error] : {std::pair("", CC_ERROR_INVALID_ASN1_OBJECT),
                                     {"0000", CC_ERROR_INVALID_ASN1_OBJECT},
                                     {"3003020105ff", CC_ERROR_ASN1_OBJECT_NOT_FOUND},
                                     {"30040201", CC_ERROR_INVALID_ASN1_OBJECT},
                                     {"3000", CC_ERROR_ASN1_OBJECT_NOT_FOUND}}) {
        const Bytes der = FromHex(hex);
        OwnedCertificate certificate;
        EXPECT_EQ(cc_pkcs15_parse_x509_cert(nullptr, der.data(), der.size(), &certificate), error)
            << hex;
    }
}

using OwnedKey = OwnedRecord<PublicKeyRecord, cc_pkcs15_erase_pubkey>;

TEST(PublicKey, GoesRound) {
    const struct {
        int algorithm;
        const char* der;
        const char* numbers[4];
    } cases[] = {
        {ALGORITHM_RSA, "3009 02020081 0203010001", {"81", "010001", "", ""}},
        {ALGORITHM_DSA, "300d 020105 02020083 02010b 020103", {"05", "0b", "03", "83"}},
    };
    for (const auto& row : cases) {
        const Bytes der = FromHex(row.der);
        OwnedKey key;
        key.algorithm = row.algorithm;
        ASSERT_EQ(cc_pkcs15_decode_pubkey(nullptr, &key, der.data(), der.size()), 0);
        for (std::size_t i = 0; i < 4; ++i)
            EXPECT_EQ(Text(key.numbers[i]), row.numbers[i]);
        OwnedOctets written;
        EXPECT_EQ(cc_pkcs15_encode_pubkey(nullptr, &key, written.Out(), written.OutLength()), 0);
        EXPECT_EQ(ToHex(written.data(), written.size()), ToHex(der));
    }
    OwnedKey unknown;
    OwnedOctets written;
    EXPECT_EQ(cc_pkcs15_decode_pubkey(nullptr, &unknown, nullptr, 0), CC_ERROR_NOT_SUPPORTED);
    EXPECT_EQ(cc_pkcs15_encode_pubkey(nullptr, &unknown, written.Out(), written.OutLength()),
              CC_ERROR_NOT_SUPPORTED);
}

} // namespace
