// The room on a card for new values and keys, as the application's files list it.
#pragma once

#include "TokenPKCS15/Classes/CEFUnusedSpace.h"
#include "TokenPKCS15/Classes/ObjectDirectory.h"

#include <list>
#include <set>
#include <vector>

// A place on the card for a key pair, with what the card lets its key do.
struct CObjKeyContainer {
    unsigned char reference = 0;
    int modulusLength = 0; // in bits
    unsigned usage = 0;    // of KeyInfoRecord
    bool isPrivate = false;
    bool needsConsent = false;
};

// Operations come within a transaction of the token and may throw what the card unit throws. What
// is given away is nobody's: neither damaged lists nor those of other programs can change that.
class CardRoom {
public:
    // Both outlive it.
    CardRoom(ObjectDirectory& directory, CardFiles& files)
        : m_directory(directory), m_files(files) {}

    void Forget() { m_isLoaded = false; } // the card is read anew

    // 0 when the card can't tell.
    CK_ULONG FreeSpace(bool isPrivate);
    CK_ULONG TotalSpace(bool isPrivate);
    CK_RV getKeyContainers(std::list<CK_KEY_CONT_INFO>& containers);

    // For who writes a value: CKR_DEVICE_MEMORY when there is no room for it. It stays free until
    // an entry has it.
    CK_RV FindSpace(bool isPrivate, int size, SFileReference& place);
    // What no entry has any more is wiped, and free again for values with that protection. What
    // entries have by now isn't.
    CK_RV GiveBackSpace(const SFileReference& area, unsigned char authId);

    // Those for which neither a private nor a public key has an entry. The exception may have a
    // public one.
    CK_RV FreeKeyPlaces(unsigned char exception, std::list<CObjKeyContainer>& places);
    // Unless a private key still has an entry for it.
    CK_RV FreeUnusedKeyContainer(unsigned char reference, unsigned char authId);

    // An entry has by now what FindSpace or FreeKeyPlaces has found in the same transaction.
    CK_RV NoteUse(const CUnusedSpace& used);

    // Writes the card's list to a log that takes everything. Throws nothing of the card unit.
    void DumpUnusedSpaces();

private:
    CK_RV InitUnusedSpace();
    CK_RV UpdateEFUnusedSpace();
    CK_RV ReadContainers(std::list<CObjKeyContainer>& containers);
    void Measure(SFileReference& area);
    CK_RV ReadValuePlaces(std::vector<CUnusedSpace>& used);
    CK_RV ReadKeyReferences(CK_OBJECT_CLASS objectClass, std::set<int>& used);
    const std::list<CUnusedSpace>& Spaces();
    bool IsUnused(const CObjKeyContainer& container) const;

    ObjectDirectory& m_directory;
    CardFiles& m_files;
    CEFUnusedSpace m_spaces;
    bool m_isLoaded = false;
};
