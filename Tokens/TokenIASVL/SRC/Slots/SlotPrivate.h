// What a slot keeps, for the files in which its functions are written.
#pragma once

#include "IAS/SRC/CardInformation/CiaPath.h"
#include "TokenIASVL/SRC/Errors/CkException.h"
#include "TokenIASVL/SRC/Objects/KeyGenParameters.h"
#include "TokenIASVL/SRC/Objects/Object.h"
#include "TokenIASVL/SRC/Slots/CryptoOperation.h"
#include "TokenIASVL/SRC/Slots/Slot.h"
#include "TokenIASVL/SRC/UserAccess/SecurityHandler.h"
#include "TokenModule/extensions.h"

#include <atomic>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <set>

namespace TokenIAS {

struct CSlot::Private {
    // Runs a function of the slot: resets the device error, and throws what fails as a CkException.
    template <typename Work>
    static decltype(auto) Run(const CSlot& slot, Work work) {
        slot.m_private->deviceError = 0;
        try {
            return work();
        } catch (const VC::CardFrameworkException& failure) {
            throw CkException(slot.asCkError(failure));
        }
    }
    // Runs what follows once the card has accepted a PIN: a failure is only logged, or the user
    // would take the PIN for refused.
    template <typename Work>
    static void RunAfterAcceptance(Work work) {
        try {
            work();
        } catch (const VC::CardFrameworkException& failure) {
            CkException::asCkError(failure, nullptr); // for the log
        }
    }

    // All three throw CKR_DEVICE_REMOVED when there is none.
    InsertedCard& Inserted() const;
    IAS::ICard& Card() const { return *Inserted().card; }
    CSecurityHandler& SecurityHandler() const { return *Inserted().securityHandler; }
    // From any thread: null when there is none.
    std::shared_ptr<InsertedCard> Find() const;
    void Set(std::shared_ptr<InsertedCard> card);

    // The user's, or the signature PIN's while that takes its place.
    IAS::AuthRole UserRole() const {
        return Card().isUsingSignPin() ? IAS::kSignatureRole : IAS::kUserRole;
    }
    // The first PIN of those who have the role; null without one.
    std::shared_ptr<IAS::IPin> RolePin(IAS::AuthRole role) const;
    // Whether they can authenticate without the program knowing the PIN.
    bool protectedAuthPath(IAS::AuthRole role) const;

    // At the reader or on a pad in a window.
    static bool IsEnteredSecurely(const IAS::IPin& pin);

    struct Login;
    Login LoginFor(CK_USER_TYPE user) const;
    void FinishLogin(CSlot& slot, const Login& login, const IAS::IPin* pin);
    void NoteQuestion(const Login& login, bool wasAnswered) const;
    void VerifyPin(IAS::AuthRole role, IAS::IPin* pin, const VC::ByteVector& value) const;
    // Whether the card doesn't know any more that the user has entered his PIN, and can't be told
    // without him.
    bool IsLoginLost() const;
    IAS::AuthRole RoleOf(CK_USER_TYPE user) const; // whose PIN is changed
    // What was entered for a PIN, as all programs of the user remember it; empty without one.
    void Remember(const IAS::IPin& pin, const VC::ByteVector& value) const;
    VC::ByteVector KnownPin(const IAS::IPin* pin) const;
    void ForgetAfterEntry(const IAS::IPin& pin) const;
    void WhileForgotten(const IAS::IPin& pin, const VC::ByteVector& oldPin,
                        const std::function<void()>& change) const;
    // Where the program doesn't know a new PIN: whether it is entered at the reader, and not in a
    // window. Throws when neither can be.
    bool IsEnteredAtReader(const IAS::IPin& pin, IAS::AuthRole role) const;
    void Unblock(IAS::IPin& pin, const IAS::IPin& administrator,
                 const VC::ByteVector& newPin) const;
    void LogInWithRandomPin(IAS::IPin& pin, const VC::ByteVector& administratorPin) const;
    void Change(IAS::IPin& pin, const VC::ByteVector& oldPin, const VC::ByteVector& newPin) const;

