// A key pair that is to get a place on a card: one that the card makes, or one that it takes.
#pragma once

#include "IAS/SRC/Card/VlmCard.h"

#include <array>
#include <functional>
#include <memory>
#include <string>

namespace IAS {

// Used within card transactions. Places are as KeyPlaces tells.
class NewKeyPair {
public:
    using Place = std::unique_ptr<CCioPrivateKey>;
    using Accepts = std::function<bool(const CCioPrivateKey& place)>;

    // The card makes it. Both throw "Illegal parameter in function call." for what no card makes.
    static std::unique_ptr<NewKeyPair> MadeRsa(int bits, const VC::ByteVector& publicExponent);
    static std::unique_ptr<NewKeyPair> MadeEc(const std::string& curve);
    // The card takes it. They throw the same for keys that aren't whole.
    static std::unique_ptr<NewKeyPair> Given(const RsaPrivateKeyBlob& key);
    static std::unique_ptr<NewKeyPair> Given(const EcPrivateKeyBlob& key);

    virtual ~NewKeyPair() = default;

    virtual bool IsMadeByCard() const = 0;
    // A place is for a key if it has usage of the same kinds: flags of CCioKey.
    virtual std::array<int, 2> KindsOfUsage() const = 0;

    // A place with this very key in it; null when there is none.
    virtual Place Find(VlmCard& card, int cia, const Accepts& accepts) const = 0;
    virtual Place TakeFree(VlmCard& card, int cia, const Accepts& accepts) const = 0;

    // Says in the record of the key how long it is.
    virtual void Describe(CCioPrivateKey& record) const = 0;
    // With the place's condition for changes established.
    virtual void Put(VlmCard& card, int cia, int keyReference) const = 0;
    // Takes the private half of a key that was given out of the place, for a public key that stays.
    virtual void Withdraw(VlmCard& card, int cia, int keyReference) const = 0;
};

} // namespace IAS
