#include "IAS/SRC/SharedState/ObjectTable.h"

#include "CoreLib/CardFrameworkException.h"
#include "CoreLib/Digest.h"
#include "IAS/SRC/Scu/Random.h"
#include "IAS/SRC/SharedState/SharedBlock.h"
#include "IAS/SRC/Values/BigEndian.h"
#include "SmartCardUtility/SRC/SharedState/Synchronize.h"

#include <algorithm>
#include <cstddef>

namespace IAS {

namespace {

using VC::ByteVector;
using VC::Require;

constexpr int kMaxEntries = 256;
constexpr int kIdSize = 16;

struct Entry {
    SharedNumber number;
    SharedNumber position;
};

struct Table {
    unsigned char identity[8];
    unsigned char thumbprint[20];
    SharedNumber generation;
    SharedNumber numberBound; // above all numbers that the table has given
    SharedNumber count;
    Entry entries[kMaxEntries]; // in the order of their positions
    SharedNumber checksum;
};
static_assert(offsetof(Table, entries) == 40);
static_assert(sizeof(Table) == 2092);

// The first 4 bytes.
std::uint32_t Number(const ByteVector& bytes) {
    return VC::BigEndianToInt<std::uint32_t>(bytes.substr(0, 4));
}

std::uint32_t Checksum(const Table& table) {
    VC::CDigest digest(VC::CDigest::MD5);
    digest.update(reinterpret_cast<const unsigned char*>(&table), offsetof(Table, checksum));
    return Number(digest);
}

std::uint32_t Position(int cia, int file, int entry) {
    Require(cia >= 0 && cia <= 254 && file >= 0 && file <= 255 && entry >= 0 && entry <= 65535);
    return static_cast<std::uint32_t>(cia) << 24 | static_cast<std::uint32_t>(file) << 16 |
           static_cast<std::uint32_t>(entry);
}

Entry* End(Table& table) {
    return table.entries + table.count;
}

// The entry of the position, or the one before which it would come.
Entry* Find(Table& table, std::uint32_t position) {
    return std::lower_bound(
        table.entries, End(table), position,
        [](const Entry& entry, std::uint32_t value) { return entry.position < value; });
}

bool Has(Table& table, const Entry* entry, std::uint32_t position) {
    return entry != End(table) && entry->position == position;
}

void Bind(Table& table, std::uint32_t position, std::uint32_t number) {
    Entry* const entry = Find(table, position);
    if (!Has(table, entry, position)) {
        Require(table.count < kMaxEntries);
        std::move_backward(entry, End(table), End(table) + 1);
        table.count = table.count + 1;
    }
    *entry = {number, position};
}

bool Remove(Table& table, std::uint32_t number) {
    Entry* const end = End(table);
    Entry* const kept = std::remove_if(table.entries, end,
                                       [&](const Entry& entry) { return entry.number == number; });
    std::fill(kept, end, Entry{0, 0});
    table.count = static_cast<std::uint32_t>(kept - table.entries);
    return kept != end;
}

ByteVector IdOf(const Table& table, std::uint32_t number) {
    ByteVector id = ByteVector::WithRoom(kIdSize);
    id.AppendAtByteBuffer(table.identity, sizeof table.identity);
    id.Append(0UL);
    id.Append(static_cast<unsigned long>(number));
    return id;
}

std::uint32_t NumberOf(const Table& table, const ByteVector& id) {
    Require(id.size() == kIdSize &&
            std::memcmp(id.begin(), table.identity, sizeof table.identity) == 0);
    const std::uint64_t number = CObjectTable::id(id);
    Require(number < table.numberBound);
    return static_cast<std::uint32_t>(number);
}

} // namespace

struct CObjectTable::Private {
    using Thumbprint = unsigned char[sizeof Table::thumbprint];

    explicit Private(const std::string& name)
        : semaphore("OBJLIST_SEM_" + name), shared("OBJLIST_MAP_" + name),
          counter("OBJLIST_GLOBAL_COUNTER") {}
    ~Private();

    // For those who hold the lock. They work on a copy, so that what fails has changed nothing.
    Table Synchronise();
    Table Reset();
    void Publish(Table& table);
    void StartCounter();
    void SetThumbprint(const ByteVector& value);

