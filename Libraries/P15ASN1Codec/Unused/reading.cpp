// Reads what objects stand for: certificates, data and keys.

#include <memory>

#include "P15ASN1Codec/Unused/binding.h"
#include "P15ASN1Codec/Unused/pkcs1.h"
#include "P15ASN1Codec/pkcs15-entry.h"

namespace {

// The path carries an index and a count, so this can be a part of a file. The buffer in out is the
// caller's to free.
int ReadContent(P15CardRecord* card, const P15Path& path, DerRecord& out) {
    return cc_pkcs15_read_file(card, &path, &out.value, &out.length, nullptr);
}

int ReadCertificate(P15CardRecord* card, const CertInfoRecord& info, DerRecord& out) {
    // A path wins over a value in the directory. With neither, the file is tried all the same, and
    // its error tells the caller that there is nothing to read.
    if (info.path.length != 0 || info.value.length == 0)
        return ReadContent(card, info.path, out);
    cc_der_copy(&out, &info.value);
    // The value isn't empty here, so a null pointer can only mean that the copy failed.
    return out.value ? 0 : CC_ERROR_OUT_OF_MEMORY;
}

void EraseSecret(DerRecord& secret) {
    // The octets must be overwritten while the buffer is still ours; after cc_der_clear it is
    // gone, with the secret left in freed memory.
    cc_mem_clear(secret.value, secret.length);
    cc_der_clear(&secret);
}

// The place in the record's numbers. For DSA, public-key.cpp uses 0 to 3 for the public ones.
constexpr std::size_t kDsaPrivateValue = 4;
const AsnTemplateEntry kDsaPrivateKey[] = {
    {"privateValue", ASN1_OCTET_STRING, 2, ASN1_ALLOC | ASN1_UNSIGNED}, {}};

} // namespace

int cc_pkcs15_read_certificate(P15CardRecord* card, const CertInfoRecord* info,
                               CertificateRecord** out) {
    *out = nullptr;
    // Until release() below, each return frees the record with all that it has taken over.
    std::unique_ptr<CertificateRecord, CodecDeleter<cc_pkcs15_free_certificate>> certificate(
        NewRecord<CertificateRecord>());
    if (!certificate)
        return CC_ERROR_OUT_OF_MEMORY;
    DerRecord der;
    int result = ReadCertificate(card, *info, der);
    if (result < 0)
        return result;
    result = cc_pkcs15_parse_x509_cert(ContextOf(card), der.value, der.length, certificate.get());
    // The record takes the buffer before the result is looked at, so that it is freed with the
    // record where parsing failed, too.
    certificate->der = der;
    if (result < 0)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    // The file may be longer.
    certificate->der.length = certificate->encodedLength;
    *out = certificate.release();
    return 0;
}

int cc_pkcs15_read_data_object(P15CardRecord* card, const DataObjectInfoRecord* info,
                               DataObjectRecord** out) {
    if (!card || !info || !out)
        return CC_ERROR_INVALID_ARGUMENTS;
    *out = nullptr;
    std::unique_ptr<DataObjectRecord, CodecDeleter<cc_pkcs15_free_data_object>> object(
        NewRecord<DataObjectRecord>());
    if (!object)
        return CC_ERROR_OUT_OF_MEMORY;
    const int result = ReadContent(card, info->path, object->data);
    // On failure the caller's pointer stays null and the record is freed here.
    if (result == 0)
        *out = object.release();
    return result;
}

void cc_pkcs15_free_data_object(DataObjectRecord* object) {
    if (!object)
        return;
    cc_der_clear(&object->data);
    std::free(object);
}

int cc_pkcs15_read_pubkey(P15CardRecord* card, const cc_pkcs15_object* object,
                          PublicKeyRecord** out) {
    *out = nullptr;
    if (object->type != OBJECT_PUBLIC_RSA_KEY && object->type != OBJECT_PUBLIC_DSA_KEY)
        return CC_ERROR_NOT_SUPPORTED;
    std::unique_ptr<PublicKeyRecord, CodecDeleter<cc_pkcs15_free_pubkey>> key(
        NewRecord<PublicKeyRecord>());
    if (!key)
        return CC_ERROR_OUT_OF_MEMORY;
    // cc_pkcs15_decode_pubkey chooses the template by this, so it has to be set first.
    key->algorithm = object->type == OBJECT_PUBLIC_RSA_KEY ? ALGORITHM_RSA : ALGORITHM_DSA;
    const int result =
        ReadContent(card, static_cast<const KeyInfoRecord*>(object->data)->path, key->data);
    if (result < 0)
        return result;
    // Errors of reading reach the caller as they are, while each error of decoding becomes this
    // one. The undecoded octets stay in key->data beside the numbers.
    if (cc_pkcs15_decode_pubkey(ContextOf(card), key.get(), key->data.value, key->data.length) < 0)
        return CC_ERROR_INVALID_ASN1_OBJECT;
    *out = key.release();
    return 0;
}

