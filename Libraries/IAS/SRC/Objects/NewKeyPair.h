// A key pair that is to get a place on a card: one that the card makes, or one that it takes.
#pragma once

#include "IAS/SRC/Card/VlmCard.h"

#include <functional>
#include <memory>
#include <vector>

namespace IAS {

// Used within card transactions. Places are records with the reference of a key pair on the card
// and with what that can do. Those that it gives are copies.
class NewKeyPair {
public:
    using Place = std::unique_ptr<CCioPrivateKey>;
    using Accepts = std::function<bool(const CCioPrivateKey& place)>;

    virtual ~NewKeyPair() = default;

    virtual bool IsMadeByCard() const = 0;
    // The kinds of usage that a place has or hasn't, each as CCioKey's flags.
    virtual std::vector<int> Usages() const = 0;

    // Null when there is none: a place that holds this key, and the free one that fits best.
    virtual Place FindSame(VlmCard& card, int cia, const Accepts& accepts) const = 0;
    virtual Place FindFree(VlmCard& card, int cia, const Accepts& accepts) const = 0;

    virtual void Describe(CCioPrivateKey& record) const = 0;
    // With the place's condition for changes established.
    virtual void Put(VlmCard& card, int cia, int keyReference) const = 0;
};

} // namespace IAS
