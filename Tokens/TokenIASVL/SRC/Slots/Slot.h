// A reader with its card, or a further application of that card, as PKCS#11 sees it.
#pragma once

#include "SmartCardUtility/SRC/Readers/BusyCard.h"
#include "SmartCardUtility/SRC/Runtime/ThreadSynchronize.h"
#include "TokenIASVL/SRC/Objects/ObjectSlot.h"

#include <memory>
#include <string>

namespace TokenIAS {

class CCryptoOperation;
class CObject;
class CSecurityHandler;

// What follows a card from its insertion to its removal. The slots of all its applications share
// it.
struct InsertedCard {
    explicit InsertedCard(std::unique_ptr<IAS::ICard> opened);
    ~InsertedCard();
    InsertedCard(const InsertedCard&) = delete;
    InsertedCard& operator=(const InsertedCard&) = delete;

    const std::shared_ptr<IAS::ICard> card;
    const std::unique_ptr<CSecurityHandler> securityHandler; // registered with the card
    const CK_ULONG number; // no other one of the process ever has it; not 0
};

// Owned by std::shared_ptr. Whoever calls it holds the lock `threadSync`, which the slots of one
// reader share; the first group of functions is for any thread at any time. The functions that need
// the card are called within a CTransaction on the slot. Failures are CkExceptions.
class CSlot final : public ObjectSlot, public std::enable_shared_from_this<CSlot> {
public:
    enum LoginState : int {
        LoggedOut = 1,
        UserLoggedIn = 2,
        UserMustChangePin = 3, // and may do nothing else
        AdministratorLoggedIn = 4,
    };
    enum TokenState : int { NoToken = 0, TokenPresent = 1, TokenNotRecognized = 2 };

    explicit CSlot(const std::string& reader);
    // For a further application of the card that is in the reader, numbered from 1.
    CSlot(const CSlot& base, int cia);
    ~CSlot();
    CSlot(const CSlot&) = delete;
    CSlot& operator=(const CSlot&) = delete;

    const std::string& reader() const;
    int ciaId() const override;
    SCU::ThreadSynchronize& threadSync() const;
    // Ends what waits for the user of this card, and everything that will.
    void cancelAuthentication();
    // Whether there is a card that can't be opened for now, as the system refuses what its programs
    // share.
    bool isRefused() const;
    void setRefused(bool isRefused);

    // ---- What happens to the slot ----

    // The card was opened; null when it isn't one of ours.
    void onCardInsertion(std::shared_ptr<InsertedCard> inserted);
    // Forgets the card, its objects, and who was logged in.
    void onCardRemoval();
    void setLastEvent(CK_ULONG event);

    // ---- Without commands to the card ----

    std::shared_ptr<IAS::ICard> iasCard() const override;
    // `extra` gets the application's name and has room for 15 bytes, or is null.
    void info(CK_SLOT_INFO* info, char* extra) const;
    bool tokenPresent() const;
    // Disturbed without a card. While it is busy a transaction would wait.
    SCU::CardCondition cardCondition() const;
    void checkTokenPresent() const; // throws CKR_TOKEN_NOT_PRESENT or CKR_TOKEN_NOT_RECOGNIZED
    LoginState loginState() const;
    CK_ULONG deviceError() const; // of the last call that failed on the card; 0 for none
    // Whether that was because another program ended while it used the card. It can be repeated.
    bool wasCardReset() const;
    bool wasLookInVain() const;  // the last transaction: see IAS::CTransaction::Look
    CK_ULONG lastEvent();        // a CKF_EVENT, once; then 0
    CK_ULONG cardNumber() const; // that of the InsertedCard; 0 without one
    // True once after the card's objects were changed by another program, or another card came.
    bool cacheRefreshed();
    CK_RV asCkError(const VC::CardFrameworkException& failure) const override;

    // ---- Objects (SlotObjects.cpp) ----

