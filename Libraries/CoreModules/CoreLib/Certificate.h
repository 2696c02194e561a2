// What an X.509 certificate says, as PKCS#11 attributes and the directories of cards hold it.
#pragma once

#include "CoreLib/ByteVector.h"
#include "CryptoTools/openssl_support.h"

#include <openssl/x509.h>

#include <memory>
#include <optional>

namespace VC {

// Nothing throws because of what a certificate contains. One object is used by one thread at a
// time.
class Certificate {
public:
    // All are 0 for a time that isn't written in digits or has no such month. Day, hour and minute
    // are not checked, a time zone is ignored, and missing seconds are 0.
    struct Time {
        int year = 0;
        int month = 0;
        int day = 0;
        int hour = 0;
        int minute = 0;
        int second = 0;
    };
    struct RsaKey { // big-endian without leading zeros
        ByteVector modulus;
        ByteVector exponent;
    };

    // The DER certificate at the start of the bytes; what follows it is ignored. Nothing when there
    // is none that can be read, and once the program's exit handlers have ended OpenSSL.
    static std::optional<Certificate> Read(const ByteVectorBase& bytes);
    // Takes over what OpenSSL has read, which isn't null.
    explicit Certificate(X509* certificate) : m_certificate(certificate) {}
    X509* Handle() const { return m_certificate.get(); } // stays owned by this object

    // As DER.
    ByteVector Subject() const;
    ByteVector Issuer() const;
    ByteVector SerialNumber() const;

    Time Start() const { return TimeOf(X509_get0_notBefore(Handle())); }
    Time End() const { return TimeOf(X509_get0_notAfter(Handle())); }
    static Time TimeOf(const ASN1_TIME* time);

    // Nothing for a key of another kind.
    std::optional<RsaKey> PublicRsaKey() const;

private:
    std::unique_ptr<X509, crypto::ReleaseWith<X509_free>> m_certificate;
};

} // namespace VC
