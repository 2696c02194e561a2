// What the filters between a card unit and its reader have in common.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SmartCardComm.h"

#include <memory>

namespace SCU {

// Owns the next element, and so all that are below it. A filter handles commands only; everything
// else goes to the next element. Without one all operations throw VC::CardServiceException
// "SmartCardComm not defined.".
class SmartCardCommFilter : public SmartCardComm {
public:
    explicit SmartCardCommFilter(std::unique_ptr<SmartCardComm> next);

    SmartCardComm& GetSmartCardComm() const;
    void SetSmartCardCommObject(std::unique_ptr<SmartCardComm> next);

    // A transparent filter hands on commands as well.
    void SetTransparentMode(bool isTransparent) { m_bTransparentMode = isTransparent; }

    // Whether the card wants lengths of several bytes.
    void SetExtendedLength(bool isExtended) { m_bExtendedLength = isExtended; }
    bool IsExtendedLength() const { return m_bExtendedLength; }

    void SendCommandAPDU(CommandApdu& command, ResponseApdu& response) final;
    void GetAtr(Atr& atr) override { GetSmartCardComm().GetAtr(atr); }
    void WarmReset() override { GetSmartCardComm().WarmReset(); }
    void ColdReset() override { GetSmartCardComm().ColdReset(); }
    void LockCardAccess() override { GetSmartCardComm().LockCardAccess(); }
    void UnlockCardAccess() override { GetSmartCardComm().UnlockCardAccess(); }
    void Disable6D00Check() override { GetSmartCardComm().Disable6D00Check(); }
    void Enable6D00Check() override { GetSmartCardComm().Enable6D00Check(); }
    bool Is6D00CheckEnabled() override { return GetSmartCardComm().Is6D00CheckEnabled(); }
    void Disable6E00Check() override { GetSmartCardComm().Disable6E00Check(); }
    void Enable6E00Check() override { GetSmartCardComm().Enable6E00Check(); }
    bool Is6E00CheckEnabled() override { return GetSmartCardComm().Is6E00CheckEnabled(); }

protected:
    // What the filter does with a command.
    virtual void SendCommandAPDUFilterMode(CommandApdu& command, ResponseApdu& response) = 0;

private:
    std::unique_ptr<SmartCardComm> m_pSmartCardComm;
    bool m_bExtendedLength = false;
    bool m_bTransparentMode = false;
};

} // namespace SCU
