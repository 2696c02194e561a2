// The public half of a key pair on a card, which checks the card's signatures.
#pragma once

#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Card/CardTypes.h"
#include "IAS/SRC/Scu/RsaCrypto.h"
#include "IAS/SRC/Values/KeyBlobs.h"

namespace IAS {

// What an RSA key signs in an operation of the PKCS#1 family, without the padding.
VC::ByteVector SignedBlock(CryptoOperation operation, const VC::ByteVector& hash);

// Sends no commands. The constructors throw VC::CardFrameworkExceptions for what is no key.
class PublicHalf {
public:
    explicit PublicHalf(const RsaPublicKeyBlob& key);
    explicit PublicHalf(const EcPublicKeyBlob& key);

    // Whether the pair has signed that hash with an operation of its type that the card knows. For
    // RsaPkcsSign the hash is what stands in the block. May throw VC::CardFrameworkExceptions for
    // what is no signature.
    bool HasSigned(CryptoOperation operation, const VC::ByteVector& hash,
                   const VC::ByteVector& signature) const;

private:
    // One of them has the key.
    IASSCU::CRsaCrypto m_rsa;
    VC::CEcCrypto m_ec;
};

} // namespace IAS
