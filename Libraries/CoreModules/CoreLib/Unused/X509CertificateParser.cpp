/*
 * Both overloads end in a single OpenSSL read, whose handle is wrapped in a new X509Certificate or
 * turned into null on failure.
 */
#include "CoreLib/Unused/X509CertificateParser.h"

#include <climits>

std::unique_ptr<X509Certificate> X509CertificateParser::Parse(const ByteBuffer& bytes) const {
    return Parse(bytes.GetData(), bytes.GetLength());
}

std::unique_ptr<X509Certificate> X509CertificateParser::Parse(const unsigned char* bytes,
                                                              std::size_t length) const {
    if (bytes == nullptr || length > INT_MAX)
        return nullptr;
    const auto read = VC::Certificate::Read({bytes, static_cast<int>(length)});
    if (!read)
        return nullptr;
    auto certificate = std::make_unique<X509Certificate>();
    // The object gets a reference of its own, as the first still belongs to `read`.
    X509_up_ref(read->Handle());
    certificate->SetX509(read->Handle());
    certificate->SetDEREncoded(bytes[0] == 0x30);
    return certificate;
}