int cc_pkcs15_read_prkey(P15CardRecord* card, const cc_pkcs15_object* object,
                         const char* passphrase, PrivateKeyRecord** out) {
    *out = nullptr;
    if (object->type != OBJECT_PRIVATE_RSA_KEY && object->type != OBJECT_PRIVATE_DSA_KEY)
        return CC_ERROR_NOT_SUPPORTED;
    const auto& info = *static_cast<const KeyInfoRecord*>(object->data);
    // Both refusals come before the card is asked for anything. A native key isn't given out at
    // all.
    if (info.native)
        return CC_ERROR_NOT_ALLOWED;
    // A protected file fails either way; the error only tells whether a passphrase was missing or
    // can't be used.
    if (info.path.type == PATH_PROTECTED)
        return passphrase ? CC_ERROR_NOT_SUPPORTED : CC_ERROR_PASSPHRASE_REQUIRED;
    std::unique_ptr<PrivateKeyRecord, CodecDeleter<cc_pkcs15_free_prkey>> key(
        NewRecord<PrivateKeyRecord>());
    if (!key)
        return CC_ERROR_OUT_OF_MEMORY;
    key->algorithm = object->type == OBJECT_PRIVATE_RSA_KEY ? ALGORITHM_RSA : ALGORITHM_DSA;
    DerRecord content;
    int result = ReadContent(card, info.path, content);
    if (result < 0)
        return result;
    result = cc_pkcs15_decode_prkey(ContextOf(card), key.get(), content.value, content.length);
    // This runs whether or not decoding worked, so that no copy of the key stays behind. The
    // decoded number has a buffer of its own through ASN1_ALLOC and survives it.
    EraseSecret(content);
    if (result == 0)
        *out = key.release();
    return result;
}

int cc_pkcs15_decode_prkey(CodecContext* context, PrivateKeyRecord* key, const std::uint8_t* data,
                           std::size_t length) {
    // The content is one INTEGER with the private value; RSA keys are refused here, after
    // cc_pkcs15_read_prkey has read their file.
    if (key->algorithm != ALGORITHM_DSA)
        return CC_ERROR_NOT_SUPPORTED;
    BigNumber value;
    BoundTemplate entries(kDsaPrivateKey);
    entries.Bind(0, &value.value, &value.length);
    const int result = cc_asn1_decode(context, entries.Entries(), data, length, nullptr, nullptr);
    if (result < 0)
        return result;
    // An earlier value is erased only once the new one is decoded, so a failure leaves the key as
    // it was.
    EraseSecret(key->numbers[kDsaPrivateValue]);
    key->numbers[kDsaPrivateValue] = value;
    return 0;
}

int cc_pkcs15_encode_prkey(CodecContext* context, const PrivateKeyRecord* key, std::uint8_t** out,
                           std::size_t* outLength) {
    if (key->algorithm != ALGORITHM_DSA)
        return CC_ERROR_NOT_SUPPORTED;
    // Bind needs a length it can write to, and the key is const. The octets still belong to the
    // key and aren't freed here.
    BigNumber value = key->numbers[kDsaPrivateValue];
    BoundTemplate entries(kDsaPrivateKey);
    entries.Bind(0, value.value, &value.length, true);
    return cc_asn1_encode(context, entries.Entries(), out, outLength);
}

void cc_pkcs15_erase_prkey(PrivateKeyRecord* key) {
    // All the numbers are erased as secrets, the public ones included, which saves telling them
    // apart by algorithm.
    for (BigNumber& number : key->numbers)
        EraseSecret(number);
    key->algorithm = -1;
}

void cc_pkcs15_free_prkey(PrivateKeyRecord* key) {
    if (!key)
        return;
    cc_pkcs15_erase_prkey(key);
    std::free(key);
}
