// Signs and deciphers with the private keys on a card.
#pragma once

#include "IAS/SRC/Card/VlmCard.h"

#include <functional>

namespace IAS {

// What its object knows of a key when it is to be used. Nothing in it refers to the key's record.
struct KeyInUse {
    VlmCard& card;
    int cia;
    AsymKeyType type;
    unsigned char reference; // as commands name the key
    int bits;                // of the modulus, or of the curve's order; 0 for an unknown curve
    CCioSecurityCondition condition; // must hold before the card uses the key
    bool asksEachTime;
    ProtectionClass protection; // of the use: kSignatureRole has a PIN of its own
    // Throws when the reference isn't the key's any more. Called after others could have the card.
    std::function<void()> checkPlace = {};
};

// IPrivateKey tells what these do and throw. They hold for both types of keys.
bool FitsOperation(AsymKeyType type, CryptoOperation operation, const CryptoParameters* parameters);
VC::ByteVector Sign(const KeyInUse& key, CryptoOperation operation,
                    const CryptoParameters* parameters, const VC::ByteVector& data);
VC::ByteVector Sign(const KeyInUse& key, CryptoOperation operation,
                    const CryptoParameters* parameters, const VC::CDigest& digest);
// Throws "The data could not be decrypted with attempted key." for what an RSA key doesn't
// decipher.
VC::ByteVector Decipher(const KeyInUse& key, CryptoOperation operation,
                        const CryptoParameters* parameters, const VC::ByteVector& data);

} // namespace IAS
