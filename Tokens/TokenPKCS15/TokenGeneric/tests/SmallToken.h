// The least that a kind of cards needs to be a token: tests of the module use it with a
// KestrelCard.
//
// Its objects stand in the file 5015/4404, one after the other in records of 32 bytes: 30, the
// object's class, whether it is private, the reference of its key, and the label. The card has one
// application, or as many as the setting "Applications" of the module says: all with the same
// content, but with names of their own. "IsWriteProtected", "IsLoginRequired" and "IsPRNG" are
// settings, too.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/TokFactory.h"

#include <string>

namespace test {

class SmallObject : public CTokObject {
public:
    static constexpr int kLength = 32;

    SmallObject(const VC::ByteVectorBase& record, int offset);
    CK_RV GetAttributeValue(CK_ATTRIBUTE_TYPE type, VC::ByteVector& value) override;

    unsigned char keyReference() const { return m_record[3]; }
    const VC::ByteVector& record() const { return m_record; }
    void setRecord(const VC::ByteVectorBase& record);

private:
    VC::ByteVector m_record;
};

// The file 5015/4405 is 1 while the user must change his PIN. Users who are asked for a PIN cancel
// that. With the setting "Fingers" the card knows three, and has blocked the second one.
class SmallToken : public CTokInterface {
public:
    bool OpenSession(CTokInterface* sharedWith) override;
    bool CloseSession() override;
    CK_RV RestoreSession() override;
    bool IsSessionOpen() override { return m_isOpen; }
    bool IsSessionBroken() override { return false; }
    bool IsSlotPresent() override { return m_isOpen; }
    bool IsATRValid() override { return true; }
    bool IsCardConnectionValid() override;
    bool ProcessCardInsertEvent(CTokInterface* sharedWith) override;
    bool ProcessCardRemoveEvent() override;
    CK_ULONG getEventsCounter() override { return m_events; }

    void GetSupportedSmartCards(SCU::StringList&) override {}
    void GetSupportedApplets(std::list<SCU::AID>& applets) override;
    CK_RV GetSupportedApplications(const SCU::AID& applet, ApplicationList& list) override;
    void setApplicationInfo(const CApplicationInfo&) override {}
    CK_RV InitializeApplication() override;

    CK_RV GetSlotInfo(CK_SLOT_INFO& info, std::string& applicationName) override;
    CK_RV GetTokenInfo() override { return CKR_OK; }
    std::string getLabel() override { return "Small token"; }
    std::string getSerialNumber() override;
    std::string getManufacturerID() override { return "Tests"; }
    std::string getModel() override { return "Small"; }
    bool getIsWriteProtected() override { return Setting("IsWriteProtected", 0) != 0; }
    bool getIsLoginRequired() override { return Setting("IsLoginRequired", 1) != 0; }
    bool getIsPRNG() override { return Setting("IsPRNG", 0) != 0; }
    void getPinRange(CK_ULONG& min, CK_ULONG& max) override;
    void getFirmware(CK_VERSION& version) override { version = {2, 0}; }
    void getHardwareOS(CK_VERSION& version) override { version = {1, 0}; }
    void GetFreePublicSpace(CK_ULONG& bytes) override { bytes = CK_UNAVAILABLE_INFORMATION; }
    void GetTotalPublicSpace(CK_ULONG& bytes) override { bytes = CK_UNAVAILABLE_INFORMATION; }
    void GetFreePrivateSpace(CK_ULONG& bytes) override { bytes = CK_UNAVAILABLE_INFORMATION; }
    void GetTotalPrivateSpace(CK_ULONG& bytes) override { bytes = CK_UNAVAILABLE_INFORMATION; }
    CK_RV getKeyContainers(std::list<CK_KEY_EXT_INFO>& containers) override;
    CK_RV GetMechanismList(std::vector<CK_MECHANISM_TYPE>& list) override;
    CK_RV UpdateLabel(const unsigned char (&label)[32]) override;

    CK_RV FindObject(CK_OBJECT_HANDLE& handle, const CK_OBJECT_CLASS* objectClass,
                     const CK_BBOOL* isPrivate) override;
    CTokObject* GetObjectFromHandle(CK_OBJECT_HANDLE handle) override;
    CK_RV RetrieveObjectAttributes(CTokObject& object, AttributeList& attributes) override;
    CK_RV CreateObject(const AttributeList& attributes, CTokObject*& object,
                       std::list<CTokObject*>& moved) override;
    CK_RV UpdateObject(CTokObject& object, const AttributeList& attributes,
                       std::list<CTokObject*>& moved) override;
    CK_RV DeleteObjectFromHandle(CK_OBJECT_HANDLE handle, std::list<CTokObject*>& moved) override;
    CK_RV DestroyAllObjects() override;
    void ClearLocalCache() override;
    void SynchroniseLocalCache(const std::vector<SObjRefEntry>& entries) override;

    CK_RV VerifyPin(const VC::ByteVectorBase& pin, unsigned char pinRef,
                    CK_ULONG& triesLeft) override;
    CK_RV ChangePin(const VC::ByteVectorBase& oldPin, const VC::ByteVectorBase& newPin,
                    unsigned char pinRef, CK_ULONG& triesLeft) override;
    CK_RV UnblockPin(const VC::ByteVectorBase& unblockingPin, const VC::ByteVectorBase& newPin,
                     unsigned char pinRef, CK_ULONG& triesLeft) override;
    CK_RV GetPinTryLeft(unsigned char pinRef, CK_ULONG& triesLeft) override;
    unsigned char GetPinID(CK_USER_TYPE user) override;
    void GetPINsInfo(SPin& user, SPin& so) override;
    CK_RV SetFirstPinFlag(unsigned char isInitialized) override;
    CK_RV GetFirstPinFlag(unsigned char& mustBeChanged) override;

    CK_RV VerifyBioLib(const VC::ByteVectorBase&, unsigned char, CK_ULONG&) override;
    CK_RV Unblock_Fingerprints(const VC::ByteVectorBase&) override;
    int GetBioData(std::vector<FINGER_DATA>& fingers) override;
    void GetBioUnits(std::vector<std::shared_ptr<BioUnit>>&) override {}
    unsigned char GetBioFingerReference(int finger) override {
        return static_cast<unsigned char>(finger + 1);
    }
    void GetBITInfo(int& first, int& second) override { first = second = 1; }

    CK_RV Sign(CTokObject& key, const SOperation& operation, const VC::ByteVectorBase& data,
               CK_BYTE* signature, CK_ULONG* length) override;
    CK_RV Decrypt(CTokObject& key, const SOperation& operation, const VC::ByteVectorBase& data,
                  CK_BYTE* plaintext, CK_ULONG* length) override;
    CK_RV SelectFile(const VC::ByteVector& path, const VC::ByteVector& aid,
                     VC::ByteVector& answer) override;
    CK_RV ReadFullEF(const VC::ByteVector& path, VC::ByteVector& content) override;

private:
    using ObjectList = std::list<std::unique_ptr<SmallObject>>;

    static int Setting(const char* key, int otherwise);
    CK_RV ReadObjects();
    CK_RV NoteFirstPin(bool isInitialized);
    CK_RV Write(int offset, const VC::ByteVectorBase& data);
    ObjectList::iterator Find(CK_OBJECT_HANDLE handle);

    bool m_isOpen = false;
    bool m_areObjectsRead = false;
    CK_ULONG m_events = 0;
    ObjectList m_objects;
};

} // namespace test
