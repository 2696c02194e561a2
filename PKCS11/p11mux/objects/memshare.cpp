#include "p11mux/objects/memshare.h"

#include "Platform/semaphore.h"
#include "Platform/shared_memory.h"
#include "p11mux/base/step_log.h"

#include <signal.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstddef>
#include <cstdint>
#include <utility>

// The table has the same layout in every program that uses it, and starts at an odd address. All
// users of the machine can write it.

struct CSharedMemory::Entry {
    std::uint64_t object; // 0 in a free entry
    unsigned char state;
    unsigned char reserved[7];
} __attribute__((packed));

struct CSharedMemory::Block {
    struct Header {
        unsigned char loggedState; // 0 in a free block
        unsigned char readOnlySessions;
        unsigned char reserved[2];
        std::int32_t process; // 0 from programs that don't tell
    } __attribute__((packed));

    Header header;
    Entry entries[1152];

    bool IsUsed() const { return header.loggedState != 0; }
} __attribute__((packed));

struct CSharedMemory::Table {
    Block blocks[128];
} __attribute__((packed));

namespace {

constexpr int kTableLength = 2360320;
constexpr int kEntryCount = 1152;

std::string Field(const std::string& text, std::size_t length) {
    return text.substr(0, std::min(text.find('\0'), length));
}

bool IsIndex(int index) {
    return index >= 0 && index < kEntryCount;
}

bool HasEnded(pid_t process) {
    return process > 0 && kill(process, 0) == -1 && errno == ESRCH;
}

} // namespace

CSharedMemory::CSharedMemory(const SHARED_MEMORY_DESCRIPTOR& descriptor)
    : m_name("SMOT_" + Field(descriptor.slotDescription, 64) + "-" +
             Field(descriptor.slotExtra, 19) + "-" + Field(descriptor.serialNumber, 16) + "-" +
             Field(descriptor.tokenExtra, 47)) {}

CSharedMemory::~CSharedMemory() {
    FreeTable();
}

CK_RV CSharedMemory::InitializeTable() {
    FreeTable();
    return LOGGED(Attach());
}

CK_RV CSharedMemory::FreeTable() {
    return LOGGED(Detach());
}

CK_RV CSharedMemory::Attach() {
    m_semaphore = SYS_SemaphoreInit((m_name + "_Sem").c_str());
    if (m_semaphore == -1)
        return Fail(kTableHasNoSemaphore);
    const VC::SemaphoreHold hold(m_semaphore);
    if (!hold)
        return Fail(kTableNotLocked);
    m_segment = SYS_shm_create(m_name.c_str(), kTableLength, SYS_SHM_ALL_USERS);
    if (m_segment == nullptr)
        return Fail(kTableNotCreated);
    m_table = static_cast<Table*>(SYS_shm_open(m_segment));
    m_ownBlock = ClaimBlock(*m_table);
    m_process = getpid();
    if (m_ownBlock != nullptr)
        return CKR_OK;
    SYS_shm_delete(std::exchange(m_segment, nullptr));
    return Fail(kTableFull);
}

CK_RV CSharedMemory::Detach() {
    if (m_segment == nullptr)
        return CKR_OK;
    const VC::SemaphoreHold hold(m_semaphore);
    if (Block* own = OwnBlock())
        own->header = {};
    m_ownBlock = nullptr;
    if (SYS_shm_delete(std::exchange(m_segment, nullptr)) != 0)
        return Fail(kTableNotReleased);
    return hold ? CKR_OK : Fail(kTableNotLocked);
}

CSharedMemory::Block* CSharedMemory::ClaimBlock(Table& table) {
    static_assert(sizeof(Table) == kTableLength && sizeof(Block) == 18440 && sizeof(Entry) == 16 &&
                  offsetof(Block::Header, process) == 4 && offsetof(Block, entries) == 8 &&
                  offsetof(Entry, state) == 8);

    for (Block& block : table.blocks) {
        if (HasEnded(block.header.process))
            block.header = {};
    }
    const auto block = std::find_if(std::begin(table.blocks), std::end(table.blocks),
                                    [](const Block& candidate) { return !candidate.IsUsed(); });
    if (block == std::end(table.blocks))
        return nullptr;
    for (Entry& entry : block->entries)
        entry = {0, kObjectStale, {}};
    block->header = {kNobodyLoggedIn, 0, {}, getpid()};
    return block;
}

// Null also in a forked child, and when another process has taken the block for abandoned.
CSharedMemory::Block* CSharedMemory::OwnBlock() const {
    const bool isOwn =
        m_ownBlock != nullptr && m_process == getpid() && m_ownBlock->header.process == m_process;
    return isOwn ? m_ownBlock : nullptr;
}

CK_RV CSharedMemory::Fail(SharedMemoryError reason) {
    m_lastInternalCode = reason;
    return CKR_FUNCTION_FAILED;
}

