/*
 * Keeps this process's view of an open card in step with other processes that use the same card,
 * through a shared cache. Begin compares what the cache has with what this session remembers; if
 * nothing differs it goes on without asking the card, otherwise it checks the card, the channel,
 * the record of the last change and the markers, in that order. End passes on what the transaction
 * has changed, above all the channel's state. Commands belong between the two, because the channel
 * and the object marker are only known to be current there.
 */
#include "IAS/SRC/Card/SharedSession.h"

#include "IAS/SRC/Applet/ISmDualAuth.h"
#include "IAS/SRC/Applet/VlmAppletSelector.h"
#include "IAS/SRC/Card/ResumedChannel.h"
#include "IAS/SRC/Commands/CardException.h"

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

constexpr char kLastUpdate[] = "3F000002";
// Longer records are cut to this many bytes, so a shared one of 39 bytes is surely whole, while
// one of 40 may have lost its end; JoinLastUpdate refuses the latter.
constexpr int kLongestShared = 40;
constexpr char kCardUse[] = "00"; // the keys under which the cache has it,
constexpr char kChange[] = "01";  // and the last change that the card doesn't tell of

// The record of the last change as processes compare it.
ByteVector Shared(const ByteVector& lastUpdate) {
    // A card with an empty record still gets a value here, since an empty one in the cache means
    // that nobody has stored any yet.
    return lastUpdate.empty() ? ByteVector("00") : lastUpdate.substr(0, kLongestShared);
}

// The bytes are in the machine's own order and as many as the type has, so two numbers compare
// equal only when both sides use the same integer type.
template <typename Number>
ByteVector Bytes(Number number) {
    return ByteVector(reinterpret_cast<const unsigned char*>(&number), sizeof number);
}

} // namespace

// ---- What others have done ----

// All that Begin would compare.
bool SharedSession::IsAsLeft(const CCardCache::Traces& traces) const {
    // Zero never counts as "as left", so Begin then takes its long way.
    const std::uint64_t user = m_use.Look();
    return user != 0 && m_terminal->resetCount() == m_resetCount &&
           !(UseFrom(traces.cardUse) != Use{Bytes(user), m_insertion}) &&
           traces.lastUpdate == Shared(m_lastUpdate) && traces.objectsMarker == m_objectsMarker &&
           traces.authenticationsMarker == m_authenticationsMarker;
}

// A command is protected before it waits for the card, and by nothing that others could change
// until then.
bool SharedSession::HasNoChannel(const CCardCache::Traces& traces) const {
    // Three reasons speak against a look: a channel that others have shared, commands that all
    // need one, and one that is still active here.
    return traces.smState.empty() && !m_needsChannel && !m_deviceAuth.channel->active();
}

bool SharedSession::BeginLook() {
    const CCardCache::Traces traces = m_cache->check(ByteVector(kCardUse));
    // While this is set, marker() answers for objects from the member instead of the cache.
    m_isObjectsMarkerCurrent = IsAsLeft(traces) && HasNoChannel(traces);
    if (m_isObjectsMarkerCurrent)
        m_card.onBeginTransaction();
    return m_isObjectsMarkerCurrent;
}

void SharedSession::EndLook() {
    m_isObjectsMarkerCurrent = false;
}

bool SharedSession::Resume() {
    const CCardCache::Traces traces = m_cache->check(ByteVector(kCardUse));
    // Unlike BeginLook this doesn't ask about the session's own channel, and doesn't call
    // onBeginTransaction, as the look before it has done both.
    m_isObjectsMarkerCurrent = IsAsLeft(traces) && traces.smState.empty();
    m_isChannelShared = !traces.smState.empty();
    return m_isObjectsMarkerCurrent;
}

