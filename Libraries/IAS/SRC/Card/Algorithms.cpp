/*
 * Matches the algorithm list of a card application against kOperations, once in the constructor,
 * and keeps two maps for the lookups: from a record's reference to the operation, and from the
 * operation to the card's number for it.
 */
#include "IAS/SRC/Card/Algorithms.h"

#include "IAS/SRC/Card/OperationTable.h"

#include <algorithm>
#include <iterator>

namespace IAS {

Algorithms::Algorithms(const std::vector<CCiaInfoFile::AlgorithmInfo>& list) {
    for (const CCiaInfoFile::AlgorithmInfo& info : list) {
        const int cardId = info.algRef->getValue();
        // A row without a cardId equals no number, so the row found has one to dereference below.
        const auto* const known =
            std::find_if(std::begin(kOperations), std::end(kOperations),
                         [&](const OperationRow& row) { return row.cardId == cardId; });
        if (known == std::end(kOperations))
            continue;
        // If the list repeats a reference or an operation, the later entry replaces the earlier
        // one.
        m_operations[info.reference->getValue()] = known->operation;
        m_cardIds[known->operation] = *known->cardId;
        m_hasRsa = m_hasRsa || known->keyType == RsaKeyType;
        m_hasEc = m_hasEc || known->keyType == EcKeyType;
    }
}

CryptoOperation Algorithms::operation(int reference) const {
    const auto found = m_operations.find(reference);
    return found != m_operations.end() ? found->second : NoOperation;
}

int Algorithms::reference(CryptoOperation operation) const {
    // The map is ordered, so the lowest of several references to one operation is found.
    const auto found = std::find_if(m_operations.begin(), m_operations.end(),
                                    [&](const auto& known) { return known.second == operation; });
    return found != m_operations.end() ? found->first : -1;
}

int Algorithms::cardId(CryptoOperation operation) const {
    const auto found = m_cardIds.find(operation);
    return found != m_cardIds.end() ? found->second : -1;
}

} // namespace IAS
