/*
 * Keeps the secrets of a user's authentication in two places: a map in this process, and records
 * in the card's cache that other processes can read. The public methods ask Private for access,
 * which gives the lock only while the card is the one the object was made for; without it some
 * throw and others do nothing. With it they build a key from application and authId and work on
 * the map, the records or both. Removal of the card empties the map and drops the cache, after
 * which access is no longer given.
 */
#include "IAS/SRC/UserAuthentication/AuthCache.h"

#include "CardTracker/CardRemovalTracker.h"
#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Applet/VlmTerminal.h"
#include "IAS/SRC/Card/ICard.h"
#include "IAS/SRC/Scu/SecureContainer.h"

#include <map>
#include <mutex>
#include <utility>

namespace IAS {

namespace {

using VC::ByteVector;
using VC::Require;

constexpr CCardCache::DataTypeTag kType = CCardCache::AuthenticationData;

// Of a shared record.
enum Tag : unsigned char { Record = 0x30, Text = 0x80, Pin = 0x81, SessionPin = 0x82 };

// The application's number comes first, as one byte: 5 with the authId 0102 gives 05 01 02.
// purgeLocal(int) relies on that byte, and the range check keeps 256 from being cut down to 0.
ByteVector MakeKey(int cia, const ByteVector& authId) {
    Require(cia >= 0 && cia <= 0xFF, VC::ExcIllegalParameter);
    ByteVector key;
    key.Append(static_cast<unsigned char>(cia));
    key += authId;
    return key;
}

// Parts that aren't asked for count as equal. With parts 1 only the PINs matter; with 0 the answer
// would be true, so compare refuses that beforehand.
bool AreEqual(const CAuthCache::AuthData& one, const CAuthCache::AuthData& other, int parts) {
    return ((parts & CAuthCache::PinPart) == 0 || one.pin == other.pin) &&
           ((parts & CAuthCache::SessionPinPart) == 0 || one.sessionPin == other.sessionPin);
}

// Which of all cards that were put into the reader the shared cache is about; empty when that has
// been lost.
ByteVector InsertionIn(const CCardCache& cache) {
    const CBerTlv use = cache.dataObject(CCardCache::CardUseData, ByteVector("00"));
    return use.isNull() ? ByteVector() : use.data().substr(0, VlmTerminal::kInsertionSize);
}

} // namespace

class CAuthCache::Private final : public CCardRemovalTracker {
public:
    // For a shared secret only the option is set. Its values are read from the shared record each
    // time, so that changes by other processes are seen.
    struct Entry {
        ShareOption shareOption = NotCached;
        // Of one that isn't shared.
        std::string text;
        IASSCU::CSecureContainer pin;
        IASSCU::CSecureContainer sessionPin;
    };

    explicit Private(ICard& card)
        : CCardRemovalTracker(card.terminal().name()), cache(card.cardCache()),
          m_insertion(InsertionIn(*cache)) {
        // Comes last, since a removal may be reported as soon as the watch runs, and onCardRemoval
        // needs the members.
        start();
    }
    // The watch has to end here: when the destructor of the base runs, the members that
    // onCardRemoval uses are gone.
    ~Private() override { stop(); }

    // Holds the lock if the card is there. In a forked process nobody watches the card, and the
    // lock may be held for ever.
    std::unique_lock<std::mutex> Access() const;

    // The rest is for those who hold the lock.
    AuthData Restore(const ByteVector& key) const;
    AuthData ReadShared(const ByteVector& key) const;
    void Share(const ByteVector& key, const AuthData& data);

    // Null once the card was removed. It must stand before m_insertion, whose initial value is
    // read from it.
    std::shared_ptr<CCardCache> cache;
    std::map<ByteVector, Entry> entries;

protected:
    void onCardRemoval(long result) override;

private:
    bool IsOfAnotherCard(const CCardCache& shared) const;

