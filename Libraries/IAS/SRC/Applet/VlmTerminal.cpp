#include "IAS/SRC/Applet/VlmTerminal.h"

namespace IAS {

// A reset that is found meanwhile ends what CTransaction knows of, and so does a failure: the next
// command then begins.
void VlmTerminal::beginTransaction() {
    if (!m_usesTransactions || m_hasTransaction)
        return;
    transactionActive(false);
    CIasTerminal::beginTransaction();
    m_hasTransaction = true;
    transactionActive(true);
}

void VlmTerminal::endTransaction() {
    if (m_hasTransaction.exchange(false))
        CIasTerminal::endTransaction();
}

void VlmTerminal::onReset() {
    ++m_resetCount;
    m_hasTransaction = false;
    CIasTerminal::onReset();
}

} // namespace IAS
