// An X.509 certificate: what it says, and who issued it.
//
// Unless stated otherwise an object without a certificate answers like a certificate that lacks the
// value: 0, false or empty. Different objects may be used in parallel, one object by one thread at
// a time. Nothing throws because of what a certificate contains, and OpenSSL's error queue is left
// as it was found.
#pragma once

#include "CoreLib/Certificate.h"
#include "CoreLib/Unused/PublicKeys.h"
#include "CoreLib/Unused/X509Extension.h"

#include <openssl/x509.h>

#include <list>
#include <optional>
#include <string>
#include <vector>

// The values belong to the callers.
enum ECertificateTypes : int {};

class X509Certificate {
public:
    X509Certificate() = default;
    explicit X509Certificate(const X509* certificate); // holds a copy
    virtual ~X509Certificate() = default;

    // Takes ownership and frees the certificate held before.
    void SetX509(X509* certificate);
    // Stays owned by this object.
    X509* GetX509() const { return m_certificate ? m_certificate->Handle() : nullptr; }

    // In the order of the certificate; valid until the next SetX509.
    const std::vector<X509Extension>& GetExtensions() const { return m_extensions; }

    // Notes of the owner, not interpreted here.
    void SetDEREncoded(bool encoded) { m_derEncoded = encoded; }
    bool IsDEREncoded() const { return m_derEncoded; }
    void SetCertificateType(ECertificateTypes type) { m_type = type; }
    ECertificateTypes GetCertificateType() const { return m_type; }

    // ---- Usage ----

    // The keyUsage bits: 0x80 digitalSignature, 0x40 nonRepudiation, 0x20 keyEncipherment, 0x10
    // dataEncipherment, 0x08 keyAgreement, 0x04 keyCertSign, 0x02 cRLSign, 0x01 encipherOnly.
    unsigned long GetCertificateUsage() const { return m_usage; }

    // Whether the next SetX509 also derives usage bits from the extended key usage.
    void SetCheckExtendedKeyUsage(bool check) { m_checkExtendedKeyUsage = check; }
    bool GetCheckExtendedKeyUsage() const { return m_checkExtendedKeyUsage; }

    // True for digitalSignature and nonRepudiation together, and nothing else.
    bool IsSignOnly() const;
    bool IsIdentity() const { return IsSignOnly(); }

    // Whether the extended key usage lists the purpose with that OpenSSL number (NID_...); with -1,
    // whether there is an extended key usage at all.
    bool IsExtentionExtendedKeyUsageExists(int purpose) const;

    // ---- Names and numbers ----

    // The first entry of that kind as UTF-8, up to its first zero byte; empty when there is none.
    // The result is always 0. An object without a certificate leaves the text alone.
    int GetIssuerCommonName(std::string& text) const;
    int GetIssuerCountry(std::string& text) const;
    int GetIssuerEmailAddress(std::string& text) const;
    int GetIssuerLocality(std::string& text) const;
    int GetIssuerOrganisation(std::string& text) const;
    int GetIssuerOrganisationUnit(std::string& text) const;
    int GetIssuerRegion(std::string& text) const;
    int GetSubjectCommonName(std::string& text) const;
    int GetSubjectCountry(std::string& text) const;
    int GetSubjectEmailAddress(std::string& text) const;
    int GetSubjectLocality(std::string& text) const;
    int GetSubjectOrganisation(std::string& text) const;
    int GetSubjectOrganisationUnit(std::string& text) const;

    // As DER.
    ByteBuffer GetIssuer() const;
    ByteBuffer GetSubject() const;
    ByteBuffer GetDERSerialNumber() const;

    ByteBuffer GetSerialNumber() const; // the bytes of its absolute value
    long GetVersion() const;            // 0 for version 1, 2 for version 3

    // ---- Public key ----

    int GetPublicKeyType() const; // 1 for RSA, 2 for DSA, 3 for EC, 0 for anything else

    // Empties the holder when the certificate has no RSA key.
    void GetPublicKey(RSAPublicKey& key) const;

    // 0, or 1 with the holder left alone when the certificate has no EC key. The name of a curve
    // that has none is empty; the coordinates are padded to the size of the field.
    int GetPublicKey(ECPublicKey& key) const;

    // ---- Dates ----

    // As OpenSSL prints them, like "Dec 31 23:59:59 2049 GMT". Results as for the names.
    int GetValidityBegin(std::string& text) const;
    int GetValidityEnd(std::string& text) const;

    // As numbers, read by ParseTime.
    void GetNotBefore(int& year, int& month, int& day) const;
    void GetNotBefore(int& year, int& month, int& day, int& hour, int& minute, int& second) const;
    void GetNotAfter(int& year, int& month, int& day) const;
    void GetNotAfter(int& year, int& month, int& day, int& hour, int& minute, int& second) const;

    // As VC::Certificate::Time has them; all six are 0 for null.
    static void ParseTime(const ASN1_TIME* time, int& year, int& month, int& day, int& hour,
                          int& minute, int& second);

    bool IsValid() const;                               // now lies between the two dates
    bool EndsAfter(const X509Certificate& other) const; // false when both end together

    // ---- Issuers ----
    // Lists hold pointers only: the certificates stay with their owners and must outlive the list.

    bool IsSignedBy(const X509Certificate* issuer) const;
    bool IsSelfSigned() const;

    // The first candidate that this certificate names as its issuer and whose key signed it. Null
    // when there is none or this certificate is self-signed.
    X509Certificate* GetIssuerCertificate(const std::list<X509Certificate*>& candidates) const;

    // Replaces the chain by the way from the topmost issuer found down to this certificate. It is
    // complete when the topmost one is self-signed, which doesn't make it trusted.
    void GetCertificateChain(std::list<X509Certificate*>& chain, bool& complete,
                             const std::list<X509Certificate*>& candidates);

    // True when the chain is complete and now lies between the dates of all its certificates.
    // Otherwise one bit is added to the reasons: 4 this certificate is out of date, 2 the chain is
    // incomplete, 1 an issuer is out of date. Revocation and the issuers' rights aren't checked.
    bool IsValid(const std::list<X509Certificate*>& candidates, unsigned long& reasons);

private:
    // Null without a certificate.
    const X509_NAME* Issuer() const;
    const X509_NAME* Subject() const;
    const ASN1_TIME* NotBefore() const;
    const ASN1_TIME* NotAfter() const;
    EVP_PKEY* PublicKey() const;

    bool IsIssuedBy(const X509Certificate* issuer) const;

    std::optional<VC::Certificate> m_certificate;
    std::vector<X509Extension> m_extensions;
    unsigned long m_usage = 0;
    ECertificateTypes m_type{};
    bool m_derEncoded = false;
    bool m_checkExtendedKeyUsage = false;
};
