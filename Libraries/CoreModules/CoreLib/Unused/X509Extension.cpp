/*
 * Turns one OpenSSL extension into text by asking OpenSSL for its object number, its dotted number
 * and its value. Apart from the critical flag nothing is cached, so the text methods read the
 * extension afresh on each call. Basic constraints are decoded, while other values are written as
 * hexadecimal.
 */
#include "CoreLib/Unused/X509Extension.h"

#include "CryptoTools/openssl_support.h"

#include <openssl/x509v3.h>

#include <algorithm>
#include <cstdio>
#include <memory>

namespace {

constexpr int shownBytes = 511;

int ObjectNumber(X509_EXTENSION* extension) {
    return OBJ_obj2nid(X509_EXTENSION_get_object(extension));
}

std::string Limits(const BASIC_CONSTRAINTS& constraints) {
    return std::string("CA: ") + (constraints.ca != 0 ? "Yes" : "No") +
           ", Pathlen: " + std::to_string(ASN1_INTEGER_get(constraints.pathlen));
}

} // namespace

void X509Extension::SetX509Extension(X509_EXTENSION* extension) {
    m_extension = extension;
    m_critical = X509_EXTENSION_get_critical(extension) != 0;
}

std::string X509Extension::GetName() const {
    return std::string(OBJ_nid2ln(ObjectNumber(m_extension))) + " ( " + GetOid() + " )";
}

std::string X509Extension::GetShortName() const {
    return OBJ_nid2sn(ObjectNumber(m_extension));
}

std::string X509Extension::GetOid() const {
    const ASN1_OBJECT* object = X509_EXTENSION_get_object(m_extension);
    char text[256] = "";
    // The last argument asks for the dotted number even where OpenSSL knows a name.
    OBJ_obj2txt(text, sizeof text, object, 1);
    return text;
}

std::string X509Extension::GetData() const {
    if (m_extension == nullptr)
        return "";
    const crypto::ErrorQueueGuard guard;
    if (ObjectNumber(m_extension) == NID_basic_constraints) {
        const std::unique_ptr<BASIC_CONSTRAINTS, crypto::ReleaseWith<BASIC_CONSTRAINTS_free>>
            constraints(static_cast<BASIC_CONSTRAINTS*>(X509V3_EXT_d2i(m_extension)));
        // A value that cannot be decoded falls through to the hexadecimal form.
        if (constraints)
            return Limits(*constraints);
    }
    std::string text = "Unknown data: ";
    const ASN1_OCTET_STRING* value = X509_EXTENSION_get_data(m_extension);
    const unsigned char* bytes = ASN1_STRING_get0_data(value);
    for (int i = 0; i < std::min(ASN1_STRING_length(value), shownBytes); ++i) {
        // Two digits, a space and the terminator fill the four characters exactly: the byte 7
        // gives "07 ".
        char digits[4];
        std::snprintf(digits, sizeof digits, "%02X ", bytes[i]);
        text += digits;
    }
    return text;
}
