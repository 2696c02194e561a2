// The terminal of one opened IAS card.
#pragma once

#include "IAS/SRC/Commands/IasTerminal.h"
#include "Platform/semaphore.h"

#include <atomic>
#include <string>

namespace IAS {

// Without `usesTransactions` beginTransaction and endTransaction do nothing, and other programs may
// use the card at any time.
//
// It knows one card only: another one that took its place gets no command, which would bring it the
// PINs of the first. They throw VC::CardFrameworkException "Card removed." then.
class VlmTerminal : public CIasTerminal {
public:
    VlmTerminal(const std::string& readerName, bool usesTransactions,
                SCU::PCSCWrapper* asked = nullptr)
        : CIasTerminal(readerName, false, asked), m_usesTransactions(usesTransactions),
          m_eventCount(EventCount()) {}
    VlmTerminal(SCU::PCSCWrapper& pcsc, bool usesTransactions)
        : CIasTerminal(pcsc, false), m_usesTransactions(usesTransactions),
          m_eventCount(EventCount()) {}

    void sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                  const VC::ByteVector& data, unsigned long le, VC::ByteVector& response,
                  unsigned short& sw) override;

    // Within a CTransaction the card may be left to others for a while: by endTransaction, and then
    // beginTransaction. To begin one that there is does nothing.
    void beginTransaction() override;
    void endTransaction() override;

    void onReset() override;
    // How often the card was found reset or exchanged. After another number nothing is selected and
    // verified any more.
    unsigned resetCount() const { return m_resetCount; }
    // Another value for each time that a card is put into the reader, or a reader is plugged in
    // with its card, or the PC/SC service is started. To be called within a transaction.
    VC::ByteVector insertion() const;
    static constexpr int kInsertionSize = 20; // in bytes

private:
    // The service gives the card to whoever happens to ask while it is free, and a program that
    // uses it all the time would keep it from the others. So those of a user wait in line for their
    // transactions. Who can't goes on all the same.
    class Turn {
    public:
        explicit Turn(int semaphore) : m_semaphore(semaphore) {}
        void lock();
        void unlock();

    private:
        const int m_semaphore;
        std::atomic<bool> m_isHeld{false};
    };

    bool IsStillInserted() const;
    unsigned long EventCount() const;

    const bool m_usesTransactions;
    const unsigned long m_eventCount; // of the reader, when the terminal got the card
    // Not that of the next card: a turn may last until long after its card was pulled.
    Turn m_turn{
        SYS_SemaphoreInit(("IASTURN_" + std::to_string(m_eventCount % 10) + name()).c_str())};
    std::atomic<bool> m_isExchanged{false};
    std::atomic<bool> m_hasTransaction{false};
    std::atomic<unsigned> m_resetCount{0};
};

} // namespace IAS
