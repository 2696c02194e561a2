// What all of a user's processes know of one inserted card: what is selected, its secure channel,
// change counters, and a store of what was read from it.
#pragma once

#include "CoreLib/ByteVector.h"
#include "IAS/SRC/Commands/BerTlv.h"

#include <memory>
#include <string>

namespace IAS {

// Counters that go up with each change, so that a process sees that it must read something again.
enum MarkerCounter : int {
    AuthenticationsMarker = 0, // the records of ways to authenticate
    TriesMarker = 1,           // what a card may have changed of its tries and verifications
    ObjectsMarker = 2,         // the card's directory files
};

// The name of all that processes share about the card in a reader.
inline std::string SharedNameOf(const std::string& reader) {
    return "IASVLM_" + reader;
}

// Objects of the same name share everything, in one process or in several; it is gone with the last
// of them. Any thread may call any member: each call is one step for all processes, under a lock of
// the cache's own that no caller can hold.
//
// A process that is killed while writing takes nothing away, as long as the store isn't half full.
// Else a cache may lose everything at any time: when another process clears it, when the store is
// full, when the system removed it because the user logged out. Then all values are empty, 0 or
// false, and the markers have new random values. So keep nothing here that can't be had again from
// the card or its user, and compare markers for being equal only.
//
// Arguments that can't be stored throw VC::CardFrameworkException "An unknown error occurred." and
// change nothing. So does, with texts of their own, a system that refuses the lock or the memory.
class CCardCache {
public:
    enum DataTypeTag : int {
        FileData = 225,
        PublicKeyData = 227,
        EnvironmentData = 229,
        AuthenticationData = 230,
        CardUseData = 231,
        LengthData = 232,
        TriesData = 233,
        FreeMemoryData = 234,
        FactData = 235, // what a card tells of itself and can't change
    };

    explicit CCardCache(const std::string& name);
    ~CCardCache();
    CCardCache(const CCardCache&) = delete;
    CCardCache& operator=(const CCardCache&) = delete;

    // Clears the cache if its content was damaged. To be called first in every card transaction.
    void check();
    // The same, and then what tells whether others have had the card, all in one step.
    struct Traces {
        VC::ByteVector lastUpdate;
        VC::ByteVector smState; // empty also when it can't be deciphered
        CBerTlv cardUse;        // the value of CardUseData under that key
        unsigned objectsMarker = 0;
        unsigned authenticationsMarker = 0;
    };
    Traces check(const VC::ByteVector& cardUseKey);
    void clear();
    std::string uniqueName() const; // of the shared memory

    VC::ByteVector aid() const;
    void setAid(const VC::ByteVector& aid); // 1 to 16 bytes
    VC::ByteVector lastUpdate() const;
    void setLastUpdate(const VC::ByteVector& value); // 1 to 40 bytes

    // Never 0.
    unsigned marker(MarkerCounter counter) const;
    unsigned updateMarker(MarkerCounter counter); // counts, and gives the new value

    // Secrets, kept enciphered: at most 95 bytes. The state may be empty, the PACE secret not. The
    // getters throw "Encrypted data not valid." for what was damaged.
    VC::ByteVector smState() const;
    void setSmState(const VC::ByteVector& state);
    VC::ByteVector pace() const;
    void setPace(const VC::ByteVector& secret);

    int paceType() const;
    void setPaceType(const int& type); // not negative
    bool paceActive() const;
    void setPaceActive(bool active);
    bool getOffCardSessionPin() const;
    void setOffCardSessionPin(bool on);

    // The store: one value for each key of a type. A key isn't empty. What isn't there is read as a
    // null object. A value that doesn't fit any more clears the whole cache and isn't stored.
    // keyOf makes the key of something that several applications may have under the same number.
    static VC::ByteVector keyOf(int cia, unsigned char number);
    CBerTlv dataObject(DataTypeTag type, const VC::ByteVector& key) const;
    void setDataObject(DataTypeTag type, const VC::ByteVector& key, const CBerTlv& value);
    void removeDataObject(DataTypeTag type, const VC::ByteVector& key);
    void removeDataObjects(DataTypeTag type);

    // For secrets within stored values: any process with this cache can decipher them until the
    // system removes its memory. 1 to 16 bytes are added. A failure leaves the value as it was;
    // decrypt throws "Encrypted data not valid." for what encrypt can't have made.
    void encrypt(VC::ByteVector& value) const;
    void decrypt(VC::ByteVector& value) const;

private:
    struct Private;
    std::unique_ptr<Private> m_private;
};

} // namespace IAS
