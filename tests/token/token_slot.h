// One slot as this process sees it: who is logged in, what was asked for, what has happened.
#pragma once

#include "control.h"
#include "keys.h"
#include "shared_files.h"

#include "TokenModule/token_module.h"

#include <optional>
#include <set>

namespace testtoken {

// The operations are the TOK_ functions of the same names. What fails is thrown as a Failure.
class TokenSlot {
public:
    // The event is what made the slot appear, or 0.
    TokenSlot(SharedFiles& files, const Control::Slot& plugged, CK_ULONG event);

    // After a change of any file.
    void Update(const Control::Slot& plugged);

    bool HasCard() const { return !m_plugged.card.empty(); }
    void GetSlotInfo(CK_SLOT_INFO& info, CK_BYTE* applicationName) const;
    void GetTokenInfo(CK_TOKEN_INFO& info, CK_BYTE* extraName);
    void GetDeviceStatus(DEVICE_STATUS& status);
    CK_ULONG GetDeviceError() const { return m_deviceError; }

    const std::string& GetParam() { return Inserted().parameter; }
    void SetParam(const std::string& value);

    void InitToken(const std::string& pin, const std::string& label);
    void Login(CK_USER_TYPE user, const std::string& pin);
    void Logout();
    void InitPIN(const std::string& pin);
    void SetPIN(CK_USER_TYPE user, const std::string& oldPin, const std::string& newPin);

    CK_OBJECT_HANDLE FindObject(const CK_OBJECT_CLASS* objectClass, const CK_BBOOL* isPrivate);
    const Object& ReadObject(CK_OBJECT_HANDLE handle) {
        return Find(Inserted(), handle, CKR_OBJECT_HANDLE_INVALID);
    }
    CK_OBJECT_HANDLE CreateObject(Object object);
    void ChangeObject(CK_OBJECT_HANDLE handle, const Object& changes);
    void DestroyObject(CK_OBJECT_HANDLE handle);
    void GenerateKeyPair(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE publicHandle,
                         CK_OBJECT_HANDLE privateHandle);

    void Prepare(const CK_MECHANISM& mechanism, CK_FLAGS use, CK_OBJECT_HANDLE key);
    void Sign(const std::string& message, CK_BYTE* signature, CK_ULONG& length);
    void Decrypt(const std::string& data, CK_BYTE* output, CK_ULONG& length, bool isLast);
    void DeriveKey(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE key, CK_BYTE* value,
                   CK_ULONG& length);

private:
    struct Operation {
        KeyOperation use;
        bool isAllowed; // false until a key that wants a PIN for each use has got it
        std::string input;
    };

    Card& Inserted();
    bool MayUse(const Object& object) const;
    Object& Find(Card& card, CK_OBJECT_HANDLE handle, CK_RV missing) const;
    void Notice(const Card& card);
    void ChangeCard(const std::function<void(Card&)>& change);
    void VerifyPin(Pin Card::*pin, const std::string& given);
    Operation& Prepared(CK_FLAGS use);
    void Finish(const std::string& input, CK_BYTE* output, CK_ULONG& length);

    SharedFiles& m_files;
    Control::Slot m_plugged;
    std::optional<Card> m_card;
    std::optional<CK_USER_TYPE> m_user;
    std::optional<Operation> m_operation;
    std::set<CK_OBJECT_HANDLE> m_handedOut;
    CK_ULONG m_event;
    bool m_isRefreshed = false;
    CK_ULONG m_deviceError = 0;
};

} // namespace testtoken
