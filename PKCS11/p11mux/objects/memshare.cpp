/*
 * Keeps a table in shared memory, named after a token, in which each attached process has one
 * block with its login, its session count and the objects it knows. FindFreeObjectIndex puts an
 * object's handle at the same index in all used blocks, so a process can tell the others of a
 * change by writing at that index in their blocks. Claims on byte ranges, not the contents, decide
 * which blocks are in use. Attaching opens the table, notes the process and claims and fills a
 * block; later writes first check OwnsBlock. Login and session count are also kept in members,
 * from which a new block is filled.
 */
#include "p11mux/objects/memshare.h"

#include "Platform/shared_memory.h"
#include "p11mux/base/step_log.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <bitset>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <utility>

// The table has the same layout in every program that uses it: 128 blocks, one after the other.

struct CSharedMemory::Header {
    unsigned char loggedState; // 0 in a free block
    unsigned char readOnlySessions;
    unsigned char reserved[2];
    // OwnsBlock compares this with m_process to notice that another process has written over the
    // block.
    std::int32_t process;
};

struct CSharedMemory::Entry {
    std::uint64_t object; // 0 in a free entry
    unsigned char state;
    unsigned char reserved[7];
};

struct CSharedMemory::Block {
    Header header;
    Entry entries[1152];
};

namespace {

constexpr int kBlockLength = 18440;
constexpr int kBlockCount = 128;
constexpr int kTableLength = kBlockCount * kBlockLength;
constexpr int kEntryCount = 1152;

// The block is given by the byte where it starts, not by its number. For the second block and
// index 2 that makes 18440 + 8 + 16 * 2 = 18480, with the state byte at 18488.
constexpr int EntryOffset(int block, int index) {
    return block + 8 + 16 * index;
}
constexpr int StateOffset(int block, int index) {
    return EntryOffset(block, index) + 8;
}

// Without a zero byte find answers npos, and min then picks the length. A text of "ab", a zero
// byte and "cd" gives "ab".
std::string Field(const std::string& text, std::size_t length) {
    return text.substr(0, std::min(text.find('\0'), length));
}

bool IsIndex(int index) {
    return index >= 0 && index < kEntryCount;
}

// -1 when there is none. No lock is needed, which a process that is stopped would keep from all
// others.
int ClaimFreeBlock(const SYS_ShmHandle* table) {
    for (int block = 0; block < kTableLength; block += kBlockLength) {
        if (SYS_shm_claim(table, block, kBlockLength) == 0)
            return block;
    }
    return -1;
}

// Marks the blocks from the first to before the last that other processes have.
void FindClaimed(const SYS_ShmHandle* table, int first, int last,
                 std::bitset<kBlockCount>& blocks) {
    const int found =
        SYS_shm_find_claim(table, first * kBlockLength, (last - first) * kBlockLength);
    if (found == -1)
        return;
    // Both sides of the claim that was found are searched in turn, so it doesn't matter which one
    // is reported first. Offset 55320 is block 3 (55320 / 18440); the blocks before 3 and those
    // from 4 on are left to search.
    const int block = found / kBlockLength;
    blocks.set(static_cast<std::size_t>(block));
    FindClaimed(table, first, block, blocks);
    FindClaimed(table, block + 1, last, blocks);
}

} // namespace

// Empty fields keep their hyphens: the texts "A", "", "12" and "" give "SMOT_A--12-".
CSharedMemory::CSharedMemory(const SHARED_MEMORY_DESCRIPTOR& descriptor)
    : m_name("SMOT_" + Field(descriptor.slotDescription, 64) + "-" +
             Field(descriptor.slotExtra, 19) + "-" + Field(descriptor.serialNumber, 16) + "-" +
             Field(descriptor.tokenExtra, 47)) {}

CSharedMemory::~CSharedMemory() {
    FreeTable();
}

template <typename Value>
bool CSharedMemory::Read(int offset, Value* value) const {
    return SYS_shm_read(m_segment, offset, value, sizeof *value) == 0;
}

