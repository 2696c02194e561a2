// An opened IAS card: ICard for the token layer, and the card's files, keys and records for the
// objects on it.
#pragma once

#include "IAS/SRC/Applet/IPasswordVerifier.h"
#include "IAS/SRC/Card/ICard.h"
#include "IAS/SRC/Card/ObjectLists.h"
#include "IAS/SRC/CardInformation/CioAuthentication.h"
#include "IAS/SRC/Values/KeyBlobs.h"

#include <memory>
#include <string>
#include <vector>

namespace SCU {
class PCSCWrapper;
}

namespace IAS {

class CCiaFile;
class CIasTerminal;
class VlmTerminal;

// Who makes the card's objects, and who asks the user for passwords. Both outlive the card.
struct CardServices {
    ICardObjects& objects;
    IPasswordEntry& passwords;
};

// How the identifiers of the files begin that hold the values of certificates and of data objects.
constexpr unsigned char kCertificateFiles = 0xB0;
constexpr unsigned char kDataFiles = 0xB1;

// What ICard says holds here, too. Records that are given belong to the card object, and to its
// lists: they hold until the next change of that list, and until the next transaction.
//
// An operation that writes throws what keeps it from being done; the lists then are those of the
// card. Nothing here asks for what an object demands of its users unless it is said: callers
// establish that before.
class VlmCard : public ICard {
public:
    // Opens the card; see SharedSession. Without `usesTransactions` other programs may use the card
    // at any time. For `asked` see CScuTerminal.
    VlmCard(SCU::PCSCWrapper& pcsc, const std::vector<VC::ByteVector>& aids, bool isContactless,
            bool usesTransactions, const CardServices& services);
    VlmCard(const std::string& reader, const std::vector<VC::ByteVector>& aids, bool isContactless,
            bool usesTransactions, const CardServices& services, SCU::PCSCWrapper* asked = nullptr);
    ~VlmCard() override;
    VlmCard(const VlmCard&) = delete;
    VlmCard& operator=(const VlmCard&) = delete;

    void onBeginTransaction() const override;
    bool onBeginLook() const override;
    bool onResume() const override;
    void onEndLook() const override;
    void onEndTransaction() const override;
    CIasTerminal& terminal() const override;

    CCard& ciaCard() override;
    void leaveDuring(const std::function<void()>& wait) override;
    std::shared_ptr<CCardCache> cardCache() const override;
    void registerSecurityHandler(ISecurityHandler* handler) override;
    void establishSC(int cia, const CCioSecurityCondition& condition, bool force) override;
    bool establishAuthRef(int cia, const CCioAuthReference& reference) override;
    void setUseSignPin(bool use) override;
    bool isUsingSignPin() const override;
    bool hasAux0Pin(int cia) const override;
    bool isPaceWithGlobalPinAuthentication() const override;
    bool paceActive() const override;
    void logout() override;

    int numCia() const override;
    int defaultCia() const override;
    std::string manufacturer(int cia) const override;
    std::string model(int cia) const override;
    std::string label(int cia) const override;
    void label(int cia, const std::string& text) override;
    VC::ByteVector serialNumber(int cia) const override;
    std::string serialNumberASCII(int cia) const override;
    VC::ByteVector serialNumber() const override;
    VC::ByteVector iccSerialNumber() const override;
    std::pair<int, int> hardwareVersion() const override;
    std::pair<int, int> firmwareVersion() const override;
    int freeMemory() const override;
    bool isReadOnly(int cia) const override;
    bool isPublicReadOnly(int cia) const override;
    bool isLoginRequired(int cia) const override;
    bool supportedCardFunction(int cia, CryptoOperation operation) const override;
    std::set<CryptoOperation> supportedCardFunctions(int cia) const override;
    std::pair<int, int> supportedKeyLengths(int cia, CryptoOperation operation) const override;
    std::vector<KeyPairInfo> enumKeyPairSDO(int cia) const override;

    std::string lastUpdate() const override;
    VC::ByteVector cardCf() const override;
    void setCardCf(const VC::ByteVector& flags) override;
    void autoUpdateCardCf(bool on) override;
    unsigned marker(MarkerCounter counter) const override;
    unsigned updateMarker(MarkerCounter counter) const override;
    void findUntoldChanges() const override;

