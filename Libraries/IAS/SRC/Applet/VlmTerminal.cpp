#include "IAS/SRC/Applet/VlmTerminal.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/Transaction.h"

#include <mutex>

namespace IAS {

void VlmTerminal::Turn::lock() {
    m_isHeld = SYS_SemaphoreLock(m_semaphore) == 0;
    if (m_isHeld)
        SYS_SemaphoreHandOver(m_semaphore); // to the thread that ends the transaction
}

void VlmTerminal::Turn::unlock() {
    if (m_isHeld.exchange(false))
        SYS_SemaphoreUnLock(m_semaphore);
}

// A reset that is found meanwhile ends what CTransaction knows of, and so does a failure: the next
// command then begins.
void VlmTerminal::beginTransaction() {
    if (!m_usesTransactions || m_hasTransaction)
        return;
    transactionActive(false);
    std::unique_lock turn(m_turn);
    CIasTerminal::beginTransaction();
    turn.release();
    m_hasTransaction = true;
    transactionActive(true);
}

void VlmTerminal::endTransaction() {
    if (!m_hasTransaction.exchange(false))
        return;
    const std::lock_guard turn(m_turn, std::adopt_lock);
    CIasTerminal::endTransaction();
}

void VlmTerminal::onReset() {
    ++m_resetCount;
    if (m_hasTransaction.exchange(false))
        m_turn.unlock();
    m_isExchanged = !IsStillInserted();
    CIasTerminal::onReset();
}

// The beginning of a transaction may find the card exchanged.
void VlmTerminal::sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                           const VC::ByteVector& data, unsigned long le, VC::ByteVector& response,
                           unsigned short& sw) {
    const CTransaction transaction(*this, false);
    VC::Require(!m_isExchanged, VC::ExcCardRemoved);
    CIasTerminal::sendAPDU(cla, ins, p1, p2, data, le, response, sw);
}

bool VlmTerminal::IsStillInserted() const {
    try {
        return CurrentInsertion() == m_insertion;
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
}

unsigned long VlmTerminal::CurrentInsertion() const {
    constexpr int kEventCounter = 16;
    SCU::PCSCWrapper::PCSCStatus reader;
    reader.strReader = name();
    pcsc().GetReaderStatusChange(reader);
    return reader.dwState >> kEventCounter;
}

} // namespace IAS
