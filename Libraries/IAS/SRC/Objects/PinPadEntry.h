// Entry of a PIN on the reader's own keys, where it never comes into this machine, and on a pad
// that is drawn on the screen.
#pragma once

#include "IAS/SRC/Objects/StoredPin.h"

namespace IAS {

// IPin tells what the operations do. The PIN outlives the object.
class PinPadEntry {
public:
    explicit PinPadEntry(StoredPin& pin) : m_pin(pin) {}
    ~PinPadEntry() { Detach(); }
    PinPadEntry(const PinPadEntry&) = delete;
    PinPadEntry& operator=(const PinPadEntry&) = delete;

    bool speSupported();
    // Whether the reader's keys are in use for this PIN: commands then have the odd instruction.
    bool IsAttached() const { return m_reader != 0; }

    void verifySpe();
    VC::ByteVector getSessionPinSpe();
    void changeSpe(const VC::ByteVector& oldPin);
    void unblockSpe(IAuth::UnblockOptions options, const VC::ByteVector& unblockingPin);

    bool SoftSpeSupported() const;
    VC::ByteVector genPermutations();

private:
    struct Place; // of a PIN in the data of a command

    void Attach();
    void Detach();
    void loadPinPadStrings(const char* enter, const char* enterNew, const char* confirm);

    VC::ByteVector doVerifySpe(bool wantSessionPin);
    VC::ByteVector BeginSession() const;
    void Replace(unsigned char ins, int accessMode, const Place& old, const Place& next,
                 const VC::ByteVector& oldPin);
    // Ends each entry: throws what went wrong.
    void Finish(bool isDone, int status) const;

    StoredPin& m_pin;
    // The connection to the card for which the rest holds.
    long m_connection = 0;
    int m_reader = 0; // Spe.h's handle; 0 without keys
    int m_shortest = 0;
    int m_longest = 0;
    bool m_hasTexts = false;
};

} // namespace IAS
