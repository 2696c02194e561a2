// Certificates of all kinds, made by OpenSSL.
#pragma once

#include <openssl/evp.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include "P15ASN1Codec/tests/OpenSslPeer.h"

#include <algorithm>

namespace test {

using Key = Owned<EVP_PKEY, EVP_PKEY_free>;
using Certificate = Owned<X509, X509_free>;

// What a test can vary about a certificate. With only the key given, it is a version 3 certificate
// without extensions. keyHex counts only where algorithm is set.
struct CertificateDraft {
    EVP_PKEY* key;
    long version = X509_VERSION_3;
    int extensions = 0;
    std::size_t nameLength = 4;
    // Another key than the signer's: an algorithm with the octets of the key.
    const char* algorithm = nullptr;
    std::string keyHex = {};
};

inline Certificate MakeCertificate(const CertificateDraft& draft) {
    Certificate certificate(X509_new());
    X509* const x = certificate.get();
    X509_set_version(x, draft.version);
    // 0xC1 has its highest bit set, so DER puts a 00 before it; tests can see whether that octet
    // is kept.
    ASN1_INTEGER_set(X509_get_serialNumber(x), 0xC1);
    X509_gmtime_adj(X509_getm_notBefore(x), 0);
    X509_gmtime_adj(X509_getm_notAfter(x), 86400);
    const auto addName = [&](X509_NAME* name, const char* field, char letter) {
        // One letter repeated: the usual length makes "iiii" the issuer and "ssss" the subject,
        // which can't be mixed up.
        const Bytes text(draft.nameLength, static_cast<unsigned char>(letter));
        X509_NAME_add_entry_by_txt(name, field, MBSTRING_UTF8, text.data(),
                                   static_cast<int>(text.size()), -1, 0);
    };
    addName(X509_get_issuer_name(x), "description", 'i');
    addName(X509_get_subject_name(x), "description", 's');
    X509_set_pubkey(x, draft.key);
    if (draft.algorithm) {
        const Bytes key = FromHex(draft.keyHex);
        // X509_PUBKEY_set0_param takes the buffer over and frees it by OpenSSL's means, so it must
        // come from OPENSSL_malloc. The extra octet gives even an empty key a real pointer.
        auto* const owned = static_cast<unsigned char*>(OPENSSL_malloc(key.size() + 1));
        std::copy(key.begin(), key.end(), owned);
        X509_PUBKEY_set0_param(X509_get_X509_PUBKEY(x), OBJ_txt2obj(draft.algorithm, 1),
                               V_ASN1_UNDEF, nullptr, owned, static_cast<int>(key.size()));
    }
    for (int i = 0; i < draft.extensions; ++i) {
        const Owned<ASN1_OBJECT, ASN1_OBJECT_free> id(
            OBJ_txt2obj(("1.2.3." + std::to_string(i)).c_str(), 1));
        const Owned<ASN1_OCTET_STRING, ASN1_OCTET_STRING_free> value(ASN1_OCTET_STRING_new());
        const Owned<X509_EXTENSION, X509_EXTENSION_free> extension(
            X509_EXTENSION_create_by_OBJ(nullptr, id.get(), 0, value.get()));
        X509_add_ext(x, extension.get(), -1);
    }
    // Signing comes last because the signature covers all fields above. It uses the draft's key
    // even where the certificate names another.
    X509_sign(x, draft.key, EVP_sha256());
    return certificate;
}

} // namespace test
