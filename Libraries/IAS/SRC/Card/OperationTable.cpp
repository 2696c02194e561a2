#include "IAS/SRC/Card/OperationTable.h"

#include "CoreLib/CardFrameworkException.h"

namespace IAS {

namespace {

const OperationRow* Find(CryptoOperation operation) {
    for (const OperationRow& row : kOperations)
        if (row.operation == operation)
            return &row;
    return nullptr;
}

constexpr bool HasRow(CryptoOperation operation) {
    for (const OperationRow& row : kOperations)
        if (row.operation == operation)
            return true;
    return false;
}
constexpr bool HaveAllRows() {
    for (int number = NoOperation; number < OperationEnd; ++number) {
        const bool isFree = number > RsaOaepSha512 && number < RsaGenerate;
        if (!isFree && !HasRow(CryptoOperation(number)))
            return false;
    }
    return true;
}
static_assert(HaveAllRows(), "an operation has no row");

} // namespace

const OperationRow& RowOf(CryptoOperation operation) {
    const OperationRow* const row = Find(operation);
    return row != nullptr ? *row : RowOf(NoOperation);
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