SharedSession::Changes SharedSession::Begin() {
    const CCardCache::Traces traces = m_cache->check(ByteVector(kCardUse));
    // The short way: no command to the card, and nothing to report. Only the channel is taken over
    // again, as its state may have moved on.
    if (IsAsLeft(traces)) {
        m_isObjectsMarkerCurrent = true;
        m_card.onBeginTransaction();
        TakeOverChannel(traces.smState);
        return {};
    }
    // Others may have changed the object table, which these places were taken from.
    m_places.clear();
    // Read before the card is checked and stored only near the end: a reset in between leaves an
    // older number behind, and the next Begin notices it. A failure on the way has the same
    // effect.
    const unsigned resetCount = m_terminal->resetCount();
    const bool wasReset = resetCount != m_resetCount;
    CheckCard();
    m_card.onBeginTransaction();
    const Use use = CurrentUse();
    const Use last = RememberedUse();
    const bool wasOthers = last != use;
    // A channel from before the reset or from another use must not be resumed, so it goes from the
    // cache before SharedChannel is asked below. The record is read after that, when it is settled
    // whether commands are protected.
    if (wasReset || wasOthers)
        m_cache->setSmState(ByteVector());
    TakeOverChannel(SharedChannel());
    if (wasReset || wasOthers || Shared(m_lastUpdate) != m_cache->lastUpdate())
        RefreshLastUpdate();
    // A reset is all that tells of programs that share nothing with this one.
    if (wasReset || wasOthers)
        m_cache->updateMarker(TriesMarker);
    // Comes after all that may fail in reading the record, so that after an exception the next
    // Begin still finds the use to be another's.
    if (wasOthers)
        Remember(use);
    m_resetCount = resetCount;

    // Who was killed before telling of a change has left the card to be reset.
    const unsigned objects = std::exchange(m_objectsMarker, m_cache->marker(ObjectsMarker));
    // The markers are fetched after RefreshLastUpdate, which may count both up itself; its caller
    // so learns of that, too. With 7 remembered and 9 in the cache the change is reported, and 9
    // is remembered.
    const unsigned authentications =
        std::exchange(m_authenticationsMarker, m_cache->marker(AuthenticationsMarker));
    m_isObjectsMarkerCurrent = true;
    return {wasReset || m_objectsMarker != objects,
            wasReset || m_authenticationsMarker != authentications};
}

// The count goes to the cache but not to m_objectsMarker, so the next Begin finds a difference and
// reports it to this process as well.
void SharedSession::End() {
    // Not before: what this process has read in the transaction counts as outdated, too.
    if (std::exchange(m_isOutdated, false))
        m_cache->updateMarker(ObjectsMarker);
    m_isObjectsMarkerCurrent = false;
    PublishChannel();
}

unsigned SharedSession::marker(MarkerCounter counter) const {
    const bool isKnown = counter == ObjectsMarker && m_isObjectsMarkerCurrent;
    return isKnown ? m_objectsMarker : m_cache->marker(counter);
}

unsigned SharedSession::updateMarker(MarkerCounter counter) {
    // After counting objects the remembered marker is out of date. marker() then asks the cache,
    // and the next Begin reports the change here too, unlike after Announce.
    m_isObjectsMarkerCurrent = m_isObjectsMarkerCurrent && counter != ObjectsMarker;
    return m_cache->updateMarker(counter);
}

void SharedSession::Announce(MarkerCounter counter) {
    const unsigned marker = m_cache->updateMarker(counter);
    if (counter == ObjectsMarker)
        m_objectsMarker = marker;
    else if (counter == AuthenticationsMarker)
        m_authenticationsMarker = marker;
}

// Beside the terminal's own check: after a reset the card tells its number to everybody, unless it
// wants a channel for that. No password or key goes with these commands.
void SharedSession::CheckCard() {
    if (m_terminal->resetCount() == m_resetCount)
        return;
    // The card has lost its side of the channel with the reset.
    m_deviceAuth.channel->reset();
    bool isSame = true;
    try {
        // A card object of its own, directly on the terminal, so that the command doesn't pass
        // through m_card and its channel. When the card refuses to be read, isSame stays true;
        // only a number that differs ends in an exception.
        CCiaCard card(*m_terminal);
        isSame = CCiaFile(card, CCiaPath::ofFile(kSerialNumber)).read() == m_serialNumber;
    } catch (const SCU::IsoException&) {
    }
    Require(isSame, VC::ExcCardRemoved);
}

SharedSession::Use SharedSession::CurrentUse() {
    return {Bytes(m_use.Take()), m_insertion};
}

SharedSession::Use SharedSession::RememberedUse() const {
    return UseFrom(m_cache->dataObject(CCardCache::CardUseData, ByteVector(kCardUse)));
}

SharedSession::Use SharedSession::UseFrom(const CBerTlv& use) const {
    if (use.isNull())
        return {};
    const ByteVector value = use.data();
    // The value is the insertion with the user behind it, as Remember writes it. With an insertion
    // of 4 bytes, a value of 12 gives those 4 and a user of 8.
    const int size = m_insertion.size();
    return {value.substr(size, value.size()), value.substr(0, size)};
}

void SharedSession::Remember(const Use& use) {
    ByteVector value = use.insertion;
    value += use.user;
    m_cache->setDataObject(CCardCache::CardUseData, ByteVector(kCardUse), CBerTlv(0x04, value));
}

