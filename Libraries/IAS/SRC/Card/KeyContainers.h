// The places for key pairs on a card: which there are, and what a key in each of them can do.
#pragma once

#include "IAS/SRC/Card/Cia.h"
#include "IAS/SRC/CardInformation/CioPrivateKey.h"

#include <map>
#include <utility>
#include <vector>

namespace IAS {

// What the records of keys say is read as a number with a sign: 02 01 81 is -127. Gives the card's
// number, and -1 for none.
int CardReference(int reference);

// How long a key the place takes, in bits; 0 when the card doesn't tell.
int SizeOf(const CCioPrivateKey& container);

// Protects a key for the user that everybody may use: the record then says so. Without a user in
// the application there is nobody to protect it for.
void ProtectFreeKey(CCioPrivateKey& record, const CCioSecurityCondition& user);

// Used within card transactions, for applications that are set up. The session must outlive it.
// Records that it gives are its own and hold until Reset, which asking the user for something may
// bring about. A card whose list can't be read has no places.
class KeyContainers {
public:
    explicit KeyContainers(SharedSession& session) : m_session(session) {}

    void Reset() { m_lists.clear(); }

    // In the order of the card's list.
    std::vector<CCioPrivateKey*> Find(Cia& cia, bool free, bool used);
    CCioPrivateKey* Find(Cia& cia, int keyReference); // null for an unknown one
    bool IsReadOnly(Cia& cia);
    // Whether the record of a key names it. May ask the user for what reading the records takes.
    static bool IsUsed(Cia& cia, int keyReference);

    std::vector<KeyPairInfo> Describe(Cia& cia);
    // See ICard::supportedKeyLengths. Asks the user for nothing.
    std::pair<int, int> KeyLengths(Cia& cia, CryptoOperation operation);

private:
    struct List {
        bool isComplete = false;
        CFileControlParameters file;
        CCryptoInfoObjectFile<CCioPrivateKey> records;
    };

    List& OfCard(Cia& cia);
    void Read(Cia& cia, List& list);
    std::vector<CCioPrivateKey*> All(Cia& cia);
    std::pair<int, int> KeyLengths(Cia& cia, AsymKeyType type);

    SharedSession& m_session;
    std::map<int, List> m_lists; // by application
};

} // namespace IAS
