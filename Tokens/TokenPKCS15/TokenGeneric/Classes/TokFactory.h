// The one object behind the module's functions: it has the slots, and the managers that do the
// work.
//
// Each kind of cards has a factory of its own, which makes its tokens.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/SessionTable.h"
#include "TokenPKCS15/TokenGeneric/Classes/SlotMap.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokAdmin.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokCrypto.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokInfo.h"
#include "TokenPKCS15/TokenGeneric/Classes/TokObjManager.h"

#include <unistd.h>

#include <chrono>
#include <map>
#include <memory>
#include <optional>
#include <vector>

// All calls come under the module's lock. The operations are those of TokenModule/token_module.h.
// Null pointers where they can't be are CKR_ARGUMENTS_BAD, and without Initialize the answer is
// CKR_HOST_MEMORY. They may throw what the card unit throws.
class CTokFactory {
public:
    // The PKCS#11 library takes no more from a module.
    static constexpr CK_SLOT_ID kSlots = 15;

    CTokFactory();
    virtual ~CTokFactory();
    CTokFactory(const CTokFactory&) = delete;
    CTokFactory& operator=(const CTokFactory&) = delete;

    // Made when it is first asked for, and by a forked child for itself. The reference holds until
    // Release.
    static CTokFactory& getInstance();
    static void Release();

    // ---- Module and slots ----

