/*
 * Treats RSA and EC pairs alike for the code that puts them on a card, whether the card generates
 * them or receives them. The static functions at the end check the input and build an RsaPair or
 * EcPair from the key and its length in bits. Searching is left to KeyPlaces. TakeFree also
 * establishes the condition that Put needs, so it has to come before Put when a new place is used.
 */
#include "IAS/SRC/Objects/NewKeyPair.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Objects/KeyPlaces.h"

#include <algorithm>
#include <optional>

namespace IAS {

namespace {

using VC::ByteVector;
using VC::Require;

// A key without a public half is one that the card makes.
template <typename Record, typename Key>
class Pair : public NewKeyPair {
public:
    Pair(const Key& key, int bits) : m_key(key), m_bits(bits) {}

    // MadeRsa fills in only the exponent and MadeEc only the curve, so neither of these may count
    // as a public half by itself.
    bool IsMadeByCard() const override { return !m_key.publicKeySet(); }

    // A pair that the card has yet to make has no public key to look for. The place found is
    // cloned, and the caller owns the clone.
    Place Find(VlmCard& card, int cia, const Accepts& accepts) const override {
        if (IsMadeByCard())
            return nullptr;
        const std::optional<Record> place = KeyPlaces<Record>(card, cia).Find(m_key, accepts);
        return place ? place->clone() : nullptr;
    }
    Place TakeFree(VlmCard& card, int cia, const Accepts& accepts) const override {
        // The pair's own test runs first, so the caller's accepts sees only places that this key
        // can be in.
        return KeyPlaces<Record>(card, cia)
            .TakeFree(m_bits, [&](const Record& place) { return CanBeIn(place) && accepts(place); })
            .clone();
    }

    void Describe(CCioPrivateKey& record) const override {
        // Throws std::bad_cast when the record is for the other kind of key.
        Describe(dynamic_cast<Record&>(record));
    }

protected:
    virtual bool CanBeIn(const Record&) const { return true; }
    virtual void Describe(Record& record) const = 0;

    const Key m_key;
    const int m_bits;
};

class RsaPair : public Pair<CCioPrivateRSAKey, RsaPrivateKeyBlob> {
public:
    using Pair::Pair;

    std::array<int, 2> KindsOfUsage() const override {
        return {CCioKey::Sign | CCioKey::SignRecover | CCioKey::NonRepudiation,
                CCioKey::Decrypt | CCioKey::Unwrap};
    }
    // The filler tells the card how long a key it is to make.
    void Put(VlmCard& card, int cia, int keyReference) const override {
        // A pair that is given is complete after this one command. For one that the card makes,
        // this must come before the generation.
        card.storeRsaKeyPair(cia, IsMadeByCard() ? FillerPair(m_bits) : m_key, keyReference);
        if (IsMadeByCard())
            card.generateRsaKeyPair(cia, m_key.publicExponent, keyReference);
    }
    void Withdraw(VlmCard& card, int cia, int keyReference) const override {
        // The filler supplies private numbers of the right length, and the assignment through the
        // base class then replaces only the public ones. The place keeps its real modulus and
        // exponent.
        RsaPrivateKeyBlob left = FillerPair(m_bits);
        static_cast<RsaPublicKeyBlob&>(left) = m_key;
        card.storeRsaKeyPair(cia, left, keyReference);
    }

private:
    // A given key may lie in a larger place. One that the card makes needs a place of exactly its
    // size, unless lower sizes are allowed: 2048 bits go into a place of 4096 only then.
    bool CanBeIn(const CCioPrivateRSAKey& place) const override {
        return !IsMadeByCard() || place.modulusLength() == m_bits ||
               VlmCard::allowLowerSizeKeyGen();
    }
    void Describe(CCioPrivateRSAKey& record) const override { SetSize(record, m_bits); }
};

class EcPair : public Pair<CCioPrivateECKey, EcPrivateKeyBlob> {
public:
    using Pair::Pair;

    std::array<int, 2> KindsOfUsage() const override {
        return {CCioKey::Sign | CCioKey::NonRepudiation, CCioKey::Derive};
    }
    void Put(VlmCard& card, int cia, int keyReference) const override {
        // For a pair that the card makes, m_key holds only the curve, and storing it tells the
        // card which curve to generate on.
        card.storeEcKeyPair(cia, m_key, keyReference);
        if (IsMadeByCard())
            card.generateEcKeyPair(cia, keyReference);
    }
    void Withdraw(VlmCard& card, int cia, int keyReference) const override {
        EcPrivateKeyBlob left;
        // Copies the curve and the point only, so nothing of the private half of m_key gets into
        // what is stored.
        static_cast<EcPublicKeyBlob&>(left) = m_key;
        card.storeEcKeyPair(cia, left, keyReference);
    }

private:
    void Describe(CCioPrivateECKey& record) const override {
        SetCurve(record, VC::AsString(m_key.curve));
    }
};

} // namespace

std::unique_ptr<NewKeyPair> NewKeyPair::MadeRsa(int bits, const ByteVector& publicExponent) {
    constexpr int kSizes[] = {1024, 1536, 2048, 3072, 4096};
    // Any other size, such as 2047 or 8192, is refused before a card is involved.
    Require(std::count(std::begin(kSizes), std::end(kSizes), bits) != 0, VC::ExcIllegalParameter);
    RsaPrivateKeyBlob key;
    key.publicExponent = publicExponent;
    return std::make_unique<RsaPair>(key, bits);
}

std::unique_ptr<NewKeyPair> NewKeyPair::MadeEc(const std::string& curve) {
    const int bits = FieldSize(curve);
    Require(bits > 0, VC::ExcIllegalParameter);
    EcPrivateKeyBlob key;
    key.curve = VC::AsByteVector(curve);
    return std::make_unique<EcPair>(key, bits);
}

std::unique_ptr<NewKeyPair> NewKeyPair::Given(const RsaPrivateKeyBlob& key) {
    Require(key.publicKeySet() && key.privateKeySet(), VC::ExcIllegalParameter);
    // A modulus of 256 bytes gives 2048 bits. It must come without a leading zero, since 257 bytes
    // would count as 2056 bits and no longer fit a place of 2048.
    return std::make_unique<RsaPair>(key, key.modulus.size() * 8);
}

std::unique_ptr<NewKeyPair> NewKeyPair::Given(const EcPrivateKeyBlob& key) {
    Require(key.publicKeySet() && key.privateKeySet(), VC::ExcIllegalParameter);
    // Unlike in MadeEc an unknown curve isn't refused. Its size is 0, and TakeFree then looks for
    // the smallest place that is accepted.
    return std::make_unique<EcPair>(key, FieldSize(VC::AsString(key.curve)));
}

} // namespace IAS
