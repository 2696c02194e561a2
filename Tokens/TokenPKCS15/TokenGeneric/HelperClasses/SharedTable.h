// The tables that all processes of a user share which have the module loaded.
#pragma once

#include "SmartCardUtility/SRC/SharedState/SharedMemory.h"
#include "SmartCardUtility/SRC/SharedState/Synchronize.h"

#include <cstdint>
#include <cstring>
#include <memory>
#include <optional>
#include <vector>

// A table is there while a process has it, and starts as zeros. Each object is for one thread at a
// time; any number of them may stand for the same table.
class SharedTable {
public:
    // A table under the lock that all tables have in common. Whoever has one must not take another
    // one, nor call anything that may, and gives it back soon.
    class Hold {
    public:
        explicit operator bool() const { return m_memory != nullptr; }
        // Whether this process has just met the table: for the first time, or because the system
        // took away the one that it had, with all that stood there.
        bool HasJoined() const { return m_hasJoined; }

        // Fields aren't aligned in memory. Outside of the table they throw
        // VC::CardFrameworkException.
        template <typename T>
        T Read(int offset) const {
            T value;
            std::memcpy(&value, At(offset, sizeof value), sizeof value);
            return value;
        }
        template <typename T>
        void Write(int offset, const T& value) {
            std::memcpy(At(offset, sizeof value), &value, sizeof value);
        }
        void Clear(int offset, int length) {
            std::memset(At(offset, length), 0, static_cast<std::size_t>(length));
        }

        const SYS_ShmHandle* Memory() const { return m_memory->GetHandle(); }

    private:
        friend SharedTable;
        unsigned char* At(int offset, int length) const;

        std::unique_ptr<SCU::Lock> m_lock;
        SCU::SharedMemory* m_memory = nullptr;
        bool m_hasJoined = false;
    };

    // Touches nothing yet.
    SharedTable(const char* name, int length);
    ~SharedTable();
    SharedTable(const SharedTable&) = delete;
    SharedTable& operator=(const SharedTable&) = delete;

    // False when the system refuses the lock or the memory.
    Hold Take() { return Take(true); }
    // The same for who has nothing to do when nobody has made the table.
    Hold TakeIfThere() { return Take(false); }

    // The next two do without the lock, for what is asked at every call.
    //
    // Another number each time that this process joins the table, and 0 while it has none or the
    // system has taken that away.
    int Joining() const;
    // One byte of the table that this process has joined; nothing while Joining is 0.
    std::optional<unsigned char> Peek(int offset) const;

private:
    Hold Take(bool mayMake);

    const char* const m_name;
    const int m_length;
    std::optional<SCU::Synchronize> m_lock;
    SCU::SharedMemory m_memory;
    int m_joinings = 0;
};

// A table with a record for each process, which begins with the process's number.
class ProcessTable {
public:
    static constexpr int kRecords = 128;

    ProcessTable(const char* name, int recordLength);
    ~ProcessTable(); // leaves the record to others

    struct Hold : SharedTable::Hold {
        int own = -1;            // the offset of this process's record, or -1 without one
        std::vector<int> others; // those of the other living processes
    };

    // The records of processes that ended without leaving are cleared. A new record has zeros
    // behind the number; there is none when too many processes have one. False as above.
    Hold Take();

    // A byte of this process's record, without the lock; nothing while it has none.
    std::optional<unsigned char> Peek(int field) const;

private:
    void Register(SharedTable::Hold& hold);

    const int m_recordLength;
    SharedTable m_table;
    int m_own = -1;
};