template <typename Value>
bool CSharedMemory::Write(int offset, const Value& value) const {
    return SYS_shm_write(m_segment, offset, &value, sizeof value) == 0;
}

// Those that killed processes have left aren't used.
template <typename Visit>
void CSharedMemory::ForEachUsedBlock(Visit visit) const {
    std::bitset<kBlockCount> used;
    FindClaimed(m_segment, 0, kBlockCount, used);
    // The search only finds what other processes have claimed, so the own block is added here.
    // Callers check OwnsBlock first, because m_ownBlock must not be -1.
    used.set(static_cast<std::size_t>(m_ownBlock / kBlockLength));
    for (int block = 0; block < kBlockCount; ++block) {
        if (used[static_cast<std::size_t>(block)])
            visit(block * kBlockLength);
    }
}

// ---- Attaching ----

CK_RV CSharedMemory::InitializeTable() {
    // The members are reset between the two steps: ClaimBlock fills the new block from them.
    FreeTable();
    m_loggedState = kNobodyLoggedIn;
    m_readOnlySessions = 0;
    return LOGGED(Attach());
}

CK_RV CSharedMemory::FreeTable() {
    return LOGGED(Detach());
}

bool CSharedMemory::RenewTable() {
    if (!IsForAllAgain() && SYS_shm_is_current(m_segment) != 0 && OwnsBlock())
        return false;
    // The result of Attach is only logged, since the old indexes are void either way. Login and
    // session count survive because Detach leaves their members alone.
    Detach();
    LOGGED(Attach());
    return true;
}

// Looks now and then: who keeps the table can make that slow.
bool CSharedMemory::IsForAllAgain() {
    const auto now = std::chrono::steady_clock::now();
    // A process in the shared table never looks, and one in a private table looks at most once a
    // second.
    if (!m_isPrivate || now < m_nextLook)
        return false;
    m_nextLook = now + std::chrono::seconds(1);
    SYS_ShmHandle* const table = SYS_shm_get(m_name.c_str(), SYS_SHM_ALL_USERS);
    // A shared table without a free block would be no gain, so one is claimed as a trial. The
    // handle goes again at once; RenewTable then attaches in the usual way.
    const bool hasRoom = ClaimFreeBlock(table) != -1;
    SYS_shm_delete(table);
    return hasRoom;
}

// Any user can keep the table from the others, or take all places in it.
CK_RV CSharedMemory::Attach() {
    // When only the private table works the answer is CKR_OK, but m_lastInternalCode keeps the
    // reason why the shared one failed.
    return Join(false) == CKR_OK ? CKR_OK : Join(true);
}

CK_RV CSharedMemory::Join(bool isPrivate) {
    m_isPrivate = isPrivate;
    m_segment = SYS_shm_create(m_name.c_str(), kTableLength,
                               isPrivate ? SYS_SHM_PRIVATE : SYS_SHM_ALL_USERS);
    if (m_segment == nullptr)
        return Fail(kTableNotCreated);
    // Must be set before ClaimBlock, which writes it into the header.
    m_process = getpid();
    if (ClaimBlock())
        return CKR_OK;
    SYS_shm_delete(std::exchange(m_segment, nullptr));
    return Fail(kTableFull);
}

CK_RV CSharedMemory::Detach() {
    if (m_segment == nullptr)
        return CKR_OK;
    // A forked child fails this check and so doesn't clear the block that its parent still uses.
    // Clearing the header is enough, as ClaimBlock overwrites the entries too.
    if (OwnsBlock())
        Write(m_ownBlock, Header{});
    m_ownBlock = -1;
    return SYS_shm_delete(std::exchange(m_segment, nullptr)) == 0 ? CKR_OK
                                                                  : Fail(kTableNotReleased);
}

