#include "IAS/SRC/Card/ListRewriting.h"
#include "IAS/SRC/Card/VlmCardPrivate.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/CardInformation/IsoSequence.h"
#include "IAS/SRC/Commands/Failures.h"

#include <algorithm>
#include <type_traits>

namespace IAS {

using VC::ByteVector;
using VC::Require;

// The records of one kind in the card's directory files.
template <typename Record>
class VlmCard::Private::Records {
public:
    explicit Records(Private& card) : m_card(card) {}

    Record* Find(const ObjectHandle& handle);

    void CheckNew(int cia, int file, const Record& record);
    void CheckChanged(const ObjectHandle& handle, const Record& record);

    // `lists` gives the list that the record's object will be put into.
    template <typename Lists>
    ObjectHandle Append(int cia, int file, const Record& record, Lists lists);
    void Replace(const ObjectHandle& handle, const Record& record);
    void Remove(const ObjectHandle& handle);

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

    void Prepare(Cia& cia, int file);
    void Repair(Cia& cia, int file);
    template <typename Change>
    void WriteMoving(const Place& place, bool isRemoved, Change change);
    template <typename Rewrite>
    void Write(Cia& cia, int file, Rewrite rewrite);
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
Record* VlmCard::Private::Records<Record>::Find(const ObjectHandle& handle) {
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

template <typename Record>
void VlmCard::Private::Records<Record>::CheckNew(int cia, int file, const Record& record) {
    Cia& application = m_card.SetUp(cia);
    if (GapFor(application, file, record) < 0)
        Changed(application, file, [&](List& list) { list.append(record); });
}

template <typename Record>
void VlmCard::Private::Records<Record>::CheckChanged(const ObjectHandle& handle,
                                                     const Record& record) {
    const Place place = Locate(handle);
    Changed(place.cia, place.file, [&](List& list) { list.replace(place.entry, record); });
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
        try {
            known.clearCache();
            CheckList(cia, file);
        } catch (...) {
            cia.ForgetFile(file);
        }
        throw;
    }
    known.load(content);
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
template <typename Lists>
ObjectHandle VlmCard::Private::Records<Record>::Append(int cia, int file, const Record& record,
                                                       Lists lists) {
    Cia& application = m_card.SetUp(cia);
    Prepare(application, file);
    // Read afterwards, it would have an object of its own for the new record.
    (m_card.owner.*lists)(cia, (record.flags() & CCioObject::Private) != 0 ? ACCESS_PRIVATE
                                                                           : ACCESS_PUBLIC);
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
void VlmCard::Private::Records<Record>::Replace(const ObjectHandle& handle, const Record& record) {
    const std::unique_ptr<Record> copy = record.clone(); // it may be the known one
    const Place place = LocateToChange(handle);
    WriteMoving(place, false, [&](List& list) { list.replace(place.entry, *copy); });
    m_card.Mark(place.cia, kMarker);
}

template <typename Record>
void VlmCard::Private::Records<Record>::Remove(const ObjectHandle& handle) {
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
        const Cia::CioType type = cia.files()[static_cast<std::size_t>(file)].type;
        if (type == Cia::PrivateKeys)
            Records<CCioPrivateKey>(*this).Refresh(cia, file);
        else if (type == Cia::PublicKeys)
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
    if (list.type == Cia::PrivateKeys)
        check(Records<CCioPrivateKey>(*this));
    else if (list.type == Cia::PublicKeys)
        check(Records<CCioPublicKey>(*this));
    else if (list.type == Cia::Certificates)
        check(Records<CCioCertificate>(*this));
    else if (list.type == Cia::DataContainers)
        check(Records<CCioDataContainer>(*this));
}

CCioCertificate* VlmCard::getCertificate(const ObjectHandle& handle) const {
    return Private::Records<CCioCertificate>(*m_private).Find(handle);
}

void VlmCard::checkCreateCertificate(int cia, int file, const CCioCertificate& record) const {
    Private::Records<CCioCertificate>(*m_private).CheckNew(cia, file, record);
}

ObjectHandle VlmCard::createCertificate(int cia, int file, const CCioCertificate& record) {
    return Private::Records<CCioCertificate>(*m_private)
        .Append(cia, file, record, &VlmCard::certificates);
}

void VlmCard::deleteCertificate(const ObjectHandle& handle) {
    Private::Records<CCioCertificate>(*m_private).Remove(handle);
}

void VlmCard::checkUpdateCertificate(const ObjectHandle& handle,
                                     const CCioCertificate& record) const {
    Private::Records<CCioCertificate>(*m_private).CheckChanged(handle, record);
}

void VlmCard::updateCertificate(const ObjectHandle& handle, const CCioCertificate& record) {
    Private::Records<CCioCertificate>(*m_private).Replace(handle, record);
}

CCioPublicKey* VlmCard::getPublicKey(const ObjectHandle& handle) const {
    return Private::Records<CCioPublicKey>(*m_private).Find(handle);
}

void VlmCard::checkCreatePublicKey(int cia, int file, const CCioPublicKey& record) const {
    Private::Records<CCioPublicKey>(*m_private).CheckNew(cia, file, record);
}

ObjectHandle VlmCard::createPublicKey(int cia, int file, const CCioPublicKey& record) {
    return Private::Records<CCioPublicKey>(*m_private)
        .Append(cia, file, record, &VlmCard::publicKeys);
}

void VlmCard::deletePublicKey(const ObjectHandle& handle) {
    Private::Records<CCioPublicKey>(*m_private).Remove(handle);
}

void VlmCard::checkUpdatePublicKey(const ObjectHandle& handle, const CCioPublicKey& record) const {
    Private::Records<CCioPublicKey>(*m_private).CheckChanged(handle, record);
}

void VlmCard::updatePublicKey(const ObjectHandle& handle, const CCioPublicKey& record) {
    Private::Records<CCioPublicKey>(*m_private).Replace(handle, record);
}

CCioPrivateKey* VlmCard::getPrivateKey(const ObjectHandle& handle) const {
    return Private::Records<CCioPrivateKey>(*m_private).Find(handle);
}

void VlmCard::checkCreatePrivateKey(int cia, int file, const CCioPrivateKey& record) const {
    Private::Records<CCioPrivateKey>(*m_private).CheckNew(cia, file, record);
}

ObjectHandle VlmCard::createPrivateKey(int cia, int file, const CCioPrivateKey& record) {
    return Private::Records<CCioPrivateKey>(*m_private)
        .Append(cia, file, record, &VlmCard::privateKeys);
}

void VlmCard::deletePrivateKey(const ObjectHandle& handle) {
    Private::Records<CCioPrivateKey>(*m_private).Remove(handle);
}

void VlmCard::checkUpdatePrivateKey(const ObjectHandle& handle,
                                    const CCioPrivateKey& record) const {
    Private::Records<CCioPrivateKey>(*m_private).CheckChanged(handle, record);
}

void VlmCard::updatePrivateKey(const ObjectHandle& handle, const CCioPrivateKey& record) {
    Private::Records<CCioPrivateKey>(*m_private).Replace(handle, record);
}

CCioDataContainer* VlmCard::getDataContainer(const ObjectHandle& handle) const {
    return Private::Records<CCioDataContainer>(*m_private).Find(handle);
}

void VlmCard::checkCreateDataContainer(int cia, int file, const CCioDataContainer& record) const {
    Private::Records<CCioDataContainer>(*m_private).CheckNew(cia, file, record);
}

ObjectHandle VlmCard::createDataContainer(int cia, int file, const CCioDataContainer& record) {
    return Private::Records<CCioDataContainer>(*m_private)
        .Append(cia, file, record, &VlmCard::dataObjects);
}

void VlmCard::deleteDataContainer(const ObjectHandle& handle) {
    Private::Records<CCioDataContainer>(*m_private).Remove(handle);
}

void VlmCard::checkUpdateDataContainer(const ObjectHandle& handle,
                                       const CCioDataContainer& record) const {
    Private::Records<CCioDataContainer>(*m_private).CheckChanged(handle, record);
}

void VlmCard::updateDataContainer(const ObjectHandle& handle, const CCioDataContainer& record) {
    Private::Records<CCioDataContainer>(*m_private).Replace(handle, record);
}

CCioAuthentication* VlmCard::getAuthentication(const ObjectHandle& handle) const {
    return Private::Records<CCioAuthentication>(*m_private).Find(handle);
}

void VlmCard::checkUpdateAuthentication(const ObjectHandle& handle,
                                        const CCioAuthentication& record) const {
    Private::Records<CCioAuthentication>(*m_private).CheckChanged(handle, record);
}

void VlmCard::updateAuthentication(const ObjectHandle& handle, const CCioAuthentication& record) {
    Private::Records<CCioAuthentication>(*m_private).Replace(handle, record);
}

} // namespace IAS
