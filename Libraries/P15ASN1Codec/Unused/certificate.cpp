#include "P15ASN1Codec/Unused/certificate.h"

#include <climits>

#include "P15ASN1Codec/asn1-internal.h"

namespace {

const AsnTemplateEntry kX509[] = {{"tbsCertificate", ASN1_STRUCT, ASN1_TAG_SEQUENCE},
                                  {"signatureAlgorithm", ASN1_ALGORITHM_ID, ASN1_TAG_SEQUENCE},
                                  {"signatureValue", ASN1_BIT_STRING, 3},
                                  {}};
const AsnTemplateEntry kTbsCertificate[] = {
    {"version", ASN1_STRUCT, ASN1_CONTEXT | ASN1_CONSTRUCTED | 0, ASN1_OPTIONAL},
    {"serialNumber", ASN1_OCTET_STRING, 2, ASN1_ALLOC},
    {"signature", ASN1_STRUCT, ASN1_TAG_SEQUENCE},
    {"issuer", ASN1_OCTET_STRING, ASN1_TAG_SEQUENCE, ASN1_ALLOC},
    {"validity", ASN1_STRUCT, ASN1_TAG_SEQUENCE},
    {"subject", ASN1_OCTET_STRING, ASN1_TAG_SEQUENCE, ASN1_ALLOC},
    {"subjectPublicKeyInfo", ASN1_STRUCT, ASN1_TAG_SEQUENCE},
    {"extensions", ASN1_STRUCT, ASN1_CONTEXT | ASN1_CONSTRUCTED | 3, ASN1_OPTIONAL},
    {}};
const AsnTemplateEntry kVersion[] = {{"version", ASN1_INTEGER, 2}, {}};
const AsnTemplateEntry kPublicKeyInfo[] = {{"algorithm", ASN1_ALGORITHM_ID, ASN1_TAG_SEQUENCE},
                                           {"subjectPublicKey", ASN1_BIT_STRING_NI, 3, ASN1_ALLOC},
                                           {}};
const AsnTemplateEntry kExtensions[] = {{"extensions", ASN1_STRUCT, ASN1_TAG_SEQUENCE}, {}};
const AsnTemplateEntry kExtensionList[] = {
    {"first", ASN1_STRUCT, ASN1_TAG_SEQUENCE, ASN1_OPTIONAL},
    {"second", ASN1_STRUCT, ASN1_TAG_SEQUENCE, ASN1_OPTIONAL},
    {"third", ASN1_OCTET_STRING, ASN1_TAG_SEQUENCE, ASN1_OPTIONAL | ASN1_ALLOC},
    {}};

// The caller's record gets each value as soon as it is read.
int DecodeCertificate(CodecContext* context, const std::uint8_t* content, std::size_t length,
                      CertificateRecord& certificate, int& keyAlgorithm) {
    OwnedRecord<AlgorithmIdRecord, cc_asn1_clear_algorithm_id> signature;
    OwnedRecord<AlgorithmIdRecord, cc_asn1_clear_algorithm_id> key;
    std::size_t keyBits = 0;

    BoundTemplate version(kVersion);
    version.Bind(0, &certificate.version);
    BoundTemplate publicKeyInfo(kPublicKeyInfo);
    publicKeyInfo.Bind(0, static_cast<AlgorithmIdRecord*>(&key));
    publicKeyInfo.Bind(1, &certificate.key.data.value, &keyBits);
    BoundTemplate extensionList(kExtensionList);
    extensionList.Bind(2, &certificate.thirdExtension.value, &certificate.thirdExtension.length);
    BoundTemplate extensions(kExtensions);
    extensions.Bind(0, extensionList.Entries());

    BoundTemplate tbsCertificate(kTbsCertificate);
    tbsCertificate.Bind(0, version.Entries());
    tbsCertificate.Bind(1, &certificate.serial.value, &certificate.serial.length);
    tbsCertificate.Bind(3, &certificate.issuer.value, &certificate.issuer.length);
    tbsCertificate.Bind(5, &certificate.subject.value, &certificate.subject.length);
    tbsCertificate.Bind(6, publicKeyInfo.Entries());
    tbsCertificate.Bind(7, extensions.Entries());

    BoundTemplate x509(kX509);
    x509.Bind(0, tbsCertificate.Entries());
    x509.Bind(1, static_cast<AlgorithmIdRecord*>(&signature));
    const int result = cc_asn1_decode(context, x509.Entries(), content, length, nullptr, nullptr);
    certificate.key.data.length = keyBits / 8;
    keyAlgorithm = key.algorithm;
    if (result < 0)
        return result;
    if (certificate.version == INT_MAX)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    ++certificate.version;
    return 0;
}

int DecodeKey(CodecContext* context, PublicKeyRecord& key, int algorithm) {
    if (algorithm != ALGORITHM_RSA && algorithm != ALGORITHM_DSA)
        return 0;
    key.algorithm = algorithm;
    const int result = cc_pkcs15_decode_pubkey(context, &key, key.data.value, key.data.length);
    if (result < 0)
        cc_der_clear(&key.data);
    return result;
}

} // namespace

int cc_pkcs15_parse_x509_cert(CodecContext* context, const std::uint8_t* data, std::size_t length,
                              CertificateRecord* certificate) {
    *certificate = CertificateRecord();
    std::size_t contentLength = 0;
    const std::uint8_t* const content =
        cc_asn1_verify_tag(context, data, length, ASN1_TAG_SEQUENCE, &contentLength);
    if (!content)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    certificate->encodedLength = static_cast<std::size_t>(content + contentLength - data);

    int keyAlgorithm = -1;
    int result = DecodeCertificate(context, content, contentLength, *certificate, keyAlgorithm);
    if (result == 0)
        result = DecodeKey(context, certificate->key, keyAlgorithm);
    // The caller's data didn't end: something in the certificate is empty.
    return result == CC_ERROR_ASN1_END_OF_CONTENTS ? CC_ERROR_ASN1_OBJECT_NOT_FOUND : result;
}

void cc_pkcs15_clear_certificate(CertificateRecord* certificate) {
    cc_pkcs15_erase_pubkey(&certificate->key);
    for (DerRecord* part : {&certificate->serial, &certificate->issuer, &certificate->subject,
                            &certificate->thirdExtension, &certificate->der})
        cc_der_clear(part);
    *certificate = CertificateRecord();
}

void cc_pkcs15_free_certificate(CertificateRecord* certificate) {
    if (!certificate)
        return;
    cc_pkcs15_clear_certificate(certificate);
    std::free(certificate);
}
