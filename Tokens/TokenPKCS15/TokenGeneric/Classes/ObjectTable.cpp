#include "TokenPKCS15/TokenGeneric/Classes/ObjectTable.h"

#include "SmartCardUtility/SRC/SharedState/SharingException.h"

#include <algorithm>
#include <cstddef>
#include <random>
#include <utility>

namespace {

using Hold = SharedTable::Hold;

constexpr int kEntryLength = sizeof(SObjRefEntry);
constexpr int kBlockLength = (1 + ObjectTable::kObjects) * kEntryLength;
constexpr int kTableLength = CardBlocks::kCount * kBlockLength;
static_assert(kTableLength == 0x34000);

// The first entry of a block is no object: there stands whose block it is, and in the very first
// one the last handle that was given out.
constexpr int kLastHandle = 0;
constexpr CardBlocks kBlocks = {kBlockLength, 8, 8, 16, 24};

// A process's number, and whether it has seen all changes.
constexpr int kProcessLength = 16;
constexpr int kUpToDate = 8;

// The offset of the first entry of the block for which that holds, or -1.
template <typename Condition>
int FindEntry(const Hold& table, int block, Condition condition) {
    if (block < 0)
        return -1;
    for (int i = 1; i <= ObjectTable::kObjects; ++i) {
        const int offset = block + i * kEntryLength;
        if (condition(table.Read<SObjRefEntry>(offset)))
            return offset;
    }
    return -1;
}

int FindHandle(const Hold& table, const CardIdentity& card, CK_OBJECT_HANDLE handle) {
    if (!table || handle == 0)
        return -1;
    return FindEntry(table, kBlocks.Find(table, card),
                     [&](const SObjRefEntry& entry) { return entry.handle == handle; });
}

int FindRoom(const Hold& table, int block, CK_OBJECT_CLASS objectClass) {
    const int free =
        FindEntry(table, block, [](const SObjRefEntry& entry) { return entry.handle == 0; });
    return free >= 0 || objectClass == CKO_DATA
               ? free
               : FindEntry(table, block,
                           [](const SObjRefEntry& entry) { return entry.objectClass == CKO_DATA; });
}

// Programs may go on with the handles of a table that the system has taken away. A new one must not
// give them to other objects.
std::uint64_t NextHandle(const Hold& table) {
    const auto last = table.Read<std::uint64_t>(kLastHandle);
    return 1 + (last != 0 ? last : std::uint64_t{std::random_device()()} << 20);
}

SObjRefEntry Describe(const CTokObject& object) {
    const SFileReference& reference = object.getCurrentFileRef();
    SObjRefEntry entry{};
    entry.handle = object.getObjectHandle();
    entry.pathLength = static_cast<std::uint64_t>(reference.path.size());
    std::copy(reference.path.begin(), reference.path.end(), entry.path);
    entry.objectClass = object.getObjectClass();
    entry.isModifiable = object.getIsModifiable();
    entry.isPrivate = object.getIsPrivate();
    entry.isWriteProtected = object.getIsWriteProtected();
    entry.offset = reference.offset;
    entry.length = reference.length;
    entry.checksum = object.getObjectChecksum();
    return entry;
}

bool HasPlace(const CTokObject& object) {
    return object.getCurrentFileRef().path.size() <= static_cast<int>(sizeof SObjRefEntry::path);
}

} // namespace

ObjectTable::ObjectTable()
    : m_table("Libs5TokenFactory_objTable", kTableLength),
      m_processes("Libs5TokenFactory_AppArray", kProcessLength) {}

// ---- Handles ----

bool ObjectTable::HasRoom(const CardIdentity& card, CK_OBJECT_CLASS objectClass) {
    Hold table = m_table.Take();
    return table && FindRoom(table, kBlocks.FindOrTake(table, card), objectClass) >= 0;
}

