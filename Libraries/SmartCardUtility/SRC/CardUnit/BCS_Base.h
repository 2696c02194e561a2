// What builders of commands share: the way to the card, and the class byte.
#pragma once

#include "SmartCardUtility/SRC/CardUnit/SmartCardComm.h"

#include <memory>

namespace SCU {

class PCSCSmartCardComm;
class SecureMessagingSSCFilter;
class SharedDataSCCFilter;

// Owns the top of the chain, and so the whole of it. The getters throw VC::CardServiceException
// when there is no such element.
class BCS_Base {
public:
    virtual ~BCS_Base() = default;

    // 0 to 3; a card has a selection of its own for each. Throws VC::CardServiceException "Logical
    // channel out of range." for others.
    int GetLogicalChannel() const { return m_cla & kLogicalChannel; }
    void SetLogicalChannel(int channel);

    SmartCardComm& GetSmartCardComm() const;
    PCSCSmartCardComm& GetPCSCSmartCardComm() const;
    SecureMessagingSSCFilter& GetSecureMessagingSSCFilter() const;
    SharedDataSCCFilter& GetSharedDataSCCFilter() const;

    // The others must be elements of the chain.
    void SetSmartCardComm(std::unique_ptr<SmartCardComm> top);
    void SetPCSCSmartCardComm(PCSCSmartCardComm* end) { m_pPCSCSmartCardComm = end; }
    void SetSecureMessagingSSCFilter(SecureMessagingSSCFilter* filter) { m_pSecure = filter; }
    void SetSharedDataSCCFilter(SharedDataSCCFilter* filter) { m_pSharedData = filter; }

protected:
    unsigned char m_cla = 0; // of the commands that are built

private:
    static constexpr unsigned char kLogicalChannel = 0x03;

    std::unique_ptr<SmartCardComm> m_pSmartCardComm;
    PCSCSmartCardComm* m_pPCSCSmartCardComm = nullptr;
    SecureMessagingSSCFilter* m_pSecure = nullptr;
    SharedDataSCCFilter* m_pSharedData = nullptr;
};

} // namespace SCU
