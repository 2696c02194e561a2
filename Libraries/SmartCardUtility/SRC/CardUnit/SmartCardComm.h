// The way of commands to a card and of its answers back.
#pragma once

#include "SmartCardUtility/SRC/Values/Apdu.h"
#include "SmartCardUtility/SRC/Values/Atr.h"

namespace SCU {

// One element of a chain. PCSCSmartCardComm at its end talks to the reader; the filters above it
// answer commands themselves or change them on their way. Failures of the reader arrive as
// SCardCommException. A chain is used by one thread at a time.
class SmartCardComm {
public:
    virtual ~SmartCardComm() = default;

    // The command may be changed.
    virtual void SendCommandAPDU(CommandApdu& command, ResponseApdu& response) = 0;
    virtual void GetAtr(Atr& atr) = 0;
    virtual void WarmReset() = 0;
    virtual void ColdReset() = 0;

    // Keep other programs away from the card. Each lock has its unlock, and only the outermost pair
    // counts: use PCSCTransaction. Other chains to the same card wait, too, also those of the same
    // thread, for ever.
    virtual void LockCardAccess() = 0;
    virtual void UnlockCardAccess() = 0;

    // While both checks are on, the bare status words 6D00, 6E00 and 6B00 count as a card that has
    // lost its state: they throw a PCSCResetException. The second check counts only together with
    // the first one.
    virtual void Disable6D00Check() = 0;
    virtual void Enable6D00Check() = 0;
    virtual bool Is6D00CheckEnabled() = 0;
    virtual void Disable6E00Check() = 0;
    virtual void Enable6E00Check() = 0;
    virtual bool Is6E00CheckEnabled() = 0;
};

} // namespace SCU
