/*
 * Measures decoding and encoding one RSA certificate, with CoreLib's DER classes and with OpenSSL.
 * Each table entry yields a closure that does one round: it decodes the shared certificate,
 * encodes it again and throws if the outcome is wrong. The certificate is made before the first
 * timed round, so generating its key doesn't count.
 */
#include "Benchmark.h"

#include <openssl/evp.h>
#include <openssl/x509.h>

#include <memory>
#include <stdexcept>

#include "CoreLib/DerOctet.h"
#include "CoreLib/tests/TestCertificate.h"

namespace {

// Made at the first call and kept until the program ends, which lets OpenSslWork hold a reference
// to it.
const test::Bytes& Certificate() {
    static const test::Bytes certificate = test::MakeCertificate(EVP_RSA_gen(2048), 78);
    return certificate;
}

void Check(bool sameBytes) {
    if (!sameBytes)
        throw std::runtime_error("The certificate was written differently.");
}

// Reads every element; the primitive ones are also marked as changed if asked.
void Walk(VC::CDerOctet& element, bool change) {
    if (element.Constructed()) {
        for (VC::CDerOctet* const child : element.SubOctetList())
            Walk(*child, change);
    } else if (change) {
        // The tag gets the value that it has already, so the encoding made anew must equal the
        // input and one check serves both variants.
        element.Tag(element.Class(), element.TagNumber());
    }
}

benchmark::Work CoreLibWork(bool change) {
    return [change, input = VC::ByteVectorBase(Certificate().data(),
                                               static_cast<int>(Certificate().size()))] {
        // Decoded afresh in each round, since Walk may leave the elements marked as changed.
        VC::CDerOctet certificate(input);
        Walk(certificate, change);
        Check(certificate.Octet() == input);
    };
}

benchmark::Work OpenSslWork(int (*encode)(X509*, unsigned char**)) {
    return [encode, &input = Certificate()] {
        // d2i_X509 moves this pointer past what it has read, so each round needs its own.
        const unsigned char* next = input.data();
        const std::unique_ptr<X509, decltype(&X509_free)> certificate(
            d2i_X509(nullptr, &next, static_cast<long>(input.size())), X509_free);
        // As this is null, the encoder allocates the buffer, which has to be freed here.
        unsigned char* encoding = nullptr;
        Check(encode(certificate.get(), &encoding) > 0);
        OPENSSL_free(encoding);
    };
}

// OpenSSL does more: d2i_X509 also makes a key object of the public key. It keeps the encoding of
// the signed part, which i2d_X509 copies and i2d_re_X509_tbs makes anew.
const benchmark::Measurement measurements[] = {
    {"2 KB certificate, CoreLib: decode, walk all elements, copy the unchanged encoding",
     [] { return CoreLibWork(false); }},
    {"2 KB certificate, CoreLib: decode, walk and change all elements, encode anew",
     [] { return CoreLibWork(true); }},
    {"2 KB certificate, OpenSSL: decode with the public key, copy the signed part's encoding",
     [] { return OpenSslWork([](X509* x, unsigned char** out) { return i2d_X509(x, out); }); }},
    {"2 KB certificate, OpenSSL: decode with the public key, encode the signed part anew",
     [] { return OpenSslWork(i2d_re_X509_tbs); }},
};

} // namespace
