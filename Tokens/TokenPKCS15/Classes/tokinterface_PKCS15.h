// The token of a PKCS#15 card: one application of the card in a reader.
#pragma once

#include "TokenPKCS15/Classes/CardPins.h"
#include "TokenPKCS15/Classes/CardRoom.h"
#include "TokenPKCS15/Classes/ObjectDirectory.h"
#include "TokenPKCS15/Classes/ObjectWriter.h"

#include <cstdint>
#include <optional>
#include <string>

// With a name for programs, when the card has several.
class CApplicationInfo_PKCS15 : public CApplicationInfo {
public:
    std::string label;
};

// tokinterface.h tells what the operations do.
class CTokenInterface_PKCS15 : public CTokInterface {
public:
    // ---- The slot and its card ----

    bool GetSecurePinInfo(CK_SECURE_PIN_INFO& info) override;

    void setApplet(const SCU::AID& applet) override;
    bool OpenSession(CTokInterface* sharedWith) override;
    bool CloseSession() override;
    CK_RV RestoreSession() override;
    bool IsSessionOpen() override { return m_isOpen; }
    bool IsSessionBroken() override;
    bool IsSlotPresent() override { return m_isPresent && isApplicationInitialized(); }
    bool IsATRValid() override;
    bool IsCardConnectionValid() override;
    bool ProcessCardInsertEvent(CTokInterface* sharedWith) override;
    bool ProcessCardRemoveEvent() override;
    CK_ULONG getEventsCounter() override { return m_events; }

    // ---- What is on the card ----

    void GetSupportedSmartCards(SCU::StringList& names) override;
    void GetSupportedApplets(std::list<SCU::AID>& applets) override;
    CK_RV GetSupportedApplications(const SCU::AID& applet, ApplicationList& list) override;
    void setApplicationInfo(const CApplicationInfo& application) override;
    CK_RV InitializeApplication() override;

    CK_RV GetSlotInfo(CK_SLOT_INFO& info, std::string& applicationName) override;
    CK_RV GetTokenInfo() override;
    std::string getLabel() override { return m_info.label; }
    std::string getSerialNumber() override { return m_info.serialNumber; }
    std::string getManufacturerID() override { return m_info.manufacturerId; }
    std::string getModel() override;
    bool getIsWriteProtected() override { return m_info.isWriteProtected; }
    bool getIsLoginRequired() override { return m_info.isLoginRequired; }
    bool getIsPRNG() override { return m_info.isPrng; }
    void getPinRange(CK_ULONG& min, CK_ULONG& max) override { m_pins.getPinRange(min, max); }
    void getFirmware(CK_VERSION& version) override;
    void getHardwareOS(CK_VERSION& version) override;
    void GetFreePublicSpace(CK_ULONG& bytes) override { bytes = m_room.FreeSpace(false); }
    void GetTotalPublicSpace(CK_ULONG& bytes) override { bytes = m_room.TotalSpace(false); }
    void GetFreePrivateSpace(CK_ULONG& bytes) override { bytes = m_room.FreeSpace(true); }
    void GetTotalPrivateSpace(CK_ULONG& bytes) override { bytes = m_room.TotalSpace(true); }
    CK_RV getKeyContainers(std::list<CK_KEY_EXT_INFO>& containers) override;
    CK_RV GetMechanismList(std::vector<CK_MECHANISM_TYPE>& list) override;
    CK_RV UpdateLabel(const unsigned char (&label)[32]) override;

    // ---- Objects ----

    CK_RV FindObject(CK_OBJECT_HANDLE& handle, const CK_OBJECT_CLASS* objectClass,
                     const CK_BBOOL* isPrivate) override;
    void BeginSearch() override { m_directory.BeginSearch(); }
    CTokObject* GetObjectFromHandle(CK_OBJECT_HANDLE handle) override;
    CK_RV RetrieveObjectAttributes(CTokObject& object, AttributeList& attributes) override;
    CK_RV CreateObject(const AttributeList& attributes, CTokObject*& object,
                       std::list<CTokObject*>& moved) override;
    CTokObject* FindHalfPair(const AttributeList& attributes) override {
        return m_writer.FindHalfPair(attributes);
    }
    CK_RV UpdateObject(CTokObject& object, const AttributeList& attributes,
                       std::list<CTokObject*>& moved) override;
    CK_RV DeleteObjectFromHandle(CK_OBJECT_HANDLE handle, std::list<CTokObject*>& moved) override;
    CK_RV DestroyAllObjects() override;
    bool TakeCardChange() override;
    void AnnounceChange() override;
    void EndChange() override;
    void ClearLocalCache() override;
    void SynchroniseLocalCache(const std::vector<SObjRefEntry>& entries) override;
    bool FindChanged(const VC::ByteVector& file, SObjRefEntry& entry) override;
    bool IsReplaced(CK_OBJECT_HANDLE handle) override;

