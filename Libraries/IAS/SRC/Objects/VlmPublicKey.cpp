/*
 * Takes a public key from staging to the card and off it again. beginUpdate stages a record, the
 * setters and value change it, and endUpdate creates or updates the card's record from it. The
 * usage flags have to be set before value, because PutIntoPlace picks a free place by the flags
 * staged at that moment. The key itself is stored during value, before endUpdate writes the
 * record.
 */
#include "IAS/SRC/Objects/VlmPublicKey.h"

#include "IAS/SRC/Card/VlmCard.h"
#include "IAS/SRC/Objects/KeyPlaces.h"
#include "IAS/SRC/Objects/ValueFile.h"
#include "IAS/SRC/Objects/VlmPublicEcKey.h"
#include "IAS/SRC/Objects/VlmPublicRsaKey.h"

#include <algorithm>
#include <vector>

namespace IAS {

namespace {

using Rule = CCioAccessControlRule;

// The card stores whole pairs, so the public half is copied into the base part of a pair that is
// otherwise left as constructed.
void Store(VlmCard& card, int cia, const RsaPublicKeyBlob& key, int keyReference) {
    RsaPrivateKeyBlob pair;
    static_cast<RsaPublicKeyBlob&>(pair) = key;
    card.storeRsaKeyPair(cia, pair, keyReference);
}
void Store(VlmCard& card, int cia, const EcPublicKeyBlob& key, int keyReference) {
    EcPrivateKeyBlob pair;
    static_cast<EcPublicKeyBlob&>(pair) = key;
    card.storeEcKeyPair(cia, pair, keyReference);
}

// What is forbidden has no rule.
std::vector<Rule> RulesOf(const CCioPrivateKey& place) {
    std::vector<Rule> rules;
    for (const int access : {Rule::Read, Rule::Update}) {
        const CCioSecurityCondition condition = VlmCard::scOfObject(place, access);
        if (condition.type() != CCioSecurityCondition::None)
            rules.emplace_back(access, condition);
    }
    return rules;
}

} // namespace

std::shared_ptr<IPublicKey> VlmPublicKey::create(VlmCard& card, const ObjectHandle& handle) {
    const CCioPublicKey* const record = card.getRecord<CCioPublicKey>(handle);
    VC::Require(record != nullptr, VC::ExcObjectNotFound);
    if (dynamic_cast<const CCioPublicRSAKey*>(record) != nullptr)
        return std::make_shared<VlmPublicRsaKey>(card, handle);
    if (dynamic_cast<const CCioPublicECKey*>(record) != nullptr)
        return std::make_shared<VlmPublicEcKey>(card, handle);
    throw VC::CardFrameworkException(VC::ExcNotImplemented);
}

std::shared_ptr<IPublicKey> VlmPublicKey::createNew(VlmCard& card, int cia, ProtectionClass read,
                                                    ProtectionClass update, AsymKeyType type) {
    VC::Require(type == RsaKeyType || type == EcKeyType, VC::ExcIllegalParameter);
    if (type == RsaKeyType)
        return std::make_shared<VlmPublicRsaKey>(card, cia, read, update);
    return std::make_shared<VlmPublicEcKey>(card, cia, read, update);
}

VlmPublicKey::VlmPublicKey(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update)
    : CardKey(card, cia, read, update) {
    VC::Require(read == PROT_FREE, VC::ExcIllegalParameter);
}

void VlmPublicKey::beginUpdate() {
    m_record.Drop();
    // Only a new record needs a file; m_file keeps the choice for endUpdate.
    if (!m_record.IsOnCard())
        m_file = m_record.FileForNew(m_read, m_update);
    StageRecord(EmptyRecord());
}

void VlmPublicKey::endUpdate() {
    // The record is owned here from now on, so it is gone if a later step throws, and a new
    // attempt starts with beginUpdate.
    const std::unique_ptr<CCioPublicKey> record = m_record.TakeStaged();
    if (!m_record.IsOnCard()) {
        m_record.CheckNew(m_file, *record);
        m_record.Create(m_file, *record, Self());
        return;
    }
    m_record.card().establishSC(cia(), VlmCard::scOfObject(*record, Rule::Update), false);
    m_record.CheckChanged(*record);
    m_record.Update(*record);
}

template <typename Record>
void VlmPublicKey::Remove() {
    if (!m_record.IsOnCard())
        return;
    // A copy, because the record is still needed for ClearPlace after Delete has removed it from
    // the card.
    const Record removed = m_record.CurrentAs<Record>();
    VlmCard& card = m_record.card();
    const ValueFile value(card, removed.value(), m_record.Folder());
    m_record.Delete(Self());
    value.Discard();
    // Comes after Delete, since a place may be cleared only when no record names it any more.
    ClearPlace(card, cia(), removed);
}

// The template's body is visible only here, so each record type that a destroy method uses needs
// its own instantiation.
template void VlmPublicKey::Remove<CCioPublicRSAKey>();
template void VlmPublicKey::Remove<CCioPublicECKey>();

template <typename Place, typename PublicHalf>
void VlmPublicKey::PutIntoPlace(const PublicHalf& key, int bits,
                                std::initializer_list<Counterpart> counterparts) {
    const int usage = m_record.Staged().usage();
    const auto fits = [&](const Place& place) {
        return std::all_of(counterparts.begin(), counterparts.end(), [&](const Counterpart& each) {
            // Yes must meet yes, and no must meet no. An RSA key with Verify but neither Encrypt
            // nor Wrap fits a place that can sign, but not one that can also decrypt.
            return ((place.usage() & each.ofPlace) != 0) == ((usage & each.ofKey) != 0);
        });
    };
    const KeyPlaces<Place> places(m_record.card(), cia());
    // A place that has the key already is taken as it is, without the test of its usage and
    // without storing again.
    std::optional<Place> place = places.Find(key);
    if (!place) {
        place = places.TakeFree(bits, fits);
        Store(m_record.card(), cia(), key, place->keyReference());
    }
    CCioPublicKey& record = m_record.Staged();
    record.setKeyReference(place->keyReference());
    // The place's conditions become the record's own, and endUpdate later takes the one for
    // updates from there.
    record.setAccessControlRules(RulesOf(*place));
}

template void VlmPublicKey::PutIntoPlace<CCioPrivateRSAKey>(const RsaPublicKeyBlob&, int,
                                                            std::initializer_list<Counterpart>);
template void VlmPublicKey::PutIntoPlace<CCioPrivateECKey>(const EcPublicKeyBlob&, int,
                                                           std::initializer_list<Counterpart>);

} // namespace IAS
