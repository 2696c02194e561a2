// Which hash an operation of a key has.
#pragma once

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/Digest.h"
#include "IAS/SRC/Card/CardTypes.h"

#include <iterator>

namespace IAS {

struct OperationHash {
    VC::CDigest::Algorithm algorithm;
    const char* name; // of the object identifier
};
// Every family of operations has one for each of these, in this order.
inline constexpr OperationHash kHashes[] = {
    {VC::CDigest::SHA1, "1 3 14 3 2 26"},
    {VC::CDigest::SHA224, "2 16 840 1 101 3 4 2 4"},
    {VC::CDigest::SHA256, "2 16 840 1 101 3 4 2 1"},
    {VC::CDigest::SHA384, "2 16 840 1 101 3 4 2 2"},
    {VC::CDigest::SHA512, "2 16 840 1 101 3 4 2 3"},
};

// By its first operation.
inline bool IsOfFamily(CryptoOperation first, CryptoOperation operation) {
    return operation >= first && operation < first + static_cast<int>(std::size(kHashes));
}

// Throws "Illegal parameter in function call." for an operation without one.
inline VC::CDigest::Algorithm HashOf(CryptoOperation operation) {
    for (const CryptoOperation first : {RsaPkcsSha1, RsaPssSha1, RsaOaepSha1, EcdsaSha1})
        if (IsOfFamily(first, operation))
            return kHashes[operation - first].algorithm;
    VC::Require(operation == RsaPkcsMd5, VC::ExcIllegalParameter);
    return VC::CDigest::MD5;
}

} // namespace IAS
