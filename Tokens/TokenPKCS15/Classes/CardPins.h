// The PINs of a card application: what its file tells of them, and what the card does with them.
//
// A PIN goes to the card as a block of its stored length, protected as the file demands. An empty
// one is entered on the reader's own keys, if it has such. Operations come within a transaction of
// the token, answer as those of CTokInterface with the same names do, and may throw what the card
// unit throws.
#pragma once

#include "TokenPKCS15/Classes/CardFiles.h"
#include "TokenPKCS15/Classes/PinPadEntry.h"

#include <optional>
#include <string>

// Settings that are on unless they are 0.
struct PinSettings {
    PinSettings();
    bool showsTriesLeft;  // "Display PIN Left"
    bool asksAgain;       // "RepeatCheckPIN": after a wrong PIN
    bool showsErrors;     // "PINGui"
    bool verifiesChanges; // "VerifyAfterChange": PINs that were changed on the reader
    bool trustsChanges;   // "IS_NPLX": such a PIN isn't asked for again; off without the setting
};

class CardPins {
public:
    // All outlive it.
    CardPins(CTokInterface& token, PinPad& pinPad, CardFiles& files)
        : m_token(token), m_pinPad(pinPad), m_files(files), m_entry(token, pinPad) {}

    // Reads the application's PINs from the file that describes them.
    CK_RV Read(const CEFInfo& file);
    CK_RV SetFirstPinFlag(bool isInitialized); // also in the card
    CK_RV GetFirstPinFlag(unsigned char& mustBeChanged);
    // Whether this computer has the key for it.
    bool CanSetFirstPinFlag();

    // ---- What is known of them ----

    const SPin& User() const { return m_user; }
    const SPin& So() const { return m_so; }
    const VC::ByteVector& UserAuthId() const { return m_userAuthId; } // as entries name the PIN
    unsigned char GetPinID(CK_USER_TYPE user) const;
    void getPinRange(CK_ULONG& min, CK_ULONG& max) const;
    // For a reader with keys.
    bool GetSecurePinInfo(CK_SECURE_PIN_INFO& info, bool isLoginRequired) const;

    // ---- What the card does ----

    CK_RV VerifyPin(const VC::ByteVectorBase& pin, unsigned char pinRef, CK_ULONG& triesLeft);
    CK_RV ChangePin(const VC::ByteVectorBase& oldPin, const VC::ByteVectorBase& newPin,
                    unsigned char pinRef, CK_ULONG& triesLeft);
    CK_RV UnblockPin(const VC::ByteVectorBase& unblockingPin, const VC::ByteVectorBase& newPin,
                     unsigned char pinRef, CK_ULONG& triesLeft);
    CK_RV GetPinTryLeft(unsigned char pinRef, CK_ULONG& triesLeft);

    // Lets the card have the user's PIN again when the last one that it got was wrong or, with
    // `force`, when it has refused a command. On a reader with keys the user may enter it. Whether
    // the card has got it.
    bool CheckPinValidation(bool force);

    // Tells the user that his PIN was wrong or is locked, as the settings say, and whether he may
    // try again. Of tries it tells only when the card has seen the PIN. Throws when the card goes
    // meanwhile: nothing more may be sent to the next one.
    bool ShowErrorAndRepeat(CK_RV rv, bool wasSent = true);

private:
    class Box; // see PinDialogs.cpp
    class TrustedChange;

    const SPin* GetPinInfo(unsigned char pinRef) const; // null for one that isn't there
    bool LacksMark();
    CK_RV Send(const SPin& protection, const std::function<void(SCU::ResponseApdu&)>& command,
               CK_ULONG& triesLeft);
    CK_RV Replace(const SPin& pin, const VC::ByteVectorBase& oldPin,
                  const VC::ByteVectorBase& newPin, CK_ULONG& triesLeft);
    CK_RV Unblock(const VC::ByteVectorBase& unblockingPin, const VC::ByteVectorBase& newPin,
                  CK_ULONG& triesLeft);
    // `hasTaken` finds out whether the card has the new PIN when its answer was lost or forged, or
    // leaves that open. It may fail.
    CK_RV SendNewPin(const SPin& protection, const std::function<void(SCU::ResponseApdu&)>& command,
                     const std::function<bool()>& hasTaken, CK_ULONG& triesLeft);
    bool HasSpareTries(unsigned char pinRef);
    void FinishChange(bool isUsersOwn, bool isOnPad, const VC::ByteVectorBase& pin,
                      unsigned char pinRef);
    bool CanUsePad(const SPin& pin, int length);
    CK_RV VerifyOnPad(const SPin& pin, CK_ULONG& triesLeft);
    CK_RV ChangeOnPad(const SPin& pin, const VC::ByteVectorBase& oldPin, CK_ULONG& triesLeft);
    CK_RV UnblockOnPad(const VC::ByteVectorBase& unblockingPin, CK_ULONG& triesLeft);

    CTokInterface& m_token;
    PinPad& m_pinPad;
    CardFiles& m_files;
    PinPadEntry m_entry;
    const PinSettings m_settings;
    CEFInfo m_file;
    SPin m_user;
    SPin m_so;
    VC::ByteVector m_userAuthId;
    std::optional<bool> m_canSetFirstPinFlag; // of the card that was read last
    bool m_bPinChangedOnToken = false;        // since the token is there
    bool m_bCheckPinPadAnswer = true;         // but while a change is trusted
};

// Whether it must go through the card's channel, which readers with keys can't do.
inline bool NeedsChannel(const SPin& pin) {
    return pin.isIntegrityProtected || pin.isConfidentialityProtected;
}

// The colour with which dialogs mark the slot of a card with that label, if the settings have one.
bool getSlotColor(std::string cardName, std::string label, long& colour);

// What a card's answer to a command with a PIN means.
CK_RV mapCkrvFromPinMgmtCardResponse(const SCU::ResponseApdu& response, CK_ULONG& triesLeft);
