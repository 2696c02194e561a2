// Names for the objects on a card that are the same in all of a user's processes.
#pragma once

#include "CoreLib/ByteVector.h"

#include <cstdint>
#include <memory>
#include <string>

namespace IAS {

// Gives each position in the card's directory files an identifier of 16 bytes, which callers move
// along when an object gets another position. The table has room for 256 objects.
//
// Tables of the same name share everything, in one process or in several. Any thread may call any
// member: each call is one step for all processes. All identifiers become invalid when the card was
// changed by others than these processes, and when the shared memory is lost or damaged.
//
// Failures are VC::CardFrameworkExceptions and change nothing: "An unknown error occurred." for a
// position that can't be, an invalid identifier and a full table, and the texts of a system that
// refuses the lock or the memory.
class CObjectTable {
public:
    explicit CObjectTable(const std::string& name);
    ~CObjectTable();
    CObjectTable(const CObjectTable&) = delete;
    CObjectTable& operator=(const CObjectTable&) = delete;

    // To be called before any other member, and whenever the card's last-update value is another
    // one than this process knew. A value that the table doesn't have yet empties it. Only its
    // first 20 bytes count.
    void init(const VC::ByteVector& thumbprint);
    // The same after a change by this process itself: identifiers stay valid.
    void changeThumbprint(const VC::ByteVector& thumbprint);
    // Empties it, for a change of the card that its last-update value doesn't tell of.
    void clear();

    // The position's identifier, a new one if it has none. At most 254, 255 and 65535.
    VC::ByteVector sharedId(int cia, int file, int entry);
    void location(const VC::ByteVector& id, int* cia, int* file, int* entry);

    // Moves the identifier to that position, whose own one is forgotten.
    void addObject(const VC::ByteVector& id, int cia, int file, int entry);
    void removeObject(const VC::ByteVector& id);

    // The number in an identifier, different for all objects of one card, and not given again when
    // identifiers become invalid. Throws "Illegal parameter in function call." for another length
    // than 16.
    static std::uint64_t id(const VC::ByteVector& id);

private:
    struct Private;
    std::unique_ptr<Private> m_private;
};

// Names one object of a card. Handles are equal when their identifiers are.
struct ObjectHandle {
    int cia = -1;      // -1 in an empty handle
    int file = 0;      // the directory file that lists the object
    VC::ByteVector id; // from CObjectTable

    // The empty handle, of objects that aren't on the card yet. Usable even while the process ends.
    static const ObjectHandle& none;

    // Throws like CObjectTable::id, also for an empty handle.
    std::uint64_t handle() const { return CObjectTable::id(id); }

    bool operator==(const ObjectHandle& other) const { return id == other.id; }
    bool operator!=(const ObjectHandle& other) const { return id != other.id; }
};

} // namespace IAS
