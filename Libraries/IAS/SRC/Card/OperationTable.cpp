/*
 * Finds rows of the operation table, by operation or by family and hash, and checks the table at
 * compile time. Lookups fall back to the first row or to NoOperation instead of failing; only
 * HashOf throws, for a row without a hash.
 */
#include "IAS/SRC/Card/OperationTable.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

namespace {

constexpr const OperationRow& Find(CryptoOperation operation) {
    for (const OperationRow& row : kOperations)
        if (row.operation == operation)
            return row;
    return kOperations[0];
}

constexpr bool HaveAllRows() {
    for (int number = NoOperation; number < OperationEnd; ++number) {
        const bool isFree = number > RsaOaepSha512 && number < RsaGenerate;
        // Find gives the first row for an unknown operation, so a missing row shows as a different
        // number. The unused numbers between RsaOaepSha512 and RsaGenerate are left out.
        if (!isFree && Find(CryptoOperation(number)).operation != number)
            return false;
    }
    return true;
}
static_assert(HaveAllRows(), "an operation has no row");
static_assert(kOperations[0].operation == NoOperation, "NoOperation isn't first");

} // namespace

const OperationRow& RowOf(CryptoOperation operation) {
    return Find(operation);
}

const OperationHash& HashOf(CryptoOperation operation) {
    const OperationHash* const hash = RowOf(operation).hash;
    VC::Require(hash != nullptr, VC::ExcIllegalParameter);
    return *hash;
}

CryptoOperation OperationOf(Family family, VC::CDigest::Algorithm hash) {
    for (const OperationRow& row : kOperations)
        if (row.family == family && row.hash != nullptr && row.hash->algorithm == hash)
            return row.operation;
    return NoOperation;
}

} // namespace IAS
