// The algorithms of a card application, and what each of them is for.
#pragma once

#include "IAS/SRC/Card/CardTypes.h"
#include "IAS/SRC/CardFiles/CiaInfoFile.h"

#include <map>
#include <vector>

namespace IAS {

// Those that this program doesn't know are left out.
class Algorithms {
public:
    Algorithms() = default; // none
    explicit Algorithms(const std::vector<CCiaInfoFile::AlgorithmInfo>& list);

    // By the references that the records of keys name them with.
    const std::map<int, CryptoOperation>& operations() const { return m_operations; }
    CryptoOperation operation(int reference) const; // NoOperation for another one

    // -1 for an operation that the application doesn't have.
    int reference(CryptoOperation operation) const;
    int cardId(CryptoOperation operation) const; // as commands name it

    bool hasRsa() const { return m_hasRsa; }
    bool hasEc() const { return m_hasEc; }

private:
    std::map<int, CryptoOperation> m_operations;
    std::map<CryptoOperation, unsigned char> m_cardIds;
    bool m_hasRsa = false;
    bool m_hasEc = false;
};

} // namespace IAS
