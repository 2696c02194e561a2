#include "IAS/SRC/Applet/VlmTerminal.h"

#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/Transaction.h"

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
