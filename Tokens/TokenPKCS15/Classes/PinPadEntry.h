// Lets users enter PINs on the keys of a token's reader, which sends them to the card itself.
//
// A PIN that the program has is given instead of being entered. Operations come within a
// transaction of the token and last until the user is done or the reader's time is over. `answer`
// gets the card's one. CKR_FUNCTION_CANCELED when the user or the reader gave up.
#pragma once

#include "TokenPKCS15/TokenGeneric/Classes/tokinterface.h"

class PinPadEntry {
public:
    // Both outlive it.
    PinPadEntry(CTokInterface& token, PinPad& pinPad) : m_token(token), m_pinPad(pinPad) {}

    CK_RV VerifyPin_PinPad(const SPin& pin, SCU::ResponseApdu& answer);
    // Only ends what the reader may have begun, whatever the answer is.
    void FinishVerification();
    // The new PIN is entered twice. CKR_PIN_INCORRECT when the user didn't do the same again.
    CK_RV ModifyPin_PinPad(const SPin& pin, const VC::ByteVectorBase& oldPin,
                           SCU::ResponseApdu& answer);
    CK_RV UnblockPin_PinPad(const SPin& user, const SPin& so,
                            const VC::ByteVectorBase& unblockingPin, SCU::ResponseApdu& answer);

private:
    struct Codes { // of the reader; a verification may take several steps
        unsigned long direct;
        unsigned long start;
        unsigned long finish;
    };

    // For the reader's display. Which texts it will show.
    SCU::PinTexts GiveTexts(PinPad::Action action) const;
    // The command outlives the entry.
    SCU::PinEntry Entry(const SCU::CommandApdu& command, int minLength, int maxLength,
                        SCU::PinTexts texts) const;
    CK_RV Exchange(const Codes& codes, const SCU::CommandApdu& command,
                   const VC::ByteVector& structure, int entries, SCU::ResponseApdu& answer);
    void AwaitKeys(int entries);
    CK_RV Modify(const SCU::CommandApdu& command, const SCU::PinEntry& entry, int newPinOffset,
                 bool isOldOnPad, SCU::ResponseApdu& answer);
    void RetrievePinpadParameters(bool isSo, SCU::PinEntry& entry);

    CTokInterface& m_token;
    PinPad& m_pinPad;
};

// A PIN as the card takes it: cut to its stored length, or padded.
VC::ByteVector PinBlock(const VC::ByteVectorBase& pin, const SPin& description);
