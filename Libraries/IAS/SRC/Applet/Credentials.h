// What the installation gives this machine to prove itself to cards, and the cards that it trusts.
//
// credentials.md tells how to make the file for it. Every call reads the file; without one, or with
// a wrong signature, there are no keys and no credentials. A file that is signed but can't be
// understood throws VC::CardFrameworkException "Error encountered while decoding format.".
#pragma once

#include "CoreLib/Digest.h"
#include "IAS/SRC/Values/KeyBlobs.h"

#include <string>
#include <utility>
#include <vector>

namespace IAS {

// A certificate of the terminal, the digest of its issuer's signature, and the key in it.
struct RsaIfdCredentials {
    VC::CDigest::Algorithm digest;
    VC::ByteVector certificate;
    VC::ByteVector holderData; // an object with the children 5F20, 5F4C and 06
    RsaPrivateKeyBlob key;
};
struct EcIfdCredentials {
    VC::CDigest::Algorithm digest;
    VC::ByteVector certificate; // the contents of its object
    EcPrivateKeyBlob key;
};

bool hasCredentials(); // of any kind

// The public keys of trusted cards: object identifier of the curve and uncompressed point; modulus
// and exponent.
std::vector<std::pair<std::string, VC::ByteVector>> iccEcPuKeys();
std::vector<std::pair<VC::ByteVector, VC::ByteVector>> iccRsaPuKeys();

// The credentials whose certificate that authority has issued. Throw VC::CardFrameworkException
// "Illegal parameter in function call." when there are none.
RsaIfdCredentials getRsaIfdCredentials(const VC::ByteVector& authority);
EcIfdCredentials getEcIfdCredentials(const VC::ByteVector& authority);

// The signature of a certificate in the file ".sig" beside the configured token module, which
// getEcIfdCredentials puts in the place of the certificate's own. The key is "p224", "p256", "p384"
// or "p521" of the kind "ec", or "1024", "1536" or "2048" of the kind "rsa". Empty when there is no
// such file, or a damaged one; for what its structure lacks it throws the texts of VC::CStructure.
VC::ByteVector getSignature(const std::string& key, const std::string& kind);

} // namespace IAS