    // ---- PINs and fingers ----

    CK_RV VerifyPin(const VC::ByteVectorBase& pin, unsigned char pinRef,
                    CK_ULONG& triesLeft) override;
    CK_RV ChangePin(const VC::ByteVectorBase& oldPin, const VC::ByteVectorBase& newPin,
                    unsigned char pinRef, CK_ULONG& triesLeft) override;
    CK_RV UnblockPin(const VC::ByteVectorBase& unblockingPin, const VC::ByteVectorBase& newPin,
                     unsigned char pinRef, CK_ULONG& triesLeft) override;
    CK_RV GetPinTryLeft(unsigned char pinRef, CK_ULONG& triesLeft) override;
    unsigned char GetPinID(CK_USER_TYPE user) override { return m_pins.GetPinID(user); }
    void GetPINsInfo(SPin& user, SPin& so) override;
    CK_RV SetFirstPinFlag(unsigned char isInitialized) override;
    CK_RV GetFirstPinFlag(unsigned char& mustBeChanged) override;
    bool CanSetFirstPinFlag() override;

    CK_RV VerifyBioLib(const VC::ByteVectorBase& sample, unsigned char finger,
                       CK_ULONG& triesLeft) override;
    CK_RV Unblock_Fingerprints(const VC::ByteVectorBase& code) override;
    int GetBioData(std::vector<FINGER_DATA>& fingers) override;
    void GetBioUnits(std::vector<std::shared_ptr<BioUnit>>& units) override;
    unsigned char GetBioFingerReference(int finger) override;
    void GetBITInfo(int& first, int& second) override;

    // ---- Keys and files ----

    CK_RV Sign(CTokObject& key, const SOperation& operation, const VC::ByteVectorBase& data,
               CK_BYTE* signature, CK_ULONG* length) override;
    CK_RV Decrypt(CTokObject& key, const SOperation& operation, const VC::ByteVectorBase& data,
                  CK_BYTE* plaintext, CK_ULONG* length) override;
    CK_RV SelectFile(const VC::ByteVector& path, const VC::ByteVector& aid,
                     VC::ByteVector& answer) override;
    CK_RV ReadFullEF(const VC::ByteVector& path, VC::ByteVector& content) override;
    CK_RV ReadDescriptions(const VC::ByteVector& path, VC::ByteVector& content) override;

private:
    struct Information { // as programs see it
        std::string label;
        std::string serialNumber;
        std::string manufacturerId;
        bool isWriteProtected = false;
        bool isLoginRequired = false;
        bool isPrng = false;
    };

    bool Connect(CTokInterface* sharedWith);
    void ForgetCard();
    CK_RV GetDIRInfo(ApplicationList& list);
    CK_RV ReadCIAInfo(CEFInfo& file, VC::ByteVector& content, TokenInfoRecord& info);

    template <typename Change>
    CK_RV ChangeObjects(Change change);

    CK_RV LogInAgain(const VC::ByteVectorBase& pin);
    CK_RV AskForPin(int attempt, bool& wasSent);
    CK_RV AskUntilRight();
    CK_RV AskForConsent(CObjKeys_PKCS15*& key);
    CK_RV FindAgain(CK_OBJECT_HANDLE handle, CObjKeys_PKCS15*& key);
    CK_RV CheckSigner(CObjKeys_PKCS15*& key, const VC::ByteVector& signature);
    SCU::ResponseApdu SignOnCard(const CObjKeys_PKCS15& key, const SOperation& operation,
                                 const VC::ByteVectorBase& data);
    SCU::ResponseApdu DecipherOnCard(const CObjKeys_PKCS15& key, const SOperation& operation,
                                     const VC::ByteVectorBase& data);

    bool m_isOpen = false;
    bool m_isPresent = false;
    CK_ULONG m_events = 0;
    std::string m_applicationName;
    Information m_info;
    std::optional<CK_VERSION> m_firmware;
    std::uint64_t m_edition = 0;       // of the card's files; 0 before anybody has looked
    std::optional<bool> m_usesFingers; // instead of a PIN, while the session lasts
    std::optional<std::vector<std::shared_ptr<BioUnit>>> m_bioUnits;

    CardFiles m_files{*this, [this] { return m_pins.CheckPinValidation(true); }};
    CardPins m_pins{*this, pinPad(), m_files};
    ObjectDirectory m_directory{*this, m_files};
    CardRoom m_room{m_directory, m_files};
    ObjectWriter m_writer{*this, m_directory, m_room, m_files, m_pins};
};
