// The handles of the objects on the cards in the readers: the same ones for all processes of a
// user, who learn here what the others have changed.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/CardBlocks.h"
#include "TokenPKCS15/TokenGeneric/Classes/tokobject.h"

#include <optional>
#include <string>
#include <vector>

// For one thread at a time. Without memory to share there are no handles.
class ObjectTable {
public:
    // Each card has room for so many objects. Without any that is free, keys and certificates take
    // it from data, whose handles end with that.
    static constexpr int kObjects = 127;

    ObjectTable();

    bool HasRoom(const CardIdentity& card, CK_OBJECT_CLASS objectClass = CKO_DATA);

    // The handle of the entry that lies at the object's place with the object's content; a new one
    // when there is none. 0 when the card has too many objects, or the path is longer than 32
    // bytes.
    CK_OBJECT_HANDLE HandleOf(const CardIdentity& card, const CTokObject& object);

    std::optional<SObjRefEntry> Find(const CardIdentity& card, CK_OBJECT_HANDLE handle);
    std::vector<SObjRefEntry> All(const CardIdentity& card);

    // By the object's handle; false when the table doesn't have it.
    bool Update(const CardIdentity& card, const CTokObject& object);
    bool Update(const CardIdentity& card, const SObjRefEntry& entry);
    bool Remove(const CardIdentity& card, CK_OBJECT_HANDLE handle);
    void RemoveAll(const CardIdentity& card);
    // For the cards that were in the reader up to that insertion.
    void ForgetCards(const std::string& reader, std::uint32_t insertion);

    // Whether this process has seen all changes of the others, which Publish tells them of. Never
    // when too many processes have the module loaded.
    bool IsUpToDate();
    // False when the system has taken away the table in which it was up to date before, with the
    // handles that were there. Throws SCU::SharingException when there is no table to be had.
    bool SetUpToDate();
    void Publish();

private:
    SharedTable m_table;
    ProcessTable m_processes;
    int m_seenJoining = 0; // when this process was up to date
};

// Takes over where the object is and what it is like from the table.
void UpdateObject(const SObjRefEntry& entry, CTokObject& object);
