// The token of one slot, as the module's managers work with it. Each kind of card derives from it.
#pragma once

#include "DialogBridge/Biometry/BioLib.h"
#include "SmartCardUtility/SRC/Readers/BusyCard.h"
#include "SmartCardUtility/SRC/Values/AID.h"
#include "SmartCardUtility/SRC/Values/PinForm.h"
#include "TokenModule/extensions.h"
#include "TokenModule/token_module.h"
#include "TokenPKCS15/TokenGeneric/Classes/CardBlocks.h"
#include "TokenPKCS15/TokenGeneric/Classes/CardObject.h"
#include "TokenPKCS15/TokenGeneric/Classes/PinPad.h"
#include "TokenPKCS15/TokenGeneric/Classes/tokobject.h"

#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

// One PIN of an application. Reference 0 means that the card has no such PIN.
struct SPin {
    std::uint16_t reference = 0; // its low byte goes into the card's commands
    std::uint16_t minLength = 0;
    std::uint16_t storedLength = 0;
    std::uint16_t maxLength = 0;
    int type = SCU::PinForm::kAnyType;
    unsigned char padChar = 0;
    bool isSo = false; // also for one that unblocks others
    bool isUnblocking = false;
    bool isInitialized = false;
    bool isIntegrityProtected = false;
    bool isConfidentialityProtected = false;
    std::string label;

    SCU::PinForm Form() const { return {type, minLength, storedLength, maxLength, padChar}; }
    // Whether the card can have that value. Others aren't sent, as they would cost a try. Only of
    // users cards tell whether they have chosen their PIN.
    bool CanBe(const VC::ByteVectorBase& pin) const {
        return Form().CanBe(pin, !isSo && isInitialized);
    }
};

// An application of a card. Kinds of cards add to it what they know.
class CApplicationInfo {
public:
    virtual ~CApplicationInfo() = default;

    SCU::AID aid;
    VC::ByteVector path; // below the master file
    SPin userPin;
    SPin soPin;
};
using ApplicationList = std::list<std::unique_ptr<CApplicationInfo>>;

// A finger that the card may know. Token and dialogs count the ten of them from the left hand's
// little finger to the right hand's.
struct FINGER_DATA {
    enum Status : std::uint32_t { Blocked = 2, Usable = 3 };
    std::uint32_t status = 0;
    std::uint32_t value = 0; // for the dialog
};

// What TOK_SignInit or TOK_DecryptInit has prepared. The algorithm is the card's; 0 is none.
struct SOperation {
    CK_OBJECT_HANDLE key = 0;
    CK_ULONG algorithm = 0;
    CK_MECHANISM_TYPE mechanism = 0;
};

// Calls come under the module's lock only. Those that answer a CK_RV may also throw what the card
// unit throws.
class CTokInterface {
public:
    using PCSCStatus = SCU::PCSCWrapper::PCSCStatus;

    CTokInterface();
    virtual ~CTokInterface();
    CTokInterface(const CTokInterface&) = delete;
    CTokInterface& operator=(const CTokInterface&) = delete;

    // ---- The slot ----

    CK_SLOT_ID getSlotID() const { return m_slotId; }
    void setSlotID(CK_SLOT_ID slotId) { m_slotId = slotId; }
    // The last one that was seen of the reader. False for one without a reader's name.
    const PCSCStatus& getStatus() const { return m_status; }
    bool setStatus(const PCSCStatus& status);

    // The applet that the card unit selects, and the application that the slot stands for.
    const SCU::AID& getApplet() const { return m_applet; }
    virtual void setApplet(const SCU::AID& applet) { m_applet = applet; }
    const SCU::AID& getAID() const { return m_aid; }
    void setAID(const SCU::AID& aid);

    // Whether it is one of several applications of a reader, and not the first.
    bool getIsVirtualSlot() const { return m_isVirtualSlot; }
    void setIsVirtualSlot(bool isVirtual) { m_isVirtualSlot = isVirtual; }
    // Whether a card has come since the reader's slots were made.
    bool getIsNew() const { return m_isNew; }
    void setIsNew(bool isNew) { m_isNew = isNew; }
    bool getIsTokenRecognized() const { return m_isTokenRecognized; }
    void setIsTokenRecognized(bool isRecognized) { m_isTokenRecognized = isRecognized; }
    bool isApplicationInitialized() const { return m_isApplicationInitialized; }

    // An event of DEVICE_STATUS that nobody was told of, or 0.
    CK_ULONG getLastEvent() const { return m_lastEvent; }
    void setLastEvent(CK_ULONG event) { m_lastEvent = event; }
    // Whether the card was read anew; told once.
    void setCacheRefreshed(bool isRefreshed) { m_isCacheRefreshed = isRefreshed; }
    bool takeCacheRefreshed() { return std::exchange(m_isCacheRefreshed, false); }
    // Tells this token from all others that the process ever had.
    CK_ULONG getDeviceId() const { return m_deviceId; }

