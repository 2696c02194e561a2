#include "IAS/SRC/Objects/KeyOperations.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Card/SignaturePinUse.h"
#include "IAS/SRC/CardInformation/AlgorithmIdentifier.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Scu/Pkcs1.h"

#include <algorithm>
#include <iterator>

namespace IAS {

namespace {

using VC::ByteVector;
using VC::CDigest;
using VC::Require;

// Every family of operations has one for each of these, in this order.
constexpr struct {
    CDigest::Algorithm algorithm;
    const char* name;
} kHashes[] = {
    {CDigest::SHA1, "1 3 14 3 2 26"},
    {CDigest::SHA224, "2 16 840 1 101 3 4 2 4"},
    {CDigest::SHA256, "2 16 840 1 101 3 4 2 1"},
    {CDigest::SHA384, "2 16 840 1 101 3 4 2 2"},
    {CDigest::SHA512, "2 16 840 1 101 3 4 2 3"},
};

// By its first operation.
bool IsOfFamily(CryptoOperation first, CryptoOperation operation) {
    return operation >= first && operation < first + static_cast<int>(std::size(kHashes));
}

CDigest::Algorithm HashOf(CryptoOperation operation) {
    for (const CryptoOperation first : {RsaPkcsSha1, RsaPssSha1, RsaOaepSha1, EcdsaSha1})
        if (IsOfFamily(first, operation))
            return kHashes[operation - first].algorithm;
    Require(operation == RsaPkcsMd5, VC::ExcIllegalParameter);
    return CDigest::MD5;
}

// The family's operation for the hash that fits.
template <typename Fits>
CryptoOperation Find(CryptoOperation first, const Fits& fits, const char* otherwise) {
    const auto* const hash = std::find_if(std::begin(kHashes), std::end(kHashes), fits);
    Require(hash != std::end(kHashes), otherwise);
    return static_cast<CryptoOperation>(first + (hash - kHashes));
}

// ---- Commands ----

void Select(const KeyInUse& key, unsigned char use, CryptoOperation operation) {
    constexpr unsigned char kSet = 0x41;
    const unsigned char algorithm = key.card.cardAlgID(key.cia, operation);
    const unsigned char environment[] = {0x80, 0x01, algorithm, 0x84, 0x01, key.reference};
    key.card.selectDF(key.card.iasPath(key.cia), nullptr);
    key.card.ciaCard().manageSecurityEnvironment(kSet, use,
                                                 ByteVector(environment, sizeof environment));
}

// In bytes; 0 when it isn't known.
int SignatureLength(const KeyInUse& key) {
    const int length = (key.bits + 7) / 8;
    return key.type == RsaKeyType ? length : 2 * length;
}

// The card makes what the operation signs of the hash object.
ByteVector SignHash(const KeyInUse& key, CryptoOperation operation, const ByteVector& hash) {
    constexpr unsigned char kSignature = 0xB6;
    constexpr int kLongestShortAnswer = 256;
    const int length = SignatureLength(key);
    Select(key, kSignature, operation);
    CCard& card = key.card.ciaCard();
    card.performSecurityOperation(0x90, 0xA0, hash);
    ByteVector signature = card.performSecurityOperation(
        0x9E, 0x9A, CCard::nodata,
        static_cast<unsigned char>(length < kLongestShortAnswer ? length : 0));
    // Programs have made room for one of this length.
    Require(!signature.empty() && (length == 0 || signature.size() <= length));
    return signature;
}

void Establish(const KeyInUse& key) {
    key.card.establishSC(key.cia, key.condition, key.asksEachTime);
}

// Whether a PIN is still verified shows when the card signs: it isn't asked before, but for a PIN
// that holds for one signature only.
template <typename Commands>
ByteVector SignWhenAllowed(const KeyInUse& key, const Commands& sign) {
    if (!key.asksEachTime && key.protection != kSignatureRole) {
        const bool wasAssumed = key.card.establishAssumed(key.cia, key.condition);
        try {
            return sign();
        } catch (const SCU::IsoException&) {
            if (!wasAssumed)
                throw;
        }
    }
    Establish(key);
    return sign();
}

void RequireSize(const KeyInUse& key) {
    constexpr int kLongestModulus = 4096;
    Require(key.type == EcKeyType || (key.bits >= 8 && key.bits <= kLongestModulus));
}

// ---- What is signed ----

struct SignedHash {
    CryptoOperation operation;
    ByteVector hash;
};

// The card makes the DigestInfo of all hashes that it knows. The short ones may be other data, and
// are signed as they stand.
SignedHash FromDigestInfo(const ByteVector& data) {
    constexpr int kLongestPlainData = 36; // MD5 and SHA-1, one behind the other
    if (data.size() <= kLongestPlainData)
        return {RsaPkcsSign, data};
    const DigestInfo info(data);
    const std::string name = info.digestAlgorithm().algorithm();
    return {Find(
                RsaPkcsSha1, [&](const auto& hash) { return hash.name == name; },
                VC::ExcNotImplemented),
            info.digest()};
}

SignedHash WhatToSign(CryptoOperation operation, const ByteVector& data) {
    if (operation == RsaPkcsSign)
        return FromDigestInfo(data);
    if (operation == Ecdsa)
        return {
            Find(
                EcdsaSha1,
                [&](const auto& hash) { return CDigest::length(hash.algorithm) == data.size(); },
                VC::ExcIllegalParameter),
            data};
    Require(IsOfFamily(RsaPssSha1, operation), VC::ExcIllegalParameter);
    Require(data.size() == CDigest::length(HashOf(operation)), VC::ExcWrongDataLength);
    return {operation, data};
}

// For the card to finish.
ByteVector StateOf(const CDigest& digest) {
    ByteVector bitCount(0);
    ByteVector state(0);
    ByteVector rest(0);
    digest.getState(bitCount, state, rest);
    state += bitCount;
    ByteVector objects = CBerTlv(0x90, state);
    objects += CBerTlv(0x80, rest).octet();
    return objects;
}

} // namespace

bool FitsOperation(AsymKeyType type, CryptoOperation operation,
                   const CryptoParameters* parameters) {
    if (type == EcKeyType)
        return operation >= EcGenerate && operation <= EcdhDerive && parameters == nullptr;
    const bool isPss = IsOfFamily(RsaPssSha1, operation);
    if (!isPss && !IsOfFamily(RsaOaepSha1, operation)) {
        const bool isKnown = operation >= RsaPkcsDecrypt && operation <= RsaPkcsSha512;
        return (isKnown || operation == RsaGenerate) && parameters == nullptr;
    }
    const CDigest::Algorithm hash = HashOf(operation);
    return parameters != nullptr && parameters->maskHash == hash &&
           (isPss ? parameters->saltLength == CDigest::length(hash) : parameters->label.empty());
}

ByteVector Sign(const KeyInUse& key, CryptoOperation operation, const CryptoParameters* parameters,
                const ByteVector& data) {
    Require(FitsOperation(key.type, operation, parameters), VC::ExcIllegalParameter);
    const SignedHash toSign = WhatToSign(operation, data);
    RequireSize(key);
    const SignaturePinUse pinUse(key.card, key.protection == kSignatureRole);
    return SignWhenAllowed(
        key, [&] { return SignHash(key, toSign.operation, CBerTlv(0x90, toSign.hash)); });
}

ByteVector Sign(const KeyInUse& key, CryptoOperation operation, const CryptoParameters* parameters,
                const CDigest& digest) {
    Require(FitsOperation(key.type, operation, parameters) && !IsOfFamily(RsaOaepSha1, operation) &&
                digest.alg() == HashOf(operation),
            VC::ExcIllegalParameter);
    if (operation == RsaPkcsMd5) // which cards don't know
        return Sign(key, RsaPkcsSign, nullptr, IASSCU::EncodeDigestInfo(CDigest::MD5, digest));
    const ByteVector state = StateOf(digest);
    RequireSize(key);
    const SignaturePinUse pinUse(key.card, key.protection == kSignatureRole);
    return SignWhenAllowed(key, [&] { return SignHash(key, operation, state); });
}

ByteVector Decipher(const KeyInUse& key, CryptoOperation operation,
                    const CryptoParameters* parameters, const ByteVector& data) {
    constexpr unsigned char kConfidentiality = 0xB8;
    constexpr int kWrongData = 0x6A80;
    const bool isEc = key.type == EcKeyType;
    const bool deciphers = isEc ? operation == EcdhDerive
                                : operation == RsaPkcsDecrypt || IsOfFamily(RsaOaepSha1, operation);
    Require(deciphers && FitsOperation(key.type, operation, parameters), VC::ExcIllegalParameter);
    ByteVector cryptogram(static_cast<unsigned char>(isEc ? 0x00 : 0x81), 1);
    cryptogram += data;
    Establish(key);
    Select(key, kConfidentiality, operation);
    try {
        ByteVector answer = key.card.ciaCard().performSecurityOperation(0x80, 0x86, cryptogram, 0);
        Require(!isEc || !answer.empty()); // keys would be made of nothing
        return answer;
    } catch (const SCU::IsoException& refusal) {
        Require(isEc || refusal.sw12() != kWrongData, VC::ExcCiphertextInvalid);
        throw;
    }
}

} // namespace IAS
