/*
 * Turns a DER certificate into an X509 object owned by the wrapper and answers questions about it
 * by asking OpenSSL. Names and the serial number go back to DER through one helper that measures
 * first and writes second, while times are cut out of the ASN.1 text by position. The RSA key is
 * fetched as two big numbers. Failures come back as empty bytes, a zero time or no value.
 */
#include "CoreLib/Certificate.h"

#include <openssl/core_names.h>

#include <string_view>

namespace VC {

namespace {

// The DER form, written by one of OpenSSL's i2d functions.
template <typename T>
ByteVector Encode(int (*write)(const T*, unsigned char**), const T* value) {
    const crypto::ErrorQueueGuard guard;
    ByteVector encoded;
    // With a null target an i2d function only reports the length it needs, so the vector can be
    // sized before the real write.
    const int length = write(value, nullptr);
    if (length <= 0)
        return encoded;
    encoded.resize(length, 0);
    // The second call moves this pointer past what it wrote, hence a variable of its own.
    unsigned char* position = encoded.begin();
    write(value, &position);
    return encoded;
}

ByteVector NumberOf(const EVP_PKEY* key, const char* name) {
    BIGNUM* read = nullptr;
    // OpenSSL allocates the number because `read` is null, and the unique_ptr below frees it. If
    // the key has no such parameter the pointer stays null and the result is empty.
    EVP_PKEY_get_bn_param(key, name, &read);
    const std::unique_ptr<BIGNUM, crypto::ReleaseWith<BN_free>> number(read);
    ByteVector bytes;
    if (number) {
        bytes.resize(BN_num_bytes(number.get()), 0);
        BN_bn2bin(number.get(), bytes.begin());
    }
    return bytes;
}

bool AreDigits(std::string_view text) {
    return text.find_first_not_of("0123456789") == std::string_view::npos;
}

int TwoDigits(std::string_view text) {
    return (text[0] - '0') * 10 + (text[1] - '0');
}

} // namespace

std::optional<Certificate> Certificate::Read(const ByteVectorBase& bytes) {
    if (bytes.empty() || !crypto::OpenSslAvailable())
        return std::nullopt;
    const crypto::ErrorQueueGuard guard;
    const unsigned char* position = bytes.begin();
    X509* const certificate = d2i_X509(nullptr, &position, bytes.size());
    return certificate != nullptr ? std::optional(Certificate(certificate)) : std::nullopt;
}

ByteVector Certificate::Subject() const {
    return Encode(i2d_X509_NAME, X509_get_subject_name(Handle()));
}

ByteVector Certificate::Issuer() const {
    return Encode(i2d_X509_NAME, X509_get_issuer_name(Handle()));
}

ByteVector Certificate::SerialNumber() const {
    return Encode(i2d_ASN1_INTEGER, X509_get0_serialNumber(Handle()));
}

Certificate::Time Certificate::TimeOf(const ASN1_TIME* time) {
    const int type = time != nullptr ? ASN1_STRING_type(time) : V_ASN1_UNDEF;
    if (type != V_ASN1_UTCTIME && type != V_ASN1_GENERALIZEDTIME)
        return {};
    const std::string_view text(reinterpret_cast<const char*>(ASN1_STRING_get0_data(time)),
                                static_cast<std::size_t>(ASN1_STRING_length(time)));
    const std::size_t yearDigits = type == V_ASN1_UTCTIME ? 2 : 4;
    // Month, day, hour and minute take two digits each after the year, so both forms share the
    // code below once the year is cut off.
    const std::size_t digits = yearDigits + 8;
    if (text.size() < digits || !AreDigits(text.substr(0, digits)))
        return {};
    const std::string_view fields = text.substr(yearDigits);
    Time result;
    result.month = TwoDigits(fields);
    if (result.month < 1 || result.month > 12)
        return {};

    const int firstPair = TwoDigits(text);
    if (type == V_ASN1_GENERALIZEDTIME)
        result.year = firstPair * 100 + TwoDigits(text.substr(2));
    else
        result.year = firstPair + (firstPair < 50 ? 2000 : 1900);
    result.day = TwoDigits(fields.substr(2));
    result.hour = TwoDigits(fields.substr(4));
    result.minute = TwoDigits(fields.substr(6));
    // The digits check guarantees at least eight characters here, so this substr can't throw;
    // without seconds it is empty or starts with the zone.
    const std::string_view seconds = fields.substr(8, 2);
    if (seconds.size() == 2 && AreDigits(seconds))
        result.second = TwoDigits(seconds);
    return result;
}

std::optional<Certificate::RsaKey> Certificate::PublicRsaKey() const {
    const crypto::ErrorQueueGuard guard;
    // The key stays owned by the certificate and must not be freed here.
    const EVP_PKEY* const key = X509_get0_pubkey(Handle());
    const int type = key != nullptr ? EVP_PKEY_get_base_id(key) : EVP_PKEY_NONE;
    if (type != EVP_PKEY_RSA && type != EVP_PKEY_RSA_PSS)
        return std::nullopt;
    return RsaKey{NumberOf(key, OSSL_PKEY_PARAM_RSA_N), NumberOf(key, OSSL_PKEY_PARAM_RSA_E)};
}

} // namespace VC
