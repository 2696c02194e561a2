// What a card application has: its directory files, and the objects that they describe.
//
// A directory file is read when somebody looks for objects that may stand there, and again when
// another process has changed something. Operations come within a transaction of the token, answer
// as those of CTokInterface with the same names do, and may throw what the card unit throws.
#pragma once

#include "TokenPKCS15/Classes/CardFiles.h"
#include "TokenPKCS15/Classes/tokobject_PKCS15.h"

#include <array>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <vector>

// The files that each application has, by their identifiers.
constexpr char kObjectDirectoryFile[] = "5031"; // names the directory files
constexpr char kTokenInfoFile[] = "5032";
constexpr char kUnusedSpaceFile[] = "5033";
constexpr char kKeyContainersFile[] = "5034";

class ObjectDirectory : private CardValues {
public:
    using ObjectList = std::list<std::unique_ptr<CTokObject_PKCS15>>;

    // Both outlive it.
    ObjectDirectory(CTokInterface& token, CardFiles& files) : m_token(token), m_files(files) {}

    // The application's folder, by its path below the master file. What was read of another one is
    // forgotten.
    void setApplication(const VC::ByteVector& path);
    const VC::ByteVector& Application() const { return m_application; }
    // One of the files above.
    CEFInfo FileOf(const char* identifier) const;

    // Lists the directory files, unless that was done.
    CK_RV GetEFList();
    CEFInfo& AuthenticationFile() { return m_authentication; } // that describes the PINs
    std::vector<CEFInfo>& Files(CK_OBJECT_CLASS objectClass) { return At(objectClass).files; }
    std::vector<CEFInfo> Lists() const; // these, and all others that describe the application

    // ---- Objects ----

    CK_RV FindObject(CK_OBJECT_HANDLE& handle, const CK_OBJECT_CLASS* objectClass,
                     const CK_BBOOL* isPrivate);
    void BeginSearch();
    CTokObject_PKCS15* GetObjectFromHandle(CK_OBJECT_HANDLE handle);
    void SynchroniseLocalCache(const std::vector<SObjRefEntry>& entries);
    bool FindChanged(const VC::ByteVector& file, SObjRefEntry& entry);
    bool IsReplaced(CK_OBJECT_HANDLE handle);
    void Forget(); // everything but the application

    // Those that were read. ReadAll reads all that the user may have, and also fails when the card
    // refuses only one file.
    const ObjectList& Objects(CK_OBJECT_CLASS objectClass) { return At(objectClass).objects; }
    CK_RV ReadAll(CK_OBJECT_CLASS objectClass);
    // Calls `work` with each entry as the card has it now, whoever has changed it since the objects
    // were read.
    using Visit = std::function<void(const DirectoryEntry& entry)>;
    CK_RV ForEachEntry(CK_OBJECT_CLASS objectClass, const Visit& work);
    // Whether that gives all that the application has, but for the classes before the first one.
    // There may be entries of other kinds.
    bool KnowsAllEntries(CK_OBJECT_CLASS first = CKO_DATA);

    // For those who change the card. The new object has no handle yet.
    CTokObject_PKCS15& Add(CK_OBJECT_CLASS objectClass, const CEFInfo& file, int offset,
                           const VC::ByteVectorBase& encoding);
    void Remove(const CTokObject_PKCS15& object);
    // The object's entry in a file that nobody has changed yet; null when it's another one by now.
    static const EntryFile::Entry* FindEntry(const EntryFile& entries, const CEFInfo& file,
                                             const CTokObject_PKCS15& object);
    // Lets `work` change the entries of a file. The objects follow them; `moved` gets those that
    // have another place or entry now.
    CK_RV ChangeEntries(CK_OBJECT_CLASS objectClass, CEFInfo& file,
                        const std::function<CK_RV(EntryFile&)>& work,
                        std::list<CTokObject*>& moved);

private:
    struct Part {
        std::vector<CEFInfo> files;
        ObjectList objects;
    };

    Part& At(CK_OBJECT_CLASS objectClass) { return m_parts.at(objectClass); }
    bool HasOnly(CEFInfo file, const CK_OBJECT_CLASS* objectClass);
    bool ReadNext(CK_OBJECT_CLASS objectClass, bool withPrivate);
    CK_RV ReadList(CEFInfo& file, VC::ByteVector& content);
    CK_RV ReadObjects(CK_OBJECT_CLASS objectClass, CEFInfo& file);
    void AddObjects(CK_OBJECT_CLASS objectClass, const CEFInfo& file, VC::ByteVector content);
    void Place(CTokObject_PKCS15& object, const CEFInfo& file, int offset, int length) const;
    CTokObject_PKCS15* Find(CK_OBJECT_HANDLE handle);
    bool IsRead(const CTokObject_PKCS15& object);
    CTokObject_PKCS15* NextOf(CK_OBJECT_CLASS objectClass, const CK_BBOOL* isPrivate);

    // For the objects.
    std::optional<VC::ByteVector> ReadValue(const SFileReference& place) override;
    std::optional<VC::ByteVector> ReadElement(const SFileReference& place) override;
    VC::ByteVector AskModulus(unsigned char reference) override;
    std::optional<VC::ByteVector> ReadPublicNumber(PublicNumber number, unsigned char reference,
                                                   const VC::ByteVectorBase& id) override;
    std::optional<VC::ByteVector> FindSubject(const VC::ByteVectorBase& id) override;
    const VC::ByteVector& AskPublicNumber(PublicNumber number, unsigned char reference);
    CObjCertificates_PKCS15* FindCertificate(const VC::ByteVectorBase& id);

    CTokInterface& m_token;
    CardFiles& m_files;
    VC::ByteVector m_application;
    bool m_isListed = false;
    CEFInfo m_authentication;
    std::vector<CEFInfo> m_others; // that we have no use for
    std::array<Part, 4> m_parts;   // by class: data, certificates, public and private keys
    std::map<unsigned char, RsaPublicKey> m_publicKeys; // that the card has told, by reference
};
