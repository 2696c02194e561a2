#include "CoreLib/Unused/CertificateUtil.h"

#include "CoreLib/Unused/X509CertificateParser.h"
#include "CryptoTools/crypto_openssl.h"

#include <openssl/objects.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <exception>
#include <initializer_list>
#include <string_view>

namespace {

// Puts the question to the certificate; false when it can't be read.
template <typename Question>
bool Ask(const unsigned char* bytes, std::size_t length, Question question) {
    try {
        const auto certificate = X509CertificateParser().Parse(bytes, length);
        return certificate && question(*certificate);
    } catch (const std::exception&) {
        return false;
    }
}

template <typename Question>
bool AskOrReport(const unsigned char* bytes, std::size_t length, Question question) {
    bool parsed = false;
    const bool answer = Ask(bytes, length, [&](const X509Certificate& certificate) {
        parsed = true;
        return question(certificate);
    });
    if (!parsed)
        std::fputs("X509CertificateParser::Parse(cert) failed", stdout);
    return answer;
}

// One answer and where the caller wants it.
struct Output {
    void* buffer;
    std::size_t* length;
    const void* value;
    std::size_t size;

    Output(unsigned char* to, std::size_t* toLength, const ByteBuffer& bytes)
        : buffer(to), length(toLength), value(bytes.GetData()), size(bytes.GetLength()) {}
    Output(char* to, std::size_t* toLength, const std::string& text)
        : buffer(to), length(toLength), value(text.c_str()), size(text.size() + 1) {}

    bool Fits() const { return buffer == nullptr || (length != nullptr && *length >= size); }
    void Write() const {
        if (buffer != nullptr && size > 0)
            std::memcpy(buffer, value, size);
        if (length != nullptr)
            *length = size;
    }
};

bool WriteAll(std::initializer_list<Output> outputs) {
    if (!std::all_of(outputs.begin(), outputs.end(), [](const Output& o) { return o.Fits(); }))
        return false;
    for (const Output& output : outputs)
        output.Write();
    return true;
}

std::string Label(const X509Certificate& certificate) {
    std::string subject, issuer;
    certificate.GetSubjectCommonName(subject);
    certificate.GetIssuerOrganisation(issuer);
    if (issuer.empty())
        certificate.GetIssuerCommonName(issuer);
    return (subject.empty() ? "" : subject + "'s ") + issuer + " ID";
}

// What the key identifier is the digest of; empty for a key of another kind.
ByteBuffer IdentifiedKey(const X509Certificate& certificate) {
    ByteBuffer bytes;
    ECPublicKey ec;
    RSAPublicKey rsa;
    if (certificate.GetPublicKey(ec) == 0) {
        bytes += static_cast<unsigned char>(0x04);
        bytes += ec.GetQx();
        bytes += ec.GetQy();
        return bytes;
    }
    certificate.GetPublicKey(rsa);
    if (rsa.GetModulus().GetLength() > 0) {
        bytes += static_cast<unsigned char>(0);
        bytes += rsa.GetModulus();
    }
    return bytes;
}

bool EqualLetters(char a, char b) {
    const auto lower = [](char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; };
    return lower(a) == lower(b);
}

} // namespace

bool MakeCertificateLabel(const unsigned char* certificate, std::size_t certificateLength,
                          char* label, std::size_t* labelLength) {
    return Ask(certificate, certificateLength, [&](const X509Certificate& parsed) {
        const std::size_t capacity = label != nullptr && labelLength != nullptr ? *labelLength : 0;
        const std::string text = Label(parsed);
        if (!WriteAll({{label, labelLength, text}}))
            return false;
        if (label != nullptr)
            std::fill(label + *labelLength, label + capacity, '\0');
        return true;
    });
}

bool ParseCertificateValue(const unsigned char* certificate, std::size_t certificateLength,
                           unsigned char* serial, std::size_t* serialLength, unsigned char* issuer,
                           std::size_t* issuerLength, unsigned char* subject,
                           std::size_t* subjectLength) {
    return Ask(certificate, certificateLength, [&](const X509Certificate& parsed) {
        const ByteBuffer values[] = {parsed.GetDERSerialNumber(), parsed.GetIssuer(),
                                     parsed.GetSubject()};
        Output(serial, serialLength, values[0]).Write();
        Output(issuer, issuerLength, values[1]).Write();
        Output(subject, subjectLength, values[2]).Write();
        return true;
    });
}

int GetCertPublicKeyType(const unsigned char* certificate, std::size_t certificateLength) {
    int type = 0;
    Ask(certificate, certificateLength, [&](const X509Certificate& parsed) {
        type = parsed.GetPublicKeyType();
        return true;
    });
    return type;
}