template <typename Step>
CK_RV CSharedMemory::WithOwnBlock(Step step) {
    Block* own = OwnBlock();
    if (own == nullptr)
        return Fail(kTableNotAttached);
    const VC::SemaphoreHold hold(m_semaphore);
    if (!hold)
        return Fail(kTableNotLocked);
    step(*own);
    return CKR_OK;
}

CK_RV CSharedMemory::RefreshTable() {
    return LOGGED(WithOwnBlock([](Block& own) {
        for (Entry& entry : own.entries)
            entry.state = kObjectStale;
    }));
}

int CSharedMemory::GetObjectIndex(CK_OBJECT_HANDLE object) const {
    if (m_ownBlock == nullptr || object == 0)
        return -1;
    // Whether the block is still this process's own costs a system call: that is left to the
    // operation on the index.
    for (int i = 0; i < kEntryCount; ++i) {
        if (m_ownBlock->entries[i].object == object)
            return i;
    }
    return -1;
}

bool CSharedMemory::HasObjectIndex(int index, CK_OBJECT_HANDLE object) const {
    return m_ownBlock != nullptr && IsIndex(index) && m_ownBlock->entries[index].object == object;
}

int CSharedMemory::FindFreeObjectIndex(CK_OBJECT_HANDLE object) {
    if (OwnBlock() == nullptr || object == 0)
        return -1;
    const int index = ChooseIndex(object);
    if (index == -1)
        return -1;
    for (Block& block : m_table->blocks) {
        if (block.IsUsed())
            block.entries[index].object = object;
    }
    return index;
}

int CSharedMemory::ChooseIndex(CK_OBJECT_HANDLE object) const {
    // Entries of a card's earlier stay are never given back: when nothing is free, one that no
    // process trusts any more serves.
    enum Use : unsigned char { kFree, kUntrusted, kTrusted };
    std::array<Use, kEntryCount> uses{};
    for (const Block& block : m_table->blocks) {
        if (!block.IsUsed())
            continue;
        for (int i = 0; i < kEntryCount; ++i) {
            const Entry& entry = block.entries[i];
            if (entry.object == object)
                return i;
            if (entry.object != 0)
                uses[i] = std::max(uses[i], entry.state == kObjectStale ? kUntrusted : kTrusted);
        }
    }
    const auto best = std::min_element(uses.begin(), uses.end());
    return *best == kTrusted ? -1 : static_cast<int>(best - uses.begin());
}

CK_RV CSharedMemory::GetObjectModifiedState(int index, unsigned char* state) {
    if (state == nullptr || !IsIndex(index))
        return LOGGED(Fail(kTableBadArgument));
    // A search asks for every object, and nearly all are current: that answer needs no lock.
    const Block* current = OwnBlock();
    if (current != nullptr &&
        __atomic_load_n(&current->entries[index].state, __ATOMIC_ACQUIRE) == kObjectCurrent) {
        *state = kObjectCurrent;
        return CKR_OK;
    }
    return LOGGED(WithOwnBlock([=](Block& own) {
        *state = std::min(own.entries[index].state, kObjectStale);
        own.entries[index].state = kObjectCurrent;
    }));
}

CK_RV CSharedMemory::SetObjectModifiedState(int index, unsigned char state) {
    if (!IsIndex(index))
        return LOGGED(Fail(kTableBadArgument));
    return LOGGED(WithOwnBlock([=](Block& own) {
        for (Block& block : m_table->blocks) {
            if (state == kObjectStale)
                block.entries[index] = {};
            else
                block.entries[index].state = state;
        }
        own.entries[index].state = kObjectCurrent;
    }));
}

CK_RV CSharedMemory::GetLoggedState(unsigned char* state) {
    if (state == nullptr)
        return LOGGED(Fail(kTableBadArgument));
    return LOGGED(WithOwnBlock([=](Block& own) { *state = own.header.loggedState; }));
}

CK_RV CSharedMemory::SetLoggedState(unsigned char state) {
    if (state == 0) // would give the block away
        return LOGGED(Fail(kTableBadArgument));
    return LOGGED(WithOwnBlock([=](Block& own) { own.header.loggedState = state; }));
}

CK_RV CSharedMemory::SetROSessionOpened() {
    return LOGGED(WithOwnBlock([](Block& own) { ++own.header.readOnlySessions; }));
}

CK_RV CSharedMemory::SetROSessionClosed() {
    return LOGGED(WithOwnBlock([](Block& own) {
        if (own.header.readOnlySessions != 0)
            --own.header.readOnlySessions;
    }));
}

CK_RV CSharedMemory::GetROSessionCounter(unsigned char* count) {
    if (count == nullptr)
        return LOGGED(Fail(kTableBadArgument));
    return LOGGED(WithOwnBlock([=](Block& own) { *count = own.header.readOnlySessions; }));
}