    CK_RV Initialize(CK_VERSION* version);
    CK_RV Finalize();
    CK_RV GetSlotList(CK_BBOOL tokenPresent, CK_SLOT_ID* list, CK_ULONG* count);
    CK_RV GetSlotInfo(CK_SLOT_ID slot, CK_SLOT_INFO* info, CK_BYTE* applicationName);
    CK_RV GetTokenInfo(CK_SLOT_ID slot, CK_TOKEN_INFO* info, CK_BYTE* extraName);
    CK_RV GetMechanismList(CK_SLOT_ID slot, CK_MECHANISM_TYPE* list, CK_ULONG* count);
    CK_RV GetMechanismInfo(CK_SLOT_ID slot, CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info);
    CK_RV Open(CK_SLOT_ID slot);
    CK_RV Close(CK_SLOT_ID slot);
    CK_RV GetDeviceStatus(CK_SLOT_ID slot, DEVICE_STATUS* status);
    CK_RV GetDeviceError(CK_ULONG* error);
    CK_RV GetLastError(CK_ULONG* code, CK_BYTE* text, CK_ULONG* length);
    CK_RV GetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG* length, CK_BYTE* value);
    CK_RV SetParam(CK_SLOT_ID slot, CK_ULONG id, CK_ULONG length, const CK_BYTE* value);

    // ---- PINs ----

    CK_RV InitToken(CK_SLOT_ID slot, const CK_BYTE* pin, CK_ULONG length, const CK_BYTE* label);
    CK_RV InitPIN(CK_SLOT_ID slot, const CK_BYTE* pin, CK_ULONG length);
    CK_RV SetPIN(CK_SLOT_ID slot, CK_USER_TYPE user, const CK_BYTE* oldPin, CK_ULONG oldLength,
                 const CK_BYTE* newPin, CK_ULONG newLength);
    CK_RV Login(CK_SLOT_ID slot, CK_USER_TYPE user, const CK_BYTE* pin, CK_ULONG length);
    CK_RV Logout(CK_SLOT_ID slot);

    // ---- Objects ----

    CK_RV FindObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, const CK_OBJECT_CLASS* objectClass,
                     const CK_BBOOL* isPrivate);
    CK_RV ReadObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes,
                     CK_ULONG* count, CK_ULONG maxCount);
    CK_RV WriteObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE* handle, const CK_ATTRIBUTE* attributes,
                      CK_ULONG count);
    CK_RV DestroyObject(CK_SLOT_ID slot, CK_OBJECT_HANDLE handle);

    // ---- Crypto ----

    CK_RV SignInit(CK_SLOT_ID slot, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
    CK_RV Sign(CK_SLOT_ID slot, const CK_BYTE* data, CK_ULONG length, CK_BYTE* signature,
               CK_ULONG* signatureLength);
    CK_RV DecryptInit(CK_SLOT_ID slot, const CK_MECHANISM* mechanism, CK_OBJECT_HANDLE key);
    CK_RV Decrypt(CK_SLOT_ID slot, const CK_BYTE* data, CK_ULONG length, CK_BYTE* plaintext,
                  CK_ULONG* plaintextLength, CK_BBOOL isLast);
    CK_RV GenerateKeyPair(CK_SLOT_ID slot, const CK_MECHANISM* mechanism,
                          CK_OBJECT_HANDLE publicKey, CK_OBJECT_HANDLE privateKey);
    // For what the cards don't do: CKR_MECHANISM_INVALID for a slot that is there.
    CK_RV RefuseMechanism(CK_SLOT_ID slot);

    // ---- For the tokens ----

    // After Initialize.
    CTokAdmin& getTokAdmin() { return m_managers->admin; }
    CTokObjManager& getTokObjectManager() { return m_managers->objects; }
    // Whether another slot has the token's card object, too.
    bool IsCardShared(const CTokInterface& token) const;
    // To be called when a connection to a card turns out to be broken: ends what all processes know
    // of that card, unless another one has done that.
    void SetCardConnectionBroken(CTokInterface& token);

protected:
    virtual std::unique_ptr<CTokInterface> NewToken() = 0;
    virtual std::unique_ptr<CTokCrypto> NewCrypto();

private:
    struct Managers {
        explicit Managers(CTokFactory& factory);
        CTokAdmin admin;
        std::unique_ptr<CTokCrypto> crypto;
        CTokInfo info;
        CTokObjManager objects;
    };

    // What may be done twice is first tried as a CTokLook.
    enum Kind { kOnce, kLook };

    // The ways of a call to the token of a slot, each through the one before it.
    template <typename Work>
    CK_RV OnToken(CK_SLOT_ID slot, Work work);
    template <typename Work>
    CK_RV OnCard(CK_SLOT_ID slot, Work work, Kind kind = kOnce); // not while others have it
    template <typename Work>
    CK_RV OnToldToken(CK_SLOT_ID slot, Work work, Kind kind = kOnce); // not with another card
    template <typename Work>
    CK_RV ChangeToldToken(CK_SLOT_ID slot, Work work);
    template <typename Work>
    CK_RV OnWritableToken(CK_SLOT_ID slot, Work work);

    void FollowSlot(CK_SLOT_ID slot);
    void ReadCardsAnew();
    CK_RV Suspend(CTokInterface& token);
    CK_RV Resume();
    void TakeCardsAnew();

    // The list of slots.
    void UpdateSlots();
    void FollowReader(const std::string& reader);
    bool IsConnectionBroken(const std::string& reader);
    void UpdateReader(const std::string& reader);
    void IdentifyCard(CTokInterface& token);
    bool IsSupported(CTokInterface& token);
    void FindApplications(CTokInterface& token);
    bool HasApplications(const CTokInterface& first, const SCU::AID& applet,
                         const ApplicationList& applications);
    bool TakeApplication(CTokInterface& token, const SCU::AID& applet,
                         const CApplicationInfo& application);
    void AddApplications(CTokInterface& first, const SCU::AID& applet, ApplicationList others);
    std::vector<CTokInterface*> TokensOf(const std::string& reader);
    void Add(std::unique_ptr<CTokInterface> token);
    void Remove(const CTokInterface& token);

    static CTokFactory* m_lpStaticInstance;

    const pid_t m_process = getpid();
    SlotMap m_slots;
    std::map<CK_SLOT_ID, unsigned long> m_toldStates; // of the readers, at the last GetDeviceStatus
    std::optional<Managers> m_managers;
    SessionTable m_sessions;
    const std::chrono::milliseconds m_listLifetime;
    std::chrono::steady_clock::time_point m_listTime{}; // of the last look at the readers
    std::chrono::steady_clock::time_point m_firstListTime{};
    bool m_isCardExpected = false; // another program used it at that look
};

// The factory of the cards that the module is for.
std::unique_ptr<CTokFactory> NewTokFactory();
