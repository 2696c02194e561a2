// The tables that all processes of a user share which have the module loaded.
#pragma once

#include "SmartCardUtility/SRC/SharedState/SharedMemory.h"
#include "SmartCardUtility/SRC/SharedState/Synchronize.h"

#include <cstdint>
#include <cstring>
#include <memory>
#include <optional>
#include <vector>

// Any thread may use a table. It is there while a process has it, and starts as zeros.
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

    // False when the system refuses the lock or the memory.
    Hold Take() { return Take(true); }
    // The same for who has nothing to do when nobody has made the table.
    Hold TakeIfThere() { return Take(false); }

private:
    Hold Take(bool mayMake);

    const char* const m_name;
    const int m_length;
    std::optional<SCU::Synchronize> m_lock;
    SCU::SharedMemory m_memory;
};

// A table with a record for each process, which begins with the process's number.
class ProcessTable {
public:
    static constexpr int kRecords = 128;

    ProcessTable(const char* name, int recordLength);
    ~ProcessTable(); // leaves the record to others

    struct Hold : SharedTable::Hold {
        int own = 0;             // the offset of this process's record
        std::vector<int> others; // those of the other living processes
    };

    // The records of processes that ended without leaving are cleared. A new record has zeros
    // behind the number. False as above, and when too many processes have one.
    Hold Take();

private:
    bool Register(SharedTable::Hold& hold);

    const int m_recordLength;
    SharedTable m_table;
    int m_own = -1;
};
