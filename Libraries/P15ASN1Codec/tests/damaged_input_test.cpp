/*
 * Runs sample encodings through a reader and then the matching writer, and hands each sample to
 * CheckDamage together with the function that does both. Such a function returns the reader's
 * result and appends what it could write to a buffer. Where records are read one after another,
 * the end of contents counts as success, so only real errors remain. The samples are texts which
 * Der turns into octets. A separate test covers algorithms nested too deeply.
 */
#include "Damage.h"
#include "Der.h"
#include "P15ASN1Codec/asn1-algorithm.h"
#include "P15ASN1Codec/dir.h"

namespace {

// --- Reading and writing again -------------------------------------------------------------------

template <auto Decode, auto Encode>
int RewriteEntries(const std::uint8_t* data, std::size_t length, Bytes& written) {
    // Decode moves data and length forward, so each round reads the next entry into a fresh
    // object. Entries before a damaged one have already been written when the error is returned.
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
    // The loop has no other way out than a result that isn't 0, so even a good file ends with an
    // error code; the end of contents is turned into 0 on return.
    while (result == 0)
        result = cc_pkcs15_parse_dir_record(&card, &data, &length, -1);
    for (int i = 0; i < card.applicationCount; ++i)
        Append(written, [&](auto... out) {
            return cc_pkcs15_encode_dir_record(nullptr, card.applications[i], out...);
        });
    // Has to come after the last encoding, which still reads card.applications.
    cc_free_apps(&card);
    return result == CC_ERROR_ASN1_END_OF_CONTENTS ? 0 : result;
}

template <auto Parse, auto Encode>
int RewriteList(const std::uint8_t* data, std::size_t length, Bytes& written) {
    OwnedP15Card card;
    const int result = Parse(data, length, &card);
    // Writes whether or not Parse succeeded, so a list that was read only in part must be fit for
    // writing too. TokenInfo and algorithms are written only after success.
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

// --- Samples -------------------------------------------------------------------------------------

// An entry with its optional elements, and some that have no field.
std::string Entry(const std::string& tag, const std::string& classAttributes,
                  const std::string& typeAttributes) {
    // The fixed part gives the attributes common to all objects; A0 holds those of the subclass,
    // left empty, and A1 those of the type.
    return tag + "(30(0C('Key') 03(06C0) 04(01) 02(01) 30()) 30(" + classAttributes +
           ") A0(30()) A1(" + typeAttributes + "))";
}

// Path 3F005015 with index 16 (10) and length 32 (20).
const std::string kPath = "30(04(3F005015) 02(10) 80(20))";
const std::string kKey = "04(45) 03(0520) 01(00) 03(03B8) 02(01) A0(00)";
const std::string kRsaKey = "30(" + kPath + " 02(0800) 05())";
const std::string kDsaKey = "30(" + kPath + " 05())";
const std::string kProtectedKey = "30(A1(" + kPath + ") 05())";
const std::string kPin = "30(03(020C) 0A(01) 02(04) 02(08) 02(0C) 80(02) 04(FF) "
                         "18('20260101000000Z') " +
                         kPath + " 05())";

std::vector<Sample> Samples() {
    return {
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
    };
}

// --- Damage --------------------------------------------------------------------------------------

TEST(DamagedInput, GivesErrorsOrRecordsThatCanBeWritten) {
    for (const Sample& sample : Samples())
        CheckDamage(sample);
}

// Encryption with a password names two more algorithms, which may be the same again.
TEST(DamagedInput, AlgorithmsWithoutEndAreRefused) {
    std::string text;
    // Each level puts the text so far inside the parameters of a new algorithm, so the innermost
    // one lies 500 levels deep. A decoder that calls itself for each level needs a limit, or input
    // like this would use up the stack.
    for (int level = 0; level < 500; ++level)
        text = "06(2A864886F70D01050D) 30(30(" + text + "))";
    const Bytes algorithm = Der(text);
    Bytes written;
    EXPECT_EQ(RewriteAlgorithm(algorithm.data(), algorithm.size(), written),
              CC_ERROR_INVALID_ASN1_OBJECT);
}

} // namespace
