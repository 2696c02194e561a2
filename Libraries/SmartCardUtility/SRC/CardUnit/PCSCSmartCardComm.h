// The end of a card unit's chain: sends commands to the card in a reader.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/ISCU.h"
#include "SmartCardUtility/SRC/CardUnit/SmartCardComm.h"
#include "SmartCardUtility/SRC/Readers/PCSCWrapper.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <memory>

namespace SCU {

// When the card was reset, all operations let the card unit bring it back to where it was, and try
// once more. Only a command with secure messaging isn't repeated: whoever wrapped it must do it
// again. If the second try fails, too, the first failure is thrown.
class PCSCSmartCardComm : public SmartCardComm {
public:
    // The card unit must outlive the object.
    PCSCSmartCardComm(std::unique_ptr<PCSCWrapper> wrapper, ISCU& scu);
    ~PCSCSmartCardComm() override;

    // Throws VC::CardServiceException "PCSCWrapper not defined." when there is none.
    PCSCWrapper& GetPCSCWrapper() const;
    void SetPCSCWrapper(std::unique_ptr<PCSCWrapper> wrapper);

    // An answer that comes in parts is put together from up to three of them.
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

    // Locking throws PCSCException 0x80100069 when another card is in the reader.
    void LockCardAccess() override;
    void UnlockCardAccess() override;

    void Disable6D00Check() override { m_bDisable6D00Check = true; }
    void Enable6D00Check() override { m_bDisable6D00Check = false; }
    bool Is6D00CheckEnabled() override { return !m_bDisable6D00Check; }
    void Disable6E00Check() override { m_bDisable6E00Check = true; }
    void Enable6E00Check() override { m_bDisable6E00Check = false; }
    bool Is6E00CheckEnabled() override { return !m_bDisable6E00Check; }

    // Renews the connection to the card.
    void Reattach() { GetPCSCWrapper().Reconnect(); }
    // Ends the connection; with `releaseContext` also all locks and the PC/SC context.
    void ReleaseLockAndDetach(bool releaseContext);

private:
    template <typename Operation>
    void WithRecovery(bool mayRepeat, Operation operation);
    bool BeginTransaction();
    VC::ByteVector Transmit(const VC::ByteVector& command);
    void FetchRest(const CommandApdu& command, ResponseApdu& response);
    void CheckStatus(const CommandApdu& command, const ResponseApdu& response) const;

    std::unique_ptr<PCSCWrapper> m_pPCSCWrapper;
    ISCU& m_rSCU;
    long m_lTransactionCount = 0;
    bool m_bDisable6D00Check = false;
    bool m_bDisable6E00Check = false;
};

} // namespace SCU
