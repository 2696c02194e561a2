// One application of a card with its card information: its ways to authenticate, its security
// environments and directory files, and what the card's access conditions mean in it.
#pragma once

#include "IAS/SRC/Card/Algorithms.h"
#include "IAS/SRC/Card/CardEnvironments.h"
#include "IAS/SRC/Card/CardObjects.h"
#include "IAS/SRC/Card/SharedSession.h"
#include "IAS/SRC/CardFiles/CiaInfoFile.h"
#include "IAS/SRC/CardFiles/CioFile.h"
#include "IAS/SRC/CardInformation/CioAuthentication.h"
#include "IAS/SRC/CardInformation/CioDeviceAuth.h"

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

namespace IAS {

// Reads the card when it is asked for something that it doesn't know yet, and then knows it until
// Reset. All others must outlive the object. Failures are the card's and those of the files; what
// was only read in part is read again the next time.
class Cia {
public:
    // One that EF.OD names.
    struct DirectoryFile {
        CCiaPath path;
        std::shared_ptr<CCioFile> file; // null for other records, and when the card lacks it
        CCioSecurityCondition readCondition;
        CCioSecurityCondition updateCondition;
        ProtectionClass readClass = PROT_FORBIDDEN;
        ProtectionClass updateClass = PROT_FORBIDDEN;
        bool isLoaded = false;

        template <typename Record>
        bool IsListOf() const {
            return dynamic_cast<const CCryptoInfoObjectFile<Record>*>(file.get()) != nullptr;
        }
    };
    // One that authenticates users.
    struct SecurityEnvironment {
        unsigned char number = 0;
        CCioSecurityCondition condition;
        VC::ByteVector encoding; // of the condition
        std::vector<std::shared_ptr<IAuth>> authentications;
    };

    Cia(VlmCard& card, SharedSession& session, ICardObjects& objects, int index,
        const CApplicationTemplate& application);
    ~Cia();
    Cia(const Cia&) = delete;
    Cia& operator=(const Cia&) = delete;

    int index() const { return m_index; }
    CCiaPath appPath() const { return m_appPath; } // that its files are relative to
    CCiaPath dfPath() const { return m_dfPath; }   // the folder of its keys and values

    // The application's EF.CIAInfo alone, for questions about the application as a whole.
    void SetUpInfo();
    const CCiaInfoFile& info(); // these need SetUpInfo
    const CFileControlParameters& dfParameters();
    bool isReadOnly() { return (info().cardflags() & 0x01) != 0; }
    // Takes the place of what was read, after it was written.
    void SetInfo(std::unique_ptr<CCiaInfoFile> info);

    // Everything else here needs this.
    void SetUp();
    void Reset();
    void ForgetAuthentications(); // their directory files only

    // What the card's algorithms are for, of SetUpInfo: 0, and -1 for those that it doesn't have.
    CryptoOperation cryptoOperation(int reference) const {
        return m_algorithms.operation(reference);
    }
    int algReference(CryptoOperation operation) const { return m_algorithms.reference(operation); }
    int cardAlgID(CryptoOperation operation) const { return m_algorithms.cardId(operation); }
    const std::map<int, CryptoOperation>& operations() const { return m_algorithms.operations(); }
    bool hasRsa() const { return m_algorithms.hasRsa(); }
    bool hasEc() const { return m_algorithms.hasEc(); }

    // By their identifiers, shorter ones first; null for one that there isn't.
    const std::map<VC::ByteVector, std::shared_ptr<IAuth>>& authentications();
    std::shared_ptr<IAuth> authentication(const VC::ByteVector& authId);
    bool hasAux0Pin() const { return m_contents.hasAux0Pin; }
    // With kGlobalPin, which makes the application the default one.
    bool hasGlobalPin() const { return m_contents.hasGlobalPin; }

    const std::map<ProtectionClass, SecurityEnvironment>& environments() const {
        return m_contents.environments;
    }

    // Access conditions. Those that can't be understood never hold.
    CCioSecurityCondition scbToSC(unsigned char scb);
    CCioSecurityCondition fcpToSC(const CFileControlParameters& fcp, int access); // a FileAccess
    ProtectionClass protFromSC(const CCioSecurityCondition& condition);
    CCioSecurityCondition scFromProt(ProtectionClass protection) const;
    // Throws "An unknown error occurred." for a class that the application doesn't have.
    unsigned char scbFromProt(ProtectionClass protection, bool needsChannel, bool needsDevice);
    // Whether the environment names this installation's key as one that may do something.
    bool seReferencesMwDeviceAuth(int environment);

