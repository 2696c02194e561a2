// Identifiers of algorithms with their parameters, as certificates and encrypted data have them.
// No file of a card's directory does.
#pragma once

#include "P15ASN1Codec/asn1.h"

// The parameters belong to the record, see cc_asn1_clear_algorithm_id.
struct AlgorithmIdRecord {
    int algorithm = -1; // an AlgorithmNumber, -1 when unknown
    ObjectIdRecord id;
    void* parameters = nullptr;
};

enum AlgorithmNumber : int {
    ALGORITHM_RSA = 0,
    ALGORITHM_DSA = 1,
    ALGORITHM_DES = 64,  // parameters: 8 octets
    ALGORITHM_3DES = 65, // parameters: 8 octets
    ALGORITHM_MD5 = 128,
    ALGORITHM_SHA1 = 129,
    ALGORITHM_PBKDF2 = 192, // parameters: Pbkdf2Params
    ALGORITHM_PBES2 = 256,  // parameters: Pbes2Params
};

struct Pbkdf2Params {
    DerRecord salt; // owned
    int iterations = 0;
    int keyLength = 0;                                  // 0 when it isn't told
    AlgorithmIdRecord prf{ALGORITHM_SHA1, {}, nullptr}; // SHA-1 when it isn't told
};

struct Pbes2Params {
    AlgorithmIdRecord derivation;
    AlgorithmIdRecord encryption;
};

extern "C" {

// Fills a record without parameters. An algorithm that isn't known is no error: its number is -1,
// and its parameters are left out.
int cc_asn1_decode_algorithm_id(CodecContext* context, const std::uint8_t* content,
                                std::size_t length, AlgorithmIdRecord* id, int depth);
// The content without the SEQUENCE around it.
int cc_asn1_encode_algorithm_id(CodecContext* context, std::uint8_t** out, std::size_t* outLength,
                                const AlgorithmIdRecord* id, int depth);
// Frees the parameters. The record itself is the caller's.
void cc_asn1_clear_algorithm_id(AlgorithmIdRecord* id);
}
