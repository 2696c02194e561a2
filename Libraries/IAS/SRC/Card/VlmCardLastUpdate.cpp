// The record on the card that tells everybody, also on other computers, that it was changed.
#include "IAS/SRC/Card/VlmCardPrivate.h"

#include "CoreLib/ByteVectorUtils.h"
#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/DerUniversal.h"

#include <algorithm>

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

constexpr unsigned long kTime = 0x18;
constexpr unsigned long kCardFlags = 0xC0;
// The counters take up bytes 1 to 5: one byte for the PINs and two pairs for the objects. Shorter
// flags have no room for them.
constexpr int kLeastFlags = 6; // with the counters
constexpr int kPinChanges = 1;

ByteVector RecordOfNow(const ByteVector& cardFlags) {
    ByteVector record = VC::CGeneralizedTime().Now(true).Octet();
    // Without flags the record is just the time, and cardCf() then gives an empty result.
    if (!cardFlags.empty())
        record += CBerTlv(kCardFlags, cardFlags).octet();
    return record;
}

void CountLittleEndian(ByteVector& flags, int place) {
    // The low byte comes first: FF 00 becomes 00 01. After FF FF the pair starts again at 00 00.
    if (++flags[place] == 0)
        ++flags[place + 1];
}

ByteVector Counted(ByteVector flags, MarkerCounter counter) {
    // Keeps the increments below within the bytes; shorter flags are written back unchanged.
    if (flags.size() < kLeastFlags)
        return flags;
    if (counter == AuthenticationsMarker) {
        ++flags[kPinChanges];
    } else if (counter == ObjectsMarker) {
        CountLittleEndian(flags, 2);
        CountLittleEndian(flags, 4);
    }
    return flags;
}

// Not every card counts that.
bool HaveOtherPins(const ByteVector& flags, const ByteVector& before) {
    return std::min(flags.size(), before.size()) >= kLeastFlags &&
           flags[kPinChanges] != before[kPinChanges];
}

// Whether this process knows all lists, and every other one has them as it does.
bool KnowsAllLists(const std::unique_ptr<Cia>& cia) {
    const auto isKnown = [](const Cia::DirectoryFile& list) {
        // A list without a file object is of a kind that this program doesn't know, so there is
        // nothing in it to have missed.
        return list.file == nullptr || (list.isLoaded && IsAlways(list.readCondition));
    };
    // all_of is true for no lists at all, hence the first test.
    return !cia->files().empty() && std::all_of(cia->files().begin(), cia->files().end(), isKnown);
}

} // namespace

bool VlmCard::Private::WriteLastUpdate(Cia& cia, const ByteVector& cardFlags) {
    try {
        const std::shared_ptr<CCiaFile> file = session.LastUpdateFile();
        owner.establishSC(cia.index(),
                          SetUp(cia.index()).fcpToSC(file->fileControlParameters(), kUpdateFile),
                          false);
        const ByteVector record = RecordOfNow(cardFlags);
        ByteVector content = record;
        // Ends the record where a longer one was.
        if (content.size() < file->size())
            content.Append(static_cast<unsigned char>(0x00));
        file->clearCache();
        file->setCursor(0, file->size());
        file->write(content);
        // Gets the record without the zero byte. The session learns of it only after the write
        // succeeded.
        session.LastUpdateWritten(record);
        return true;
    } catch (...) {
        // The callers decide what a failure means: Mark notes it in the session, setCardCf throws.
        return false;
    }
}

void VlmCard::Private::Mark(Cia& cia, MarkerCounter counter) noexcept {
    try {
        // Before the card is written, so that other processes hear of the change even if the
        // record can't be updated.
        session.Announce(counter);
        const ByteVector flags = owner.cardCf();
        if (!WriteLastUpdate(cia, autoUpdateCardCf ? Counted(flags, counter) : flags))
            session.LastUpdateNotWritten();
    } catch (...) { // the change itself is made
    }
}

void VlmCard::findUntoldChanges() const {
    SharedSession& session = m_private->session;
    // Must be fetched before IsLastUpdateNew, which may bring in a newer record; these are the old
    // flags that the new ones are compared with below.
    const ByteVector flags = cardCf();
    const bool isNew = session.IsLastUpdateNew();
    const CCioSecurityCondition update =
        fcpToSC(defaultCia(), session.LastUpdateFile()->fileControlParameters(), kUpdateFile);
    // An unchanged record settles the matter unless its update condition is of type None. In that
    // case it is no proof that nothing was changed, and the method goes on.
    if (!isNew && update.type() != CCioSecurityCondition::None)
        return;
    m_private->keys.ForgetAll();
    session.Announce(ObjectsMarker);
    const auto& cias = m_private->cias;
    // The milder way for a record that isn't new: if all lists are known and readable by
    // everybody, the contents and the object table can stay and just what is outdated goes.
    if (!isNew && std::all_of(cias.begin(), cias.end(), KnowsAllLists)) {
        m_private->ForgetOutdated();
        m_private->lists = ObjectLists();
        return;
    }
    // A different PIN counter also makes the cached authentication data worthless, for this
    // process and the others.
    if (HaveOtherPins(cardCf(), flags)) {
        session.cache()->removeDataObjects(CCardCache::AuthenticationData);
        session.Announce(AuthenticationsMarker);
    }
    session.ForgetContents();
    session.objectTable().clear();
    m_private->Reset();
}

std::string VlmCard::lastUpdate() const {
    const auto times = CBerTlv::getSubTlvs(kTime, m_private->session.lastUpdate());
    // A record without exactly one time is an error, whereas cardCf() takes missing or repeated
    // flags for none.
    Require(times.size() == 1);
    return VC::AsString(times.front().data());
}

ByteVector VlmCard::cardCf() const {
    const auto flags = CBerTlv::getSubTlvs(kCardFlags, m_private->session.lastUpdate());
    return flags.size() == 1 ? flags.front().data() : ByteVector();
}

void VlmCard::setCardCf(const ByteVector& flags) {
    // Empty flags remove them from the record. Otherwise 1 to 5 bytes are refused, because the
    // counters wouldn't fit.
    Require(flags.empty() || flags.size() >= kLeastFlags, VC::ExcIllegalParameter);
    Require(m_private->WriteLastUpdate(m_private->At(defaultCia()), flags));
}

} // namespace IAS
