#include "SmartCardUtility/SRC/CardUnit/PCSCTransaction.h"

#include "SmartCardUtility/SRC/Readers/SCardCommException.h"
#include "SmartCardUtility/SRC/Runtime/Log.h"

namespace SCU {

PCSCTransaction::PCSCTransaction(SmartCardComm& comm) : m_rComm(comm) {
    try {
        m_rComm.LockCardAccess();
    } catch (const PCSCException& refusal) {
        m_refusal = std::current_exception();
        SCU_TRACE(WARNING, refusal.GetDebugMessage());
    }
}

PCSCTransaction::~PCSCTransaction() {
    if (m_refusal != nullptr)
        return;
    try {
        m_rComm.UnlockCardAccess();
    } catch (const VC::CardFrameworkException& failure) {
        SCU_TRACE(WARNING, failure.GetDebugMessage());
    } catch (const std::exception&) { // no memory
    }
}

void PCSCTransaction::Require() const {
    if (m_refusal != nullptr)
        std::rethrow_exception(m_refusal);
}

} // namespace SCU
