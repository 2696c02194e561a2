#include "IAS/SRC/Card/OperationTable.h"

#include "CoreLib/CardFrameworkException.h"

#include <string_view>
#include <utility>

namespace IAS {

namespace {

constexpr const OperationRow* Find(CryptoOperation operation) {
    for (const OperationRow& row : kOperations)
        if (row.operation == operation)
            return &row;
    return nullptr;
}

// Whether the number has a row just if it is an operation. The compiler writes one of these here as
// "= IAS::RsaPss", and another number as "= (IAS::CryptoOperation)20".
template <CryptoOperation number>
constexpr bool IsRight() {
    const bool isOperation =
        std::string_view(__PRETTY_FUNCTION__).find("= (") == std::string_view::npos;
    return isOperation == (Find(number) != nullptr);
}
template <int... numbers>
constexpr bool AreRight(std::integer_sequence<int, numbers...>) {
    return (IsRight<CryptoOperation{numbers}>() && ...);
}
static_assert(AreRight(std::make_integer_sequence<int, 100>()), "an operation has no row");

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
