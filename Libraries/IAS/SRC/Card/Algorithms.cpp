#include "IAS/SRC/Card/Algorithms.h"

#include <algorithm>
#include <iterator>

namespace IAS {

namespace {

enum Family { Rsa, Ec, NoFamily };

constexpr struct {
    CryptoOperation operation;
    unsigned char cardId;
    Family family;
} kAlgorithms[] = {
    {RsaGenerate, 0x00, Rsa},
    {RsaPkcsSign, 0x02, Rsa},
    {RsaPkcsDecrypt, 0x1A, Rsa},
    {RsaPkcsSha1, 0x12, Rsa},
    {RsaPkcsSha224, 0x32, Rsa},
    {RsaPkcsSha256, 0x42, Rsa},
    {RsaPkcsSha384, 0x52, Rsa},
    {RsaPkcsSha512, 0x62, Rsa},
    {RsaPssSha1, 0x15, Rsa},
    {RsaPssSha224, 0x35, Rsa},
    {RsaPssSha256, 0x45, Rsa},
    {RsaPssSha384, 0x55, Rsa},
    {RsaPssSha512, 0x65, Rsa},
    {RsaOaepSha1, 0x1D, Rsa},
    {RsaOaepSha224, 0x3D, Rsa},
    {RsaOaepSha256, 0x4D, Rsa},
    {RsaOaepSha384, 0x5D, Rsa},
    {RsaOaepSha512, 0x6D, Rsa},
    {EcdsaSha1, 0x14, Ec},
    {EcdsaSha224, 0x34, Ec},
    {EcdsaSha256, 0x44, Ec},
    {EcdsaSha384, 0x54, Ec},
    {EcdsaSha512, 0x64, Ec},
    {EcdhDerive, 0x0B, Ec},
    {NamelessOperation, 0x9C, NoFamily},
};

} // namespace

Algorithms::Algorithms(const std::vector<CCiaInfoFile::AlgorithmInfo>& list) {
    for (const CCiaInfoFile::AlgorithmInfo& info : list) {
        const int cardId = info.algRef->getValue();
        const auto* const known =
            std::find_if(std::begin(kAlgorithms), std::end(kAlgorithms),
                         [&](const auto& algorithm) { return algorithm.cardId == cardId; });
        if (known == std::end(kAlgorithms))
            continue;
        m_operations[info.reference->getValue()] = known->operation;
        m_cardIds[known->operation] = known->cardId;
        m_hasRsa = m_hasRsa || known->family == Rsa;
        m_hasEc = m_hasEc || known->family == Ec;
    }
}

CryptoOperation Algorithms::operation(int reference) const {
    const auto found = m_operations.find(reference);
    return found != m_operations.end() ? found->second : NoOperation;
}

int Algorithms::reference(CryptoOperation operation) const {
    const auto found = std::find_if(m_operations.begin(), m_operations.end(),
                                    [&](const auto& known) { return known.second == operation; });
    return found != m_operations.end() ? found->first : -1;
}

int Algorithms::cardId(CryptoOperation operation) const {
    const auto found = m_cardIds.find(operation);
    return found != m_cardIds.end() ? found->second : -1;
}

} // namespace IAS