CK_OBJECT_HANDLE ObjectTable::HandleOf(const CardIdentity& card, const CTokObject& object) {
    Hold table = m_table.Take();
    if (!table || !HasPlace(object))
        return 0;
    const int block = kBlocks.FindOrTake(table, card);
    SObjRefEntry wanted = Describe(object);
    const int known = FindEntry(table, block, [&](const SObjRefEntry& entry) {
        return entry.handle != 0 && entry.objectClass == wanted.objectClass &&
               entry.offset == wanted.offset && entry.length == wanted.length &&
               entry.pathLength == wanted.pathLength &&
               std::equal(std::begin(entry.path), std::end(entry.path), wanted.path) &&
               entry.checksum == wanted.checksum;
    });
    const int offset = known >= 0 ? known : FindRoom(table, block, wanted.objectClass);
    if (offset < 0)
        return 0;
    wanted.handle = known >= 0 ? table.Read<std::uint64_t>(offset) : NextHandle(table);
    if (known < 0)
        table.Write(kLastHandle, wanted.handle);
    table.Write(offset, wanted);
    return wanted.handle;
}

// ---- Entries ----

std::optional<SObjRefEntry> ObjectTable::Find(const CardIdentity& card, CK_OBJECT_HANDLE handle) {
    const Hold table = m_table.Take();
    const int offset = FindHandle(table, card, handle);
    return offset < 0 ? std::nullopt : std::optional(table.Read<SObjRefEntry>(offset));
}

std::vector<SObjRefEntry> ObjectTable::All(const CardIdentity& card) {
    std::vector<SObjRefEntry> entries;
    if (const Hold table = m_table.Take())
        FindEntry(table, kBlocks.Find(table, card), [&](const SObjRefEntry& entry) {
            if (entry.handle != 0)
                entries.push_back(entry);
            return false;
        });
    return entries;
}

bool ObjectTable::Update(const CardIdentity& card, const CTokObject& object) {
    return HasPlace(object) && Update(card, Describe(object));
}

bool ObjectTable::Update(const CardIdentity& card, const SObjRefEntry& entry) {
    Hold table = m_table.Take();
    const int offset = FindHandle(table, card, entry.handle);
    if (offset < 0)
        return false;
    table.Write(offset, entry);
    return true;
}

bool ObjectTable::Remove(const CardIdentity& card, CK_OBJECT_HANDLE handle) {
    Hold table = m_table.Take();
    const int offset = FindHandle(table, card, handle);
    if (offset < 0)
        return false;
    table.Clear(offset, kEntryLength);
    return true;
}

void ObjectTable::RemoveAll(const CardIdentity& card) {
    Hold table = m_table.Take();
    const int block = table ? kBlocks.Find(table, card) : -1;
    if (block >= 0)
        table.Clear(block + kEntryLength, kBlockLength - kEntryLength);
}

void ObjectTable::ForgetCards(const std::string& reader, std::uint32_t insertion) {
    const auto forget = [&](Hold table) {
        return table && kBlocks.Forget(table, CardIdentity::HashOf(reader), insertion);
    };
    // After a restart of the PC/SC service that may have been a card which others still use.
    if (forget(m_table.TakeIfThere()))
        Publish();
}

void UpdateObject(const SObjRefEntry& entry, CTokObject& object) {
    const auto length = std::min<std::uint64_t>(entry.pathLength, sizeof entry.path);
    object.setObjectClass(entry.objectClass);
    object.setIsModifiable(entry.isModifiable == 1);
    object.setIsPrivate(entry.isPrivate == 1);
    object.setIsWriteProtected(entry.isWriteProtected == 1);
    if (object.getObjectChecksum() != entry.checksum)
        object.setHasBeenReturned(false); // searches may want it now
    object.setCurrentFileRef({VC::ByteVector(entry.path, static_cast<long>(length), 0),
                              static_cast<std::int32_t>(entry.offset),
                              static_cast<std::int32_t>(entry.length)});
    object.setObjectChecksum(entry.checksum);
}

// ---- Other processes ----

bool ObjectTable::IsUpToDate() {
    return m_processes.Peek(kUpToDate) == 1 && m_table.Joining() == m_seenJoining;
}

bool ObjectTable::SetUpToDate() {
    if (!m_table.Take()) // the one from which the entries will come
        throw SCU::SharingException("Unable to share the objects.");
    const int before = std::exchange(m_seenJoining, m_table.Joining());
    ProcessTable::Hold processes = m_processes.Take();
    if (processes.own >= 0)
        processes.Write(processes.own + kUpToDate, true);
    return before == 0 || before == m_seenJoining;
}

void ObjectTable::Publish() {
    if (ProcessTable::Hold processes = m_processes.Take())
        for (const int other : processes.others)
            processes.Write(other + kUpToDate, false);
}