bool CSharedMemory::ClaimBlock() {
    // Entries and states are also read and written singly by computed offsets, so these must agree
    // with the structs: 8 + 1152 * 16 = 18440.
    static_assert(sizeof(Block) == kBlockLength && offsetof(Block, entries) == EntryOffset(0, 0) &&
                  sizeof(Entry) == EntryOffset(0, 1) - EntryOffset(0, 0) &&
                  offsetof(Entry, state) == StateOffset(0, 0) - EntryOffset(0, 0));

    const int block = ClaimFreeBlock(m_segment);
    if (block == -1)
        return false;
    // The whole block is written, because a former process may have left entries in it.
    Block own{{m_loggedState, m_readOnlySessions, {}, m_process}, {}};
    for (Entry& entry : own.entries)
        entry.state = kObjectStale;
    m_ownBlock = block;
    return Write(block, own);
}

// Not in a forked child, nor when somebody else has written there.
bool CSharedMemory::OwnsBlock() const {
    Header header;
    // The order matters: the table is read only with a valid offset and in the process that
    // attached. A forked child inherits m_process, which then differs from getpid.
    return m_ownBlock != -1 && m_process == getpid() && Read(m_ownBlock, &header) &&
           header.process == m_process;
}

CK_RV CSharedMemory::Fail(SharedMemoryError reason) {
    m_lastInternalCode = reason;
    return CKR_FUNCTION_FAILED;
}

// ---- Objects ----

CK_RV CSharedMemory::RefreshTable() {
    if (!OwnsBlock())
        return LOGGED(Fail(kTableNotAttached));
    // Handles are kept, so indexes stay valid. After a failed read the contents of own mean
    // nothing, and isDone keeps them from being written.
    Block own;
    bool isDone = Read(m_ownBlock, &own);
    for (Entry& entry : own.entries)
        entry.state = kObjectStale;
    isDone = isDone && Write(m_ownBlock, own);
    return LOGGED(isDone ? CKR_OK : Fail(kTableNotAttached));
}

// Searches a copy of the whole block. Handle 0 is refused because it would match a free entry.
int CSharedMemory::GetObjectIndex(CK_OBJECT_HANDLE object) const {
    Block own;
    if (object == 0 || m_ownBlock == -1 || !Read(m_ownBlock, &own))
        return -1;
    const auto found = std::find_if(std::begin(own.entries), std::end(own.entries),
                                    [=](const Entry& entry) { return entry.object == object; });
    return found != std::end(own.entries) ? static_cast<int>(found - own.entries) : -1;
}

bool CSharedMemory::HasObjectIndex(int index, CK_OBJECT_HANDLE object) const {
    if (m_ownBlock == -1 || !IsIndex(index))
        return false;
    Entry entry;
    return !Read(EntryOffset(m_ownBlock, index), &entry) || entry.object == object;
}

int CSharedMemory::FindFreeObjectIndex(CK_OBJECT_HANDLE object) {
    if (object == 0 || !OwnsBlock())
        return -1;
    const int index = ChooseIndex(object);
    if (index == -1)
        return -1;
    // Only the eight bytes of the handle are written, so each block keeps its own state byte at
    // this index.
    ForEachUsedBlock([&](int block) { Write(EntryOffset(block, index), std::uint64_t{object}); });
    return index;
}

int CSharedMemory::ChooseIndex(CK_OBJECT_HANDLE object) const {
    // Entries of a card's earlier stay are never given back: when nothing is free, one that no
    // process trusts any more serves.
    enum Use : unsigned char { kFree, kUntrusted, kTrusted };
    std::array<Use, kEntryCount> uses{}; // for other objects
    std::bitset<kEntryCount> known;
    // The strongest use in any block counts. An index where another object is stale in one block
    // and current in a second is kTrusted.
    ForEachUsedBlock([&](int start) {
        Block block;
        if (!Read(start, &block))
            return;
        for (std::size_t i = 0; i < kEntryCount; ++i) {
            const Entry& entry = block.entries[i];
            if (entry.object == object)
                known.set(i);
            else if (entry.object != 0)
                uses[i] = std::max(uses[i], entry.state == kObjectStale ? kUntrusted : kTrusted);
        }
    });
    // A block that was just claimed may still have what a killed process knew.
    for (std::size_t i = 0; i < kEntryCount; ++i) {
        if (known[i] && uses[i] != kTrusted)
            return static_cast<int>(i);
    }
    // Takes the lowest index of the weakest use: kTrusted, kUntrusted, kFree at the start gives 2.
    const auto best = std::min_element(uses.begin(), uses.end());
    return *best == kTrusted ? -1 : static_cast<int>(best - uses.begin());
}

