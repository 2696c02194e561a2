// Finds a key one of the places for key pairs that the card has (Card/KeyContainers.h), ties the
// key's record to it, and clears it when the key has gone.
#pragma once

#include "CoreLib/DerUniversal.h"
#include "IAS/SRC/Card/VlmCard.h"

#include <functional>
#include <optional>
#include <string>
#include <type_traits>
#include <vector>

namespace IAS {

// Those of one application for one kind of keys: Place is CCioPrivateRSAKey or CCioPrivateECKey.
// What is given are copies. Used within card transactions. Operations may ask the user, and throw
// what the card object does.
template <typename Place>
class KeyPlaces {
public:
    using PublicHalf = std::conditional_t<std::is_same_v<Place, CCioPrivateRSAKey>,
                                          RsaPublicKeyBlob, EcPublicKeyBlob>;
    // Called while nobody is asked.
    using Accepts = std::function<bool(const Place&)>;

    KeyPlaces(VlmCard& card, int cia) : m_card(card), m_cia(cia) {}

    // The first accepted place that a key uses and that has this public key.
    std::optional<Place> Find(const PublicHalf& key, const Accepts& accepts) const;
    std::optional<Place> Find(const PublicHalf& key) const {
        return Find(key, [](const Place&) { return true; });
    }
    // The smallest free place for a key of that many bits that is accepted; the first of those of
    // one size. Its condition for changes is established, and it is still free then. Throws "There
    // is no more space on the card.".
    Place TakeFree(int bits, const Accepts& accepts) const;

private:
    std::vector<Place> All(bool free) const;

    VlmCard& m_card;
    int m_cia;
};

// Make the record of a private or public key one of a key in a place on the card, with that many
// bits or on that curve. The record's reference to the place is set by the caller.
template <typename RsaRecord>
void SetSize(RsaRecord& record, int bits);
template <typename EcRecord>
void SetCurve(EcRecord& record, const std::string& curve); // with blanks between the numbers
// The curve that the record names; throws the texts of CDerOctet for what isn't a name.
template <typename EcRecord>
std::string CurveOf(const EcRecord& record) {
    return VC::CObjectIdentifier(VC::CDerOctet(record.keyInfo().parameters()));
}

// How long the numbers of a curve are, in bits: those of its points, which a place for its keys
// must take, and those of its signatures. 0 for a curve that this machine doesn't know.
int FieldSize(const std::string& curve);
int OrderSize(const std::string& curve);

// A pair of that size that is no key.
RsaPrivateKeyBlob FillerPair(int bits);

// Takes the record of a private or public key that was removed from the card. If no other record
// names its place, the pair there is replaced by one that nobody has. Failures of the card are only
// logged: the key's record has gone.
template <typename Record>
void ClearPlace(VlmCard& card, int cia, const Record& removed);

} // namespace IAS
