// Reads DER certificates.
#pragma once

#include "CoreLib/Unused/X509Certificate.h"

#include <memory>

class X509CertificateParser {
public:
    // The certificate at the start of the bytes; what follows it is ignored. Null when there is
    // none that can be read, and once the program's exit handlers have ended OpenSSL.
    std::unique_ptr<X509Certificate> Parse(const ByteBuffer& bytes) const;
    std::unique_ptr<X509Certificate> Parse(const unsigned char* bytes, std::size_t length) const;
};
