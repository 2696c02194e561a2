#include "IAS/SRC/Objects/KeyOperations.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Card/OperationTable.h"
#include "IAS/SRC/Card/SignaturePinUse.h"
#include "IAS/SRC/CardInformation/AlgorithmIdentifier.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/CardException.h"

namespace IAS {

namespace {

using VC::ByteVector;
using VC::CDigest;
using VC::Require;

// ---- Commands ----

enum Use : unsigned char { kSigning = 0xB6, kDeciphering = 0xB8 };

void Select(const KeyInUse& key, Use use, CryptoOperation operation) {
    constexpr unsigned char kSet = 0x41, kAlgorithm = 0x80, kKey = 0x84;
    const unsigned char algorithm = key.card.cardAlgID(key.cia, operation);
    const unsigned char environment[] = {kAlgorithm, 1, algorithm, kKey, 1, key.reference};
    key.card.selectDF(key.card.iasPath(key.cia), nullptr);
    key.card.ciaCard().manageSecurityEnvironment(kSet, use,
                                                 ByteVector(environment, sizeof environment));
}

// What the card is to make, and of what.
enum Data : unsigned char {
    kHash = 0x90,
    kHashObjects = 0xA0, // a hash, or what is left to do for it
    kRestOfMessage = 0x80,
    kSignedData = 0x9A,
    kSignature = 0x9E,
    kPlaintext = 0x80,
    kCryptogram = 0x86,
};

// In bytes; 0 when it isn't known.
int SignatureLength(const KeyInUse& key) {
    const int length = (key.bits + 7) / 8;
    return key.type == RsaKeyType ? length : 2 * length;
}

// What the card is to sign.
struct ToSign {
    CryptoOperation operation;
    ByteVector objects; // that bring the hash to the card, or what it takes to finish it there
};

// Selects the key also when it signs again: another program may have selected its own meanwhile.
ByteVector Compute(const KeyInUse& key, const ToSign& toSign) {
    constexpr int kLongestShortAnswer = 256;
    const int length = SignatureLength(key);
    Select(key, kSigning, toSign.operation);
    CCard& card = key.card.ciaCard();
    card.performSecurityOperation(kHash, kHashObjects, toSign.objects);
    ByteVector signature = card.performSecurityOperation(
        kSignature, kSignedData, CCard::nodata,
        static_cast<unsigned char>(length < kLongestShortAnswer ? length : 0));
    // Programs have made room for one of this length.
    Require(!signature.empty() && (length == 0 || signature.size() <= length));
    return signature;
}

// ---- Conditions ----

// While the user is asked others may put another key in the place of this one.
void CheckPlace(const KeyInUse& key, unsigned transactionBefore) {
    if (key.card.transactionCount() != transactionBefore && key.checkPlace)
        key.checkPlace();
}

void Establish(const KeyInUse& key) {
    const unsigned transaction = key.card.transactionCount();
    key.card.establishSC(key.cia, key.condition, key.asksEachTime);
    CheckPlace(key, transaction);
}

bool EstablishAssumed(const KeyInUse& key) {
    const unsigned transaction = key.card.transactionCount();
    const bool wasAssumed = key.card.establishAssumed(key.cia, key.condition);
    CheckPlace(key, transaction);
    return wasAssumed;
}

void RequireSize(const KeyInUse& key) {
    constexpr int kLongestModulus = 4096;
    Require(key.type == EcKeyType || (key.bits >= 8 && key.bits <= kLongestModulus));
}

// Whether a PIN is still verified shows when the card signs, or refuses with 6982: it isn't asked
// before, but for a PIN that holds for one signature only.
ByteVector SignWhenAllowed(const KeyInUse& key, const ToSign& toSign) {
    RequireSize(key);
    const bool takesSignaturePin = key.protection == kSignatureRole;
    const SignaturePinUse pinUse(key.card, takesSignaturePin);
    if (!key.asksEachTime && !takesSignaturePin) {
        const bool wasAssumed = EstablishAssumed(key);
        try {
            return Compute(key, toSign);
        } catch (const SCU::IsoException&) {
            if (!wasAssumed)
                throw;
        }
    }
    Establish(key);
    return Compute(key, toSign);
}

// ---- What is signed ----

// What an RSA key signs in an operation of the PKCS#1 family, without the padding.
ByteVector SignedBlock(CryptoOperation operation, const ByteVector& hash) {
    if (operation == RsaPkcsSign)
        return hash;
    Require(RowOf(operation).family == Family::Pkcs1Signature, VC::ExcIllegalParameter);
    DigestInfo info;
    info.setDigestAlgorithm(CAlgId(HashOf(operation).name, ByteVector("0500")));
    info.setDigest(hash);
    return info.encode();
}

ToSign WithHash(CryptoOperation operation, const ByteVector& hash) {
    return {operation, CBerTlv(kHash, hash)};
}

// The family's operation for the hash that fits, of those that cards know.
template <typename Fits>
CryptoOperation Find(Family family, const Fits& fits, const char* otherwise) {
    for (const OperationRow& row : kOperations)
        if (row.family == family && row.cardId && row.hash != nullptr && fits(*row.hash))
            return row.operation;
    throw VC::CardFrameworkException(otherwise);
}

// The card makes the DigestInfo of all hashes that it knows. The short ones may be other data, and
// are signed as they stand.
ToSign FromDigestInfo(const ByteVector& data) {
    constexpr int kLongestPlainData = 36; // MD5 and SHA-1, one behind the other
    if (data.size() <= kLongestPlainData)
        return WithHash(RsaPkcsSign, data);
    const DigestInfo info(data);
    const std::string name = info.digestAlgorithm().algorithm();
    const auto isNamed = [&](const OperationHash& hash) { return hash.name == name; };
    const CryptoOperation operation = Find(Family::Pkcs1Signature, isNamed, VC::ExcNotImplemented);
    // Nobody gets a signature of something else than he gave.
    Require(SignedBlock(operation, info.digest()) == data, VC::ExcWrongDataLength);
    return WithHash(operation, info.digest());
}

ToSign WhatToSign(CryptoOperation operation, const ByteVector& data) {
    if (operation == RsaPkcsSign)
        return FromDigestInfo(data);
    if (operation == Ecdsa) {
        const auto isAsLong = [&](const OperationHash& hash) {
            return CDigest::length(hash.algorithm) == data.size();
        };
        return WithHash(Find(Family::Ecdsa, isAsLong, VC::ExcIllegalParameter), data);
    }
    Require(RowOf(operation).family == Family::Pss, VC::ExcIllegalParameter);
    Require(data.size() == CDigest::length(HashOf(operation).algorithm), VC::ExcWrongDataLength);
    return WithHash(operation, data);
}

// For the card to finish.
ByteVector StateOf(const CDigest& digest) {
    ByteVector bitCount;
    ByteVector state;
    ByteVector rest;
    digest.getState(bitCount, state, rest);
    state += bitCount;
    ByteVector objects = CBerTlv(kHash, state);
    objects += CBerTlv(kRestOfMessage, rest).octet();
    return objects;
}

} // namespace

bool FitsOperation(AsymKeyType type, CryptoOperation operation,
                   const CryptoParameters* parameters) {
    const OperationRow& row = RowOf(operation);
    if (row.keyType != type || row.family == Family::None)
        return false;
    const bool isPss = row.family == Family::Pss;
    if (!isPss && row.family != Family::Oaep)
        return parameters == nullptr;
    if (row.hash == nullptr || parameters == nullptr)
        return false;
    const CDigest::Algorithm hash = row.hash->algorithm;
    return parameters->maskHash == hash &&
           (isPss ? parameters->saltLength == CDigest::length(hash) : parameters->label.empty());
}

ByteVector Sign(const KeyInUse& key, CryptoOperation operation, const CryptoParameters* parameters,
                const ByteVector& data) {
    Require(FitsOperation(key.type, operation, parameters), VC::ExcIllegalParameter);
    return SignWhenAllowed(key, WhatToSign(operation, data));
}

ByteVector Sign(const KeyInUse& key, CryptoOperation operation, const CryptoParameters* parameters,
                const CDigest& digest) {
    Require(FitsOperation(key.type, operation, parameters) &&
                RowOf(operation).family != Family::Oaep &&
                digest.alg() == HashOf(operation).algorithm,
            VC::ExcIllegalParameter);
    if (operation == RsaPkcsMd5) // which cards don't know
        return Sign(key, RsaPkcsSign, nullptr, SignedBlock(operation, digest));
    return SignWhenAllowed(key, {operation, StateOf(digest)});
}

ByteVector Decipher(const KeyInUse& key, CryptoOperation operation,
                    const CryptoParameters* parameters, const ByteVector& data) {
    const bool isEc = key.type == EcKeyType;
    const Family family = RowOf(operation).family;
    const bool deciphers =
        family == Family::Pkcs1Encryption || family == Family::Oaep || family == Family::Ecdh;
    Require(deciphers && FitsOperation(key.type, operation, parameters), VC::ExcIllegalParameter);
    const unsigned char kindOfPadding = isEc ? 0x00 : 0x81;
    ByteVector cryptogram(kindOfPadding, 1);
    cryptogram += data;
    const SignaturePinUse pinUse(key.card, key.protection == kSignatureRole);
    Establish(key);
    Select(key, kDeciphering, operation);
    try {
        ByteVector answer =
            key.card.ciaCard().performSecurityOperation(kPlaintext, kCryptogram, cryptogram, 0);
        Require(!isEc || !answer.empty()); // keys would be made of nothing
        return answer;
    } catch (const SCU::IsoException& refusal) {
        Require(isEc || refusal.sw12() != StatusWord::WrongData, VC::ExcCiphertextInvalid);
        throw;
    }
}

} // namespace IAS
