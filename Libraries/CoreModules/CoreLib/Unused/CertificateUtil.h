// Answers about X.509 certificates that the caller holds as DER bytes: names, keys, dates, purpose.
//
// Each function takes the certificate as `certificate` and `certificateLength`; bytes behind its
// end are ignored. It answers false (or 0) when the certificate can't be read, and in a program
// whose exit handlers have already ended OpenSSL. Nothing is kept between calls, and calls may run
// in parallel. Only IsValidCertificate looks at the clock, and only IsIssuedByCA checks a
// signature.
//
// Where a length is passed beside an output buffer, it brings the buffer's capacity and returns the
// number of bytes written. A null buffer asks for that number only. If any buffer of a call is too
// small, the answer is false and nothing is written. Outputs that aren't wanted may be null, the
// length together with its buffer.
#pragma once

#include <cstddef>

extern "C" {

// ---- Names ----

// A terminated text to show to the user, such as "Alice's Example CA ID"; its length counts the
// terminator. Unused capacity is filled with zeros.
bool MakeCertificateLabel(const unsigned char* certificate, std::size_t certificateLength,
                          char* label, std::size_t* labelLength);

// The serial number, the issuer and the subject as DER, as PKCS#11 attributes hold them. The
// lengths are outputs only: the caller must know from a call with null buffers that its buffers
// suffice.
bool ParseCertificateValue(const unsigned char* certificate, std::size_t certificateLength,
                           unsigned char* serial, std::size_t* serialLength, unsigned char* issuer,
                           std::size_t* issuerLength, unsigned char* subject,
                           std::size_t* subjectLength);

// ---- Public key ----

// 1 for RSA, 2 for DSA, 3 for EC, 0 for anything else.
int GetCertPublicKeyType(const unsigned char* certificate, std::size_t certificateLength);

// The RSA modulus and public exponent, big-endian without leading zeros; both are empty when the
// certificate has no RSA key. The last four arguments are not used.
bool ParseCertificateKey(const unsigned char* certificate, std::size_t certificateLength,
                         unsigned char* modulus, std::size_t* modulusLength,
                         unsigned char* exponent, std::size_t* exponentLength,
                         unsigned char* unused1, std::size_t* unusedLength1, unsigned char* unused2,
                         std::size_t* unusedLength2);

// The curve of an EC key as terminated text, such as "1 2 840 10045 3 1 7" (its length counts the
// terminator), and the coordinates of the public point, padded to the size of the field. The text
// is empty for a curve without a name; all three are when the certificate has no EC key.
bool ParseCertificateECKey(const unsigned char* certificate, std::size_t certificateLength,
                           char* curve, std::size_t* curveLength, unsigned char* x,
                           std::size_t* xLength, unsigned char* y, std::size_t* yLength);

// The 20 bytes that link a certificate to its key pair on the card: they depend on the public key
// alone. False when it is neither RSA nor EC. A null buffer is answered without reading the
// certificate.
bool MakeCertificateID(const unsigned char* certificate, std::size_t certificateLength,
                       unsigned char* id, std::size_t* idLength);

// ---- Validity ----

// The end of validity in UTC. All six are 0 when the certificate holds a date that can't be read.
bool GetCertEndDate(const unsigned char* certificate, std::size_t certificateLength, int* year,
                    int* month, int* day, int* hour, int* minute, int* second);

// True when the first certificate ends later than the second; false when they end together.
bool IsCert1LatestThanCert2(const unsigned char* certificate1, std::size_t certificateLength1,
                            const unsigned char* certificate2, std::size_t certificateLength2);

// True when the current time lies within the certificate's dates. Says nothing about its issuer.
bool IsValidCertificate(const unsigned char* certificate, std::size_t certificateLength);

// ---- Issuer and purpose ----

// True when the CA certificate names and signed the certificate. A self-signed certificate is
// issued by nobody, not even itself. Neither the dates of the two nor the CA's right to issue are
// checked.
bool IsIssuedByCA(const unsigned char* certificate, std::size_t certificateLength,
                  const unsigned char* caCertificate, std::size_t caCertificateLength);

// True when the extended key usage lists smart-card logon.
bool IsSCLogonCertificate(const unsigned char* certificate, std::size_t certificateLength);

// True when the key is meant for digital signatures but not for non-repudiation, so for logging in.
// An unreadable certificate also puts a line on standard output, here and in the next function.
bool IsTQAuthCertificate(const unsigned char* certificate, std::size_t certificateLength);

// True when the issuer's common name contains the pattern; the case of ASCII letters doesn't
// matter.
bool IsTQIssuedCertificate(const unsigned char* certificate, std::size_t certificateLength,
                           const char* pattern);
}