    mutable std::mutex m_mutex;
    const ByteVector m_insertion;
};

std::unique_lock<std::mutex> CAuthCache::Private::Access() const {
    if (!isRunning())
        return {};
    std::unique_lock<std::mutex> lock(m_mutex);
    // Callers learn from owns_lock that the card is no longer theirs, so the lock is given back
    // instead of throwing here.
    if (cache == nullptr || IsOfAnotherCard(*cache))
        lock.unlock();
    return lock;
}

// Another process may have opened the next card already. The secrets of this one must not get
// there.
bool CAuthCache::Private::IsOfAnotherCard(const CCardCache& shared) const {
    // Both must be known and differ. An unknown insertion on either side counts as the same card,
    // so losing that record doesn't disconnect the object.
    const ByteVector insertion = InsertionIn(shared);
    return !insertion.empty() && !m_insertion.empty() && insertion != m_insertion;
}

void CAuthCache::Private::onCardRemoval(long result) {
    // The watch was called off, which says nothing about the card, so the secrets stay. Any other
    // result counts as a removal.
    if (result == static_cast<long>(SCARD_E_CANCELLED))
        return;
    const std::lock_guard<std::mutex> lock(m_mutex);
    entries.clear();
    // With a null cache Access gives no lock any more, which is what disconnects the object for
    // good.
    const std::shared_ptr<CCardCache> shared = std::exchange(cache, nullptr);
    if (!IsOfAnotherCard(*shared))
        shared->clear();
}

CAuthCache::AuthData CAuthCache::Private::Restore(const ByteVector& key) const {
    const auto found = entries.find(key);
    if (found == entries.end())
        return {};
    const Entry& entry = found->second;
    // The entry only tells that this process saved the record. If another one has removed it
    // since, the answer is NotCached with empty secrets.
    if (entry.shareOption == Shared)
        return ReadShared(key);
    return {entry.shareOption, entry.text, entry.pin.get(), entry.sessionPin.get()};
}

CAuthCache::AuthData CAuthCache::Private::ReadShared(const ByteVector& key) const {
    const CBerTlv record = cache->dataObject(kType, key);
    if (record.isNull() || record.tag() != Tag::Record)
        return {};
    const auto valueOf = [&](Tag tag) {
        const CBerTlv element = record.getSubTlv(tag);
        return element.isNull() ? ByteVector() : element.data();
    };
    AuthData data{Shared, VC::AsString(valueOf(Tag::Text)), valueOf(Tag::Pin),
                  valueOf(Tag::SessionPin)};
    cache->decrypt(data.pin);
    cache->decrypt(data.sessionPin);
    return data;
}

// Builds the record that ReadShared takes apart: 30 around 80 for the text, 81 for the PIN and 82
// for the session PIN. A change to one needs the same in the other.
void CAuthCache::Private::Share(const ByteVector& key, const AuthData& data) {
    CBerTlv record(Tag::Record, ByteVector());
    if (!data.text.empty())
        record << CBerTlv(Tag::Text, VC::AsByteVector(data.text));
    // Takes a copy, because the encryption happens in place and the caller's data must stay as it
    // is. An empty secret gets no element, and valueOf reads a missing element as empty.
    const auto addSecret = [&](Tag tag, ByteVector secret) {
        if (secret.empty())
            return;
        cache->encrypt(secret);
        record << CBerTlv(tag, secret);
    };
    addSecret(Tag::Pin, data.pin);
    addSecret(Tag::SessionPin, data.sessionPin);
    cache->setDataObject(kType, key, record);
}

CAuthCache::CAuthCache(ICard& card) : m_private(std::make_unique<Private>(card)) {}

CAuthCache::~CAuthCache() = default;

void CAuthCache::save(int cia, const ByteVector& authId, const AuthData& data) {
    const auto access = m_private->Access();
    Require(access.owns_lock(), VC::ExcFunctionNotAllowed);
    Require(data.shareOption == OnlyHere || data.shareOption == Shared, VC::ExcIllegalParameter);
    const ByteVector key = MakeKey(cia, authId);
    Private::Entry entry;
    entry.shareOption = data.shareOption;
    if (data.shareOption == Shared) {
        m_private->Share(key, data);
    } else {
        entry.text = data.text;
        entry.pin.put(data.pin);
        entry.sessionPin.put(data.sessionPin);
    }
    // Comes after Share, so that a failure there leaves the former entry of this process in place.
    m_private->entries[key] = std::move(entry);
}

CAuthCache::AuthData CAuthCache::restore(int cia, const ByteVector& authId) const {
    const auto access = m_private->Access();
    Require(access.owns_lock(), VC::ExcFunctionNotAllowed);
    return m_private->Restore(MakeKey(cia, authId));
}

CAuthCache::AuthData CAuthCache::readShared(int cia, const ByteVector& authId) const {
    const auto access = m_private->Access();
    Require(access.owns_lock(), VC::ExcFunctionNotAllowed);
    const ByteVector key = MakeKey(cia, authId);
    // An own entry goes first: a secret saved with OnlyHere hides the record that others share
    // under the same key.
    const bool isOwn = m_private->entries.count(key) != 0;
    return isOwn ? m_private->Restore(key) : m_private->ReadShared(key);
}

void CAuthCache::purge(int cia, const ByteVector& authId) {
    const auto access = m_private->Access();
    Require(access.owns_lock(), VC::ExcObjectNotFound);
    const ByteVector key = MakeKey(cia, authId);
    m_private->entries.erase(key);
    m_private->cache->removeDataObject(kType, key);
}

void CAuthCache::purgeLocal(int cia) {
    const auto access = m_private->Access();
    if (!access.owns_lock())
        return;
    auto& entries = m_private->entries;
    // The erasing call returns the next entry, so the loop itself must not step on. A number
    // outside 0 to 255 matches nothing here, whereas MakeKey would throw.
    for (auto entry = entries.begin(); entry != entries.end();)
        entry = entry->first[0] == cia ? entries.erase(entry) : std::next(entry);
}

void CAuthCache::purgeLocal(int cia, const ByteVector& authId) {
    const auto access = m_private->Access();
    if (access.owns_lock())
        m_private->entries.erase(MakeKey(cia, authId));
}

// ---- For callers to come ----

bool CAuthCache::isConnected() const {
    return m_private->Access().owns_lock();
}

bool CAuthCache::compare(int cia, const ByteVector& authId, const AuthData& data, int parts) {
    const bool hasPin = (parts & PinPart) != 0;
    const bool hasSessionPin = (parts & SessionPinPart) != 0;
    // Checked before the lock is taken, so bad arguments are told even by a disconnected object.
    // The parts asked for are not empty from here on, hence a missing record, which reads as
    // empty, can't match.
    Require((hasPin || hasSessionPin) && !(hasPin && data.pin.empty()) &&
                !(hasSessionPin && data.sessionPin.empty()),
            VC::ExcIllegalParameter);
    const auto access = m_private->Access();
    Require(access.owns_lock(), VC::ExcFunctionNotAllowed);
    const ByteVector key = MakeKey(cia, authId);
    // An own entry decides alone; a differing one isn't followed by a look at what others share.
    if (m_private->entries.count(key) != 0)
        return AreEqual(m_private->Restore(key), data, parts);
    if (data.shareOption != Shared || !AreEqual(m_private->ReadShared(key), data, parts))
        return false;
    // Only the mark is needed, as Restore fetches the values of a shared entry from the record.
    m_private->entries[key].shareOption = Shared;
    return true;
}

void CAuthCache::purge(ShareOption option) {
    const auto access = m_private->Access();
    if (!access.owns_lock())
        return;
    // The marks of shared entries go, too, whatever the option. With OnlyHere their records stay,
    // and readShared still finds them.
    m_private->entries.clear();
    if (option == Shared)
        m_private->cache->removeDataObjects(kType);
}

void CAuthCache::setOffCardSessionPin(bool on) {
    const auto access = m_private->Access();
    if (access.owns_lock())
        m_private->cache->setOffCardSessionPin(on);
}

bool CAuthCache::getOffCardSessionPin() const {
    const auto access = m_private->Access();
    return access.owns_lock() && m_private->cache->getOffCardSessionPin();
}

} // namespace IAS
