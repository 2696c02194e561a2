#include "IAS/SRC/Card/VlmCardPrivate.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/CardFiles/ListRewriting.h"
#include "IAS/SRC/CardInformation/IsoSequence.h"
#include "IAS/SRC/Commands/Failures.h"

#include <algorithm>
#include <optional>
#include <type_traits>

namespace IAS {

using VC::ByteVector;
using VC::Require;

namespace {

// The next class that lets more people in; nothing when there is none.
std::optional<ProtectionClass> Wider(ProtectionClass protection) {
    if (protection == kUserRole || protection == kAdministratorRole)
        return kUserOrAdministrator;
    if (protection == kUserOrAdministrator)
        return PROT_FREE;
    return std::nullopt;
}

template <typename Record>
int FindFile(const Cia& cia, ProtectionClass read, ProtectionClass update) {
    const auto matches = [](ProtectionClass wanted, ProtectionClass given) {
        return wanted == PROT_ANY || wanted == given;
    };
    const auto found =
        std::find_if(cia.files().begin(), cia.files().end(), [&](const Cia::DirectoryFile& file) {
            return file.IsListOf<Record>() && matches(read, file.readClass) &&
                   matches(update, file.updateClass);
        });
    return found != cia.files().end() ? static_cast<int>(found - cia.files().begin()) : -1;
}

} // namespace

// The records of one kind in the card's directory files.
template <typename Record>
class VlmCard::Private::Records {
public:
    explicit Records(Private& card) : m_card(card) {}

    Record* Get(const ObjectHandle& handle);

    int FileForNew(int cia, ProtectionClass read, ProtectionClass update);
    void CheckNew(int cia, int file, const Record& record);
    void CheckChanged(const ObjectHandle& handle, const Record& record);

    ObjectHandle Create(int cia, int file, const Record& record);
    void Update(const ObjectHandle& handle, const Record& record);
    void Delete(const ObjectHandle& handle);

    void Refresh(Cia& cia, int file);
    // False when the card hasn't the list any more that is known here, which is forgotten then.
    bool CheckList(Cia& cia, int file);
    // With its objects, and the keys that were read.
    void ForgetList(Cia& cia, int file);

private:
    using List = CCryptoInfoObjectFile<Record>;
    static constexpr MarkerCounter kMarker =
        std::is_same_v<Record, CCioAuthentication> ? AuthenticationsMarker : ObjectsMarker;
    struct Place {
        Cia& cia;
        int file;
        int entry;
    };
    // Of an object, and what stands in the file for it.
    struct Identifier {
        ByteVector id;
        ByteVector record;
    };
    using Identifiers = std::vector<Identifier>;

    Place Locate(const ObjectHandle& handle);
    Place LocateToChange(const ObjectHandle& handle);
    List& ListIn(Cia& cia, int file);
    template <typename Change>
    ByteVector Changed(Cia& cia, int file, Change change);
    template <typename Change>
    void CheckFits(Cia& cia, int file, Change change);

    void Prepare(Cia& cia, int file);
    void Repair(Cia& cia, int file);
    template <typename Change>
    void WriteMoving(const Place& place, bool isRemoved, Change change);
    template <typename Rewrite>
    void Write(Cia& cia, int file, Rewrite rewrite);
    void LearnWhatIsLeft(Cia& cia, int file) noexcept;
    int GapFor(Cia& cia, int file, const Record& record);
    Identifiers TakeIdentifiers(const Place& from);
    void GiveIdentifiers(const Place& from, const Identifiers& identifiers);

