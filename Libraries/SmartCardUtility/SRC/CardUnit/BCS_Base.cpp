#include "SmartCardUtility/SRC/CardUnit/BCS_Base.h"

#include "SmartCardUtility/SRC/Values/CardServiceException.h"

#include <utility>

namespace SCU {

namespace {

template <typename Element>
Element& Defined(Element* element, const char* otherwise) {
    if (element == nullptr)
        throw VC::CardServiceException(otherwise);
    return *element;
}

} // namespace

void BCS_Base::SetLogicalChannel(int channel) {
    if (channel < 0 || channel > kLogicalChannel)
        throw VC::CardServiceException("Logical channel out of range.");
    m_cla = static_cast<unsigned char>((m_cla & ~kLogicalChannel) | channel);
}

SmartCardComm& BCS_Base::GetSmartCardComm() const {
    return Defined(m_pSmartCardComm.get(), "SmartCardComm not defined.");
}

PCSCSmartCardComm& BCS_Base::GetPCSCSmartCardComm() const {
    return Defined(m_pPCSCSmartCardComm, "PCSCSmartCardComm not defined.");
}

SecureMessagingSSCFilter& BCS_Base::GetSecureMessagingSSCFilter() const {
    return Defined(m_pSecure, "SecureMessagingSSCFilter not defined.");
}

SharedDataSCCFilter& BCS_Base::GetSharedDataSCCFilter() const {
    return Defined(m_pSharedData, "SharedDataSCCFilter not defined.");
}

void BCS_Base::SetSmartCardComm(std::unique_ptr<SmartCardComm> top) {
    m_pSmartCardComm = std::move(top);
}

} // namespace SCU
