#include "IAS/SRC/Objects/KeyOperations.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Card/OperationTable.h"
#include "IAS/SRC/Card/SignaturePinUse.h"
#include "IAS/SRC/CardInformation/AlgorithmIdentifier.h"
#include "IAS/SRC/Commands/Card.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Commands/IasTerminal.h"

#include <optional>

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
    ByteVector hash;
    ByteVector objects{}; // that bring the hash to the card, or what it takes to finish it there
};

// By the key that the card has selected.
ByteVector Compute(const KeyInUse& key, const ToSign& toSign) {
    constexpr int kLongestShortAnswer = 256;
    const int length = SignatureLength(key);
    CCard& card = key.card.ciaCard();
    card.performSecurityOperation(kHash, kHashObjects, toSign.objects);
    ByteVector signature = card.performSecurityOperation(
        kSignature, kSignedData, CCard::nodata,
        static_cast<unsigned char>(length < kLongestShortAnswer ? length : 0));
    // Programs have made room for one of this length.
    Require(!signature.empty() && (length == 0 || signature.size() <= length));
    return signature;
}

// ---- Signing with fewer commands ----

unsigned long CommandCount(const KeyInUse& key) {
    return key.card.terminal().transmitCountLocal();
}

// A card that forgets the key after each signature isn't asked for ever, and neither is one that
// others use all the time.
bool MayRepeat(const KeyInUse& key) {
    constexpr int kMostFailures = 3;
    constexpr int kLongestQuickCurve = 256; // others take longer to check than commands would
    return key.last != nullptr && key.last->failures < kMostFailures && !key.asksEachTime &&
           key.protection != kSignatureRole &&
           (key.type == RsaKeyType || (key.bits > 0 && key.bits <= kLongestQuickCurve));
}

// Another program may have selected something else meanwhile, and nothing tells: the card then
// refuses, or signs with another key. So only a signature that proves right is given.
std::optional<ByteVector> SignAgain(const KeyInUse& key, const ToSign& toSign) {
    if (!MayRepeat(key))
        return {};
    LastSignature& last = *key.last;
    if (last.publicHalf == nullptr || last.operation != toSign.operation ||
        last.commandCount != CommandCount(key))
        return {};
    const bool wasProtected = key.card.ciaCard().sm();
    ByteVector signature;
    const bool isRight = Succeeds([&] {
        signature = Compute(key, toSign);
        Require(last.publicHalf->HasSigned(toSign.operation, toSign.hash, signature));
    });
    if (isRight) {
        last.failures = 0;
        last.commandCount = CommandCount(key);
        return signature;
    }
    ++last.failures;
    last.publicHalf.reset(); // the key may be another one now
    if (wasProtected && !key.card.ciaCard().sm())
        key.card.secureMessaging(true);
    return {};
}

void Remember(const KeyInUse& key, CryptoOperation operation) {
    if (!MayRepeat(key))
        return;
    LastSignature& last = *key.last;
    // Who signs only once doesn't pay for more.
    if (last.publicHalf == nullptr && last.operation == operation) {
        try {
            last.publicHalf = key.readPublicHalf();
        } catch (...) { // the signature is there all the same
            ++last.failures;
        }
    }
    last.operation = operation;
    last.commandCount = CommandCount(key);
}

ByteVector SignAnew(const KeyInUse& key, const ToSign& toSign) {
    Select(key, kSigning, toSign.operation);
    ByteVector signature = Compute(key, toSign);
    Remember(key, toSign.operation);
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
            if (const std::optional<ByteVector> signature = SignAgain(key, toSign))
                return *signature;
            return SignAnew(key, toSign);
        } catch (const SCU::IsoException&) {
            if (!wasAssumed)
                throw;
        }
    }
    Establish(key);
    return SignAnew(key, toSign);
}

// ---- What is signed ----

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
        return {RsaPkcsSign, data};
    const DigestInfo info(data);
    const std::string name = info.digestAlgorithm().algorithm();
    const auto isNamed = [&](const OperationHash& hash) { return hash.name == name; };
    const ToSign toSign = {Find(Family::Pkcs1Signature, isNamed, VC::ExcNotImplemented),
                           info.digest()};
    // Nobody gets a signature of something else than he gave.
    Require(SignedBlock(toSign.operation, toSign.hash) == data, VC::ExcWrongDataLength);
    return toSign;
}

ToSign WhatToSign(CryptoOperation operation, const ByteVector& data) {
    if (operation == RsaPkcsSign)
        return FromDigestInfo(data);
    if (operation == Ecdsa) {
        const auto isAsLong = [&](const OperationHash& hash) {
            return CDigest::length(hash.algorithm) == data.size();
        };
        return {Find(Family::Ecdsa, isAsLong, VC::ExcIllegalParameter), data};
    }
    Require(RowOf(operation).family == Family::Pss, VC::ExcIllegalParameter);
    Require(data.size() == CDigest::length(HashOf(operation).algorithm), VC::ExcWrongDataLength);
    return {operation, data};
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
    ToSign toSign = WhatToSign(operation, data);
    toSign.objects = CBerTlv(kHash, toSign.hash);
    return SignWhenAllowed(key, toSign);
}

ByteVector Sign(const KeyInUse& key, CryptoOperation operation, const CryptoParameters* parameters,
                const CDigest& digest) {
    Require(FitsOperation(key.type, operation, parameters) &&
                RowOf(operation).family != Family::Oaep &&
                digest.alg() == HashOf(operation).algorithm,
            VC::ExcIllegalParameter);
    if (operation == RsaPkcsMd5) // which cards don't know
        return Sign(key, RsaPkcsSign, nullptr, SignedBlock(operation, digest));
    return SignWhenAllowed(key, {operation, ByteVector(digest), StateOf(digest)});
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
