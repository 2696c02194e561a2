/*
 * Lets processes share tables in named memory under one common lock. Take locks first, then renews
 * or opens the memory, and returns a Hold that keeps the lock as long as it lives and checks the
 * bounds of reads and writes. ProcessTable divides such a table into records, claims one for this
 * process when it joins, and clears those whose claim is gone.
 */
#include "TokenPKCS15/TokenGeneric/HelperClasses/SharedTable.h"

#include "CoreLib/CardFrameworkException.h"

#include <unistd.h>

namespace {

constexpr char kLockName[] = "Libs5TokenFactory";

} // namespace

unsigned char* SharedTable::Hold::At(int offset, int length) const {
    // Subtracting can't overflow as offset + length could: of 100 bytes, offset 98 with length 4
    // fails because 98 > 96.
    VC::Require(offset >= 0 && length >= 0 && offset <= m_memory->GetLength() - length);
    return m_memory->GetBuffer(offset);
}

SharedTable::SharedTable(const char* name, int length) : m_name(name), m_length(length) {}

SharedTable::~SharedTable() {
    // Open memory implies that m_lock exists, since Take makes the lock before it connects.
    if (!m_memory.IsOpen())
        return;
    try {
        const SCU::Lock lock(*m_lock);
        m_memory.Disconnect();
    } catch (...) {
        // The memory is left without the lock.
    }
}

SharedTable::Hold SharedTable::Take(bool mayMake) try {
    Hold hold;
    if (!m_lock)
        m_lock.emplace(kLockName);
    hold.m_lock = std::make_unique<SCU::Lock>(*m_lock);
    hold.m_hasJoined = !m_memory.IsOpen() || m_memory.Renew();
    if (!m_memory.IsOpen() && (mayMake || SCU::SharedMemory::IsExist(m_name)))
        m_memory.Connect(m_name, m_length);
    if (hold.m_hasJoined && m_memory.IsOpen())
        ++m_joinings;
    // Memory that is too short isn't handed out. The Hold is then false, but keeps the lock until
    // it is destroyed.
    if (m_memory.GetLength() >= m_length)
        hold.m_memory = &m_memory;
    return hold;
} catch (...) { // destructors take tables, too
    return {};
}

int SharedTable::Joining() const {
    // m_joinings keeps its number when the system takes the memory away, so the handle is asked
    // each time.
    return SYS_shm_is_current(m_memory.GetHandle()) != 0 ? m_joinings : 0;
}

std::optional<unsigned char> SharedTable::Peek(int offset) const {
    if (Joining() == 0 || offset < 0 || offset >= m_memory.GetLength())
        return std::nullopt;
    return *m_memory.GetBuffer(offset);
}

// ---- Processes ----

ProcessTable::ProcessTable(const char* name, int recordLength)
    : m_recordLength(recordLength), m_table(name, kRecords * recordLength) {}

ProcessTable::~ProcessTable() {
    if (m_own < 0)
        return;
    SharedTable::Hold hold = m_table.TakeIfThere();
    // After a new joining, m_own is an offset from the former memory and may now be another
    // process's record. The Hold ends with this body, before m_table's destructor takes the same
    // lock.
    if (hold && !hold.HasJoined())
        hold.Clear(m_own, m_recordLength);
}

void ProcessTable::Register(SharedTable::Hold& hold) {
    m_own = -1;
    for (int record = 0; record < kRecords; ++record) {
        const int offset = record * m_recordLength;
        // The claim decides, not the number in the record, so one left by an ended process can be
        // used again. If all are refused, m_own stays -1.
        if (SYS_shm_claim(hold.Memory(), offset, m_recordLength) != 0)
            continue;
        hold.Clear(offset, m_recordLength);
        hold.Write(offset, static_cast<std::uint64_t>(getpid()));
        m_own = offset;
        return;
    }
}

ProcessTable::Hold ProcessTable::Take() {
    Hold hold;
    static_cast<SharedTable::Hold&>(hold) = m_table.Take();
    if (!hold)
        return hold;
    // Without a record it tries again at each Take, as one may have become free.
    if (hold.HasJoined() || m_own < 0)
        Register(hold);
    hold.own = m_own;
    for (int record = 0; record < kRecords; ++record) {
        const int offset = record * m_recordLength;
        if (offset == m_own || hold.Read<std::uint64_t>(offset) == 0)
            continue;
        if (SYS_shm_is_claimed(hold.Memory(), offset, m_recordLength) != 0)
            hold.others.push_back(offset);
        else
            hold.Clear(offset, m_recordLength);
    }
    return hold;
}

std::optional<unsigned char> ProcessTable::Peek(int field) const {
    return m_own >= 0 ? m_table.Peek(m_own + field) : std::nullopt;
}
