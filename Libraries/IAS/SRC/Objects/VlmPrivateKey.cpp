/*
 * Uses, creates, describes and removes private keys on a card. For a new key, beginUpdate stages
 * an empty record and drops an earlier pair, so attributes and pair have to be set after it;
 * endUpdate then finds a place on the card for both. A key that is there already just gets its
 * record updated. What using the key demands is kept in m_use and m_useClass, which may be
 * stricter than the record. A signature is compared with the public key before the caller gets it.
 */
#include "IAS/SRC/Objects/VlmPrivateKey.h"

#include "IAS/SRC/Card/KeyContainers.h"
#include "IAS/SRC/Card/OperationTable.h"
#include "IAS/SRC/Card/Switches.h"
#include "IAS/SRC/Objects/KeyPlaces.h"
#include "IAS/SRC/Objects/VlmPrivateEcKey.h"
#include "IAS/SRC/Objects/VlmPrivateRsaKey.h"

#include <algorithm>
#include <limits>

namespace IAS {

namespace {

using VC::ByteVector;
using VC::Require;
using Rule = CCioAccessControlRule;

constexpr int kNoConsent = -1; // the user isn't asked each time
constexpr int kAnyConsent = 0; // as the place wants it

// Only whether the user is asked matters, not how often: wanted 1 goes with offered 0 or 5, but
// not with -1. Wanted 0 goes with all of them.
bool HaveSameConsent(int wanted, int offered) {
    return wanted == kAnyConsent || (wanted == kNoConsent) == (offered == kNoConsent);
}

// More may be offered than is wanted, and an empty wish is always met. Values that occur twice
// make no difference.
bool HaveAll(const std::vector<CCioReference>& offered, const std::vector<CCioReference>& wanted) {
    return std::all_of(wanted.begin(), wanted.end(), [&](const CCioReference& each) {
        return std::any_of(offered.begin(), offered.end(), [&](const CCioReference& other) {
            return other.getValue() == each.getValue();
        });
    });
}

// These attributes belong to the place and replace what was staged. So the place has to be
// compared with the record before this, not after.
void TakeOver(CCioPrivateKey& record, const CCioPrivateKey& place) {
    record.setKeyReference(place.keyReference());
    record.setAccessControlRules(place.accessControlRules());
    record.setUserConsent(place.userConsent());
    record.setAuthIdReference(place.authIdReference());
    record.setAlgReference(place.algReference());
}

void Clear(VlmCard& card, int cia, const CCioPrivateKey& removed) {
    if (const auto* const rsa = dynamic_cast<const CCioPrivateRSAKey*>(&removed))
        ClearPlace(card, cia, *rsa);
    else
        ClearPlace(card, cia, dynamic_cast<const CCioPrivateECKey&>(removed));
}

// The commands have one byte for the reference. Out of range throws instead of being cut, since
// 256 would turn into 0 and name another key.
unsigned char CommandReference(const CCioPrivateKey& record) {
    const int reference = CardReference(record.keyReference());
    Require(reference >= 0 && reference <= std::numeric_limits<unsigned char>::max(),
            VC::ExcIllegalParameter);
    return static_cast<unsigned char>(reference);
}

} // namespace

std::shared_ptr<IPrivateKey> VlmPrivateKey::create(VlmCard& card, const ObjectHandle& handle) {
    // Looked up here only to learn the kind of key; the new object gets the handle, not this
    // record.
    const CCioPrivateKey* const record = card.getRecord<CCioPrivateKey>(handle);
    Require(record != nullptr, VC::ExcObjectNotFound);
    switch (record->choice()) {
    case CCioPrivateRSAKey::choiceTag():
        return std::make_shared<VlmPrivateRsaKey>(card, handle);
    case CCioPrivateECKey::choiceTag():
        return std::make_shared<VlmPrivateEcKey>(card, handle);
    default:
        throw VC::CardFrameworkException(VC::ExcNotImplemented);
    }
}

std::shared_ptr<IPrivateKey> VlmPrivateKey::createNew(VlmCard& card, int cia, ProtectionClass read,
                                                      ProtectionClass update, AsymKeyType type) {
    if (type == RsaKeyType)
        return std::make_shared<VlmPrivateRsaKey>(card, cia, read, update);
    Require(type == EcKeyType, VC::ExcIllegalParameter);
    return std::make_shared<VlmPrivateEcKey>(card, cia, read, update);
}

// Use is free only if updating is; any other class for updating makes it the user's. What reading
// demands has no influence, and protectionClass can still change the result.
VlmPrivateKey::VlmPrivateKey(VlmCard& card, int cia, ProtectionClass read, ProtectionClass update)
    : CardKey(card, cia, read, update), m_useClass(update == PROT_FREE ? PROT_FREE : kUserRole) {}

// ---- Protection ----

// The record stays as the card has it: what this installation wants isn't for others.
void VlmPrivateKey::LearnProtection() {
    LearnClasses();
    // A copy, because the protection below is applied to it and mustn't show in the record that
    // the card object holds.
    const std::unique_ptr<CCioPrivateKey> record = Record().clone();
    const VlmCard& card = m_record.card();
    // Both have to hold: the card is used without contacts, and the setting asks for a PIN on free
    // keys. Otherwise the use is learned from the record as it is.
    if (card.isContactless() && VlmCard::getPINProtectFreeKeys()) {
        ProtectFreeKey(*record, card.scFromProt(cia(), kUserRole));
        m_isPrivateHere = (record->flags() & CCioObject::Private) != 0;
    }
    LearnUse(*record);
}

// Keeps condition and class in step, as one is derived from the other. Create calls it as well,
// once a new key has its rules.
void VlmPrivateKey::LearnUse(const CCioPrivateKey& record) {
    m_use = VlmCard::scOfObject(record, Rule::Execute);
    m_useClass = m_record.card().protFromSC(cia(), m_use);
}

CCioSecurityCondition VlmPrivateKey::securityCondition(int accessMode) const {
    // Use is answered from m_use, since the record may demand less than this installation does.
    return accessMode == Rule::Execute ? m_use : CardKey::securityCondition(accessMode);
}

ProtectionClass VlmPrivateKey::protectionClass(int accessMode) const {
    return accessMode == Rule::Execute ? m_useClass : CardKey::protectionClass(accessMode);
}

// Changes members only. For a new key beginUpdate chooses the file by the classes for reading and
// updating, so those have to be set before it, while that for use is looked at when a place is
// sought.
void VlmPrivateKey::protectionClass(int accessMode, ProtectionClass protection) {
    VlmCard::validateProt(protection, accessMode);
    switch (accessMode) {
    case Rule::Read:
        m_read = protection;
        break;
    case Rule::Update:
        m_update = protection;
        break;
    case Rule::Execute:
        m_useClass = protection;
        break;
    default:
        throw VC::CardFrameworkException(VC::ExcIllegalParameter);
    }
}

// ---- Attributes ----

void VlmPrivateKey::alwaysAuthenticate(bool always) {
    m_record.Staged().setUserConsent(always ? 1 : kNoConsent);
}

bool VlmPrivateKey::alwaysAuthenticate() const {
    const CCioPrivateKey& record = Record();
    // kAnyConsent, which is 0, also counts as being asked; only kNoConsent doesn't. A key that
    // only signs can be forced to ask by the switch, whatever its record says.
    return (record.onlySigns() && CardSwitches::enforceAlwaysAuthenticate()) ||
           record.userConsent() != kNoConsent;
}

void VlmPrivateKey::alwaysSensitive(bool isSensitive) {
    SetAccess(CCioKey::AlwaysSensitive, isSensitive);
}

bool VlmPrivateKey::alwaysSensitive() const {
    // A record that has no access flags at all counts as always sensitive.
    return !Record().accessFlagsDefined() || HasAccess(CCioKey::AlwaysSensitive);
}

void VlmPrivateKey::cryptoOperations(const std::set<CryptoOperation>& operations) {
    std::vector<int> references;
    for (const CryptoOperation operation : operations) {
        // The hash is computed here then.
        const CryptoOperation onCard = operation == RsaPkcsMd5 ? RsaPkcsSign : operation;
        // Negative when the card has no such algorithm. For RsaPss and Ecdsa it is then left out;
        // for others the whole call fails.
        const int reference = m_record.card().algReference(cia(), onCard);
        // Cards may have these two for certain hashes only.
        const bool canBeAbsent = operation == RsaPss || operation == Ecdsa;
        Require(reference >= 0 || canBeAbsent, VC::ExcIllegalParameter);
        if (reference >= 0)
            references.push_back(reference);
    }
    // Staged at the end, so a failure in the loop leaves the former list. RsaPkcsSign and
    // RsaPkcsMd5 together give the same reference twice, which HaveAll tolerates.
    m_record.Staged().setAlgReference(references);
}

std::set<CryptoOperation> VlmPrivateKey::cryptoOperations() const {
    std::set<CryptoOperation> operations;
    for (const CCioReference& reference : Record().algReference()) {
        // One reference can stand for several operations: RsaPkcsSign brings RsaPkcsMd5 with it,
        // and one for a certain hash brings the general RsaPss or Ecdsa.
        const CryptoOperation operation =
            m_record.card().cryptoOperation(cia(), reference.getValue());
        operations.insert(operation);
        if (operation == RsaPkcsSign)
            operations.insert(RsaPkcsMd5);
        if (RowOf(operation).family == Family::Pss)
            operations.insert(RsaPss);
        if (RowOf(operation).family == Family::Ecdsa)
            operations.insert(Ecdsa);
    }
    return operations;
}

void VlmPrivateKey::decrypt(bool canDecrypt) {
    Set(CCioKey::Decrypt, canDecrypt);
}

bool VlmPrivateKey::decrypt() const {
    return Has(CCioKey::Decrypt);
}

void VlmPrivateKey::extractable(bool isExtractable) {
    // Accepts only false, and changes nothing: a key on the card can't be made extractable.
    Require(!isExtractable, VC::ExcIllegalParameter);
}

bool VlmPrivateKey::extractable() const {
    return HasAccess(CCioKey::Extractable);
}

void VlmPrivateKey::neverExtractable(bool wasNeverExtractable) {
    SetAccess(CCioKey::NeverExtractable, wasNeverExtractable);
}

bool VlmPrivateKey::neverExtractable() const {
    return HasAccess(CCioKey::NeverExtractable);
}

void VlmPrivateKey::sensitive(bool isSensitive) {
    // Accepts only true, which beginUpdate has already put into a new record.
    Require(isSensitive, VC::ExcIllegalParameter);
}

bool VlmPrivateKey::sensitive() const {
    return HasAccess(CCioKey::Sensitive);
}

void VlmPrivateKey::sign(bool canSign) {
    Set(CCioKey::Sign, canSign);
}

bool VlmPrivateKey::sign() const {
    return Has(CCioKey::Sign | CCioKey::NonRepudiation);
}

void VlmPrivateKey::signRecover(bool canRecover) {
    Set(CCioKey::SignRecover, canRecover);
}

bool VlmPrivateKey::signRecover() const {
    return Has(CCioKey::SignRecover);
}

void VlmPrivateKey::unwrap(bool canUnwrap) {
    Set(CCioKey::Unwrap, canUnwrap);
}

bool VlmPrivateKey::unwrap() const {
    return Has(CCioKey::Unwrap);
}

// ---- Use ----

KeyInUse VlmPrivateKey::InUse() const {
    // Gathers for Sign and Decipher what they need to know of the key, taken from the record as it
    // is now.
    return {m_record.card(),
            cia(),
            Type(),
            CommandReference(Record()),
            SignatureBits(),
            m_use,
            alwaysAuthenticate(),
            m_useClass,
            [this, reference = CommandReference(Record()), id = Record().iD()] {
                // Fails when no record has both this reference and this identifier any more. Both
                // were copied when the function was made, but it also holds this object, which has
                // to live as long.
                Require(IsInRecords(reference, &id), VC::ExcObjectNotFound);
            }};
}

// Empty when only others may read them.
ByteVector VlmPrivateKey::KnownNumbers(const CCioPrivateKey& record) const {
    const CCioSecurityCondition read = VlmCard::scOfObject(record, Rule::Read);
    // The same condition as for use is accepted because signing has just met it, so reading needs
    // no further authentication.
    if (!IsAlways(read) && read.encode() != m_use.encode())
        return ByteVector();
    try {
        return PublicNumbers(record);
    } catch (const VC::CardFrameworkException&) { // the signature is there all the same
        // Empty tells CheckSignature that there is nothing to compare with, and the signature is
        // accepted.
        return ByteVector();
    }
}

// Programs that share nothing with this one, as in a container, may have put another key in the
// place of this one, and nothing tells before the card has signed with it. The record is that from
// before the signature: others may have had the card since. A PIN that was verified for the check
// would stay so, and another program could sign with it.
void VlmPrivateKey::CheckSignature(const CCioPrivateKey& record, CryptoOperation operation,
                                   const ByteVector& hash, const ByteVector& signature) const {
    m_record.card().withoutAuthenticating([&] {
        const ByteVector known = KnownNumbers(record);
        // Two easy ways out: the public key isn't known, or it fits the signature.
        if (known.empty() || HasSigned(record, operation, hash, signature))
            return;
        // Some cards have another public half than that of the key.
        m_record.card().forgetPublicKeys();
        // Read from the card again. The same numbers as before mean that the card's public half
        // never fitted, and the signature is kept. Other numbers mean another key: what is
        // remembered of objects is dropped, and the caller gets an exception instead of the
        // signature.
        const ByteVector now = PublicNumbers(record);
        if (now.empty() || now == known)
            return;
        m_record.card().forgetObjects();
        throw VC::CardFrameworkException(VC::ExcObjectNotFound);
    });
}

bool VlmPrivateKey::checkCryptoParams(CryptoOperation operation,
                                      const CryptoParameters* parameters) const {
    return FitsOperation(Type(), operation, parameters);
}

ByteVector VlmPrivateKey::signature(CryptoOperation operation, const CryptoParameters* parameters,
                                    const ByteVector& data) {
    // Copied before signing, so the check compares with the key that the caller meant.
    const std::unique_ptr<CCioPrivateKey> record = Record().clone();
    ByteVector signature = Sign(InUse(), operation, parameters, data);
    CheckSignature(*record, operation, data, signature);
    return signature;
}

ByteVector VlmPrivateKey::signature(CryptoOperation operation, const CryptoParameters* parameters,
                                    const VC::CDigest& digest) {
    const std::unique_ptr<CCioPrivateKey> record = Record().clone();
    ByteVector signature = Sign(InUse(), operation, parameters, digest);
    CheckSignature(*record, operation, digest, signature);
    return signature;
}

ByteVector VlmPrivateKey::decryption(CryptoOperation operation, const CryptoParameters* parameters,
                                     const ByteVector& data) {
    return Decipher(InUse(), operation, parameters, data);
}

// ---- Changes on the card ----

void VlmPrivateKey::beginUpdate() {
    // Drops what an earlier update left, above all a pair that would otherwise go with the new
    // record.
    cancelUpdate();
    std::unique_ptr<CCioPrivateKey> fresh = EmptyRecord();
    fresh->setAccessFlags(CCioKey::Sensitive);
    // Lets any place fit, unless alwaysAuthenticate is called afterwards.
    fresh->setUserConsent(kAnyConsent);
    // Only a new key needs a file for its record; one on the card stays where it is.
    if (!m_record.IsOnCard())
        m_file = m_record.FileForNew(m_read, m_update);
    StageRecord(std::move(fresh));
}

void VlmPrivateKey::cancelUpdate() {
    CardKey::cancelUpdate();
    m_pair.reset();
}

void VlmPrivateKey::endUpdate() {
    // Record and pair are both taken out before anything can fail, so a failed update leaves
    // neither behind and has to be started again.
    const std::unique_ptr<CCioPrivateKey> record = m_record.TakeStaged();
    const std::unique_ptr<NewKeyPair> pair = std::move(m_pair);
    if (!m_record.IsOnCard()) {
        // A new key without a generated or given pair can't be created.
        Require(pair != nullptr);
        Create(*record, *pair);
        return;
    }
    m_record.card().establishSC(cia(), VlmCard::scOfObject(*record, Rule::Update), false);
    m_record.CheckChanged(*record);
    m_record.Update(*record);
}

// Whether a key with that record and that pair can be in the place.
bool VlmPrivateKey::Fits(const CCioPrivateKey& record, const NewKeyPair& pair,
                         const CCioPrivateKey& place) const {
    const auto classFor = [&](int accessMode) {
        return m_record.card().protFromSC(cia(), VlmCard::scOfObject(place, accessMode));
    };
    const ProtectionClass use = classFor(Rule::Execute);
    const auto kinds = pair.KindsOfUsage();
    // The class for updating has to be the same, but use may be stricter than wanted: a free key
    // fits into a place that demands the user. Create then learns the stricter class from the
    // record.
    return classFor(Rule::Update) == m_update && (use == m_useClass || use == kUserRole) &&
           HaveSameConsent(record.userConsent(), place.userConsent()) &&
           std::all_of(kinds.begin(), kinds.end(),
                       [&](int kind) {
                           // Both have this usage or neither has. Usages that the pair doesn't
                           // name aren't compared.
                           return ((record.usage() & kind) != 0) == ((place.usage() & kind) != 0);
                       }) &&
           HaveAll(place.algReference(), record.algReference());
}

// Whether a private key on the card has that reference, and that identifier if there is one.
bool VlmPrivateKey::IsInRecords(int keyReference, const ByteVector* id) const {
    const VlmCard& card = m_record.card();
    // Both classes are searched, as another object with the same reference may be of either.
    for (const AccessClass access : {ACCESS_PUBLIC, ACCESS_PRIVATE}) {
        for (const auto& key : card.enumPrivateKeys(cia(), access)) {
            const CCioPrivateKey* const record = card.getRecord<CCioPrivateKey>(key->objHandle());
            // Create asks by reference alone, to learn whether a place is taken; InUse also gives
            // the identifier, to notice another key in the same place.
            if (record != nullptr && CardReference(record->keyReference()) == keyReference &&
                (id == nullptr || record->iD() == *id))
                return true;
        }
    }
    return false;
}

void VlmPrivateKey::Create(CCioPrivateKey& record, const NewKeyPair& pair) {
    VlmCard& card = m_record.card();
    // Refers to the record as the caller staged it, so both searches below have to be over before
    // the record takes on attributes of the place.
    const auto fits = [&](const CCioPrivateKey& place) { return Fits(record, pair, place); };
    NewKeyPair::Place place = pair.Find(card, cia(), fits);
    // Writing the same key again could only damage what another object stands for.
    const bool isThere = place != nullptr && IsInRecords(CommandReference(*place));
    // The place holds the pair, yet no private key's record names it.
    const bool isForPublicKey = place != nullptr && !isThere;
    if (place == nullptr)
        place = pair.TakeFree(card, cia(), fits);

    // The object counts as private as soon as either using or reading it is protected.
    const bool isPrivate = m_useClass != PROT_FREE || m_read != PROT_FREE;
    record.setFlags(WithFlag(record.flags(), CCioObject::Private, isPrivate));
    record.setAccessFlags(WithFlag(record.accessFlags(), CCioKey::Local, pair.IsMadeByCard()));
    TakeOver(record, *place);
    pair.Describe(record);
    // Done before the key is written, so a record that is refused here doesn't leave a key behind.
    m_record.CheckNew(m_file, record);

    card.establishSC(cia(), VlmCard::scOfObject(*place, Rule::Update), false);
    try {
        // The key goes before the record, so that no record names a place whose key is still to
        // come.
        if (!isThere)
            pair.Put(card, cia(), CommandReference(*place));
        m_record.Create(m_file, record, Self());
    } catch (...) {
        try {
            // In a place that was found for the public key, the pair is withdrawn only if no
            // record names it: creating the record may have failed after it was written.
            if (!isForPublicKey)
                Clear(card, cia(), record);
            else if (!IsInRecords(CommandReference(*place)))
                pair.Withdraw(card, cia(), CommandReference(*place));
        } catch (...) { // the first failure tells more
        }
        throw;
    }
    // The place may demand more than was asked for, and from now on this object has to tell what
    // holds on the card.
    LearnUse(record);
}

void VlmPrivateKey::destroy() {
    // A key that was never stored has nothing to remove, and that isn't an error.
    if (!m_record.IsOnCard())
        return;
    // A copy that outlasts the deletion of the record, since clearing the place needs its
    // reference afterwards.
    const std::unique_ptr<CCioPrivateKey> removed = Record().clone();
    CommandReference(*removed); // throws while nothing is removed yet
    m_record.card().establishSC(cia(), VlmCard::scOfObject(*removed, Rule::Update), false);
    // The record goes first: if clearing the place then fails, no record is left that names a
    // damaged key.
    m_record.Delete(Self());
    Clear(m_record.card(), cia(), *removed);
}

} // namespace IAS
