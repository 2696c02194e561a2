#include "TokenPKCS15/TokenGeneric/Classes/SessionTable.h"

#include <algorithm>
#include <cstddef>
#include <cstring>

namespace {

constexpr int kReaders = 16;
constexpr std::size_t kNameLength = 260; // with the zero

// The layout that all processes rely on.
struct Reader {
    unsigned char isNoted; // 0 when another process has found the connection to its card broken
    char name[kNameLength];
};
struct Record {
    unsigned char process[8];
    unsigned char isLocked;
    Reader readers[kReaders];
    unsigned char reserved[7];
};
static_assert(sizeof(Record) == 4192 && offsetof(Record, readers) == 9 && sizeof(Reader) == 261);
static_assert(sizeof(Record) * ProcessTable::kRecords == 0x83000);

constexpr int kLocked = offsetof(Record, isLocked);

int PlaceOf(int record, int reader) {
    return record + static_cast<int>(offsetof(Record, readers) + reader * sizeof(Reader));
}

std::string NameAt(const ProcessTable::Hold& table, int place) {
    const auto reader = table.Read<Reader>(place);
    return {reader.name, strnlen(reader.name, kNameLength)};
}

// An empty name is a free place.
int FindReader(const ProcessTable::Hold& table, int record, const std::string& name) {
    for (int i = 0; i < kReaders; ++i) {
        const int place = PlaceOf(record, i);
        if (NameAt(table, place) == name)
            return place;
    }
    return -1;
}

std::string Stored(const std::string& reader) {
    return reader.substr(0, kNameLength - 1);
}

} // namespace

SessionTable::SessionTable() : m_table("Libs5SharedLockUnlock", sizeof(Record)) {}

void SessionTable::LockOtherSessions() {
    ProcessTable::Hold table = m_table.Take();
    if (!table)
        return;
    for (const int other : table.others)
        table.Write(other + kLocked, true);
}

bool SessionTable::TakeSessionLock() {
    if (m_table.Peek(kLocked) == 0)
        return false;
    ProcessTable::Hold table = m_table.Take();
    if (table.own < 0 || table.Read<unsigned char>(table.own + kLocked) == 0)
        return false;
    table.Write(table.own + kLocked, false);
    return true;
}

void SessionTable::UpdateSharedReaderList(const SCU::StringList& readers) {
    ProcessTable::Hold table = m_table.Take();
    if (table.own < 0)
        return;
    const auto isThere = [&](const std::string& name) {
        return std::any_of(readers.begin(), readers.end(),
                           [&](const std::string& reader) { return Stored(reader) == name; });
    };
    for (int i = 0; i < kReaders; ++i) {
        const int place = PlaceOf(table.own, i);
        if (!isThere(NameAt(table, place)))
            table.Write(place, Reader{1, {}});
    }
    for (const std::string& name : readers) {
        const int place =
            FindReader(table, table.own, Stored(name)) < 0 ? FindReader(table, table.own, "") : -1;
        if (place < 0)
            continue;
        Reader reader{1, {}};
        name.copy(reader.name, kNameLength - 1);
        table.Write(place, reader);
    }
}

bool SessionTable::IsFirstToReportBreak(const std::string& reader) {
    ProcessTable::Hold table = m_table.Take();
    if (!table)
        return true;
    const std::string name = Stored(reader);
    const int own = table.own < 0 ? -1 : FindReader(table, table.own, name);
    if (own >= 0 && table.Read<unsigned char>(own) == 0) {
        table.Write(own, true);
        return false;
    }
    for (const int other : table.others) {
        const int offset = FindReader(table, other, name);
        if (offset >= 0)
            table.Write(offset, false);
    }
    return true;
}
