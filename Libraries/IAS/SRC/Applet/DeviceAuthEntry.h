// How terminal and card prove themselves to each other, as the card's list of ways tells it.
#pragma once

#include "CoreLib/DerOctet.h"

#include <string>

namespace IAS {

// One entry of the list: an algorithm, and the keys for it. Algorithms are the texts of object
// identifiers. A new entry has neither, and can't be encoded.
//
// What can't be read or written throws VC::CardFrameworkException "Error encountered while decoding
// format." and the texts of VC::CDerOctet and VC::CStructure. A reference outside 0 to 255 throws
// std::underflow_error or std::overflow_error.
class VlmDeviceAuth {
public:
    struct AsymmetricRef {
        unsigned char refPrivateKey = 0; // the card's, for the key agreement
        unsigned char refIccKey = 0;     // the card's, which it proves
        unsigned char refIfdCaKey = 0;   // with which the card verifies the terminal's certificate
        VC::ByteVector certAuth;         // who has to have issued that certificate
    };

    VlmDeviceAuth() = default;
    explicit VlmDeviceAuth(const VC::ByteVector& der);
    VC::ByteVector encode() const;

    std::string algorithm() const { return m_algorithm; }
    void setAlgorithm(const std::string& algorithm) { m_algorithm = algorithm; }

    // The keys: one symmetric key, or those of certificates. Asked for the other kind, the entry
    // throws.
    unsigned char symmetricRef() const;
    void setSymmetricRef(unsigned char reference);
    AsymmetricRef asymmetricRef() const;
    void setAsymmetricRef(const AsymmetricRef& reference);

private:
    std::string m_algorithm;
    VC::CDerOctet m_keyReference;
};

} // namespace IAS