    CCioSecurityCondition getRoleSC(int cia, AuthRole role) const override;
    std::vector<std::shared_ptr<IAuth>> getRoleAuth(int cia, AuthRole role) const override;
    std::shared_ptr<IAuth> getAuth(int cia, const VC::ByteVector& authId) const override;
    std::vector<std::shared_ptr<IAuth>> enumAuth(int cia) const override;
    int authTypesOfSC(int cia, const CCioSecurityCondition& condition) const override;

    std::vector<std::shared_ptr<ICertificate>> enumCertificates(int cia,
                                                                AccessClass access) const override;
    std::vector<std::shared_ptr<IPublicKey>> enumPublicKeys(int cia,
                                                            AccessClass access) const override;
    std::vector<std::shared_ptr<IPrivateKey>> enumPrivateKeys(int cia,
                                                              AccessClass access) const override;
    std::vector<std::shared_ptr<IDataObject>> enumDataObjects(int cia,
                                                              AccessClass access) const override;
    std::shared_ptr<ICertificate> createCertificate(int cia, ProtectionClass read,
                                                    ProtectionClass update) const override;
    std::shared_ptr<IPublicKey> createPublicKey(int cia, ProtectionClass read,
                                                ProtectionClass update,
                                                AsymKeyType type) const override;
    std::shared_ptr<IPrivateKey> createPrivateKey(int cia, ProtectionClass read,
                                                  ProtectionClass update,
                                                  AsymKeyType type) const override;
    std::shared_ptr<IDataObject> createDataObject(int cia, ProtectionClass read,
                                                  ProtectionClass update) const override;
    void initCard(int cia) override;

    void selectDF(const CCiaPath& path, CFileControlParameters* fcp) const override;
    void selectEF(const CCiaPath& path, CFileControlParameters* fcp) const override;
    VC::ByteVector readFile(const CCiaPath& path) override;

    // The rest is for the objects on the card.

    // ---- Use ----

    // Like establishSC, but takes for verified what this process has verified before, without a
    // question to the card. True if it did so: should the card then refuse the use, the condition
    // is to be established with establishSC.
    bool establishAssumed(int cia, const CCioSecurityCondition& condition);
    // For ways to authenticate that were verified before: whether that is enough now.
    bool assumeVerified();
    // Establishes no condition while `work` runs: what the card wants a user for it may refuse.
    void withoutAuthenticating(const std::function<void()>& work);

    bool isContactless() const;
    void secureMessaging(bool on) const; // see SharedSession
    void leaveOtherAid() const;          // see VlmAppletSelector
    static bool getPINProtectFreeKeys();
    static bool allowLowerSizeKeyGen();

    // ---- Records in the card's directory files, and the objects that stand for them ----
    //
    // Calls name the kind of records: CCioCertificate, CCioPublicKey, CCioPrivateKey or
    // CCioDataContainer. Those of ways to authenticate, CCioAuthentication, are only read and
    // changed.

    // The card object's list of one application: objects put themselves in when they are on the
    // card, and take themselves out.
    template <typename Record>
    ObjectsOf<Record>& objects(int cia, AccessClass access);

    // The record that a handle names; null for one that can't be read. A handle that names none
    // throws "An unknown error occurred.".
    template <typename Record>
    Record* getRecord(const ObjectHandle& handle) const;

    // The directory file for a new record of those classes: the nearest that there is. Throws
    // "Access conditions not met." on a read-only application, and "There is no more space on the
    // card." when there is none.
    template <typename Record>
    int fileForNewRecord(int cia, ProtectionClass read, ProtectionClass update) const;

    // Whether a new or changed record fits in its file: throw "There is no more space on the card."
    // before anything is written.
    template <typename Record>
    void checkNewRecord(int cia, int file, const Record& record) const;
    template <typename Record>
    void checkChangedRecord(const ObjectHandle& handle, const Record& record) const;

    // Write a copy of the record, with the file's own condition established.
    template <typename Record>
    ObjectHandle createRecord(int cia, int file, const Record& record);
    template <typename Record>
    void updateRecord(const ObjectHandle& handle, const Record& record);
    // The handles of all other objects stay.
    template <typename Record>
    void deleteRecord(const ObjectHandle& handle);

    // Of a way to authenticate in a file that everybody may read; unknown ones throw "An unknown
    // error occurred.".
    ObjectHandle authenticationFromId(int cia, const VC::ByteVector& authId) const;
    // Reads their records from the card again when they are wanted next.
    void forgetAuthentications() const;

    // ---- Access conditions in an application; see Cia ----

