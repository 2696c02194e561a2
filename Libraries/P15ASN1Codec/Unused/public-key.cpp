/*
 * Converts RSA and DSA public keys between DER, a SEQUENCE of integers, and the numbers of a
 * record. A template gives their order in the SEQUENCE, and an order array the place of each in
 * the record; DecodeNumbers and EncodeNumbers bind the two and leave the octets to the ASN.1
 * codec. cc_pkcs15_decode_pubkey and cc_pkcs15_encode_pubkey choose the pair by the record's
 * algorithm, which must be set before either call.
 */
#include <algorithm>
#include <iterator>

#include "P15ASN1Codec/Unused/certificate.h"
#include "P15ASN1Codec/asn1-internal.h"

namespace {

constexpr std::uint32_t kNumberFlags = ASN1_ALLOC | ASN1_UNSIGNED;

const AsnTemplateEntry kKey[] = {{"publicKey", ASN1_STRUCT, ASN1_TAG_SEQUENCE}, {}};
// Tag 2 is INTEGER, but the numbers are handled as octets, since no machine integer holds a
// modulus. The empty entry ends the table.
const AsnTemplateEntry kRsaNumbers[] = {{"modulus", ASN1_OCTET_STRING, 2, kNumberFlags},
                                        {"publicExponent", ASN1_OCTET_STRING, 2, kNumberFlags},
                                        {}};
const AsnTemplateEntry kDsaNumbers[] = {{"publicKey", ASN1_OCTET_STRING, 2, kNumberFlags},
                                        {"paramP", ASN1_OCTET_STRING, 2, kNumberFlags},
                                        {"paramQ", ASN1_OCTET_STRING, 2, kNumberFlags},
                                        {"paramG", ASN1_OCTET_STRING, 2, kNumberFlags},
                                        {}};

// Where the record keeps the numbers of the template.
constexpr std::size_t kRsaOrder[] = {0, 1};
// In DER, P, Q and G follow the public key; the record has G last but one and P last: paramP goes
// to numbers[3], paramQ to numbers[1] and paramG to numbers[2]. Decoding and encoding share this
// array, so they can't disagree.
constexpr std::size_t kDsaOrder[] = {0, 3, 1, 2};

void FreeNumbers(BigNumber* numbers, std::size_t count) {
    for (std::size_t i = 0; i < count; ++i)
        cc_der_clear(&numbers[i]);
}

template <std::size_t Entries, std::size_t Count>
int DecodeNumbers(CodecContext* context, const AsnTemplateEntry (&table)[Entries],
                  const std::size_t (&order)[Count], BigNumber* numbers, const std::uint8_t* data,
                  std::size_t length) {
    // Decoding goes into local numbers first, so a failure leaves those of the caller as they
    // were.
    BigNumber decoded[Count];
    BoundTemplate content(table);
    for (std::size_t i = 0; i < Count; ++i)
        content.Bind(i, &decoded[order[i]].value, &decoded[order[i]].length);
    BoundTemplate key(kKey);
    // The outer entry points to the entries of content, which must therefore live until the codec
    // is done.
    key.Bind(0, content.Entries());
    const int result = cc_asn1_decode(context, key.Entries(), data, length, nullptr, nullptr);
    if (result < 0) {
        // The codec may have allocated some numbers before it failed at a later one.
        FreeNumbers(decoded, Count);
        return result;
    }
    // The buffers now belong to the caller. What numbers held before is overwritten without being
    // freed, so it should be empty.
    std::copy(std::begin(decoded), std::end(decoded), numbers);
    return 0;
}

template <std::size_t Entries, std::size_t Count>
int EncodeNumbers(CodecContext* context, const AsnTemplateEntry (&table)[Entries],
                  const std::size_t (&order)[Count], const BigNumber* numbers, std::uint8_t** out,
                  std::size_t* outLength) {
    BoundTemplate content(table);
    // The numbers are const, but Bind wants the address of a length it can write to. These copies
    // must outlive the call of cc_asn1_encode.
    std::size_t lengths[Count];
    for (std::size_t i = 0; i < Count; ++i) {
        lengths[i] = numbers[order[i]].length;
        // A number of length 0 is bound as not present, not as an empty integer.
        content.Bind(i, numbers[order[i]].value, &lengths[i], lengths[i] != 0);
    }
    BoundTemplate key(kKey);
    key.Bind(0, content.Entries(), nullptr, true);
    return cc_asn1_encode(context, key.Entries(), out, outLength);
}

} // namespace

int cc_pkcs15_decode_pubkey_rsa(CodecContext* context, BigNumber* numbers, const std::uint8_t* data,
                                std::size_t length) {
    return DecodeNumbers(context, kRsaNumbers, kRsaOrder, numbers, data, length);
}

int cc_pkcs15_encode_pubkey_rsa(CodecContext* context, const BigNumber* numbers, std::uint8_t** out,
                                std::size_t* outLength) {
    return EncodeNumbers(context, kRsaNumbers, kRsaOrder, numbers, out, outLength);
}

int cc_pkcs15_decode_pubkey_dsa(CodecContext* context, BigNumber* numbers, const std::uint8_t* data,
                                std::size_t length) {
    return DecodeNumbers(context, kDsaNumbers, kDsaOrder, numbers, data, length);
}

int cc_pkcs15_encode_pubkey_dsa(CodecContext* context, const BigNumber* numbers, std::uint8_t** out,
                                std::size_t* outLength) {
    return EncodeNumbers(context, kDsaNumbers, kDsaOrder, numbers, out, outLength);
}

int cc_pkcs15_decode_pubkey(CodecContext* context, PublicKeyRecord* key, const std::uint8_t* data,
                            std::size_t length) {
    // Only the algorithm is read from the key here; a failed decoding changes nothing in it.
    switch (key->algorithm) {
    case ALGORITHM_RSA:
        return cc_pkcs15_decode_pubkey_rsa(context, key->numbers, data, length);
    case ALGORITHM_DSA:
        return cc_pkcs15_decode_pubkey_dsa(context, key->numbers, data, length);
    default:
        return CC_ERROR_NOT_SUPPORTED;
    }
}

int cc_pkcs15_encode_pubkey(CodecContext* context, const PublicKeyRecord* key, std::uint8_t** out,
                            std::size_t* outLength) {
    switch (key->algorithm) {
    case ALGORITHM_RSA:
        return cc_pkcs15_encode_pubkey_rsa(context, key->numbers, out, outLength);
    case ALGORITHM_DSA:
        return cc_pkcs15_encode_pubkey_dsa(context, key->numbers, out, outLength);
    default:
        return CC_ERROR_NOT_SUPPORTED;
    }
}

void cc_pkcs15_erase_pubkey(PublicKeyRecord* key) {
    // The buffers go first, since the assignment below drops the pointers to them. It also resets
    // the algorithm, so set that again before using the record for another key.
    FreeNumbers(key->numbers, std::size(key->numbers));
    cc_der_clear(&key->data);
    *key = PublicKeyRecord();
}

void cc_pkcs15_free_pubkey(PublicKeyRecord* key) {
    if (!key)
        return;
    cc_pkcs15_erase_pubkey(key);
    // The record must come from the malloc family, as NewRecord's do, not from new.
    std::free(key);
}
