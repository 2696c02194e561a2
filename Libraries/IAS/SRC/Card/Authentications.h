// The ways to authenticate to a card: PINs, fingers and keys.
#pragma once

#include "IAS/SRC/CardInformation/AccessControlRule.h"
#include "IAS/SRC/CardInformation/CioBiometricAuth.h"
#include "IAS/SRC/Commands/CardException.h"
#include "IAS/SRC/Values/Date.h"

#include <array>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace IAS {

class ICard;

// Used within card transactions, by one thread at a time. An object belongs to its card object and
// must not outlive it.
//
// Operations see to the conditions that the card sets for them, which may ask the user, and throw
// what keeps these from being met. What the card refuses is SCU::IsoException: 63Cx leaves x tries,
// 6300 says nothing of them, 6983 and 6984 are a blocked object. What an object never does throws
// "The attempted function is not allowed.", an empty value "Illegal parameter in function call.";
// neither sends anything.
class IAuth {
public:
    enum Type : int { Pin = 0, Bio = 1, ExternalAuth = 2, InternalAuth = 3 };
    enum UnblockOptions : int { NoUnblockOptions = 0 };

    virtual ~IAuth() = default;

    virtual ICard& card() const = 0;
    virtual int cia() const = 0;
    virtual int type() const = 0;

    // What its record says. Other processes may change that at any time.
    virtual bool isInitialized() const = 0;
    virtual bool changeAllowed() const = 0;
    virtual bool unblockAllowed() const = 0;
    virtual std::string label() const = 0; // UTF-8
    virtual VC::ByteVector authId() const = 0;
    // What must hold before it can be verified, and before it can be unblocked.
    virtual CCioSecurityCondition verifyProtection() const = 0;
    virtual CCioSecurityCondition unblockProtection() const = 0;
    // Those that can unblock it.
    virtual std::vector<std::shared_ptr<IAuth>> unblockAuth() const = 0;

    virtual int remainingTries() const = 0; // -1 when unknown

    // A refusal costs a try.
    virtual void verify(const VC::ByteVector& value) = 0;
    // Of a PIN, with commands of the card's own class or without.
    virtual void verify(const VC::ByteVector& value, bool proprietaryClass);
    // Once these return, the card has the new value, whatever else fails. A refusal costs a try of
    // what authorises the change. Unblocking with an empty new value keeps the old one.
    virtual void change(const VC::ByteVector& oldValue, const VC::ByteVector& newValue) = 0;
    virtual void unblock(const VC::ByteVector& unblockingValue, const VC::ByteVector& newValue) = 0;
    virtual void unblock(const VC::ByteVector& newValue) = 0; // when that is authorised already

    // As the card says; what was known last when it doesn't say it.
    virtual bool isVerified() = 0;
    // False when the card would have to be reset for it.
    virtual bool logout() = 0;
    // Blocks it for good, with wrong values.
    virtual void invalidate() = 0;

    // A mark for callers; a failed attempt of a user sets it.
    virtual bool isUsed() const = 0;
    virtual void setUsed(bool isUsed) = 0;
};

// What a new PIN must be like: the card's own record if source is FromCard, else one that is made
// of what the PIN's record says. Programs get these 22 bytes as they are.
struct PinPolicyData {
    enum Source : unsigned char { Unknown = 0, FromCard = 1, FromRecord = 2 };

    unsigned char source = Unknown;
    unsigned char reserved = 0;
    std::array<unsigned char, 20> rules{};
};
static_assert(sizeof(PinPolicyData) == 22);

// For a PIN that can't be right. The card didn't get it, so no try is lost. Who doesn't care takes
// it for a refusal.
class ImpossiblePin : public SCU::IsoException {
public:
    ImpossiblePin() : IsoException(StatusWord::WrongSecret, "IsoException") {}
};

// How commands name the PIN that all applications of a card share.
constexpr unsigned char kGlobalPin = 0x11;

// Operations throw ImpossiblePin for what canBe excludes, be it of this PIN or of the one that
// unblocks it.
class IPin : public IAuth {
public:
    // remainingTries for those who only show them: the card isn't asked if it has told any process
    // of the user, and none has used a PIN since. Other programs may have.
    virtual int shownTries() const = 0;

