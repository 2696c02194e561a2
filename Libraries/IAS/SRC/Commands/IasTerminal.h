// The terminal of IAS cards, whose commands run in transactions.
#pragma once

#include "IAS/SRC/Commands/ScuTerminal.h"
#include "SmartCardUtility/SRC/Runtime/ThreadSynchronize.h"
#include "SmartCardUtility/SRC/SharedState/Synchronize.h"

#include <unistd.h>

#include <atomic>
#include <memory>

namespace IAS {

class CTransactedObject;

// Callers hold a CTransaction around commands that belong together; a single one gets its own.
// A process uses the terminals that it made: a forked child makes new ones.
class CIasTerminal : public CScuTerminal {
public:
    // With `crossProcess` the transactions of all such terminals on one reader, in all processes of
    // the user, also wait for each other through a named lock. Throws as Synchronize does, too.
    CIasTerminal(SCU::PCSCWrapper& pcsc, bool crossProcess);
    CIasTerminal(const std::string& readerName, bool crossProcess,
                 SCU::PCSCWrapper* asked = nullptr);

    void sendAPDU(unsigned char cla, unsigned char ins, unsigned char p1, unsigned char p2,
                  const VC::ByteVector& data, unsigned long le, VC::ByteVector& response,
                  unsigned short& sw) override;
    void onReset() override;

    // The rest is for CTransaction, which holds threadSync() meanwhile.

    void incrLockCount() { ++m_lockCount; }
    void decrLockCount() { --m_lockCount; }
    long lockCount() const { return m_lockCount; } // how many CTransactions there are

    // Whether beginTransaction was called and has to be answered by endTransaction.
    void transactionActive(bool active) { m_isTransactionActive = active; }
    bool transactionActive() const { return m_isTransactionActive; }

    // How the outermost CTransaction fares if it is a CTransaction::Look.
    struct Look {
        const CTransactedObject* object = nullptr; // of a look that has sent no command yet
        bool isInVain = false;                     // until the next transaction
    };
    Look& look() { return m_look; }

    const SCU::Synchronize* sync() const { return m_sync.get(); } // null without `crossProcess`
    SCU::ThreadSynchronize& threadSync() { return m_threadSync; }
    // Whether this process was forked from the one that made the terminal.
    bool isInherited() const { return m_process != getpid(); }

private:
    const pid_t m_process = getpid();
    std::atomic<bool> m_isTransactionActive{false}; // commands change it without the lock
    long m_lockCount = 0;
    Look m_look;
    std::unique_ptr<const SCU::Synchronize> m_sync;
    SCU::ThreadSynchronize m_threadSync;
};

} // namespace IAS
