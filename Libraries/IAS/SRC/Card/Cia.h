// One application of a card with its card information: its ways to authenticate, its security
// environments and directory files, and what the card's access conditions mean in it.
#pragma once

#include "IAS/SRC/Card/CardObjects.h"
#include "IAS/SRC/Card/CardSession.h"
#include "IAS/SRC/CardFiles/CiaInfoFile.h"
#include "IAS/SRC/CardFiles/CioFile.h"
#include "IAS/SRC/CardInformation/CioObject.h"

#include <map>
#include <memory>
#include <vector>

namespace IAS {

// Reads the card when it is asked for something that it doesn't know yet, and then knows it until
// Reset. All others must outlive the object. Failures are the card's and those of the files; what
// was only read in part is read again the next time.
class Cia {
public:
    // The lists that a directory file can hold.
    enum CioType : int {
        NoObjects = 0,
        PrivateKeys = 1,
        PublicKeys = 2,
        Certificates = 4,
        Authentications = 5,
        DataContainers = 6,
    };
    struct DirectoryFile {
        CioType type = NoObjects;
        std::shared_ptr<CCioFile> file; // null for the numbers of other files
        CCioSecurityCondition readCondition;
        CCioSecurityCondition updateCondition;
        ProtectionClass readClass = PROT_FORBIDDEN;
        ProtectionClass updateClass = PROT_FORBIDDEN;
        bool isLoaded = false;
    };
    // One that authenticates users.
    struct SecurityEnvironment {
        unsigned char number = 0;
        CCioSecurityCondition condition;
        VC::ByteVector encoding{0}; // of the condition
        std::vector<std::shared_ptr<IAuth>> authentications;
    };

    Cia(VlmCard& card, CardSession& session, ICardObjects& objects, int index,
        const CApplicationTemplate& application);

    int index() const { return m_index; }
    CCiaPath appPath() const { return m_appPath; } // that its files are relative to
    CCiaPath dfPath() const { return m_dfPath; }   // the folder of its keys and values

    // The applications' files EF.CIAInfo alone, for questions about the application as a whole.
    void SetUpInfo();
    const CCiaInfoFile& info(); // both need SetUpInfo
    const CFileControlParameters& dfParameters();
    // Takes the place of what was read, after it was written.
    void SetInfo(std::unique_ptr<CCiaInfoFile> info);

    // Everything else here needs this.
    void SetUp();
    void Reset();
    void ForgetAuthentications(); // their directory files only

    // What the card's algorithms are for, of SetUpInfo: 0, and -1 for those that it doesn't have.
    CryptoOperation cryptoOperation(int reference) const;
    int algReference(CryptoOperation operation) const;
    int cardAlgID(CryptoOperation operation) const;
    const std::map<int, CryptoOperation>& operations() const { return m_operations; }
    bool hasRsa() const { return m_hasRsa; }
    bool hasEc() const { return m_hasEc; }

    // By their identifiers, shorter ones first.
    const std::map<VC::ByteVector, std::shared_ptr<IAuth>>& authentications() const;
    bool hasAux0Pin() const { return m_hasAux0Pin; }
    bool hasGlobalPin() const { return m_hasGlobalPin; } // reference 11, which makes it the default

    const std::map<ProtectionClass, SecurityEnvironment>& environments() const;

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
    const std::vector<DirectoryFile>& files() const { return m_files; }
    // With its list loaded; `forUpdate` with the condition established under which it may be
    // written.
    DirectoryFile& getFile(int number, bool forUpdate);
    // After a failed write: the list is read again from the card.
    void ForgetFile(int number);

private:
    // F: the rest is yours.
    int m_index;
    CCiaPath m_appPath;
    CCiaPath m_dfPath;
    std::map<int, CryptoOperation> m_operations;
    std::vector<DirectoryFile> m_files;
    bool m_hasRsa = false;
    bool m_hasEc = false;
    bool m_hasAux0Pin = false;
    bool m_hasGlobalPin = false;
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