    static CCioSecurityCondition scOfObject(const CCioObject& record, int accessMode);
    CCioSecurityCondition fcpToSC(int cia, const CFileControlParameters& fcp, int access) const;
    CCioSecurityCondition scDfCia(int cia, int access) const;
    ProtectionClass protFromSC(int cia, const CCioSecurityCondition& condition) const;
    CCioSecurityCondition scFromProt(int cia, ProtectionClass protection) const;
    // Throws "Illegal parameter in function call." for a class that an object can't have for that
    // access: 1 read, 2 update, 4 use of a private key.
    static void validateProt(ProtectionClass protection, int accessMode);

    // ---- Files with values ----

    // The folder for them. Keys and PINs have their numbers in it, too: whoever sends a command for
    // one selects it before, and after conditions were established. Elsewhere the same number may
    // be another key.
    CCiaPath iasPath(int cia) const;
    CCiaPath cioFilePath(int cia, int file) const; // of a directory file
    // Asks the user for all that changing a directory file takes. Whoever makes a file that a
    // record there is to name does this before: a file without a record belongs to nobody, and
    // while the user is asked other processes have the card.
    void prepareChanges(int cia, int file);
    // Not there, with that first byte of its identifier. One that no record names is deleted for
    // that. Throws "There is no more space on the card.".
    CCiaPath getFreeFilePath(int cia, unsigned char high);
    // Deletes files that no record names, which processes have left that were killed. Gives their
    // number. Whatever can't be read may name a file, which then stays.
    int deleteUnnamedFiles(int cia);
    // The parameters of a new file that these classes may read and change, and the conditions that
    // they mean on the card. Changes are bound to a channel with this installation's key only if
    // the card knows that key.
    struct FileConditions {
        CCioSecurityCondition read;
        CCioSecurityCondition update;
    };
    FileConditions makeFileParams(int cia, ProtectionClass read, bool readByChannel,
                                  ProtectionClass update, bool updateByChannel,
                                  CFileControlParameters& fcp);
    // 1 to 65535 bytes. After a failure the file isn't there, as far as the card allows that.
    void createFile(const CCiaPath& path, const VC::ByteVector& content,
                    const CFileControlParameters& fcp);
    void deleteFile(const CCiaPath& path);
    // See SharedSession. Without useCardCache it is for writing, too, and takes the place of the
    // object that was given for the path before.
    std::shared_ptr<CCiaFile> getSharedFile(const CCiaPath& path, bool useCardCache) const;
    // The value of a record, whose paths are relative to `base`. Reading sees to the condition.
    VC::ByteVector getObjectValue(int cia, const CCiaPath& base, const CCioObjectValue& value,
                                  const CCioSecurityCondition& read);

    // ---- Places for key pairs, and what keys can do; see KeyContainers and KeyPairs ----

    std::vector<CCioPrivateKey*> getKeyContainers(int cia, bool free, bool used) const;
    // As it is on the card now, whatever was known: a place that no key uses may be overwritten.
    bool keyReferenceExists(int cia, int keyReference) const;
    void storeRsaKeyPair(int cia, const RsaPrivateKeyBlob& key, int keyReference);
    void storeEcKeyPair(int cia, const EcPrivateKeyBlob& key, int keyReference);
    void generateRsaKeyPair(int cia, const VC::ByteVector& publicExponent, int keyReference);
    void generateEcKeyPair(int cia, int keyReference);
    bool getRsaPublicKey(int cia, const CCioKey& key, RsaPublicKeyBlob& publicKey);
    bool getEcPublicKey(int cia, const CCioKey& key, EcPublicKeyBlob& publicKey);
    // The next two read them from the card again.
    void forgetPublicKeys();
    // For others who have replaced a key and told nobody: all of the user's programs read anew what
    // is on the card, and no object keeps its identifier.
    void forgetObjects();

    CryptoOperation cryptoOperation(int cia, int reference) const;
    int algReference(int cia, CryptoOperation operation) const;
    // Throws "An unknown error occurred." for an operation that the application doesn't have.
    unsigned char cardAlgID(int cia, CryptoOperation operation) const;
    bool sessionPinSupported(unsigned char pinReference) const;

    // ---- For callers to come: nothing in the system uses these ----

    CObjectTable& objectTable();
    void deleteObjectValue(const CCiaPath& base, const CCioObjectValue& value);
    CCioPrivateKey* getKeyContainer(int cia, int keyReference) const;
    bool isEfKeyContReadOnly(int cia);

private:
    class Private;
    std::unique_ptr<Private> m_private;
};

} // namespace IAS