    Private& m_card;
};

template <typename Record>
typename VlmCard::Private::Records<Record>::Place
VlmCard::Private::Records<Record>::Locate(const ObjectHandle& handle) {
    m_card.SetUp(handle.cia);
    const auto [cia, file, entry] = m_card.session.PlaceOf(handle.id);
    return {m_card.At(cia), file, entry};
}

template <typename Record>
typename VlmCard::Private::Records<Record>::Place
VlmCard::Private::Records<Record>::LocateToChange(const ObjectHandle& handle) {
    const Place place = Locate(handle);
    Prepare(place.cia, place.file);
    return Locate(handle);
}

// The list in that file, which holds until the user is asked for something.
template <typename Record>
CCryptoInfoObjectFile<Record>& VlmCard::Private::Records<Record>::ListIn(Cia& cia, int file) {
    auto* const list = dynamic_cast<List*>(cia.getFile(file, false).file.get());
    Require(list != nullptr);
    return *list;
}

template <typename Record>
Record* VlmCard::Private::Records<Record>::Get(const ObjectHandle& handle) {
    const Place place = Locate(handle);
    List& list = ListIn(place.cia, place.file);
    // Others may have made it shorter.
    Require(place.entry < list.count());
    return list.object(place.entry);
}

// The content of the file after the change, which must fit into it.
template <typename Record>
template <typename Change>
ByteVector VlmCard::Private::Records<Record>::Changed(Cia& cia, int file, Change change) {
    const List& list = ListIn(cia, file);
    List changed;
    changed.load(ByteVector(list));
    change(changed);
    const ByteVector bytes(changed);
    Require(bytes.size() <= list.path().length(), VC::ExcCardFull);
    return bytes;
}

// Whether that will fit once the list is repaired, as it is before each change.
template <typename Record>
template <typename Change>
void VlmCard::Private::Records<Record>::CheckFits(Cia& cia, int file, Change change) {
    const List& list = ListIn(cia, file);
    List changed;
    changed.load(ByteVector(list));
    change(changed);
    for (int entry = changed.count() - 1; entry >= 0; --entry) {
        if (!changed.isRecord(entry))
            changed.remove(entry);
    }
    Require(ByteVector(changed).size() <= list.path().length(), VC::ExcCardFull);
}

template <typename Record>
int VlmCard::Private::Records<Record>::FileForNew(int cia, ProtectionClass read,
                                                  ProtectionClass update) {
    Cia& application = m_card.SetUp(cia);
    Require(!application.isReadOnly(), VC::ExcNoAccess);
    for (std::optional<ProtectionClass> u = update; u; u = Wider(*u)) {
        for (std::optional<ProtectionClass> r = read; r; r = Wider(*r)) {
            const int file = FindFile<Record>(application, *r, *u);
            if (file >= 0)
                return file;
        }
    }
    throw VC::CardFrameworkException(VC::ExcCardFull);
}

template <typename Record>
void VlmCard::Private::Records<Record>::CheckNew(int cia, int file, const Record& record) {
    CheckFits(m_card.SetUp(cia), file, [&](List& list) { list.append(record); });
}

template <typename Record>
void VlmCard::Private::Records<Record>::CheckChanged(const ObjectHandle& handle,
                                                     const Record& record) {
    const Place place = Locate(handle);
    CheckFits(place.cia, place.file, [&](List& list) { list.replace(place.entry, record); });
}

// Asks the user for all that changing the file takes, and makes sure of what stands in it: others
// may have changed the card meanwhile, and processes may have been killed.
template <typename Record>
void VlmCard::Private::Records<Record>::Prepare(Cia& cia, int file) {
    const CCioSecurityCondition read = cia.getFile(file, false).readCondition;
    m_card.owner.establishSC(cia.index(), read, false);
    cia.getFile(file, true);
    List& list = ListIn(cia, file);
    list.clearCache();
    // What changes the list needs all of the file, and takes it from the cache then.
    if (IsAlways(cia.files().at(file).readCondition))
        list.read();
    if (!CheckList(cia, file))
        m_card.ForgetOutdated();
    if (HasRemains(ListIn(cia, file).source()))
        Repair(cia, file);
}

// For those who only want to know what stands in the file.
template <typename Record>
void VlmCard::Private::Records<Record>::Refresh(Cia& cia, int file) {
    const CCioSecurityCondition read = cia.getFile(file, false).readCondition;
    m_card.owner.establishSC(cia.index(), read, false);
    ListIn(cia, file).clearCache();
    if (!CheckList(cia, file))
        m_card.ForgetOutdated();
}

template <typename Record>
bool VlmCard::Private::Records<Record>::CheckList(Cia& cia, int file) {
    List& known = ListIn(cia, file);
    List current;
    current.load(known.readTLV());
    const bool isSame = current.source() == known.source();
    if (!isSame)
        ForgetList(cia, file);
    return isSame;
}

template <typename Record>
void VlmCard::Private::Records<Record>::ForgetList(Cia& cia, int file) {
    const int count = ListIn(cia, file).count();
    cia.ForgetFile(file);
    m_card.lists = ObjectLists();
    m_card.keys.ForgetAll();
    CObjectTable& table = m_card.session.objectTable();
    for (int entry = 0; entry < count; ++entry)
        table.removeObject(table.sharedId(cia.index(), file, entry));
}

// `rewrite` gives the content that the file has then.
template <typename Record>
template <typename Rewrite>
void VlmCard::Private::Records<Record>::Write(Cia& cia, int file, Rewrite rewrite) {
    List& known = ListIn(cia, file);
    // Should this process be killed now, the others still learn that there is something new.
    m_card.session.Announce(kMarker);
    ByteVector content;
    try {
        content = rewrite(known);
    } catch (...) {
        LearnWhatIsLeft(cia, file);
        throw;
    }
    known.load(content);
}

// After a failure, which tells more than one here does.
template <typename Record>
void VlmCard::Private::Records<Record>::LearnWhatIsLeft(Cia& cia, int file) noexcept {
    try {
        ListIn(cia, file).clearCache();
        CheckList(cia, file);
        return;
    } catch (...) { // the card may not answer any more
    }
    try {
        ForgetList(cia, file);
    } catch (...) {
    }
}

// After a process was killed in the middle of a change, or the card pulled.
template <typename Record>
void VlmCard::Private::Records<Record>::Repair(Cia& cia, int file) {
    const Place first{cia, file, 0};
    const ByteVector before = ListIn(cia, file).source();
    const Identifiers identifiers = TakeIdentifiers(first);
    try {
        Write(cia, file, &RepairList);
    } catch (...) {
        if (cia.files().at(file).isLoaded)
            GiveIdentifiers(first, identifiers);
        throw;
    }
    GiveIdentifiers(first, identifiers);
    if (ListIn(cia, file).source() == before)
        return;
    m_card.lists = ObjectLists();
    m_card.Mark(cia, kMarker);
}

// The number of a gap between the others that takes the record; -1 when there is none.
template <typename Record>
int VlmCard::Private::Records<Record>::GapFor(Cia& cia, int file, const Record& record) {
    List alone;
    alone.append(record);
    return FindGap(ListIn(cia, file).source(), ByteVector(alone).size());
}

template <typename Record>
ObjectHandle VlmCard::Private::Records<Record>::Create(int cia, int file, const Record& record) {
    Cia& application = m_card.SetUp(cia);
    Prepare(application, file);
    // Read afterwards, it would have an object of its own for the new record.
    m_card.owner.objects<Record>(cia, AccessOf(record));
    const int gap = GapFor(application, file, record);
    const int entry = gap >= 0 ? gap : ListIn(application, file).count();
    const ObjectHandle handle{cia, file, m_card.session.objectTable().sharedId(cia, file, entry)};
    if (gap >= 0) {
        WriteMoving({application, file, gap}, false,
                    [&](List& list) { list.replace(gap, record); });
    } else {
        const ByteVector changed =
            Changed(application, file, [&](List& list) { list.append(record); });
        Write(application, file, [&](const CCiaFile& f) { return RewriteList(f, changed); });
    }
    m_card.Mark(application, kMarker);
    return handle;
}

template <typename Record>
void VlmCard::Private::Records<Record>::Update(const ObjectHandle& handle, const Record& record) {
    const std::unique_ptr<Record> copy = record.clone(); // it may be the known one
    const Place place = LocateToChange(handle);
    WriteMoving(place, false, [&](List& list) { list.replace(place.entry, *copy); });
    m_card.Mark(place.cia, kMarker);
}

template <typename Record>
void VlmCard::Private::Records<Record>::Delete(const ObjectHandle& handle) {
    const Place place = LocateToChange(handle);
    Require(place.entry < ListIn(place.cia, place.file).count());
    WriteMoving(place, true, [&](List& list) { list.remove(place.entry); });
    m_card.Mark(place.cia, kMarker);
}

// Writes a change of one record, which moves those behind it.
template <typename Record>
template <typename Change>
void VlmCard::Private::Records<Record>::WriteMoving(const Place& place, bool isRemoved,
                                                    Change change) {
    const ByteVector list = Changed(place.cia, place.file, change);
    Identifiers identifiers = TakeIdentifiers(place);
    try {
        Write(place.cia, place.file, [&](const CCiaFile& file) { return RewriteList(file, list); });
    } catch (...) {
        if (place.cia.files().at(place.file).isLoaded)
            GiveIdentifiers(place, identifiers);
        throw;
    }
    if (isRemoved)
        identifiers.erase(identifiers.begin());
    const std::vector<ByteVector> records = IASSCU::getConcatinatedOctets(list);
    auto record = records.begin() + place.entry;
    for (Identifier& identifier : identifiers)
        identifier.record = *record++;
    GiveIdentifiers(place, identifiers);
}

// Those of a record and all behind it. While records move theirs name nothing, lest a process that
// is killed then leaves identifiers that name another object.
template <typename Record>
typename VlmCard::Private::Records<Record>::Identifiers
VlmCard::Private::Records<Record>::TakeIdentifiers(const Place& from) {
    CObjectTable& table = m_card.session.objectTable();
    const std::vector<ByteVector> records =
        IASSCU::getConcatinatedOctets(ListIn(from.cia, from.file).source());
    Identifiers identifiers;
    for (int entry = from.entry; entry < static_cast<int>(records.size()); ++entry) {
        identifiers.push_back({table.sharedId(from.cia.index(), from.file, entry),
                               records[static_cast<std::size_t>(entry)]});
        table.removeObject(identifiers.back().id);
    }
    return identifiers;
}

template <typename Record>
void VlmCard::Private::Records<Record>::GiveIdentifiers(const Place& from,
                                                        const Identifiers& identifiers) {
    std::vector<ByteVector> records =
        IASSCU::getConcatinatedOctets(ListIn(from.cia, from.file).source());
    const auto first = records.begin() + from.entry;
    try {
        for (const Identifier& identifier : identifiers) {
            const auto record = std::find(first, records.end(), identifier.record);
            if (record == records.end())
                continue;
            m_card.session.objectTable().addObject(identifier.id, from.cia.index(), from.file,
                                                   static_cast<int>(record - records.begin()));
            record->clear(); // there may be another one like it
        }
    } catch (const VC::CardFrameworkException&) { // the records get new ones
    }
}

void VlmCard::Private::RefreshKeyLists(Cia& cia) {
    for (int file = 0; file < static_cast<int>(cia.files().size()); ++file) {
        const Cia::DirectoryFile& list = cia.files()[static_cast<std::size_t>(file)];
        if (list.IsListOf<CCioPrivateKey>())
            Records<CCioPrivateKey>(*this).Refresh(cia, file);
        else if (list.IsListOf<CCioPublicKey>())
            Records<CCioPublicKey>(*this).Refresh(cia, file);
    }
}

void VlmCard::Private::ForgetOutdated() {
    session.ForgetContents();
    for (const std::unique_ptr<Cia>& cia : cias) {
        for (int file = 0; file < static_cast<int>(cia->files().size()); ++file)
            CheckLoadedList(*cia, file);
    }
}

void VlmCard::Private::CheckLoadedList(Cia& cia, int file) {
    const Cia::DirectoryFile& list = cia.files()[static_cast<std::size_t>(file)];
    const auto check = [&](auto records) {
        // One that the card doesn't give now may have been changed.
        if (!Succeeds([&] { records.CheckList(cia, file); }))
            records.ForgetList(cia, file);
    };
    if (!list.isLoaded)
        return;
    if (list.IsListOf<CCioPrivateKey>())
        check(Records<CCioPrivateKey>(*this));
    else if (list.IsListOf<CCioPublicKey>())
        check(Records<CCioPublicKey>(*this));
    else if (list.IsListOf<CCioCertificate>())
        check(Records<CCioCertificate>(*this));
    else if (list.IsListOf<CCioDataContainer>())
        check(Records<CCioDataContainer>(*this));
}

template <typename Record>
Record* VlmCard::getRecord(const ObjectHandle& handle) const {
    return Private::Records<Record>(*m_private).Get(handle);
}

template <typename Record>
int VlmCard::fileForNewRecord(int cia, ProtectionClass read, ProtectionClass update) const {
    return Private::Records<Record>(*m_private).FileForNew(cia, read, update);
}

template <typename Record>
void VlmCard::checkNewRecord(int cia, int file, const Record& record) const {
    Private::Records<Record>(*m_private).CheckNew(cia, file, record);
}

template <typename Record>
void VlmCard::checkChangedRecord(const ObjectHandle& handle, const Record& record) const {
    Private::Records<Record>(*m_private).CheckChanged(handle, record);
}

template <typename Record>
ObjectHandle VlmCard::createRecord(int cia, int file, const Record& record) {
    return Private::Records<Record>(*m_private).Create(cia, file, record);
}

template <typename Record>
void VlmCard::updateRecord(const ObjectHandle& handle, const Record& record) {
    Private::Records<Record>(*m_private).Update(handle, record);
}

template <typename Record>
void VlmCard::deleteRecord(const ObjectHandle& handle) {
    Private::Records<Record>(*m_private).Delete(handle);
}

#define READ_AND_CHANGE(Record)                                                                    \
    template Record* VlmCard::getRecord(const ObjectHandle&) const;                                \
    template void VlmCard::checkChangedRecord(const ObjectHandle&, const Record&) const;           \
    template void VlmCard::updateRecord(const ObjectHandle&, const Record&)
#define DO_ALL(Record)                                                                             \
    READ_AND_CHANGE(Record);                                                                       \
    template int VlmCard::fileForNewRecord<Record>(int, ProtectionClass, ProtectionClass) const;   \
    template void VlmCard::checkNewRecord(int, int, const Record&) const;                          \
    template ObjectHandle VlmCard::createRecord(int, int, const Record&);                          \
    template void VlmCard::deleteRecord<Record>(const ObjectHandle&)

DO_ALL(CCioCertificate);
DO_ALL(CCioPublicKey);
DO_ALL(CCioPrivateKey);
DO_ALL(CCioDataContainer);
READ_AND_CHANGE(CCioAuthentication);

} // namespace IAS
