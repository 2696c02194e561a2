#include "IAS/SRC/Applet/VlmTerminal.h"

#include "CardTracker/SCard.h"
#include "CoreLib/CardFrameworkException.h"
#include "IAS/SRC/Commands/Transaction.h"

#include <reader.h>
#include <winscard.h>

#include <cstdint>
#include <mutex>

namespace IAS {

namespace {

template <typename Number>
void Append(VC::ByteVector& bytes, Number number) {
    bytes += VC::ByteVector(reinterpret_cast<const unsigned char*>(&number), sizeof number);
}

// Another number whenever a USB reader is plugged in; 0 for other readers.
std::uint32_t DeviceNumber(SCARDHANDLE card) {
    std::uint32_t number = 0;
    DWORD length = sizeof number;
    const long code = SCardGetAttrib(card, SCARD_ATTR_CHANNEL_ID,
                                     reinterpret_cast<unsigned char*>(&number), &length);
    return code == SCARD_S_SUCCESS ? number : 0;
}

} // namespace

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
        return EventCount() == m_eventCount;
    } catch (const VC::CardFrameworkException&) {
        return false;
    }
}

// The service counts cards that are put into a reader, but not those that a reader brings along:
// one token looks like the next.
VC::ByteVector VlmTerminal::insertion() const {
    VC::ByteVector insertion;
    Append(insertion, SCard::StartOfService());
    Append(insertion, static_cast<std::uint64_t>(m_eventCount));
    Append(insertion, DeviceNumber(pcsc().GetCardHandle()));
    return insertion;
}

unsigned long VlmTerminal::EventCount() const {
    constexpr int kEventCounter = 16;
    SCU::PCSCWrapper::PCSCStatus reader;
    reader.strReader = name();
    pcsc().GetReaderStatusChange(reader);
    return reader.dwState >> kEventCounter;
}

} // namespace IAS
