// The end of a card unit's chain: sends commands to the card in a reader.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/ISCU.h"
#include "SmartCardUtility/SRC/CardUnit/SmartCardComm.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapper.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <memory>

namespace SCU {

// Ends work that was begun as a look, and needs the card. It isn't one of the card's failures,
// which many handle on the way.
struct LookInVain {};

// When the card was reset, all operations let the card unit bring it back to where it was, and try
// once more. If the second try fails, too, the first failure is thrown; PCSCException 0x80100069
// when the card has gone or is another one.
//
// Two kinds of commands aren't repeated, so their caller begins anew: those with secure messaging,
// and PERFORM SECURITY OPERATION, which needs what earlier commands have set in the card.
class PCSCSmartCardComm : public SmartCardComm {
public:
    // The card unit must outlive the object.
    PCSCSmartCardComm(std::unique_ptr<PCSCWrapper> wrapper, ISCU& scu);
    ~PCSCSmartCardComm() override;

    // Throws VC::CardServiceException "PCSCWrapper not defined." when there is none.
    PCSCWrapper& GetPCSCWrapper() const;
    // Ends a lock.
    void SetPCSCWrapper(std::unique_ptr<PCSCWrapper> wrapper);

    // Locks the card, and sends nothing when that fails. An answer that comes in parts is put
    // together from up to three of them.
    void SendCommandAPDU(CommandApdu& command, ResponseApdu& response) override;
    // The same without a second try.
    void SendCommandAPDU_(CommandApdu& command, ResponseApdu& response);

    // The command and its answer as they are: without a lock, a second try, or further parts of the
    // answer.
    void SendDirectly(const CommandApdu& command, ResponseApdu& response);

    void GetAtr(Atr& atr) override;
    // Afterwards the card unit brings the card back to where it was.
    void WarmReset() override;
    void ColdReset() override;

    // Locking also brings the card back to its session when it was reset or others have used it,
    // and fails when that does. After a failure there is no lock, also after one to unlock.
    void LockCardAccess() override;
    void UnlockCardAccess() override;

    // For work that mostly needs nothing of the card, and may be done twice. When all is as this
    // user's programs have left it, that is a lock without the card itself, which only
    // UnlockCardAccess ends: locks within it are free, and the first command throws LookInVain. The
    // work is to be done again then. False, and no lock, when the card must be asked, and while it
    // is locked. The caller knows that the card was neither reset nor pulled.
    bool BeginLook();
    // For what must have the card itself: throws LookInVain in a look.
    void RequireCard() const;

    void Disable6D00Check() override { m_bDisable6D00Check = true; }
    void Enable6D00Check() override { m_bDisable6D00Check = false; }
    bool Is6D00CheckEnabled() override { return !m_bDisable6D00Check; }
    void Disable6E00Check() override { m_bDisable6E00Check = true; }
    void Enable6E00Check() override { m_bDisable6E00Check = false; }
    bool Is6E00CheckEnabled() override { return !m_bDisable6E00Check; }

    // Renews the connection to the card.
    void Reattach() { GetPCSCWrapper().Reconnect(); }
    // Ends all locks, then the connection as PCSCWrapper::Detach does. The unlocks that are still
    // to come do nothing.
    void ReleaseLockAndDetach(bool releaseContext);

private:
    template <typename Operation>
    void WithRecovery(bool mayRepeat, Operation operation);
    bool Repair();
    bool BeginTransaction();
    void ReleaseLock();
    VC::ByteVector Transmit(const VC::ByteVector& command);
    void FetchRest(const CommandApdu& command, ResponseApdu& response);
    void CheckStatus(const CommandApdu& command, const ResponseApdu& response) const;

    std::unique_ptr<PCSCWrapper> m_pPCSCWrapper;
    ISCU& m_rSCU;
    long m_lTransactionCount = 0;
    bool m_isLook = false;        // the lock is that of BeginLook
    bool m_isCardUnknown = false; // the connection was renewed, maybe to another card
    bool m_bDisable6D00Check = false;
    bool m_bDisable6E00Check = false;
};

} // namespace SCU