SharedSession::Place SharedSession::PlaceOf(const ByteVector& identifier) {
    const auto known = m_places.find(identifier);
    if (known != m_places.end())
        return known->second;
    Place place{};
    m_objectTable->location(identifier, &place.cia, &place.file, &place.entry);
    // Entered only when location hasn't thrown, so a failed search is repeated the next time.
    return m_places[identifier] = place;
}

// ---- The record of the last change ----

std::shared_ptr<CCiaFile> SharedSession::LastUpdateFile() {
    // The content isn't shared through the cache: this file is read to find out whether the cache
    // is still right.
    return getSharedFile(CCiaPath::ofFile(kLastUpdate), false);
}

ByteVector SharedSession::readLastUpdate() {
    constexpr int kUsualLength = 64;
    const std::shared_ptr<CCiaFile> file = LastUpdateFile();
    // Without this the file object could answer with what it read before another process wrote.
    file->clearCache();
    file->setUsualLength(kUsualLength);
    const ByteVector content = file->readTLV();
    // Bytes behind the last object don't belong to the record and must not make two equal ones
    // differ.
    return content.substr(0, CBerTlv::endOfObjects(content));
}

// What the other processes know; false when that isn't everything.
bool SharedSession::JoinLastUpdate() {
    const ByteVector lastUpdate = m_cache->lastUpdate();
    if (lastUpdate.empty() || lastUpdate.size() >= kLongestShared)
        return false;
    m_objectTable->init(lastUpdate);
    m_lastUpdate = lastUpdate;
    return true;
}

void SharedSession::RefreshLastUpdate() {
    const ByteVector lastUpdate = readLastUpdate();
    const ByteVector shared = Shared(lastUpdate);
    const ByteVector known = m_cache->lastUpdate();
    // Asked before ClearCache, which empties the cache that holds the answer.
    const bool isUntold = !IsLastChangeKnown();
    // A cache without one has been cleared already.
    if (shared != known && !known.empty())
        ClearCache();
    // Stored after the clearing, which would otherwise take it away again.
    if (shared != known)
        m_cache->setLastUpdate(shared);
    m_objectTable->init(shared);
    if (isUntold)
        ForgetUntold();
    m_lastUpdate = lastUpdate;
}

// Keeps the PINs that programs remember.
void SharedSession::ForgetUntold() {
    // Only what was read from files and the public keys go; other kinds of data stay.
    for (const auto type : {CCardCache::FileData, CCardCache::PublicKeyData})
        m_cache->removeDataObjects(type);
    for (const auto counter : {AuthenticationsMarker, ObjectsMarker})
        m_cache->updateMarker(counter);
    m_objectTable->clear();
    // Last, so that after a failure above the change still counts as unknown and the next
    // RefreshLastUpdate repeats the work.
    RememberLastChange();
}

bool SharedSession::IsLastUpdateNew() {
    // Compares whole records, not their first 40 bytes, so a difference further behind counts,
    // too. Cached data and markers are left as they are.
    const ByteVector known = std::exchange(m_lastUpdate, readLastUpdate());
    if (m_lastUpdate == known)
        return false;
    m_cache->setLastUpdate(Shared(m_lastUpdate));
    m_objectTable->init(Shared(m_lastUpdate));
    return true;
}

void SharedSession::LastUpdateWritten(const ByteVector& record) {
    const ByteVector shared = Shared(record);
    m_cache->setLastUpdate(shared);
    // The table keeps its content and only gets the new thumbprint, since the change is this
    // process's own. With the record remembered as well, the next Begin sees no difference.
    m_objectTable->changeThumbprint(shared);
    m_lastUpdate = record;
}

void SharedSession::LastUpdateNotWritten() {
    // Announced first, so that the number remembered next includes this change and isn't taken for
    // an untold one.
    m_use.AnnounceChange();
    RememberLastChange();
}

// Of those that the record doesn't tell of.
bool SharedSession::IsLastChangeKnown() const {
    const std::uint32_t change = m_use.LastChange();
    const CBerTlv known = m_cache->dataObject(CCardCache::CardUseData, ByteVector(kChange));
    // With nothing stored, only 0 counts as known: a number of 3 means changes that nobody here
    // has seen.
    return known.isNull() ? change == 0 : known.data() == Bytes(change);
}