    const SCU::Synchronize semaphore;
    SharedBlock<Table> shared;
    SharedBlock<SharedNumber> counter; // of the tables of all cards
    Thumbprint thumbprint{};
};

CObjectTable::Private::~Private() {
    try {
        const SCU::Lock lock(semaphore);
        shared.Leave();
        counter.Leave();
    } catch (const VC::CardFrameworkException&) {
        // The memory is left without the lock.
    }
}

Table CObjectTable::Private::Synchronise() {
    counter.Follow();
    StartCounter();
    shared.Follow();
    const Table table = *shared;
    const bool isGood = table.checksum == Checksum(table) && table.count <= kMaxEntries &&
                        std::memcmp(table.thumbprint, thumbprint, sizeof thumbprint) == 0;
    return isGood ? table : Reset();
}

Table CObjectTable::Private::Reset() {
    const ByteVector random = IASSCU::GenerateRandom(sizeof Table::identity + 4);
    Table table{};
    std::memcpy(table.identity, random.begin(), sizeof table.identity);
    table.generation = Number(random.substr(sizeof table.identity, 4));
    std::memcpy(table.thumbprint, thumbprint, sizeof thumbprint);
    table.numberBound = *counter;
    Publish(table);
    return table;
}

void CObjectTable::Private::Publish(Table& table) {
    table.generation = table.generation + 1;
    table.checksum = Checksum(table);
    *shared = table;
}

// Callers know objects by their numbers alone. So a new counter doesn't begin where the last one
// did: the system may have removed that while they go on.
void CObjectTable::Private::StartCounter() {
    constexpr std::uint32_t kLastStart = 0x3FFFFFFF; // far from the end of all numbers
    if (*counter == 0)
        *counter = std::max(Number(IASSCU::GenerateRandom(4)) & kLastStart, 1U);
}

void CObjectTable::Private::SetThumbprint(const ByteVector& value) {
    int size = sizeof thumbprint;
    std::memset(thumbprint, 0, sizeof thumbprint);
    value.GetByteBuffer(thumbprint, &size);
}

CObjectTable::CObjectTable(const std::string& name) : m_private(std::make_unique<Private>(name)) {}

CObjectTable::~CObjectTable() = default;

void CObjectTable::init(const ByteVector& thumbprint) {
    const SCU::Lock lock(m_private->semaphore);
    m_private->SetThumbprint(thumbprint);
    m_private->Synchronise();
}

void CObjectTable::changeThumbprint(const ByteVector& thumbprint) {
    const SCU::Lock lock(m_private->semaphore);
    Table table = m_private->Synchronise();
    m_private->SetThumbprint(thumbprint);
    std::memcpy(table.thumbprint, m_private->thumbprint, sizeof table.thumbprint);
    m_private->Publish(table);
}

void CObjectTable::clear() {
    const SCU::Lock lock(m_private->semaphore);
    m_private->Synchronise();
    m_private->Reset();
}

ByteVector CObjectTable::sharedId(int cia, int file, int entry) {
    const std::uint32_t position = Position(cia, file, entry);
    const SCU::Lock lock(m_private->semaphore);
    Table table = m_private->Synchronise();
    const Entry* const known = Find(table, position);
    if (Has(table, known, position))
        return IdOf(table, known->number);
    // Another card's table may have set the counter back, as they don't share a lock.
    const std::uint32_t number = std::max<std::uint32_t>(*m_private->counter, table.numberBound);
    Bind(table, position, number);
    table.numberBound = number + 1;
    *m_private->counter = number + 1;
    m_private->Publish(table);
    return IdOf(table, number);
}

void CObjectTable::location(const ByteVector& id, int* cia, int* file, int* entry) {
    const SCU::Lock lock(m_private->semaphore);
    Table table = m_private->Synchronise();
    const std::uint32_t number = NumberOf(table, id);
    const Entry* const found = std::find_if(table.entries, End(table), [&](const Entry& candidate) {
        return candidate.number == number;
    });
    Require(found != End(table));
    const std::uint32_t position = found->position;
    *cia = static_cast<int>(position >> 24);
    *file = static_cast<int>(position >> 16 & 0xFF);
    *entry = static_cast<int>(position & 0xFFFF);
}

void CObjectTable::addObject(const ByteVector& id, int cia, int file, int entry) {
    const std::uint32_t position = Position(cia, file, entry);
    const SCU::Lock lock(m_private->semaphore);
    Table table = m_private->Synchronise();
    const std::uint32_t number = NumberOf(table, id);
    Remove(table, number);
    Bind(table, position, number);
    m_private->Publish(table);
}

void CObjectTable::removeObject(const ByteVector& id) {
    const SCU::Lock lock(m_private->semaphore);
    Table table = m_private->Synchronise();
    if (Remove(table, NumberOf(table, id)))
        m_private->Publish(table);
}

std::uint64_t CObjectTable::id(const ByteVector& id) {
    Require(id.size() == kIdSize, VC::ExcIllegalParameter);
    return VC::BigEndianToInt<std::uint64_t>(id.substr(kIdSize / 2, kIdSize / 2));
}

namespace {

// Never destroyed: the destructors of other statics may still read it.
union Lasting {
    constexpr Lasting() : value() {}
    ~Lasting() {}

    ObjectHandle value;
};
const Lasting kNone;

} // namespace

const ObjectHandle& ObjectHandle::none = kNone.value;

} // namespace IAS
