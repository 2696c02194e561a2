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
    unsigned usage = 0;    // of KeyUsage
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
    CK_RV getKeyContainers(std::list<CK_KEY_EXT_INFO>& containers);

    // For who writes a value: CKR_DEVICE_MEMORY when there is no room for it. It stays free until
    // an entry has it. The card may have lost some that was free, which is found then: `userPin`
    // protects private places.
    CK_RV FindSpace(bool isPrivate, int size, unsigned char userPin, SFileReference& place);
    // Those for which neither a private nor a public key has an entry. The exception may have a
    // public one.
    CK_RV FreeKeyPlaces(unsigned char exception, std::list<CObjKeyContainer>& places);

    // Before an entry goes, or gets another value: so the card knows of both places, whatever ends
    // the change. Nobody gets one while an entry has it.
    CK_RV ReleaseSpace(const std::vector<SFileReference>& areas, unsigned char authId);
    CK_RV ReleaseKeyPlace(unsigned char reference, unsigned char authId);
    // Before all entries go. Also finds what the card has lost.
    CK_RV ReleaseAll(unsigned char userPin);
    // After that: wipes what was released and no entry has.
    CK_RV WipeReleased();

    // An entry has by now what FindSpace or FreeKeyPlaces has found in the same transaction.
    CK_RV NoteUse(const CUnusedSpace& used);

    // Writes the card's list to a log that takes everything. Throws nothing of the card unit.
    void DumpUnusedSpaces();

private:
    CK_RV InitUnusedSpace();
    CK_RV UpdateEFUnusedSpace();
    CK_RV ReadContainers(std::list<CObjKeyContainer>& containers);
    void Measure(SFileReference& area);
    CEFUnusedSpace UsableSpaces(unsigned char userPin);
    void RemoveLists(CEFUnusedSpace& spaces);
    CK_RV ReadValuePlaces(std::vector<CUnusedSpace>& used);
    CK_RV ReadKeyReferences(CK_OBJECT_CLASS objectClass, std::multiset<int>& used);
    void Release(const std::vector<CUnusedSpace>& places);
    CK_RV WipeReleased(std::vector<CUnusedSpace>& used);
    CK_RV Wipe(CUnusedSpace& space);
    void WipeUnused(const CUnusedSpace& space);
    bool IsEmpty(const SFileReference& area);
    std::vector<CUnusedSpace> ValueFiles(const std::vector<CUnusedSpace>& used,
                                         unsigned char userPin);
    void FindLostSpace(const std::vector<CUnusedSpace>& used, bool isPrivate,
                       unsigned char userPin);
    const std::list<CUnusedSpace>& Spaces();
    bool IsUnused(const CObjKeyContainer& container) const;

    ObjectDirectory& m_directory;
    CardFiles& m_files;
    CEFUnusedSpace m_spaces;
    bool m_isLoaded = false;
};