// Another process may write the state between the two steps. The caller reads the object only after
// them, and so sees that change too.
CK_RV CSharedMemory::GetObjectModifiedState(int index, unsigned char* state) {
    if (state == nullptr || !IsIndex(index))
        return LOGGED(Fail(kTableBadArgument));
    // A state that is already current costs one read of a byte, without a write or a look at the
    // header. Values above 2 are answered as stale, so 200 becomes 2.
    unsigned char found = kObjectStale;
    const bool isAttached =
        m_ownBlock != -1 && m_process == getpid() && Read(StateOffset(m_ownBlock, index), &found) &&
        (found == kObjectCurrent ||
         (OwnsBlock() && Write(StateOffset(m_ownBlock, index), kObjectCurrent)));
    if (!isAttached)
        return LOGGED(Fail(kTableNotAttached));
    *state = std::min(found, kObjectStale);
    return CKR_OK;
}

CK_RV CSharedMemory::SetObjectModifiedState(int index, unsigned char state) {
    if (!IsIndex(index))
        return LOGGED(Fail(kTableBadArgument));
    if (!OwnsBlock())
        return LOGGED(Fail(kTableNotAttached));
    // A destroyed object's entry is zeroed in all used blocks, the own one included, which frees
    // the index. Otherwise just the state byte of the other blocks changes.
    ForEachUsedBlock([&](int block) {
        if (state == kObjectStale)
            Write(EntryOffset(block, index), Entry{});
        else if (block != m_ownBlock)
            Write(StateOffset(block, index), state);
    });
    Write(StateOffset(m_ownBlock, index), kObjectCurrent);
    return LOGGED(CKR_OK);
}

// ---- Login and sessions ----

CK_RV CSharedMemory::WriteHeader(const Header& header) {
    // The members change even when the write fails, so a block claimed later by RenewTable gets
    // the new values.
    m_loggedState = header.loggedState;
    m_readOnlySessions = header.readOnlySessions;
    return OwnsBlock() && Write(m_ownBlock, header) ? CKR_OK : Fail(kTableNotAttached);
}

CK_RV CSharedMemory::GetLoggedState(unsigned char* state) {
    if (state == nullptr)
        return LOGGED(Fail(kTableBadArgument));
    // The answer comes from the member, but a process that has lost its block gets a failure.
    if (!OwnsBlock())
        return LOGGED(Fail(kTableNotAttached));
    *state = m_loggedState;
    return LOGGED(CKR_OK);
}

CK_RV CSharedMemory::SetLoggedState(unsigned char state) {
    if (state == 0) // would give the block away
        return LOGGED(Fail(kTableBadArgument));
    return LOGGED(WriteHeader({state, m_readOnlySessions, {}, m_process}));
}

CK_RV CSharedMemory::SetROSessionOpened() {
    const auto sessions = static_cast<unsigned char>(m_readOnlySessions + 1);
    return LOGGED(WriteHeader({m_loggedState, sessions, {}, m_process}));
}

CK_RV CSharedMemory::SetROSessionClosed() {
    // The subtraction is done in int: 0 - 1 is -1, which max turns into 0 instead of a wrap to
    // 255.
    const auto sessions = static_cast<unsigned char>(std::max(m_readOnlySessions - 1, 0));
    return LOGGED(WriteHeader({m_loggedState, sessions, {}, m_process}));
}

CK_RV CSharedMemory::GetROSessionCounter(unsigned char* count) {
    if (count == nullptr)
        return LOGGED(Fail(kTableBadArgument));
    if (!OwnsBlock())
        return LOGGED(Fail(kTableNotAttached));
    *count = m_readOnlySessions;
    return LOGGED(CKR_OK);
}
