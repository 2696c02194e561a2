// Brings RSA keys into a card by the older interface of card objects.
#pragma once

#include "IAS/SRC/Values/KeyBlobs.h"

namespace IAS {

class CCiaPath;
class CIasCard;

// The keys are those of a reference in the folder `path`, which must be selected. Failures are the
// card's and the texts below.

// Writes what the blob has of a key pair, in one piece where the card doesn't take it in several.
// Gives 0.
int storeKeySDO(CIasCard& card, const CCiaPath& path, const RsaPrivateKeyBlob& key,
                int keyReference);

// Has the card make a key pair. Throws VC::CardFrameworkException "Illegal parameter in function
// call." when it insists on the exponent 65537, and "An unknown error occurred." for a key that is
// for nothing known.
void generateAKP(CIasCard& card, const CCiaPath& path, const VC::ByteVector& publicExponent,
                 int keyReference);

} // namespace IAS