    // ---- The card ----

    // The card unit, which sends the commands. Null without one. The slots of one reader share it.
    const std::shared_ptr<CardObject>& getSCU() const { return m_scu; }
    void setSCU(const CTokInterface& other) { m_scu = other.m_scu; }
    SCU::CardCondition cardCondition() const;
    // Whether another program has the card for itself: a transaction would wait for it.
    bool isCardBusy() const { return cardCondition() == SCU::CardCondition::Busy; }
    // Whether the call is a CTokLook. For what must have the card itself: ends it.
    bool isLooking() const { return m_isLooking; }
    void RequireCard() const;

    // How often others could have the card in the midst of a transaction. See CTokPause.
    unsigned pauses() const { return m_pauses; }

    // Under which the shared tables know the card and the application; empty without a card.
    const CardIdentity& identity();

    // Keeps other programs away from the card for several calls: from the next transaction on until
    // there were as many unlocks, or the card or the token goes.
    void lockCard() { ++m_lockCount; }
    void unlockCard();
    void endCardLock(); // however many locks there were

    // ---- Users ----

    // Who is logged in. CKR_GENERAL_ERROR when there are too many types of users.
    CK_RV setIsLoggedElement(CK_USER_TYPE user, bool isLogged);
    bool getIsLoggedElement(CK_USER_TYPE user) const;
    bool isAtLeastOneUserLogged() const;
    bool getUserLoggedStatus() const { return m_isUserLogged; }
    void setUserLoggedStatus(bool isLogged);
    void Logout();
    // Whether the user has logged in and nothing was signed since. False also after a login that
    // the module made by itself.
    bool isExternalLogin() const { return m_isExternalLogin; }
    void setIsInternalLogin(bool isInternal) { m_isExternalLogin = !isInternal; }

    // What the administration manager remembers of the card in the slot.
    struct Remembered {
        VC::ByteVector soPin;             // of the last login, sealed by the PIN cache
        std::uint64_t soPinFreshness = 0; // as the cache had it then
        bool isFirstPinChecked = true;
        bool areFingersBlocked = false;
        VC::ByteVector chosenFile; // the path of one that a program has asked for
        VC::ByteVector fileData;   // and what it is to get
    };
    Remembered& remembered() { return m_remembered; }

    // ---- What is prepared ----

    SOperation& signing() { return m_signing; }
    SOperation& decryption() { return m_decryption; }

    // ---- PINs on the reader's keys, and fingers ----

    // Whether PINs are entered on the reader; with a length, also whether it takes that many bytes.
    virtual bool IsAuthPathProtected(unsigned short pinLength, bool checkLength);
    // False without any secure entry.
    virtual bool GetSecurePinInfo(CK_SECURE_PIN_INFO& info);
    bool UseBiometric();

    // ---- For the kind of card: the session ----

    // With a card object of its own, which renewSCU makes when there is none, or another token's.
    // False when the card isn't of this kind: nobody looks at it again. Throws
    // SCU::SCardCommException when it can't be had now, as while another program keeps it to
    // itself, and SCU::SharingException.
    virtual bool OpenSession(CTokInterface* sharedWith) = 0;
    virtual bool CloseSession() = 0; // not the connection, while other slots share it
    virtual CK_RV RestoreSession() = 0;
    virtual bool IsSessionOpen() = 0;
    virtual bool IsSessionBroken() = 0;
    virtual bool IsSlotPresent() = 0;
    virtual bool IsATRValid() = 0;
    virtual bool IsCardConnectionValid() = 0;
    // The status is already the new one. A slot that isn't the reader's first uses the card object
    // of that one, which has taken in the card before. True when that changed something.
    virtual bool ProcessCardInsertEvent(CTokInterface* sharedWith) = 0;
    virtual bool ProcessCardRemoveEvent() = 0;
    virtual CK_ULONG getEventsCounter() = 0; // tells the cards in the slot apart

    // ---- For the kind of card: what is on it ----

    virtual void GetSupportedSmartCards(SCU::StringList& names) = 0; // none: any card will do
    virtual void GetSupportedApplets(std::list<SCU::AID>& applets) = 0;
    virtual CK_RV GetSupportedApplications(const SCU::AID& applet, ApplicationList& list) = 0;
    // Copies it. What was read of an application with another path is forgotten.
    virtual void setApplicationInfo(const CApplicationInfo& application) = 0;
    virtual CK_RV InitializeApplication() = 0;