void SharedSession::RememberLastChange() {
    m_cache->setDataObject(CCardCache::CardUseData, ByteVector(kChange),
                           CBerTlv(0x04, Bytes(m_use.LastChange())));
}

// Keeps what isn't read from files.
void SharedSession::ClearCache() {
    const ByteVector aid = m_cache->aid();
    m_selector->cache(); // others may have newer passwords
    m_cache->clear();
    if (!aid.empty())
        m_cache->setAid(aid);
    m_selector->cache();
    // Clearing may have removed the channel's state, which the other processes need to go on with
    // it.
    PublishChannel();
}

// ---- The channel ----

void SharedSession::secureMessaging(bool on) {
    CIasSecureMessaging& channel = *m_deviceAuth.channel;
    // Whether commands go through the channel now is another question than whether it is open: an
    // active channel may be switched off, and then smon is enough.
    const bool wasOn = m_card.sm();
    if (on && wasOn) {
        // One that a password has opened doesn't tell the card who the terminal is.
        if (channel.iasVersion() == CIasSecureMessaging::Version3 && !m_isDeviceRefused)
            Authenticate();
    } else if (on && channel.active()) {
        m_card.smon();
    } else if (on) {
        m_card.establishSecureMessaging();
        Require(m_card.sm());
    } else if (wasOn) {
        if (!channel.interruptible()) {
            channel.reset();
            m_card.establishSecureMessaging();
        }
        m_card.smoff();
    }
    PublishChannel();
}

void SharedSession::ResetCard() {
    m_card.reset();
    // m_resetCount isn't updated here, so the next Begin still sees the reset and reports both
    // kinds of changes.
    CheckCard();
    m_selector->selectAid(true);
    PublishChannel();
}

// Opens the channel by this installation's keys, within the one that the card has. When that fails
// the card keeps the other.
void SharedSession::Authenticate() {
    CIasSecureMessaging& channel = *m_deviceAuth.channel;
    std::unique_ptr<ResumedChannel> before;
    if (m_card.sm()) {
        // Takes a copy of the current state, because the reset below ends the session's own
        // channel. The commands that open the new one go through the copy meanwhile.
        before = std::make_unique<ResumedChannel>(m_card.secureMessageHandler()->save());
        m_card.setSecureMessageHandler(before.get());
    }
    channel.reset();
    try {
        dynamic_cast<ISmDualAuth&>(channel).establishNoAuth(m_card);
    } catch (...) {
        // Keeps secureMessaging from trying again with each call, until Reset. A channel that
        // isn't an ISmDualAuth ends here, too, as the cast throws.
        m_isDeviceRefused = true;
        // The card must let go of `before`, which is destroyed when this method returns.
        m_card.setSecureMessageHandler(&channel);
        m_card.smoff();
        if (!before)
            return;
        // Saved anew rather than taken from the first record, since the commands of the failed
        // attempt have gone through it.
        channel.restore(before->save());
        m_card.smon();
    }
}

// Whatever opened the card's channel, it goes on as this installation's.
void SharedSession::AdoptChannel() {
    CIasSecureMessaging& channel = *m_deviceAuth.channel;
    CSecureMessaging* const current = m_card.secureMessageHandler();
    if (current == &channel)
        return;
    // Copied before the handler is exchanged; a channel that is switched off or inactive leaves
    // this installation's state untouched.
    if (m_card.sm() && current->active())
        channel.restore(current->save());
    m_card.setSecureMessageHandler(&channel);
}

// Empty when there is none.
ByteVector SharedSession::SharedChannel() const {
    try {
        return m_cache->smState();
    } catch (const VC::CardFrameworkException&) {
        return ByteVector();
    }
}

void SharedSession::TakeOverChannel(const ByteVector& state) {
    CIasSecureMessaging& channel = *m_deviceAuth.channel;
    m_isChannelShared = !state.empty();
    channel.reset();
    if (!state.empty())
        channel.restore(state);
    m_card.setSecureMessageHandler(&channel);
    // An active channel is switched on over the contactless interface or when it can't be
    // interrupted; an interruptible one on a contact card stays open but off until secureMessaging
    // wants it. Without an active channel, m_needsChannel decides.
    if (channel.active() ? m_isContactless || !channel.interruptible() : m_needsChannel)
        m_card.smon();
    else
        m_card.smoff();
}

