// Cards and files may hold anything. What is damaged gives an error, or a record that can be
// written and read again; the sanitizers watch over the rest.
#include <gtest/gtest.h>

#include <random>

#include "Der.h"
#include "P15ASN1Codec/binding.h"
#include "P15ASN1Codec/card.h"
#include "P15ASN1Codec/dir.h"
#include "TestCertificate.h"

namespace {

using test::Bytes;
using test::FromHex;
using test::ToHex;

// --- Reading and writing again -------------------------------------------------------------------

template <class Encode>
void Append(Bytes& written, Encode encode) {
    OwnedOctets octets;
    if (encode(octets.Out(), octets.OutLength()) == 0)
        written.insert(written.end(), octets.data(), octets.data() + octets.size());
}

// Reads all that is there, and appends what it writes for it. The result is that of reading.
using Rewrite = int (*)(const std::uint8_t* data, std::size_t length, Bytes& written);

template <auto Decode, auto Encode>
int RewriteEntries(const std::uint8_t* data, std::size_t length, Bytes& written) {
    for (;;) {
        OwnedObject object;
        const int result = Decode(nullptr, &object, &data, &length);
        if (result < 0)
            return result == CC_ERROR_ASN1_END_OF_CONTENTS ? 0 : result;
        Append(written, [&](auto... out) { return Encode(nullptr, &object, out...); });
    }
}

int RewriteDir(const std::uint8_t* data, std::size_t length, Bytes& written) {
    cc_card card;
    int result = 0;
    while (result == 0)
        result = cc_pkcs15_parse_dir_record(&card, &data, &length, -1);
    for (int i = 0; i < card.applicationCount; ++i)
        Append(written, [&](auto... out) {
            return cc_pkcs15_encode_dir_record(nullptr, card.applications[i], out...);
        });
    cc_free_apps(&card);
    return result == CC_ERROR_ASN1_END_OF_CONTENTS ? 0 : result;
}

template <auto Parse, auto Encode>
int RewriteList(const std::uint8_t* data, std::size_t length, Bytes& written) {
    const OwnedP15Card card(cc_pkcs15_card_new());
    const int result = Parse(data, length, card.get());
    Append(written, [&](auto... out) { return Encode(nullptr, card.get(), out...); });
    return result;
}

int RewriteTokenInfo(const std::uint8_t* data, std::size_t length, Bytes& written) {
    OwnedTokenInfo info;
    const int result = cc_pkcs15_parse_tokeninfo(nullptr, &info, data, length);
    if (result == 0)
        Append(written,
               [&](auto... out) { return cc_pkcs15_encode_tokeninfo(nullptr, &info, out...); });
    return result;
}

int RewriteAlgorithm(const std::uint8_t* data, std::size_t length, Bytes& written) {
    OwnedRecord<AlgorithmIdRecord, cc_asn1_clear_algorithm_id> id;
    const int result = cc_asn1_decode_algorithm_id(nullptr, data, length, &id, 1);
    if (result == 0)
        Append(written,
               [&](auto... out) { return cc_asn1_encode_algorithm_id(nullptr, out..., &id, 1); });
    return result;
}

int RewriteEncryptedData(const std::uint8_t* data, std::size_t length, Bytes& written) {
    OwnedRecord<EnvelopedDataRecord, cc_pkcs15_clear_enveloped_data> enveloped;
    const int result = cc_pkcs15_decode_enveloped_data(nullptr, &enveloped, data, length);
    if (result == 0)
        Append(written, [&](auto... out) {
            return cc_pkcs15_encode_enveloped_data(nullptr, &enveloped, out...);
        });
    return result;
}

// Certificates have no writer: they are copied.
int CopyCertificate(const std::uint8_t* data, std::size_t length, Bytes& written) {
    OwnedCertificate certificate;
    const int result = cc_pkcs15_parse_x509_cert(nullptr, data, length, &certificate);
    if (result == 0)
        written.assign(data, data + certificate.encodedLength);
    return result;
}

// --- Samples -------------------------------------------------------------------------------------

// An entry with its optional elements, and some that have no field.
std::string Entry(const std::string& tag, const std::string& classAttributes,
                  const std::string& typeAttributes) {
    return tag + "(30(0C('Key') 03(06C0) 04(01) 02(01) 30()) 30(" + classAttributes +
           ") A0(30()) A1(" + typeAttributes + "))";
}

const std::string kPath = "30(04(3F005015) 02(10) 80(20))";
const std::string kKey = "04(45) 03(0520) 01(00) 03(03B8) 02(01) A0(00)";
const std::string kRsaKey = "30(" + kPath + " 02(0800) 05())";
const std::string kDsaKey = "30(" + kPath + " 05())";
const std::string kProtectedKey = "30(A1(" + kPath + ") 05())";
const std::string kPin = "30(03(020C) 0A(01) 02(04) 02(08) 02(0C) 80(02) 04(FF) "
                         "18('20260101000000Z') " +
                         kPath + " 05())";
const std::string kPbes2 = "06(2A864886F70D01050D) 30("
                           "30(06(2A864886F70D01050C) 30(04(0102) 02(0800) 02(18)))"
                           "30(06(2A864886F70D0307) 04(0102030405060708)))";

struct Sample {
    const char* name;
    Rewrite rewrite;
    Bytes der;
};

std::vector<Sample> Samples() {
    const test::Key rsa(EVP_RSA_gen(1024));
    const auto certificate = test::MakeCertificate({rsa.get(), X509_VERSION_3, 3});
    return {
        {"certificate", CopyCertificate,
         FromHex(test::WrittenByOpenSsl(certificate.get(), i2d_X509))},
        {"private keys", RewriteEntries<cc_pkcs15_decode_prkdf_entry, cc_pkcs15_encode_prkdf_entry>,
         Der(Entry("30", kKey, kRsaKey) + Entry("A2", kKey, kProtectedKey))},
        {"public keys", RewriteEntries<cc_pkcs15_decode_pukdf_entry, cc_pkcs15_encode_pukdf_entry>,
         Der(Entry("30", kKey, kRsaKey) + Entry("A2", kKey, kDsaKey))},
        {"certificates", RewriteEntries<cc_pkcs15_decode_cdf_entry, cc_pkcs15_encode_cdf_entry>,
         Der(Entry("30", "04(45) 01(FF) 05()", kDsaKey) + Entry("30", "04(45)", "30(A0(3000))"))},
        {"data objects", RewriteEntries<cc_pkcs15_decode_dodf_entry, cc_pkcs15_encode_dodf_entry>,
         Der(Entry("30", "0C('A') 06(2A0304) 05()", kPath + "05()"))},
        {"PINs", RewriteEntries<cc_pkcs15_decode_aodf_entry, cc_pkcs15_encode_aodf_entry>,
         Der(Entry("30", "04(01) 05()", kPin))},
        {"object directory", RewriteList<cc_pkcs15_parse_odf, cc_pkcs15_encode_odf>,
         Der("A0(" + kPath + ") A4(" + kPath + ") A8(" + kPath + ")")},
        {"free space", RewriteList<cc_pkcs15_parse_unusedspace, cc_pkcs15_encode_unusedspace>,
         Der("30(" + kPath + " 04(01)) 30(" + kPath + " 02(05))")},
        {"TokenInfo", RewriteTokenInfo,
         Der("30(02(7FFFFFFE) 04(0102) 0C('A') 80('B') 03(0410) 30() A1() A2() 83() 84() 85('2') "
             "13('de') 05())")},
        {"EF.DIR", RewriteDir,
         Der("61(4F(A000000063504B43532D3135) 50('A') 51(3F005015) 73(30) 53()) 61(4F(01))")},
        {"algorithm", RewriteAlgorithm, Der(kPbes2)},
        {"encrypted data", RewriteEncryptedData,
         Der("30(02(02) 31(A2(02(04) 30(04('key')) 30(" + kPbes2 + ") 04(01))) 30(" +
             "06(2A864886F70D010701) 30(" + kPbes2 + ") 80(01)))")},
    };
}

// --- Damage --------------------------------------------------------------------------------------

// Reads from a buffer that ends where the data end, and then what was written.
void Check(const Sample& sample, const Bytes& input) {
    const Bytes exact(input);
    Bytes written;
    EXPECT_LE(sample.rewrite(exact.data(), exact.size(), written), 0);
    if (!written.empty()) {
        const Bytes next(written);
        sample.rewrite(next.data(), next.size(), written);
    }
}

Bytes Damaged(Bytes data, std::mt19937& random) {
    static constexpr std::uint8_t kOctets[] = {0x00, 0x01, 0x1F, 0x30, 0x7F, 0x80,
                                               0x81, 0x84, 0xA0, 0xFE, 0xFF};
    for (auto changes = 1 + random() % 3; changes != 0; --changes) {
        const auto at = data.begin() + static_cast<std::ptrdiff_t>(random() % data.size());
        const std::uint8_t octet = kOctets[random() % std::size(kOctets)];
        switch (random() % 5) {
        case 0:
            *at = octet;
            break;
        case 1:
            *at = static_cast<std::uint8_t>(*at + 1);
            break;
        case 2:
            *at = static_cast<std::uint8_t>(*at ^ 1u << random() % 8);
            break;
        case 3:
            data.insert(at, octet);
            break;
        default:
            if (data.size() > 1)
                data.erase(at);
        }
    }
    return data;
}

TEST(DamagedInput, GivesErrorsOrRecordsThatCanBeWritten) {
    for (const Sample& sample : Samples()) {
        SCOPED_TRACE(sample.name);
        Bytes written;
        EXPECT_EQ(sample.rewrite(sample.der.data(), sample.der.size(), written), 0);
        EXPECT_EQ(ToHex(written), ToHex(sample.der));
        for (std::size_t length = 0; length < sample.der.size(); ++length)
            Check(sample, Bytes(sample.der.data(), sample.der.data() + length));
        std::mt19937 random(1);
        for (int i = 0; i < 5000; ++i)
            Check(sample, Damaged(sample.der, random));
    }
}

// Encryption with a password names two more algorithms, which may be the same again.
TEST(DamagedInput, AlgorithmsWithoutEndAreRefused) {
    std::string text;
    for (int level = 0; level < 500; ++level)
        text = "06(2A864886F70D01050D) 30(30(" + text + "))";
    const Bytes algorithm = Der(text);
    Bytes written;
    EXPECT_EQ(RewriteAlgorithm(algorithm.data(), algorithm.size(), written),
              CC_ERROR_INVALID_ASN1_OBJECT);
}

} // namespace