    virtual CK_RV GetSlotInfo(CK_SLOT_INFO& info, std::string& applicationName) = 0;
    virtual CK_RV GetTokenInfo() = 0; // reads what the next ones tell
    virtual std::string getLabel() = 0;
    virtual std::string getSerialNumber() = 0;
    virtual std::string getManufacturerID() = 0;
    virtual std::string getModel() = 0;
    virtual bool getIsWriteProtected() = 0;
    virtual bool getIsLoginRequired() = 0;
    virtual bool getIsPRNG() = 0;
    virtual void getPinRange(CK_ULONG& min, CK_ULONG& max) = 0;
    virtual void getFirmware(CK_VERSION& version) = 0;
    virtual void getHardwareOS(CK_VERSION& version) = 0;
    virtual void GetFreePublicSpace(CK_ULONG& bytes) = 0;
    virtual void GetTotalPublicSpace(CK_ULONG& bytes) = 0;
    virtual void GetFreePrivateSpace(CK_ULONG& bytes) = 0;
    virtual void GetTotalPrivateSpace(CK_ULONG& bytes) = 0;
    virtual CK_RV getKeyContainers(std::list<CK_KEY_EXT_INFO>& containers) = 0;
    virtual CK_RV GetMechanismList(std::vector<CK_MECHANISM_TYPE>& list) = 0;
    virtual CK_RV UpdateLabel(const unsigned char (&label)[32]) = 0;

    // ---- For the kind of card: objects ----

    // The next object that was not handed out yet; handle 0 when there is none left.
    virtual CK_RV FindObject(CK_OBJECT_HANDLE& handle, const CK_OBJECT_CLASS* objectClass,
                             const CK_BBOOL* isPrivate) = 0;
    // Hands all out again: the caller has lost what he got.
    virtual void BeginSearch() {}
    // Null when there is none. Reads the card when that is due.
    virtual CTokObject* GetObjectFromHandle(CK_OBJECT_HANDLE handle) = 0;
    virtual CK_RV RetrieveObjectAttributes(CTokObject& object, AttributeList& attributes) = 0;
    // The object belongs to the token, and has no handle yet. Other users' programs may have filled
    // the place that was free when the card was read: that must be looked up again. Here and below
    // `moved` gets the other objects whose place or description on the card has changed.
    virtual CK_RV CreateObject(const AttributeList& attributes, CTokObject*& object,
                               std::list<CTokObject*>& moved) = 0;
    // When there is no place for a key with these attributes: the public half of a pair that was
    // never finished, and whose place would do. Null when there is none, or when not all can be
    // seen now that may belong to it.
    virtual CTokObject* FindHalfPair(const AttributeList& /*attributes*/) { return nullptr; }
    virtual CK_RV UpdateObject(CTokObject& object, const AttributeList& attributes,
                               std::list<CTokObject*>& moved) = 0;
    virtual CK_RV DeleteObjectFromHandle(CK_OBJECT_HANDLE handle,
                                         std::list<CTokObject*>& moved) = 0;
    virtual CK_RV DestroyAllObjects() = 0;
    // Whether anybody may have written to the card since the last call and hasn't told: also
    // programs of other users and other computers.
    virtual bool TakeCardChange() { return false; }
    // Tells others that the card will change, before anything is read for that. What was read may
    // turn out to be out of date: see TakeCardChange.
    virtual void AnnounceChange() {}
    // All processes and tokens have been told what was changed since, in the same transaction.
    virtual void EndChange() {}
    // For an object whose description in that file somebody has changed: puts the new one's place,
    // length and checksum into the entry. False when it isn't there, or can't be told from others.
    virtual bool FindChanged(const VC::ByteVector& /*file*/, SObjRefEntry& /*entry*/) {
        return false;
    }
    // Whether the card has another object under the same description than this process has seen.
    virtual bool IsReplaced(CK_OBJECT_HANDLE /*handle*/) { return false; }
    // Forgets the objects and who is logged in; the card is read anew.
    virtual void ClearLocalCache() = 0;
    // Takes over what other processes did: forgets the objects that aren't in the list, and puts
    // the others where the list has them. The card is due to be read for new objects, and for the
    // content of those whose checksum has changed. Doesn't use the card itself.
    virtual void SynchroniseLocalCache(const std::vector<SObjRefEntry>& entries) = 0;

    // ---- For the kind of card: PINs ----

