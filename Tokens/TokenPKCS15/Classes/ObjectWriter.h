// Creates, changes and deletes the objects of a card application.
//
// Wherever a card stops answering, all other objects stay whole: an entry comes after its value,
// and goes before it. Operations come within a transaction of the token, answer as those of
// CTokInterface with the same names do, and may throw what the card unit throws.
#pragma once

#include "TokenPKCS15/Classes/CardPins.h"
#include "TokenPKCS15/Classes/CardRoom.h"
#include "TokenPKCS15/Classes/ObjectDirectory.h"

#include <list>
#include <optional>

class ObjectWriter {
public:
    // All outlive it.
    ObjectWriter(CTokInterface& token, ObjectDirectory& directory, CardRoom& room, CardFiles& files,
                 CardPins& pins)
        : m_token(token), m_directory(directory), m_room(room), m_files(files), m_pins(pins) {}

    // A public key without its numbers is the first half of a pair, which the card makes when the
    // next private key without numbers comes.
    CK_RV CreateObject(const AttributeList& attributes, CTokObject*& object,
                       std::list<CTokObject*>& moved);
    CTokObject_PKCS15* FindHalfPair(const AttributeList& attributes);
    CK_RV UpdateObject(CTokObject_PKCS15& object, const AttributeList& attributes,
                       std::list<CTokObject*>& moved);
    // The object has gone when it's CKR_OK, and may have gone after a failure.
    CK_RV DeleteObjectOnCard(CTokObject_PKCS15& object, std::list<CTokObject*>& moved);
    CK_RV DestroyAllObjects(); // but for those that nobody may delete

    void ForgetPair() { m_pair.reset(); }

private:
    struct NewObject;
    struct PrivateNumbers;
    struct Pair { // whose public half is there
        unsigned char reference;
        int bits;
        VC::ByteVector exponent;
        VC::ByteVector entry; // of that half
    };

    CK_RV CreateValue(NewObject& next);
    CK_RV CreatePublicKey(NewObject& next);
    CK_RV CreatePrivateKey(NewObject& next);
    CK_RV Append(NewObject& next);
    CK_RV WriteValue(bool isPrivate, const VC::ByteVectorBase& value, SFileReference& place);
    CK_RV OnEntry(CTokObject_PKCS15& object,
                  const std::function<CK_RV(EntryFile&, int offset)>& work,
                  std::list<CTokObject*>& moved);
    CK_RV Change(CTokObject_PKCS15& object, const ObjectTemplate& changes,
                 std::list<CTokObject*>& moved);

    CK_RV Empty(CK_OBJECT_CLASS objectClass, CEFInfo& file);

    CEFInfo& FileFor(CK_OBJECT_CLASS objectClass, bool isPrivate);
    void Protect(DirectoryEntry& entry) const;
    unsigned char Protection(bool isPrivate) const; // as the list of free space names the PIN

    std::list<CObjKeyContainer> FindPlaces(unsigned usage, int bits, unsigned char preferred);
    CObjKeyContainer ChoosePlace(unsigned usage, int bits, unsigned char preferred);
    std::list<CObjKeys_PKCS15*> FindHalfPairs();
    bool IsThere(const Pair& pair);
    void FillKey(NewObject& next, const CObjKeyContainer& place, unsigned usage, bool isLocal);
    CK_RV SendKeyPart(const std::function<void(SCU::ResponseApdu&)>& command);
    CK_RV SetCardObjectPublicKey(unsigned char reference, const RsaPublicKey& key);
    CK_RV SetCardObjectPrivateKey(unsigned char reference, const PrivateNumbers& numbers);
    CK_RV GenerateKeyPair(unsigned char reference, const VC::ByteVector& exponent);
    const ObjectDirectory::ObjectList& AllOf(CK_OBJECT_CLASS objectClass);
    bool FindSame(NewObject& next);
    const CObjKeys_PKCS15* FindHalf(CK_OBJECT_CLASS half, const VC::ByteVectorBase& modulus);
    CK_RV UpdatePublicKeyReference(unsigned char from, unsigned char to,
                                   std::list<CTokObject*>& moved);

    CTokInterface& m_token;
    ObjectDirectory& m_directory;
    CardRoom& m_room;
    CardFiles& m_files;
    CardPins& m_pins;
    std::optional<Pair> m_pair;
};