    // What the record says. Flags are CCioAuthentication's; lengths are in bytes, 0 or less for
    // none.
    virtual int pwdFlags() const = 0;
    virtual int pwdReference() const = 0; // how commands name it
    virtual int format() const = 0;       // CCioPasswordAuth's
    virtual int minPinLength() const = 0;
    virtual int storedPinLength() const = 0;
    virtual int maxPinLength() const = 0;
    virtual bool needsPadding() const = 0;
    virtual unsigned char paddingCharacter() const = 0;
    // When the user changed it; no date for never.
    virtual Date timeOfLastChange() const = 0;
    // Whether its user has chosen it. Before that it may be a transport PIN, which follows other
    // rules than his.
    bool isChosen() const { return isInitialized() && timeOfLastChange().isSet(); }
    // Makes it one that is to be changed. False when that can't be written.
    virtual bool clearTimeOfLastChange() = 0;
    virtual bool isUsingSignPin() const = 0; // the card's

    // Whether the card can have that value, as its record and its own rules say.
    virtual bool canBe(const VC::ByteVector& pin) const = 0;
    // New PINs. checkPin throws what is wrong with one, and is false for an empty one.
    virtual bool checkPin(const VC::ByteVector& oldPin, const VC::ByteVector& newPin) const = 0;
    virtual PinPolicyData getPinPolicyData() const = 0;
    virtual VC::ByteVector genRandomPin() const = 0;
    // The number of the rule that the card rejected a PIN for last; 0 for none.
    virtual unsigned char lastError() const = 0;

    // A secret that takes the PIN's place until the card is reset. A refused session PIN costs no
    // try.
    virtual bool sessionPinSupported() const = 0;
    virtual VC::ByteVector getSessionPin(const VC::ByteVector& pin) = 0;
    virtual void verifySessionPin(const VC::ByteVector& sessionPin) = 0;

    // Entry on the reader's own keys, where the PIN never comes into this machine. The calls wait
    // for the user. An empty old PIN or unblocking PIN is entered there, too.
    virtual bool speSupported() const = 0;
    virtual bool speRequired() const { return false; }
    virtual void verifySpe() = 0;
    virtual VC::ByteVector getSessionPinSpe() = 0;
    virtual void changeSpe(const VC::ByteVector& oldPin) = 0;
    virtual void unblockSpe(UnblockOptions options, const VC::ByteVector& unblockingPin) = 0;

    // Entry on a pad that is drawn on the screen: whether that is wanted, and ten bytes that give
    // the order of its digits; none when the card doesn't give them.
    virtual bool SoftSpeSupported() const = 0;
    virtual VC::ByteVector genPermutations() = 0;
};

class IBio : public IAuth {
public:
    enum BioType : int { OneFinger = 0, Iris = 1, Fingers = 2, OtherBio = 3 };

    virtual int bioType() const = 0;
    virtual int bioFlags() const = 0;
    virtual int bioReference() const = 0; // how commands name it
    virtual bool isLegacyBio() const = 0;
    // The finger or the eye; objects for something else throw "The attempted function is not
    // allowed.".
    virtual std::pair<Side, Finger> finger() const = 0;
    virtual Side eye() const = 0;
    // The finger's number in templates; 0 when it has none.
    virtual unsigned char GetBioFingerReference() const = 0;
    // Of Fingers: the numbers in templates, and those of fingerDialogIndex, which are appended.
    // Fingers that have none are left out.
    virtual VC::ByteVector GetBioReferencesFor1ToN() const = 0;
    virtual void GetFingerIndexesFor1ToN(std::vector<int>& indexes) const = 0;
    // Two numbers of the card's own about its templates. Outputs are left alone when it doesn't
    // tell them.
    virtual void getBITInfo(int& first, int& second) const = 0;
    virtual Date timeOfLastChange() const = 0;
};

// The place of a finger from the left little finger to the right one, 0 to 9; -1 for none.
int fingerDialogIndex(const std::pair<Side, Finger>& finger);

// The host proves that it knows a key: verify takes the challenge, enciphered with it.
class IExtAuth : public IAuth {
public:
    virtual std::string algOID() const = 0; // with blanks between the numbers
    virtual VC::ByteVector iv() const = 0;
    virtual VC::ByteVector getChallenge() = 0;
};

} // namespace IAS
