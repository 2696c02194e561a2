#include "Platform/X509CertificateParser.h"

#include <climits>

std::unique_ptr<X509Certificate> X509CertificateParser::Parse(const ByteBuffer& bytes) const {
    return Parse(bytes.GetData(), bytes.GetLength());
}

std::unique_ptr<X509Certificate> X509CertificateParser::Parse(const unsigned char* bytes,
                                                              std::size_t length) const {
    if (bytes == nullptr || length == 0 || length > LONG_MAX || !crypto::OpenSslAvailable())
        return nullptr;
    const crypto::ErrorQueueGuard guard;
    auto certificate = std::make_unique<X509Certificate>();
    const unsigned char* position = bytes;
    X509* decoded = d2i_X509(nullptr, &position, static_cast<long>(length));
    if (decoded == nullptr)
        return nullptr;
    certificate->SetX509(decoded);
    certificate->SetDEREncoded(bytes[0] == 0x30);
    return certificate;
}
