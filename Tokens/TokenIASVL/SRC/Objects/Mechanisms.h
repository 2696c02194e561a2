// What the card's operations are called in PKCS#11.
#pragma once

#include "IAS/SRC/Card/CardTypes.h"

#include <p11-kit/pkcs11.h>

#include <array>

namespace TokenIAS {

struct MechanismRow {
    IAS::CryptoOperation operation;
    IAS::AsymKeyType keyType;
    CK_MECHANISM_TYPE mechanism;
    CK_FLAGS privateKeyFlags; // one of them lets a private key be used for it
    CK_FLAGS publicKeyFlags;
    CK_FLAGS curveFlags;
};

// Those who look for a mechanism or an operation take the first row that they find. Two operations
// are CKM_RSA_PKCS, one for each of the usages, and all of the OAEP family are CKM_RSA_PKCS_OAEP.
extern const std::array<MechanismRow, 28> CryptOperMap;

// Null for an operation that isn't in the table.
const MechanismRow* FindMechanism(IAS::CryptoOperation operation);

// The flags of all operations with that kind of key together.
CK_FLAGS PrivateKeyFlagsOf(IAS::AsymKeyType type);
CK_FLAGS PublicKeyFlagsOf(IAS::AsymKeyType type);

} // namespace TokenIAS