    // An empty PIN is asked for on the reader, or in a dialog. `triesLeft` is kUnknownTries when
    // the card doesn't tell.
    virtual CK_RV VerifyPin(const VC::ByteVectorBase& pin, unsigned char pinRef,
                            CK_ULONG& triesLeft) = 0;
    virtual CK_RV ChangePin(const VC::ByteVectorBase& oldPin, const VC::ByteVectorBase& newPin,
                            unsigned char pinRef, CK_ULONG& triesLeft) = 0;
    virtual CK_RV UnblockPin(const VC::ByteVectorBase& unblockingPin,
                             const VC::ByteVectorBase& newPin, unsigned char pinRef,
                             CK_ULONG& triesLeft) = 0;
    virtual CK_RV GetPinTryLeft(unsigned char pinRef, CK_ULONG& triesLeft) = 0;
    // The reference of that user's PIN; 0 or 255 when the card has none.
    virtual unsigned char GetPinID(CK_USER_TYPE user) = 0;
    virtual void GetPINsInfo(SPin& user, SPin& so) = 0;
    // Setting 1 means that the user has a PIN of his own. Reading gives 1 when he must change it.
    virtual CK_RV SetFirstPinFlag(unsigned char isInitialized) = 0;
    virtual CK_RV GetFirstPinFlag(unsigned char& mustBeChanged) = 0;
    virtual bool CanSetFirstPinFlag() { return true; }

    // ---- For the kind of card: fingers ----

    virtual CK_RV VerifyBioLib(const VC::ByteVectorBase& sample, unsigned char finger,
                               CK_ULONG& triesLeft) = 0;
    virtual CK_RV Unblock_Fingerprints(const VC::ByteVectorBase& data) = 0;
    // Ten of them, or none; the number of those that the card knows.
    virtual int GetBioData(std::vector<FINGER_DATA>& fingers) = 0;
    virtual void GetBioUnits(std::vector<std::shared_ptr<BioUnit>>& units) = 0;
    virtual unsigned char GetBioFingerReference(int finger) = 0;
    virtual void GetBITInfo(int& first, int& second) = 0; // -1 twice when the card has no template

    // ---- For the kind of card: keys and files ----

    virtual CK_RV Sign(CTokObject& key, const SOperation& operation, const VC::ByteVectorBase& data,
                       CK_BYTE* signature, CK_ULONG* length) = 0;
    virtual CK_RV Decrypt(CTokObject& key, const SOperation& operation,
                          const VC::ByteVectorBase& data, CK_BYTE* plaintext, CK_ULONG* length) = 0;
    // A file by its path from the master file on (empty: that itself), or an application by its
    // name. `answer` gets what the card tells, or the status word with which it refuses.
    virtual CK_RV SelectFile(const VC::ByteVector& path, const VC::ByteVector& aid,
                             VC::ByteVector& answer) = 0;
    // Asks the card for the PIN that it needs, if that is remembered.
    virtual CK_RV ReadFullEF(const VC::ByteVector& path, VC::ByteVector& content) = 0;
    // The same for a file that describes objects. What is behind them may be missing.
    virtual CK_RV ReadDescriptions(const VC::ByteVector& path, VC::ByteVector& content) {
        return ReadFullEF(path, content);
    }

protected:
    // For Sign and Decrypt: the program gets the result or, without room for it, its length.
    static CK_RV Give(const VC::ByteVectorBase& result, CK_BYTE* out, CK_ULONG* length);

    void setIsApplicationInitialized(bool isInitialized) {
        m_isApplicationInitialized = isInitialized;
    }
    // A new one, not connected; or none.
    void renewSCU() { m_scu = std::make_shared<CardObject>(); }
    void releaseSCU() { m_scu.reset(); }
    PinPad& pinPad() { return m_pinPad; }

private:
    friend class CTokTransaction;
    friend class CTokLook;
    friend class CTokPause;

    static void EndTransaction(CardObject& card);

    const CK_ULONG m_deviceId; // no other token of the process ever has it
    CK_SLOT_ID m_slotId = CK_UNAVAILABLE_INFORMATION;
    PCSCStatus m_status;
    SCU::AID m_applet;
    SCU::AID m_aid;
    std::shared_ptr<CardObject> m_scu;
    std::weak_ptr<CardObject> m_lockedCard;
    std::weak_ptr<CardObject> m_identifiedCard;
    CardIdentity m_identity;
    int m_lockCount = 0;
    int m_transactions = 0; // that are open, but for that of a lock
    unsigned m_pauses = 0;
    bool m_isLooking = false;
    PinPad m_pinPad;
    std::map<CK_USER_TYPE, bool> m_logged;
    Remembered m_remembered;
    SOperation m_signing;
    SOperation m_decryption;
    CK_ULONG m_lastEvent = 0;
    bool m_isApplicationInitialized = false;
    bool m_isTokenRecognized = true;
    bool m_isCacheRefreshed = true;
    bool m_isUserLogged = false;
    bool m_isVirtualSlot = false;
    bool m_isNew = true;
    bool m_isExternalLogin = false;
};
