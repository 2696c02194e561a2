/*
 * Chooses among the key containers that a card has for one application, ties key records to them
 * and empties them again. All lists the containers, Find picks one that holds a given public key,
 * and TakeFree picks an empty one that is large enough. Asking the user for a condition can let
 * others change the card, so what was seen before is asked of the card again afterwards, both when
 * a place is taken and when it is cleared. SetSize and SetCurve adapt a record to its new place.
 * ClearPlace overwrites what a removed record leaves behind, with FillerPair for RSA and a newly
 * generated pair for EC.
 */
#include "IAS/SRC/Objects/KeyPlaces.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CryptLib/EcCrypto.h"
#include "IAS/SRC/Card/KeyContainers.h"
#include "IAS/SRC/Commands/Failures.h"
#include "IAS/SRC/Values/BigEndian.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

#include <algorithm>
#include <cstdint>
#include <type_traits>

namespace IAS {

namespace {

using VC::ByteVector;

bool Read(VlmCard& card, int cia, const CCioKey& place, RsaPublicKeyBlob& key) {
    return card.getRsaPublicKey(cia, place, key);
}
bool Read(VlmCard& card, int cia, const CCioKey& place, EcPublicKeyBlob& key) {
    return card.getEcPublicKey(cia, place, key);
}

// The type None means that nobody gets this access, not that it is free for all. Such a place is
// passed over without asking the user.
bool IsForbidden(const CCioKey& key, int accessMode) {
    return VlmCard::scOfObject(key, accessMode).type() == CCioSecurityCondition::None;
}

// Exponents are compared as numbers, so 01 00 01 and 00 01 00 01 are both 65537 and count as the
// same. Moduli are compared byte by byte.
bool AreSame(const RsaPublicKeyBlob& one, const RsaPublicKeyBlob& other) {
    return one.modulus == other.modulus &&
           VC::BigEndianToInt<std::uint64_t>(one.publicExponent) ==
               VC::BigEndianToInt<std::uint64_t>(other.publicExponent);
}
bool AreSame(const EcPublicKeyBlob& one, const EcPublicKeyBlob& other) {
    return one.curve == other.curve && one.x == other.x && one.y == other.y;
}

// The key lies in a place, which no path leads to.
template <typename Record>
void SetNoPath(Record& record) {
    // A public key's record holds its path inside a value of type Indirect, while a private key's
    // record takes the path itself.
    if constexpr (std::is_base_of_v<CCioPublicKey, Record>) {
        CCioObjectValue value;
        value.setType(CCioObjectValue::Indirect);
        value.setValue(CCiaPath().encode());
        record.setValue(value);
    } else {
        record.setValue(CCiaPath());
    }
}

template <typename Record>
constexpr bool kIsRsa =
    std::is_same_v<Record, CCioPrivateRSAKey> || std::is_same_v<Record, CCioPublicRSAKey>;

template <typename Record>
void Overwrite(VlmCard& card, int cia, int reference, const Record& removed) {
    if constexpr (kIsRsa<Record>) {
        card.storeRsaKeyPair(cia, FillerPair(removed.modulusLength()), reference);
    } else {
        // Whatever curve the place is left on, the new pair replaces the old one.
        Succeeds([&] {
            // Only the curve is set, so that the pair generated next is on the curve of the
            // removed key if the card accepts it.
            EcPrivateKeyBlob onCurve;
            onCurve.curve = VC::AsByteVector(CurveOf(removed));
            card.storeEcKeyPair(cia, onCurve, reference);
        });
        card.generateEcKeyPair(cia, reference);
    }
}

// Overwrites what is in the place, unless a record names it.
template <typename Record>
void ClearIfUnused(VlmCard& card, int cia, const Record& removed) {
    constexpr int kLastReference = 254;
    const int reference = CardReference(removed.keyReference());
    const auto isUnused = [&] {
        return reference >= 1 && reference <= kLastReference &&
               !card.keyReferenceExists(cia, reference);
    };
    // Both tests come before the condition is established, so the user isn't asked about a place
    // that will be left alone.
    if (!isUnused() || IsForbidden(removed, CCioAccessControlRule::Update))
        return;
    card.establishSC(cia, VlmCard::scOfObject(removed, CCioAccessControlRule::Update), false);
    // While the user was asked others may have put a key there.
    if (isUnused())
        Overwrite(card, cia, reference, removed);
}

// The size is one of the member functions of CEcCrypto. If setting the parameters throws, bits is
// never assigned and the answer stays 0.
int SizeOn(const std::string& curve, int (VC::CEcCrypto::*size)() const) {
    int bits = 0;
    Succeeds([&] {
        VC::CEcCrypto crypto;
        crypto.SetParameters(curve);
        bits = (crypto.*size)();
    });
    return bits;
}

} // namespace

// No command can name a place without a number of one byte.
template <typename Place>
std::vector<Place> KeyPlaces<Place>::All(bool free) const {
    std::vector<Place> places;
    for (const CCioPrivateKey* const container : m_card.getKeyContainers(m_cia, free, !free)) {
        // The cast gives null for a container of the other kind of key, which is then left out.
        const auto* const place = dynamic_cast<const Place*>(container);
        const int reference = CardReference(container->keyReference());
        if (place != nullptr && reference >= 1 && reference <= 0xFF)
            places.push_back(*place);
    }
    return places;
}

template <typename Place>
std::optional<Place> KeyPlaces<Place>::Find(const PublicHalf& key, const Accepts& accepts) const {
    for (const Place& place : All(false)) {
        // Each call reads into a new PublicHalf, so nothing of the first reading can make the
        // second one match.
        const auto hasKey = [&] {
            PublicHalf there;
            return Read(m_card, m_cia, place, there) && AreSame(there, key);
        };
        // What is known of places that others have changed is forgotten with the second question.
        if (!IsForbidden(place, CCioAccessControlRule::Read) && hasKey() && accepts(place) &&
            m_card.keyReferenceExists(m_cia, place.keyReference()) && hasKey())
            return place;
    }
    return {};
}

// Each turn lists the places anew, because the one chosen may have been filled while the user was
// asked. The loop ends with a place that is still free, or with an exception when none fits. For
// 2048 bits and free places of 1024, 4096, 2048 and 2048 bits, the first is dropped and the third
// is taken.
template <typename Place>
Place KeyPlaces<Place>::TakeFree(int bits, const Accepts& accepts) const {
    while (true) {
        std::vector<Place> places = All(true);
        const auto isUnfit = [&](const Place& place) {
            // With bits at 0, as for an unknown curve, a place must still have a size of at least
            // 1.
            return SizeOf(place) < std::max(bits, 1) || !accepts(place);
        };
        places.erase(std::remove_if(places.begin(), places.end(), isUnfit), places.end());
        const auto smallest = std::min_element(
            places.begin(), places.end(),
            [](const Place& one, const Place& other) { return SizeOf(one) < SizeOf(other); });
        VC::Require(smallest != places.end(), VC::ExcCardFull);
        m_card.establishSC(m_cia, VlmCard::scOfObject(*smallest, CCioAccessControlRule::Update),
                           false);
        // While the user was asked others may have put a key there.
        if (!m_card.keyReferenceExists(m_cia, smallest->keyReference()))
            return *smallest;
    }
}

// The members are defined here and not in the header, so a Place without a line here would not
// link.
template class KeyPlaces<CCioPrivateRSAKey>;
template class KeyPlaces<CCioPrivateECKey>;

template <typename RsaRecord>
void SetSize(RsaRecord& record, int bits) {
    SetNoPath(record);
    record.setModulusLength(bits);
}

template void SetSize(CCioPrivateRSAKey&, int);
template void SetSize(CCioPublicRSAKey&, int);

template <typename EcRecord>
void SetCurve(EcRecord& record, const std::string& curve) {
    // The info is read, changed and written back whole, so that its other fields stay as they
    // were.
    CCioKeyInfo info = record.keyInfo();
    info.setParameters(VC::CObjectIdentifier(curve).Octet());
    record.setKeyInfo(info);
    SetNoPath(record);
}

template void SetCurve(CCioPrivateECKey&, const std::string&);
template void SetCurve(CCioPublicECKey&, const std::string&);

int FieldSize(const std::string& curve) {
    return SizeOn(curve, &VC::CEcCrypto::GetFieldSize);
}

// This can differ from the field's size: secp160r1 has a field of 160 bits and an order of 161.
int OrderSize(const std::string& curve) {
    return SizeOn(curve, &VC::CEcCrypto::GetOrderSize);
}

// The constructor of ByteVector takes the byte first and then the count. 2048 bits give a modulus
// of 256 bytes and 128 bytes for each of the five CRT numbers. Below 16 bits those would be empty.
// The modulus is even, so it can't be the product of two odd primes.
RsaPrivateKeyBlob FillerPair(int bits) {
    constexpr int kLongest = 16384;
    VC::Require(bits >= 16 && bits <= kLongest, VC::ExcIllegalParameter);
    const int length = bits / 8;
    const int half = bits / 16;
    RsaPrivateKeyBlob pair;
    pair.modulus = ByteVector(0xCC, length);
    pair.publicExponent = ByteVector(0xBB, 3);
    pair.privateExponent = ByteVector(0x55, length);
    pair.p = ByteVector(0xAA, half);
    pair.q = ByteVector(0x99, half);
    pair.dP = ByteVector(0x88, half);
    pair.dQ = ByteVector(0x77, half);
    pair.qInv = ByteVector(0x66, half);
    return pair;
}

template <typename Record>
void ClearPlace(VlmCard& card, int cia, const Record& removed) {
    // Only a failure is logged. A place that is left alone because it is in use or may not be
    // changed counts as success.
    if (!Succeeds([&] { ClearIfUnused(card, cia, removed); }))
        SCU_TRACE(WARNING, "a deleted key stays in its place " << removed.keyReference());
}

template void ClearPlace(VlmCard&, int, const CCioPrivateRSAKey&);
template void ClearPlace(VlmCard&, int, const CCioPublicRSAKey&);
template void ClearPlace(VlmCard&, int, const CCioPrivateECKey&);
template void ClearPlace(VlmCard&, int, const CCioPublicECKey&);

} // namespace IAS