    // Throws `missing` for an object that isn't there, or is the user's while he isn't logged in;
    // CKR_USER_NOT_LOGGED_IN for one of his that programs know. It holds until the end of the
    // transaction.
    CObject& getObject(CK_OBJECT_HANDLE handle, CK_RV missing) const;
    // The next one that wasn't handed out yet, 0 for none. Null pointers mean any. Throws
    // CKR_PIN_EXPIRED for the private ones of a user who must change his PIN.
    CK_OBJECT_HANDLE findObject(const CK_OBJECT_CLASS* objectClass, const CK_BBOOL* isPrivate);
    // As TOK_ReadObject does.
    void readObject(CK_OBJECT_HANDLE handle, CK_ATTRIBUTE* attributes, CK_ULONG* count,
                    CK_ULONG maxCount) const;
    CK_OBJECT_HANDLE createObject(const CK_ATTRIBUTE* attributes, CK_ULONG count);
    void changeObject(CK_OBJECT_HANDLE handle, const CK_ATTRIBUTE* attributes, CK_ULONG count);
    void destroyObject(CK_OBJECT_HANDLE handle);
    // Gives a new public key the value that the card has made with the private one.
    void generateKeyPair(const CK_MECHANISM& mechanism, CK_OBJECT_HANDLE publicKey,
                         CK_OBJECT_HANDLE privateKey);

    // ---- Crypto (SlotCrypto.cpp) ----

    // A slot has one operation, of the type CKF_SIGN, CKF_DECRYPT or CKF_DERIVE. cryptoInit
    // prepares it, and drops the one before also when that fails; cryptoFinal ends it.
    CCryptoOperation& cryptoInit(CK_FLAGS type, const CK_MECHANISM* mechanism,
                                 CK_OBJECT_HANDLE key);
    CCryptoOperation& cryptoOper(CK_FLAGS type) const; // throws CKR_OPERATION_NOT_INITIALIZED
    void cryptoFinal();

    void mechanismList(CK_MECHANISM_TYPE* list, CK_ULONG* count) const;
    void mechanismInfo(CK_MECHANISM_TYPE type, CK_MECHANISM_INFO* info) const;

    // ---- Users and PINs (SlotLogin.cpp, SlotPins.cpp) ----

    // Without a PIN the user is asked for it, on the reader or in a window, where that can be.
    void login(CK_USER_TYPE user, const VC::ByteVector& pin);
    void logout();
    void initPIN(const VC::ByteVector& pin);
    void setPIN(CK_USER_TYPE user, const VC::ByteVector& oldPin, const VC::ByteVector& newPin);
    void initToken(const VC::ByteVector& administratorPin, const CK_UTF8CHAR* label); // 32 bytes

    // ---- What the card and its PINs are like (SlotInfo.cpp, SlotParameters.cpp) ----

    void tokenInfo(CK_TOKEN_INFO* info) const;
    void getParam(CK_ULONG id, CK_ULONG* length, CK_BYTE* value);
    void setParam(CK_ULONG id, const VC::ByteVector& value);

private:
    friend class CTransaction;
    struct Private;

    void beginTransaction();
    void endTransaction() noexcept;
    void LoadObjects();
    void LoadPrivateObjects();
    bool FindUntoldChanges(); // whether the objects were read anew
    CObject& GetToChange(CK_OBJECT_HANDLE handle);
    std::shared_ptr<CObject> MakeObject(CK_OBJECT_CLASS objectClass, const CK_ATTRIBUTE* attributes,
                                        CK_ULONG count);
    void ReadAttribute(const CObject& object, CK_ATTRIBUTE& attribute) const;
    void ReadAlone(const CObject& object, CK_ATTRIBUTE& attribute) const;
    template <typename Read>
    bool PassOver(Read read) const;
    void Remember(CK_OBJECT_HANDLE handle) const noexcept;
    void Recognise(CK_OBJECT_CLASS objectClass) const;
    void LogInAdministrator(const VC::ByteVector& pin);
    void MakeNew(const VC::ByteVector& administratorPin, const std::string& label);
    void InvalidatePin(const VC::ByteVector& administratorPin);
    void LogOutAnyway() noexcept;

    const std::unique_ptr<Private> m_private;
};

} // namespace TokenIAS