bool ParseCertificateKey(const unsigned char* certificate, std::size_t certificateLength,
                         unsigned char* modulus, std::size_t* modulusLength,
                         unsigned char* exponent, std::size_t* exponentLength, unsigned char*,
                         std::size_t*, unsigned char*, std::size_t*) {
    return Ask(certificate, certificateLength, [&](const X509Certificate& parsed) {
        RSAPublicKey key;
        parsed.GetPublicKey(key);
        const ByteBuffer n = key.GetModulus();
        const ByteBuffer e = key.GetPublicExponent();
        return WriteAll({{modulus, modulusLength, n}, {exponent, exponentLength, e}});
    });
}

bool ParseCertificateECKey(const unsigned char* certificate, std::size_t certificateLength,
                           char* curve, std::size_t* curveLength, unsigned char* x,
                           std::size_t* xLength, unsigned char* y, std::size_t* yLength) {
    return Ask(certificate, certificateLength, [&](const X509Certificate& parsed) {
        ECPublicKey key;
        parsed.GetPublicKey(key);
        const std::string name = key.GetCurveName();
        const ByteBuffer qx = key.GetQx();
        const ByteBuffer qy = key.GetQy();
        return WriteAll({{curve, curveLength, name}, {x, xLength, qx}, {y, yLength, qy}});
    });
}

bool MakeCertificateID(const unsigned char* certificate, std::size_t certificateLength,
                       unsigned char* id, std::size_t* idLength) {
    if (idLength == nullptr || (id != nullptr && *idLength < SHA_DIGEST_LENGTH))
        return false;
    if (id == nullptr) {
        *idLength = SHA_DIGEST_LENGTH;
        return true;
    }
    return Ask(certificate, certificateLength, [&](const X509Certificate& parsed) {
        const ByteBuffer key = IdentifiedKey(parsed);
        if (key.GetLength() == 0)
            return false;
        SYS_SHA1(key.GetData(), key.GetLength(), id);
        *idLength = SHA_DIGEST_LENGTH;
        return true;
    });
}

bool GetCertEndDate(const unsigned char* certificate, std::size_t certificateLength, int* year,
                    int* month, int* day, int* hour, int* minute, int* second) {
    return Ask(certificate, certificateLength, [&](const X509Certificate& parsed) {
        int values[6];
        parsed.GetNotAfter(values[0], values[1], values[2], values[3], values[4], values[5]);
        int* const outputs[] = {year, month, day, hour, minute, second};
        for (int i = 0; i < 6; ++i)
            if (outputs[i] != nullptr)
                *outputs[i] = values[i];
        return true;
    });
}

bool IsCert1LatestThanCert2(const unsigned char* certificate1, std::size_t certificateLength1,
                            const unsigned char* certificate2, std::size_t certificateLength2) {
    return Ask(certificate1, certificateLength1, [&](const X509Certificate& first) {
        return Ask(certificate2, certificateLength2,
                   [&](const X509Certificate& second) { return first.EndsAfter(second); });
    });
}

bool IsValidCertificate(const unsigned char* certificate, std::size_t certificateLength) {
    return Ask(certificate, certificateLength,
               [](const X509Certificate& parsed) { return parsed.IsValid(); });
}

bool IsIssuedByCA(const unsigned char* certificate, std::size_t certificateLength,
                  const unsigned char* caCertificate, std::size_t caCertificateLength) {
    return Ask(certificate, certificateLength, [&](const X509Certificate& parsed) {
        return Ask(caCertificate, caCertificateLength, [&](X509Certificate& ca) {
            return parsed.GetIssuerCertificate({&ca}) != nullptr;
        });
    });
}

bool IsSCLogonCertificate(const unsigned char* certificate, std::size_t certificateLength) {
    return Ask(certificate, certificateLength, [](const X509Certificate& parsed) {
        return parsed.IsExtentionExtendedKeyUsageExists(NID_ms_smartcard_login);
    });
}

bool IsTQAuthCertificate(const unsigned char* certificate, std::size_t certificateLength) {
    return AskOrReport(certificate, certificateLength, [](const X509Certificate& parsed) {
        return (parsed.GetCertificateUsage() & 0xC0) == 0x80;
    });
}

bool IsTQIssuedCertificate(const unsigned char* certificate, std::size_t certificateLength,
                           const char* pattern) {
    return AskOrReport(certificate, certificateLength, [&](const X509Certificate& parsed) {
        if (pattern == nullptr)
            return false;
        std::string issuer;
        parsed.GetIssuerCommonName(issuer);
        const std::string_view part = pattern;
        return part.empty() || std::search(issuer.begin(), issuer.end(), part.begin(), part.end(),
                                           EqualLetters) != issuer.end();
    });
}