    // The directory files by their numbers in EF.OD; throws std::out_of_range for another one.
    const std::vector<DirectoryFile>& files() const { return m_contents.files; }
    // With its list loaded; `forUpdate` with the condition established under which it may be
    // written.
    DirectoryFile& getFile(int number, bool forUpdate);
    // Its list is read again from the card when it is asked for.
    void ForgetFile(int number);

private:
    struct SecretKeys {
        CCiaPath path;
        std::shared_ptr<CCryptoInfoObjectFile<CCioSecretKey>> file; // null until it was read
    };
    struct KeyAuthentication {
        std::unique_ptr<CCioAuthentication> record;
        ObjectHandle handle;
    };
    struct Contents {
        bool isComplete = false;
        std::vector<DirectoryFile> files;
        std::vector<SecretKeys> secretKeys;
        std::map<VC::ByteVector, std::shared_ptr<IAuth>> authentications;
        std::vector<KeyAuthentication> keyAuthentications; // that aren't among these yet
        std::set<std::shared_ptr<IAuth>> administrators;   // of these
        std::map<unsigned char, VC::ByteVector> authIds;   // by the references in commands
        std::map<ProtectionClass, SecurityEnvironment> environments;
        bool hasAux0Pin = false;
        bool hasGlobalPin = false;
    };

    void Clear();
    CFileControlParameters ReadFolderParameters() const;
    void ReadDirectory();
    template <typename Kind>
    std::shared_ptr<CCioFile> OpenList(const CCiaPath& path);
    std::shared_ptr<CCioFile> OpenList(int choice, const CCiaPath& path);
    DirectoryFile Open(int choice, const CCiaPath& path);

    void ReadAuthentications(int file);
    void Add(const CCioAuthentication& record, const ObjectHandle& handle);
    void Add(const CCioPasswordAuth& record, const ObjectHandle& handle);
    void Add(const CCioExternalAuth& record, const ObjectHandle& handle);
    void Add(const CCioInternalAuth& record, const ObjectHandle& handle);
    void AddReference(int reference, const VC::ByteVector& authId);
    void AddKeyAuthentications();
    const VC::ByteVector* AuthIdOf(unsigned char reference);
    std::vector<const CCioSecretKey*> FindSecretKeys(const VC::ByteVector& id);
    void Load(SecretKeys& keys);

    void ReadEnvironments();
    SecurityEnvironment MakeEnvironment(int number);
    ProtectionClass ClassOf(std::size_t place, const SecurityEnvironment& environment) const;
    void SetConditions(DirectoryFile& file);

    CCioSecurityCondition UserPart(const CCioSecurityCondition& condition);
    CCioSecurityCondition UserPart(CCioSecurityCondition::Kind kind,
                                   const std::vector<CCioSecurityCondition>& parts,
                                   const CCioSecurityCondition& decisive,
                                   const CCioSecurityCondition& neutral);

    DirectoryFile& FileAt(int number);
    void Establish(const CCioSecurityCondition& condition);
    void Load(int number);

    VlmCard& m_card;
    SharedSession& m_session;
    ICardObjects& m_objects;
    const int m_index;
    CCiaPath m_appPath;
    CCiaPath m_dfPath;
    CCiaPath m_infoPath;
    CCiaPath m_directoryPath;

    std::unique_ptr<CCiaInfoFile> m_info;
    std::optional<CFileControlParameters> m_dfParameters;
    Algorithms m_algorithms;
    CardEnvironments m_environments;
    Contents m_contents;
};

// The list in a directory file of that kind of records.
template <typename Kind>
CCryptoInfoObjectFile<Kind>& ListOf(const Cia::DirectoryFile& file) {
    return static_cast<CCryptoInfoObjectFile<Kind>&>(*file.file);
}

// What must hold before an object may be used in one of those ways (CCioAccessControlRule's and
// FurtherAccessMode).
CCioSecurityCondition ScOfObject(const CCioObject& object, int accessMode);

} // namespace IAS
