#include "SmartCardUtility/SRC/CardUnit/SmartCardCommFilter.h"

#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <utility>

namespace SCU {

SmartCardCommFilter::SmartCardCommFilter(std::unique_ptr<SmartCardComm> next)
    : m_pSmartCardComm(std::move(next)) {}

SmartCardComm& SmartCardCommFilter::GetSmartCardComm() const {
    if (m_pSmartCardComm == nullptr)
        throw VC::CardServiceException("SmartCardComm not defined.");
    return *m_pSmartCardComm;
}

void SmartCardCommFilter::SetSmartCardCommObject(std::unique_ptr<SmartCardComm> next) {
    m_pSmartCardComm = std::move(next);
}

void SmartCardCommFilter::SendCommandAPDU(CommandApdu& command, ResponseApdu& response) {
    if (m_bTransparentMode)
        GetSmartCardComm().SendCommandAPDU(command, response);
    else
        SendCommandAPDUFilterMode(command, response);
}

} // namespace SCU