void SharedSession::PublishChannel() {
    AdoptChannel();
    const CIasSecureMessaging& channel = *m_deviceAuth.channel;
    // Nothing to tell: no channel here, and the others know of none.
    if (!channel.active() && !m_isChannelShared)
        return;
    // Another process may have opened the next card already.
    const ByteVector insertion = RememberedUse().insertion;
    if (!insertion.empty() && insertion != m_insertion)
        return;
    // An empty state tells the others that the channel they knew is gone.
    const ByteVector state = channel.active() ? channel.save() : ByteVector();
    if (state != SharedChannel())
        m_cache->setSmState(state);
    m_isChannelShared = !state.empty();
}

// ---- The card ----

const ByteVector& SharedSession::iccSerialNumber() {
    if (!m_iccSerialNumber.empty())
        return m_iccSerialNumber;
    m_iccSerialNumber = AskOnce(ChipNumber, [&] {
        constexpr int kSize = 8;
        constexpr int kData = 0x2A;
        const ByteVector answer = m_card.getData(0x9F, 0x7F, kData + 3, false);
        // An answer of exactly 42 bytes is the bare data, with the number at 10. Any other is
        // taken to have 3 bytes in front, which moves it to 13, so at least 21 bytes are needed
        // then.
        const int place = answer.size() == kData ? 10 : 13;
        Require(answer.size() >= place + kSize, VC::ExcFormatDecodingError);
        return answer.substr(place, kSize);
    });
    return m_iccSerialNumber;
}

std::pair<int, int> SharedSession::firmwareVersion() {
    // A negative number stands for "not known", so a card that didn't tell is asked again with the
    // next call.
    if (m_firmwareVersion.first < 0)
        m_firmwareVersion = AskFirmwareVersion();
    return m_firmwareVersion;
}

std::pair<int, int> SharedSession::AskFirmwareVersion() {
    return m_selector->useFirmware(AskOnce(Firmware, [&] {
        const ByteVector firmware = m_selector->firmware();
        return firmware.empty() ? std::nullopt : std::optional(firmware);
    }));
}

ByteVector SharedSession::AskOnce(Fact fact, const Question& ask) {
    // Another process may have opened the next card already, also while the user is asked.
    const auto isShared = [this] { return RememberedUse().insertion == m_insertion; };
    const ByteVector key(fact, 1);
    const CBerTlv known = isShared() ? m_cache->dataObject(CCardCache::FactData, key) : CBerTlv();
    if (!known.isNull())
        return known.data();
    const std::optional<ByteVector> answer = ask();
    // Checked again after asking, so that the answer of one card isn't stored for the next.
    // Without an answer nothing is stored and the caller gets empty bytes; an answer that is
    // itself empty is stored.
    if (answer && isShared())
        m_cache->setDataObject(CCardCache::FactData, key, CBerTlv(0x04, *answer));
    return answer.value_or(ByteVector());
}

unsigned char SharedSession::ConditionOf(const CFileControlParameters& fcp, int access) const {
    using Parameters = CFileControlParameters;
    auto attributes = fcp.securityAttributesCompact(m_isContactless ? Parameters::Contactless
                                                                    : Parameters::Contact);
    // Over the contactless interface a file without exactly one set of attributes of its own falls
    // back to those for contacts. When these aren't exactly one either, access counts as
    // forbidden.
    if (m_isContactless && attributes.size() != 1)
        attributes = fcp.securityAttributesCompact(Parameters::Contact);
    if (attributes.size() != 1)
        return kNever;
    const auto [isSet, condition] = attributes.front().securityConditionByte(access);
    return isSet ? condition : kNever;
}

std::shared_ptr<CCiaFile> SharedSession::getSharedFile(const CCiaPath& path, bool useCardCache) {
    const ByteVector key = path.encode();
    const auto known = m_files.find(key);
    if (known != m_files.end())
        return known->second;
    // Decided by the first request for a path: one with false and a later one with true give the
    // same object, without the shared cache.
    CCiaFile::ICache* const cache = useCardCache ? m_fileCache.get() : nullptr;
    return m_files[key] = std::make_shared<CCiaFile>(m_card, path, cache);
}

void SharedSession::ForgetFile(const CCiaPath& path) {
    const auto file = m_files.find(path.encode());
    if (file == m_files.end())
        return;
    // Others may still hold this object, and would go on reading the old content from it.
    file->second->clearCache();
    m_files.erase(file);
}

void SharedSession::ForgetContents() {
    m_isOutdated = true;
    m_files.clear();
    m_cache->removeDataObjects(CCardCache::FileData);
}

void SharedSession::Reset() {
    m_files.clear();
    // Lets secureMessaging try this installation's keys again.
    m_isDeviceRefused = false;
}

} // namespace IAS
