// A certificate to read, made by OpenSSL.
#pragma once

#include <openssl/evp.h>
#include <openssl/x509v3.h>

#include <memory>
#include <string>

#include "TestSupport.h"

namespace test {

// Self-signed; its size grows with the number of alternative names. Takes over the key.
inline Bytes MakeCertificate(EVP_PKEY* ownKey, int alternativeNames) {
    // Takes ownership first, so the key is freed on every way out.
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(ownKey, EVP_PKEY_free);
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
    X509* const x = certificate.get();
    X509_set_version(x, X509_VERSION_3);
    // The top bit of 0x80FF is set, so the encoding needs a zero in front: 02030080ff. This gives
    // readers a serial number where sign handling matters.
    ASN1_INTEGER_set(X509_get_serialNumber(x), 0x80FF);
    X509_gmtime_adj(X509_getm_notBefore(x), 0);
    // Valid from now on for one day, in seconds.
    X509_gmtime_adj(X509_getm_notAfter(x), 86400);
    X509_NAME* const name = X509_get_subject_name(x);
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8,
                               reinterpret_cast<const unsigned char*>("Test"), -1, -1, 0);
    X509_set_issuer_name(x, name);
    X509_set_pubkey(x, key.get());

    // One name is always there, so the extension is never empty; a count of 2 gives three names.
    std::string names = "DNS:localhost";
    for (int i = 0; i < alternativeNames; ++i)
        names += ",DNS:" + std::to_string(i) + ".example.org";
    const std::unique_ptr<X509_EXTENSION, decltype(&X509_EXTENSION_free)> extension(
        X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, names.c_str()),
        X509_EXTENSION_free);
    // The certificate gets a copy, and extension still frees its own. This has to come before
    // signing, because the signature covers the extensions.
    X509_add_ext(x, extension.get(), -1);
    X509_sign(x, key.get(), EVP_sha256());

    // Asks for the size first, then writes; i2d_X509 moves next to the end, so bytes.data() can't
    // be passed directly.
    Bytes bytes(static_cast<std::size_t>(i2d_X509(x, nullptr)));
    unsigned char* next = bytes.data();
    i2d_X509(x, &next);
    return bytes;
}

} // namespace test
