// Entry of a PIN on the reader's own keys, where it never comes into this machine, and on a pad
// that is drawn on the screen.
#pragma once

#include "IAS/SRC/Objects/StoredPin.h"

namespace IAS {

// IPin tells what the operations do. The PIN outlives the object.
class PinPadEntry {
public:
    explicit PinPadEntry(StoredPin& pin);
    ~PinPadEntry();
    PinPadEntry(const PinPadEntry&) = delete;
    PinPadEntry& operator=(const PinPadEntry&) = delete;

    bool speSupported();
    // Whether the reader's keys are in use for this PIN: commands then have the odd instruction.
    bool IsAttached() const;

    void verifySpe();
    VC::ByteVector getSessionPinSpe();
    void changeSpe(const VC::ByteVector& oldPin);
    void unblockSpe(IAuth::UnblockOptions options, const VC::ByteVector& unblockingPin);

    bool SoftSpeSupported() const;
    VC::ByteVector genPermutations();

private:
    class Private;
    std::unique_ptr<Private> m_private;
};

} // namespace IAS
