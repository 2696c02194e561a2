// Cards and files may hold anything. What is damaged gives an error, or a record that can be
// written and read again; the sanitizers watch over the rest.
#include <gtest/gtest.h>

#include <random>

#include "P15ASN1Codec/card.h"
#include "P15ASN1Codec/dir.h"
#include "TestCertificate.h"

namespace {

using test::Bytes;
using test::FromHex;
using test::ToHex;

// --- Reading and writing again -------------------------------------------------------------------

// Frees the lists that the decoders fill.
struct Card : P15CardRecord {
    Card() = default;
    Card(const Card&) = delete;
    Card& operator=(const Card&) = delete;
    ~Card() {
        while (dfList)
            cc_pkcs15_remove_df(this, dfList);
        while (unusedSpaceList)
            cc_pkcs15_remove_unusedspace(this, unusedSpaceList);
    }
};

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
    Card card;
    const int result = Parse(data, length, &card);
    Append(written, [&](auto... out) { return Encode(nullptr, &card, out...); });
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

int ReadCertificate(const std::uint8_t* data, std::size_t length, Bytes&) {
    OwnedCertificate certificate;
    return cc_pkcs15_parse_x509_cert(nullptr, data, length, &certificate);
}

// --- Samples -------------------------------------------------------------------------------------

std::string Element(const char* tag, const std::string& content) {
    const unsigned char length = static_cast<unsigned char>(FromHex(content).size());
    return tag + std::string(length < 0x80 ? "" : "81") + ToHex(&length, 1) + content;
}

// An entry with its optional elements, and some that have no field.
std::string Entry(const char* tag, const std::string& classAttributes,
                  const std::string& typeAttributes) {
    const std::string common = "0c034b6579 030206c0 040101 020101 3000";
    return Element(tag, Element("30", common) + Element("30", classAttributes) +
                            Element("a0", "3000") + Element("a1", typeAttributes));
}

const std::string kPath = "300c 04043f005015 020110 800120";
const std::string kKeyAttributes = "040145 03020520 010100 030203b8 020101 a00100";
const std::string kRsaKey = Element("30", kPath + "02020800 0500");
const std::string kDsaKey = Element("30", kPath + "0500");

struct Sample {
    const char* name;
    Rewrite rewrite;
    Bytes der;
};

std::vector<Sample> Samples() {
    const test::Key rsa(EVP_RSA_gen(1024));
    const auto certificate = test::MakeCertificate({rsa.get(), X509_VERSION_3, 3});
    return {
        {"certificate", ReadCertificate,
         FromHex(test::WrittenByOpenSsl(certificate.get(), i2d_X509))},
        {"private keys", RewriteEntries<cc_pkcs15_decode_prkdf_entry, cc_pkcs15_encode_prkdf_entry>,
         FromHex(Entry("30", kKeyAttributes, kRsaKey) +
                 Entry("a2", kKeyAttributes, Element("30", Element("a1", kPath))))},
        {"public keys", RewriteEntries<cc_pkcs15_decode_pukdf_entry, cc_pkcs15_encode_pukdf_entry>,
         FromHex(Entry("30", kKeyAttributes, kRsaKey) + Entry("a2", kKeyAttributes, kDsaKey))},
        {"certificates", RewriteEntries<cc_pkcs15_decode_cdf_entry, cc_pkcs15_encode_cdf_entry>,
         FromHex(Entry("30", "040145 0101ff 0500", kDsaKey) +
                 Entry("30", "040145", Element("30", "a0023000")))},
        {"data objects", RewriteEntries<cc_pkcs15_decode_dodf_entry, cc_pkcs15_encode_dodf_entry>,
         FromHex(Entry("30", "0c0141 06032a0304 0500", kPath + "0500"))},
        {"PINs", RewriteEntries<cc_pkcs15_decode_aodf_entry, cc_pkcs15_encode_aodf_entry>,
         FromHex(Entry("30", "040101 0500",
                       Element("30", "0302020c 0a0101 020104 020108 02010c 800102 0401ff "
                                     "180f32303236303130313030303030305a" +
                                         kPath + "0500")))},
        {"object directory", RewriteList<cc_pkcs15_parse_odf, cc_pkcs15_encode_odf>,
         FromHex(Element("a0", kPath) + Element("a3", kPath) + Element("a8", kPath))},
        {"free space", RewriteList<cc_pkcs15_parse_unusedspace, cc_pkcs15_encode_unusedspace>,
         FromHex(Element("30", kPath + "040101") + Element("30", kPath + "020105"))},
        {"TokenInfo", RewriteTokenInfo,
         FromHex(Element("30", "02047ffffffe 04020102 0c0141 800142 03020410 3000 a100 a200 8300 "
                               "8400 850132 13026465 0500"))},
        {"EF.DIR", RewriteDir,
         FromHex(Element("61", "4f0ca000000063504b43532d3135 500141 51043f005015 730130 5300") +
                 Element("61", "4f0101"))},
        {"algorithm", RewriteAlgorithm,
         FromHex("06092a864886f70d01050d" +
                 Element("30", Element("30", "06092a864886f70d01050c" +
                                                 Element("30", "04020102 02020800 020118")) +
                                   Element("30", "06082a864886f70d0307 04080102030405060708")))},
    };
}

// --- Damage --------------------------------------------------------------------------------------

// Reads from a buffer that ends where the data end, and then what was written.
int Check(const Sample& sample, const Bytes& input) {
    const Bytes exact(input);
    Bytes written;
    const int result = sample.rewrite(exact.data(), exact.size(), written);
    EXPECT_LE(result, 0);
    if (!written.empty()) {
        const Bytes next(written);
        sample.rewrite(next.data(), next.size(), written);
    }
    return result;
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
        EXPECT_EQ(Check(sample, sample.der), 0);
        for (std::size_t length = 0; length < sample.der.size(); ++length)
            Check(sample, Bytes(sample.der.data(), sample.der.data() + length));
        std::mt19937 random(1);
        for (int i = 0; i < 5000; ++i)
            Check(sample, Damaged(sample.der, random));
    }
}

Bytes Sequence(const Bytes& content) {
    const int length = static_cast<int>(content.size());
    Bytes element(static_cast<std::size_t>(ASN1_object_size(1, length, V_ASN1_SEQUENCE)));
    unsigned char* next = element.data();
    ASN1_put_object(&next, 1, length, V_ASN1_SEQUENCE, V_ASN1_UNIVERSAL);
    std::copy(content.begin(), content.end(), next);
    return element;
}

// Encryption with a password names two more algorithms, which may be the same again.
TEST(DamagedInput, AlgorithmsWithoutEndAreRefused) {
    const Bytes id = FromHex("06092a864886f70d01050d");
    Bytes algorithm = id;
    for (int level = 0; level < 500; ++level) {
        const Bytes parameters = Sequence(Sequence(algorithm));
        algorithm = id;
        algorithm.insert(algorithm.end(), parameters.begin(), parameters.end());
    }
    Bytes written;
    EXPECT_EQ(RewriteAlgorithm(algorithm.data(), algorithm.size(), written),
              CC_ERROR_INVALID_ASN1_OBJECT);
}

} // namespace