    // Ends the state of a user who must change his PIN before anything else.
    void NoticeChangedPin();

    void DescribePins(CK_TOKEN_INFO* info) const;
    void getSecurePinInfo(CK_SECURE_PIN_INFO* info) const; // 0 for what can't be read
    void getTokenExtendedInfo(CK_TOKEN_EXT_INFO* info) const;

    // An answer to getParam. One that the program has no room for needn't be right: it only learns
    // the length.
    VC::ByteVector Parameter(CK_ULONG id, CK_ULONG room);
    int Tries(IAS::AuthRole role, bool isTold) const;
    int TriesAmong(const std::vector<std::shared_ptr<IAS::IAuth>>& auths, IAS::IPin* pin,
                   bool isTold) const;
    std::vector<std::shared_ptr<IAS::IAuth>> UserAuths() const;
    VC::ByteVector Fingers(bool areBlocked) const;
    bool HasFingerFailed() const;
    void UnblockFingers(const VC::ByteVector& packedDigits) const;
    VC::ByteVector PinPolicy(IAS::AuthRole role) const;
    VC::ByteVector PinPolicyError() const;
    void SetPinToBeChanged(const VC::ByteVector& flag) const;
    template <typename Read>
    void ReadFile(Read read);
    void SelectFile(const VC::ByteVector& data);
    void ReadSelectedFile(const VC::ByteVector& path);

    // Reads the card's objects of one kind, unless they are known.
    void loadObjects(CSlot& slot, bool isPrivate);
    void clearObjects();

    // An object as it was when programs learnt its handle, or changed it.
    struct Known {
        CK_OBJECT_HANDLE number; // of the card object
        CK_OBJECT_CLASS objectClass;
        bool isPrivate;
        CObject::Identity identity;

        bool IsSame(const Known& other) const {
            return objectClass == other.objectClass && isPrivate == other.isPrivate &&
                   identity == other.identity && !identity.empty();
        }
    };
    static Known KnownFrom(const CSlot& slot, const CObject& object);
    // The handle that programs have for it; its number when they don't know it.
    CK_OBJECT_HANDLE HandleOf(const CObject& object) const;

    // Throws unless objects may be written now.
    void CheckWritable() const;

    std::string reader;
    int cia = 0;
    std::shared_ptr<SCU::ThreadSynchronize> threadSync;

    mutable std::mutex insertedMutex; // for the next member only, which Find and Set use
    std::shared_ptr<InsertedCard> inserted;

    std::atomic<bool> isRefused{false};
    TokenState tokenState = NoToken;
    LoginState loginState = LoggedOut;
    CK_ULONG lastEvent = 0;
    mutable CK_ULONG deviceError = 0;
    mutable CK_RV lastCkError = CKR_OK;
    // As it was told first: programs take a slot with another one for another slot.
    mutable std::optional<std::string> manufacturer;

    // The objects as they were when the card's marker had that value, by their handles.
    std::map<CK_OBJECT_HANDLE, std::shared_ptr<CObject>> objects;
    std::map<CK_OBJECT_HANDLE, Known> programsKnow; // also what isn't read now, or has gone
    bool publicLoaded = false;
    bool privateLoaded = false;
    unsigned objectMarker = 0;
    unsigned refreshMarker = 0;   // that programs were told of; 0 when there is something to tell
    bool hasChangedCard = false;  // in this transaction; a change that failed is looked at anew
    unsigned questionsBefore = 0; // when it began: how often the user had been asked
    std::set<CK_OBJECT_HANDLE> returnedHandles; // by findObject since they were read

    std::unique_ptr<CCryptoOperation> cryptoOperation;
    std::optional<KeyGenParameters> keyGeneration;
    int keyGenerationEnds = 0; // the number of transactions after which no key may be made of it

    VC::ByteVector fileData; // of a card's file, for getParam
    IAS::CCiaPath filePath;
};

} // namespace TokenIAS
