/*
 * Counts the CTransaction objects on a terminal, so that nested ones share one card transaction
 * and one named lock. The outermost takes the lock and tells its card object. The card transaction
 * begins with the first object that needs it, which may be a nested one after a look, and ends
 * with the last object. Count and look live in the terminal and are used here under its thread
 * lock.
 */
#include "IAS/SRC/Commands/Transaction.h"

#include "CoreLib/CardFrameworkException.h"
#include "SmartCardUtility/SRC/Readers/SCardCommException.h"

#include <winscard.h>

#include <utility>

namespace IAS {

namespace {

template <typename Step>
void IgnoreFailure(Step step) {
    try {
        step();
    } catch (...) {
    }
}

} // namespace

CTransaction::CTransaction(CIasTerminal& terminal, const CTransactedObject* object, Start start)
    : m_terminal(terminal) {
    const SCU::Synchronize* const sync = terminal.sync();
    if (terminal.isInherited() || (start == LockOnly && sync == nullptr))
        throw VC::CardFrameworkException(VC::ExcFail);

    const SCU::ThreadLock lock(terminal.threadSync());
    const bool isOutermost = terminal.lockCount() == 0;
    // Locked before the count goes up: a failure here leaves nothing for End to undo.
    if (isOutermost && sync != nullptr)
        sync->Lock();
    if (isOutermost)
        terminal.look() = {};
    terminal.incrLockCount();
    try {
        if (isOutermost && sync != nullptr)
            sync->HandOver(); // to the thread that will end the last transaction
        Begin(isOutermost ? object : nullptr, start);
    } catch (...) {
        // No destructor runs when a constructor throws.
        End();
        throw;
    }
}

CTransaction::~CTransaction() {
    if (m_terminal.isInherited())
        return;
    const SCU::ThreadLock lock(m_terminal.threadSync());
    End();
}

void CTransaction::Begin(const CTransactedObject* object, Start start) {
    if (start == WhenNeeded && object != nullptr && object->onBeginLook()) {
        object->incrementTransactionCount();
        // No card transaction yet: the object stays noted until BeginOnCard succeeds or End takes
        // it.
        m_terminal.look().object = m_begunObject = object;
        return;
    }
    if (start != LockOnly && !m_terminal.transactionActive())
        BeginOnCard();
    if (object != nullptr) {
        object->incrementTransactionCount();
        object->onBeginTransaction();
        // Set last, so that End doesn't call onEndTransaction after a failed beginning.
        m_begunObject = object;
    }
}

// A look that can't have the card, or not as it was, is in vain.
void CTransaction::BeginOnCard() {
    CIasTerminal::Look& look = m_terminal.look();
    if (!look.isInVain) {
        // A look counts as lost until onResume confirms it: a throw from beginTransaction or
        // onResume leaves it in vain, and later attempts fail at once.
        look.isInVain = look.object != nullptr;
        m_terminal.beginTransaction();
        m_terminal.transactionActive(true);
        IgnoreFailure([&] { look.isInVain = look.isInVain && !look.object->onResume(); });
        if (!look.isInVain) {
            look.object = nullptr;
            return;
        }
        m_terminal.transactionActive(false);
        m_terminal.endTransaction();
    }
    throw SCU::PCSCException(SCARD_E_SHARING_VIOLATION);
}

void CTransaction::End() {
    if (m_begunObject != nullptr) {
        const bool isLook = std::exchange(m_terminal.look().object, nullptr) != nullptr;
        IgnoreFailure(
            [&] { isLook ? m_begunObject->onEndLook() : m_begunObject->onEndTransaction(); });
    }
    // A card transaction that a nested object began at count 2 lasts until the count is back at 1.
    if (m_terminal.lockCount() == 1) {
        // One that can't be ended isn't there any more: the card was pulled, or the service ended.
        const bool isActive = m_terminal.transactionActive();
        m_terminal.transactionActive(false);
        if (isActive)
            IgnoreFailure([&] { m_terminal.endTransaction(); });
        if (m_terminal.sync() != nullptr)
            IgnoreFailure([&] { m_terminal.sync()->Unlock(); });
    }
    m_terminal.decrLockCount();
}

} // namespace IAS
