/*
 * Checks that damaged DER gives either an error or a value that can be written out again. Each
 * case hands CheckDamage a name, a function that decodes its input and writes the result, and an
 * intact sample to start from.
 */
#include "Der.h"
#include "P15ASN1Codec/Unused/binding.h"
#include "P15ASN1Codec/tests/Damage.h"
#include "TestCertificate.h"

namespace {

// Writes only what was decoded without error and returns the result of decoding. The owner clears
// the record on both ways out, so a partly filled one is released too.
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
    // Copies encodedLength octets rather than length, so anything that follows the certificate in
    // the input is left out.
    if (result == 0)
        written.assign(data, data + certificate.encodedLength);
    return result;
}

TEST(DamagedInput, GivesErrorsOrValuesThatCanBeWritten) {
    const test::Key rsa(EVP_RSA_gen(1024));
    const auto certificate = test::MakeCertificate({rsa.get(), X509_VERSION_3, 3});
    CheckDamage({"certificate", CopyCertificate,
                 test::FromHex(test::WrittenByOpenSsl(certificate.get(), i2d_X509))});
    CheckDamage({"encrypted data", RewriteEncryptedData,
                 Der("30(02(02) 31(A2(02(04) 30(04('key')) 30(" + kPbes2 + ") 04(01))) 30(" +
                     "06(2A864886F70D010701) 30(" + kPbes2 + ") 80(01)))")});
}

} // namespace
