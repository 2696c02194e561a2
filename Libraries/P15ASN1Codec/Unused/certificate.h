// What a certificate tells, and its public key. Results are 0 or a negative number of errors.h.
#pragma once

#include "P15ASN1Codec/asn1-algorithm.h"
#include "P15ASN1Codec/owners.h"

// An unsigned number, highest octet first.
using BigNumber = DerRecord;

struct PublicKeyRecord {
    int algorithm = -1; // ALGORITHM_RSA, ALGORITHM_DSA, or -1 when unknown
    // RSA: modulus, exponent. DSA: public key, q, g, p.
    BigNumber numbers[4];
    DerRecord data; // the encoded key
};

// All buffers belong to the record.
struct CertificateRecord {
    int version = 0;
    DerRecord serial;  // the number's octets as they stand
    DerRecord issuer;  // the content of the name's SEQUENCE
    DerRecord subject; // likewise
    DerRecord thirdExtension;
    PublicKeyRecord key;
    DerRecord der; // filled by cc_pkcs15_read_certificate
    std::size_t encodedLength = 0;
};

extern "C" {

// Overwrites the record. A key of an unknown algorithm is no error: then only `key.data` is filled.
// On errors the record keeps what was read before, for the caller to free.
int cc_pkcs15_parse_x509_cert(CodecContext* context, const std::uint8_t* data, std::size_t length,
                              CertificateRecord* certificate);
// Frees what the record owns and empties it; the second frees the record, too.
void cc_pkcs15_clear_certificate(CertificateRecord* certificate);
void cc_pkcs15_free_certificate(CertificateRecord* certificate);

// Fills the numbers of a record that has its algorithm.
int cc_pkcs15_decode_pubkey(CodecContext* context, PublicKeyRecord* key, const std::uint8_t* data,
                            std::size_t length);
int cc_pkcs15_encode_pubkey(CodecContext* context, const PublicKeyRecord* key, std::uint8_t** out,
                            std::size_t* outLength);
// The same for the numbers alone: two for RSA, four for DSA.
int cc_pkcs15_decode_pubkey_rsa(CodecContext* context, BigNumber* numbers, const std::uint8_t* data,
                                std::size_t length);
int cc_pkcs15_encode_pubkey_rsa(CodecContext* context, const BigNumber* numbers, std::uint8_t** out,
                                std::size_t* outLength);
int cc_pkcs15_decode_pubkey_dsa(CodecContext* context, BigNumber* numbers, const std::uint8_t* data,
                                std::size_t length);
int cc_pkcs15_encode_pubkey_dsa(CodecContext* context, const BigNumber* numbers, std::uint8_t** out,
                                std::size_t* outLength);
// Frees what the record owns and empties it; the second frees the record, too.
void cc_pkcs15_erase_pubkey(PublicKeyRecord* key);
void cc_pkcs15_free_pubkey(PublicKeyRecord* key);
}

using OwnedCertificate = OwnedRecord<CertificateRecord, cc_pkcs15_clear_certificate>;
